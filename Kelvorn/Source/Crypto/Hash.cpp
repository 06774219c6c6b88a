#include "Crypto/Hash.h"

namespace kelvorn {

void THashAlgorithm::FinishHash(uint8_t* digest) {
  Finish(digest);
  Initialize();
}

TBytes THashAlgorithm::FinishHash() {
  TBytes digest(hashSize_);
  FinishHash(digest.data());
  return digest;
}

TBytes THashAlgorithm::ComputeHash(TByteView message) {
  UpdateHash(message);
  return FinishHash();
}

// The buffer may still hold a password or a key.
TBlockHash::~TBlockHash() {
  explicit_bzero(buffer_, sizeof buffer_);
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
      std::memcpy(buffer_ + buffered_, data.data(), room);
      Compress(buffer_, 1);
      data = data.subspan(room);
      buffered_ = 0;
    }
    const size_t blocks = (data.size() - 1) / BlockSize();
    Compress(data.data(), blocks);
    data = data.subspan(blocks * BlockSize());
  }
  std::copy(data.begin(), data.end(), buffer_ + buffered_);
  buffered_ += data.size();
}

}  // namespace kelvorn
