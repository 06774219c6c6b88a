// Blocks of bytes in zlib's format.
#pragma once

#include <memory>

#include "Base/Bytes.h"

struct z_stream_s;

namespace kelvorn {

// Keeps zlib's tables from block to block: setting them up costs far more than compressing a short one. For one
// thread at a time.
class TCompressor {
 public:
  // Returns the compressed size, or 0 when the result does not fit. Offer less room than the block has, and 0 means
  // that compression does not pay.
  size_t Compress(TByteView block, std::span<uint8_t> to);

 private:
  struct TEnd {
    void operator()(z_stream_s* stream) const;
  };
  std::unique_ptr<z_stream_s, TEnd> stream_;
};

// `to` has the size of the original block, which the caller knows. False when the data is damaged or has another
// size.
bool Uncompress(TByteView data, std::span<uint8_t> to);

// For one block alone. They answer the size of the result, and raise an error when it does not fit or the data is
// damaged.
size_t CompressBlock(TByteView block, std::span<uint8_t> to);
size_t UncompressBlock(TByteView data, std::span<uint8_t> to);

}  // namespace kelvorn
