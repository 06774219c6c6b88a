// Keyed digests over any hash function (RFC 2104).
#pragma once

#include <memory>

#include "Base/Secret.h"
#include "Crypto/Hash.h"

namespace kelvorn {

class THMAC final : public THashAlgorithm {
 public:
  THMAC(std::unique_ptr<THashAlgorithm> hash, TByteView key);

  void Initialize() override;
  void UpdateHash(TByteView data) override { hash_->UpdateHash(data); }

 private:
  size_t Finish(uint8_t* digest) override;
  // Feeds the key, each byte changed by `pad`.
  void FeedKey(uint8_t pad);

  std::unique_ptr<THashAlgorithm> hash_;
  TSecretBytes key_;  // as long as a block
};

}  // namespace kelvorn
