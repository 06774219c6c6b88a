// Curve25519 among the named curves.
#pragma once

#include "Crypto/Curves.h"

namespace kelvorn {

// The public point of a new key pair serves either key agreement (X25519) or signatures (Ed25519), never both.
// Signatures with a context (phCtx) are not supported.
enum class TKvX25519PreHashType : uint8_t { phPure, phHash, phCtx };
using enum TKvX25519PreHashType;

// The private number holds 32 bytes, the first one lowest. Signatures are of the message itself, not of its hash, and
// have one format only.
class TKvECCryptographyX25519 final : public TKvCustomECCryptography {
 public:
  explicit TKvECCryptographyX25519(TKvX25519PreHashType preHashType) : preHashType_(preHashType) {}

  size_t BitCount() const override { return 256; }
  bool Equals(const TKvCustomECCryptography& other) const override;
  TKvECData GenerateKeyPair(IKvRandom* random = nullptr) const override;
  // Fails with sePreHashTypeNotSupported for phCtx.
  TBytes CalcPublicPoint(const TBigInteger& privateKoef) const;
  // The bare product: unlike SharedSecret it answers zeros for a point of small order.
  TBytes MulPoint(TByteView point, const TBigInteger& koef) const;
  TBytes SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const override;
  TBytes SignHash(TByteView message, const TKvECData& key, TKvECSignatureFormat format) const override;
  bool VerifyHash(TByteView message, TByteView signature, TByteView publicPoint,
                  TKvECSignatureFormat format) const override;

 private:
  const TKvX25519PreHashType preHashType_;
};

}  // namespace kelvorn
