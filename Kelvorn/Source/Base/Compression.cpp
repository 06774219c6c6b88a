#include "Base/Compression.h"

#include <zlib.h>

#include <new>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

void Check(int result) {
  if (result != Z_OK) throw Exception(result == Z_BUF_ERROR ? "ZLib error: target buffer may be too small" : "Error");
}

}  // namespace

size_t TCompressor::Compress(TByteView block, std::span<uint8_t> to) {
  if (!stream_) {
    auto stream = std::make_unique<z_stream>();
    if (deflateInit(stream.get(), Z_DEFAULT_COMPRESSION) != Z_OK) throw std::bad_alloc();
    stream_.reset(stream.release());
  } else {
    deflateReset(stream_.get());
  }
  stream_->next_in = const_cast<Bytef*>(block.data());
  stream_->avail_in = static_cast<uInt>(block.size());
  stream_->next_out = to.data();
  stream_->avail_out = static_cast<uInt>(to.size());
  return deflate(stream_.get(), Z_FINISH) == Z_STREAM_END ? stream_->total_out : 0;
}

void TCompressor::TEnd::operator()(z_stream_s* stream) const {
  deflateEnd(stream);
  delete stream;
}

bool Uncompress(TByteView data, std::span<uint8_t> to) {
  uLongf size = to.size();
  return uncompress(to.data(), &size, data.data(), data.size()) == Z_OK && size == to.size();
}

size_t CompressBlock(TByteView block, std::span<uint8_t> to) {
  uLongf size = to.size();
  Check(compress(to.data(), &size, block.data(), block.size()));
  return size;
}

size_t UncompressBlock(TByteView data, std::span<uint8_t> to) {
  uLongf size = to.size();
  Check(uncompress(to.data(), &size, data.data(), data.size()));
  return size;
}

}  // namespace kelvorn
