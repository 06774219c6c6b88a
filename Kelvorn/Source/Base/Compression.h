// Blocks and streams of bytes in zlib's format.
#pragma once

#include <functional>
#include <iosfwd>
#include <memory>

#include "Base/Bytes.h"

struct z_stream_s;

namespace kelvorn {

struct TEndZStream {
  int (*End)(z_stream_s*);
  void operator()(z_stream_s* stream) const;
};
using TZStream = std::unique_ptr<z_stream_s, TEndZStream>;

// Keeps zlib's tables from block to block: setting them up costs far more than compressing a short one. For one
// thread at a time.
class TCompressor {
 public:
  // Returns the compressed size, or 0 when the result does not fit. Offer less room than the block has, and 0 means
  // that compression does not pay.
  size_t Compress(TByteView block, std::span<uint8_t> to);

 private:
  TZStream stream_;
};

// `to` has the size of the original block, which the caller knows. False when the data is damaged or has another
// size.
bool Uncompress(TByteView data, std::span<uint8_t> to);

// For one block alone. They answer the size of the result, and raise an error when it does not fit or the data is
// damaged.
size_t CompressBlock(TByteView block, std::span<uint8_t> to);
size_t UncompressBlock(TByteView data, std::span<uint8_t> to);

// One stream in each direction that goes on from packet to packet, so that a packet can refer to those before it.
// After an error that direction begins a new stream. For one thread at a time.
class TKvZCompression {
 public:
  // Answers the size of the result. With `flush` the other side can restore all that was given so far; the room must
  // then be larger than the result.
  size_t Compress(TByteView packet, std::span<uint8_t> to, bool flush);

  struct TDecompressed {
    size_t Count;     // bytes written
    bool IsComplete;  // if not, call again with what is left of the data, even when that is nothing
  };
  // The data loses what was taken from it.
  TDecompressed Decompress(TByteView& data, std::span<uint8_t> to);

  // Each of these works on one whole stream of its own. `onReadData` fills the room that it is given, as far as it
  // can, and answers 0 at the end. A stream that is cut, or has bytes behind its end, is an error.
  static void CompressStream(std::istream& from, const std::function<void(TByteView)>& onWriteData);
  static void DecompressToStream(std::ostream& to, const std::function<size_t(std::span<uint8_t>)>& onReadData);

 private:
  TZStream deflater_, inflater_;
};

}  // namespace kelvorn
