#include "Crypto/CurvesX25519.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Crypto/Curve25519.h"
#include "Crypto/Random.h"

namespace kelvorn {

namespace {

struct TPrivateBytes {
  TPrivateBytes() { TKvRandom::Random(bytes); }
  explicit TPrivateBytes(const TBigInteger& koef) {
    if (koef.BitCount() > 256) throw EKvError(seInvalidInputArgs);
    for (size_t i = 0; i < koef.Words().size(); ++i) Store<uint64_t>(&bytes[i * 8], koef.Words()[i]);
  }
  ~TPrivateBytes() { explicit_bzero(bytes.data(), bytes.size()); }

  TBytes32 bytes{};
};

TBytes32 DecodePoint(TByteView octets) {
  TBytes32 point;
  if (octets.size() != point.size()) throw EKvError(seWrongECPointFormat);
  std::ranges::copy(octets, point.begin());
  return point;
}

template <size_t kSize>
TBytes ToBytes(const std::array<uint8_t, kSize>& bytes) {
  return {bytes.begin(), bytes.end()};
}

}  // namespace

TKvECData TKvECCryptographyX25519::GenerateKeyPair() const {
  const TPrivateBytes koef;
  const TBytes32 point =
      preHashType_ == phPure ? X25519ScalarMult(koef.bytes, kX25519BasePoint) : Ed25519CalcPublicKey(koef.bytes);
  return {ToBytes(point), TBigInteger::FromBytesLE(koef.bytes)};
}

TBytes TKvECCryptographyX25519::SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const {
  const TBytes32 secret = X25519ScalarMult(TPrivateBytes(privateKoef).bytes, DecodePoint(peerPoint));
  if (secret == TBytes32{}) throw EKvError(sePointInfinitive);
  return ToBytes(secret);
}

TBytes TKvECCryptographyX25519::SignHash(TByteView message, const TKvECData& key, TKvECSignatureFormat) const {
  return ToBytes(Ed25519Sign(message, TPrivateBytes(key.PrivateKoef).bytes, DecodePoint(key.PublicPoint)));
}

bool TKvECCryptographyX25519::VerifyHash(TByteView message, TByteView signature, TByteView publicPoint,
                                         TKvECSignatureFormat) const {
  return Ed25519Verify(message, signature, DecodePoint(publicPoint));
}

}  // namespace kelvorn
