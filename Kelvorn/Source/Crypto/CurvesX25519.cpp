#include "Crypto/CurvesX25519.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Crypto/Curve25519.h"
#include "Crypto/Random.h"

namespace kelvorn {
namespace {

TSecret<TBytes32> PrivateBytes(const TBigInteger& koef) {
  if (koef.BitCount() > 256) throw EKvError(seInvalidInputArgs);
  TSecret<TBytes32> bytes{};
  for (size_t i = 0; i < koef.Words().size(); ++i) Store<uint64_t>(&bytes[i * 8], koef.Words()[i]);
  return bytes;
}

TBytes32 DecodePoint(TByteView octets) {
  TBytes32 point;
  if (octets.size() != point.size()) throw EKvError(seWrongECPointFormat);
  std::ranges::copy(octets, point.begin());
  return point;
}

}  // namespace

TKvECData TKvECCryptographyX25519::GenerateKeyPair() const {
  TSecret<TBytes32> koef;
  TKvRandom::Random(koef);
  const TBytes32 point =
      preHashType_ == phPure ? X25519ScalarMult(koef, kX25519BasePoint) : Ed25519CalcPublicKey(koef);
  return {ToBytes(point), TBigInteger::FromBytesLE(koef)};
}

TBytes TKvECCryptographyX25519::SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const {
  const TBytes32 secret = X25519ScalarMult(PrivateBytes(privateKoef), DecodePoint(peerPoint));
  if (secret == TBytes32{}) throw EKvError(sePointInfinitive);
  return ToBytes(secret);
}

TBytes TKvECCryptographyX25519::SignHash(TByteView message, const TKvECData& key, TKvECSignatureFormat) const {
  return ToBytes(Ed25519Sign(message, PrivateBytes(key.PrivateKoef), DecodePoint(key.PublicPoint)));
}

bool TKvECCryptographyX25519::VerifyHash(TByteView message, TByteView signature, TByteView publicPoint,
                                         TKvECSignatureFormat) const {
  return Ed25519Verify(message, signature, DecodePoint(publicPoint));
}

}  // namespace kelvorn
