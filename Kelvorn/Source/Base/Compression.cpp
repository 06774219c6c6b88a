#include "Base/Compression.h"

#include <zlib.h>

#include <algorithm>
#include <climits>
#include <new>

#include "Base/Errors.h"
#include "Base/Streams.h"

namespace kelvorn {
namespace {

constexpr size_t kStreamBlock = 32768;

[[noreturn]] void ThrowNoRoom() {
  throw Exception("ZLib error: target buffer may be too small");
}

[[noreturn]] void ThrowFailed() {
  throw Exception("Error");
}

void Check(int result) {
  if (result == Z_BUF_ERROR) ThrowNoRoom();
  if (result != Z_OK) ThrowFailed();
}

TZStream NewDeflater() {
  TZStream stream(new z_stream{}, {deflateEnd});
  if (deflateInit(stream.get(), Z_DEFAULT_COMPRESSION) != Z_OK) throw std::bad_alloc();
  return stream;
}

TZStream NewInflater() {
  TZStream stream(new z_stream{}, {inflateEnd});
  if (inflateInit(stream.get()) != Z_OK) throw std::bad_alloc();
  return stream;
}

struct TStep {
  int Result;
  size_t Written;
};

// One call of deflate or inflate. The input loses what zlib took.
TStep Step(int (&work)(z_stream*, int), z_stream& stream, TByteView& input, std::span<uint8_t> to, int flush) {
  stream.next_in = const_cast<Bytef*>(input.data());
  stream.avail_in = static_cast<uInt>(std::min<size_t>(input.size(), UINT_MAX));
  stream.next_out = to.data();
  stream.avail_out = static_cast<uInt>(std::min<size_t>(to.size(), UINT_MAX));
  const int result = work(&stream, stream.avail_in < input.size() ? Z_NO_FLUSH : flush);
  input = input.subspan(stream.next_in - input.data());
  return {result, static_cast<size_t>(stream.next_out - to.data())};
}

struct TInflated : TKvZCompression::TDecompressed {
  bool HasEnded;
};

TInflated Inflate(z_stream& stream, TByteView& data, std::span<uint8_t> to) {
  const size_t given = data.size();
  const auto [result, written] = Step(inflate, stream, data, to, Z_PARTIAL_FLUSH);
  if (result == Z_NEED_DICT) ThrowNoRoom();
  if (result < 0 && result != Z_BUF_ERROR) ThrowFailed();
  const bool isStuck = written == 0 && data.size() == given && (given > 0 || to.empty());
  if (isStuck) ThrowFailed();
  // zlib may have taken all the data and still hold output that found no room.
  const bool hasEnded = result == Z_STREAM_END;
  return {{written, data.empty() && (hasEnded || written < to.size())}, hasEnded};
}

}  // namespace

void TEndZStream::operator()(z_stream_s* stream) const {
  End(stream);
  delete stream;
}

size_t TCompressor::Compress(TByteView block, std::span<uint8_t> to) {
  if (stream_)
    deflateReset(stream_.get());
  else
    stream_ = NewDeflater();
  const auto [result, written] = Step(deflate, *stream_, block, to, Z_FINISH);
  return result == Z_STREAM_END ? written : 0;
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

size_t TKvZCompression::Compress(TByteView packet, std::span<uint8_t> to, bool flush) {
  TZStream stream = deflater_ ? std::move(deflater_) : NewDeflater();  // an error drops it
  const auto [result, written] = Step(deflate, *stream, packet, to, flush ? Z_PARTIAL_FLUSH : Z_NO_FLUSH);
  if (result < 0 && result != Z_BUF_ERROR) ThrowFailed();  // that one: there was nothing to do, as in an empty packet
  // Only room that is left over shows that the flush is complete.
  if (!packet.empty() || (flush && written == to.size())) ThrowNoRoom();
  deflater_ = std::move(stream);
  return written;
}

TKvZCompression::TDecompressed TKvZCompression::Decompress(TByteView& data, std::span<uint8_t> to) {
  TZStream stream = inflater_ ? std::move(inflater_) : NewInflater();  // an error drops it
  const TDecompressed done = Inflate(*stream, data, to);
  inflater_ = std::move(stream);
  return done;
}

void TKvZCompression::CompressStream(std::istream& from, const std::function<void(TByteView)>& onWriteData) {
  const TZStream stream = NewDeflater();
  TBytes input(kStreamBlock), output(kStreamBlock);
  TByteView rest;
  for (TStep step{}; step.Result != Z_STREAM_END;) {
    if (rest.empty()) rest = ReadBlock(from, input);
    step = Step(deflate, *stream, rest, output, rest.empty() ? Z_FINISH : Z_NO_FLUSH);
    if (step.Result < 0) ThrowFailed();
    if (step.Written > 0) onWriteData({output.data(), step.Written});
  }
}

void TKvZCompression::DecompressToStream(std::ostream& to,
                                         const std::function<size_t(std::span<uint8_t>)>& onReadData) {
  const TZStream stream = NewInflater();
  TBytes input(kStreamBlock), output(kStreamBlock);
  TInflated step{};
  while (const size_t count = onReadData(input)) {
    TByteView rest(input.data(), count);
    do {
      step = Inflate(*stream, rest, output);
      WriteBlock(to, {output.data(), step.Count});
    } while (!step.IsComplete);
  }
  if (!step.HasEnded) ThrowFailed();
}

}  // namespace kelvorn
