// The two hashes that authenticate encrypted messages. Both read a message as the coefficients of a polynomial and
// give its value at a secret point. Sent without a mask, that value would give the point away.
#pragma once

#include <array>

#include "Base/Bytes.h"
#include "Base/Secret.h"

namespace kelvorn {

class TPolynomialHash {
 public:
  static constexpr size_t kBlockSize = 16;

  virtual ~TPolynomialHash() = default;
  // Zeros fill up the last block.
  void Update(TByteView data);

 protected:
  virtual void AddBlock(const uint8_t* block) = 0;
};

// The hash of GCM (NIST SP 800-38D).
class TGHash final : public TPolynomialHash {
 public:
  explicit TGHash(const uint8_t* point);
  void GetValue(uint8_t* value) const;

 private:
  void AddBlock(const uint8_t* block) override;

  using TElement = unsigned __int128;
  TSecret<std::array<TElement, 16>> multiples_{};
  TElement value_ = 0;
};

// RFC 8439, for messages of whole blocks. The key has 32 bytes: the point, and what is added to the value.
class TPoly1305 final : public TPolynomialHash {
 public:
  explicit TPoly1305(const uint8_t* key);
  void GetValue(uint8_t* value) const;

 private:
  void AddBlock(const uint8_t* block) override;

  TSecret<std::array<uint64_t, 4>> key_;
  uint64_t value_[3] = {};
};

}  // namespace kelvorn
