/*
 * Buffers messages into blocks and ends them, leaving the compression and the final padding to the
 * derived classes.
 */
#include "Crypto/Hash.h"

#include <algorithm>

#include "Crypto/ByteHelpers.h"

namespace kelvorn {

TByteView THashAlgorithm::EndMessage() {
  lastDigestSize_ = Finish(lastDigest_.data());
  // Finish has to run first, since this resets the state for the next message; the stored digest
  // survives it.
  Initialize();
  return Hash();
}

void THashAlgorithm::FinishHash(uint8_t* digest) {
  std::ranges::copy(EndMessage(), digest);
}

TBytes THashAlgorithm::FinishHash() {
  return ToBytes(EndMessage());
}

TBytes THashAlgorithm::ComputeHash(TByteView message) {
  UpdateHash(message);
  return FinishHash();
}

size_t THashAlgorithm::TransformBlock(TByteView data, std::span<uint8_t> output) {
  UpdateHash(CopyBlock(data, output));
  return data.size();
}

void TBlockHash::Initialize() {
  messageSize_ = 0;
  buffered_ = 0;
}

void TBlockHash::UpdateHash(TByteView data) {
  messageSize_ += data.size();
  if (buffered_ + data.size() > BlockSize()) {
    if (buffered_ > 0) {
      const size_t room = BlockSize() - buffered_;
      std::copy_n(data.begin(), room, buffer_.begin() + buffered_);
      Compress(buffer_.data(), 1);
      data = data.subspan(room);
      buffered_ = 0;
    }
    // At least one byte is left here, and the - 1 holds back a full last block: 128 bytes in
    // blocks of 64 compress one and buffer 64.
    const size_t blocks = (data.size() - 1) / BlockSize();
    Compress(data.data(), blocks);
    data = data.subspan(blocks * BlockSize());
  }
  std::copy(data.begin(), data.end(), buffer_.begin() + buffered_);
  buffered_ += data.size();
}

}  // namespace kelvorn
