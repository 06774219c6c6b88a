// Blocks of bytes in zlib's format.
#pragma once

#include <memory>

#include "Base/Bytes.h"

struct z_stream_s;

namespace kelvorn {

// Sets up zlib's tables once for many blocks, which costs far more than to compress a short one. Belongs to one
// thread at a time.
class TCompressor {
 public:
  // Answers the compressed size; 0 when the room does not suffice. With room for less than the block itself, blocks
  // that would not shrink are told that way.
  size_t Compress(TByteView block, std::span<uint8_t> to);

 private:
  struct TEnd {
    void operator()(z_stream_s* stream) const;
  };
  std::unique_ptr<z_stream_s, TEnd> stream_;
};

// False unless the data is whole and sound and fills the room exactly: the uncompressed size is known beforehand.
bool Uncompress(TByteView data, std::span<uint8_t> to);

}  // namespace kelvorn
