/*
 * Wraps a hash so that each message is preceded by the padded key, and its digest is hashed once
 * more behind the key under another pad.
 */
#include "Crypto/HMAC.h"

#include <algorithm>

#include "Base/Errors.h"

namespace kelvorn {

// The key is padded to 64 bytes at least, also for MD2 with its short blocks.
THMAC::THMAC(std::unique_ptr<THashAlgorithm> hash, TByteView key)
    : THashAlgorithm(hash ? hash->HashSize() : 0, hash ? std::max<size_t>(hash->BlockSize(), 64) : 0),
      hash_(std::move(hash)) {
  if (!hash_) throw EKvError(seInvalidInputArgs);
  key_.resize(BlockSize());
  if (key.size() > BlockSize()) {
    hash_->Initialize();
    hash_->UpdateHash(key);
    hash_->FinishHash(key_.data());
  } else {
    // A shorter key leaves zeros behind it from the resize.
    std::copy(key.begin(), key.end(), key_.begin());
  }
  Initialize();
}

void THMAC::Initialize() {
  hash_->Initialize();
  FeedKey(0x36);
}

size_t THMAC::Finish(uint8_t* digest) {
  hash_->FinishHash(digest);
  // FinishHash has already begun a new message in hash_, so the outer key can follow at once,
  // while Hash() still holds the inner digest.
  FeedKey(0x5c);
  hash_->UpdateHash(hash_->Hash());
  hash_->FinishHash(digest);
  return hash_->Hash().size();
}

void THMAC::FeedKey(uint8_t pad) {
  for (uint8_t& byte : key_) byte ^= pad;
  hash_->UpdateHash(key_);
  for (uint8_t& byte : key_) byte ^= pad;
}

}  // namespace kelvorn
