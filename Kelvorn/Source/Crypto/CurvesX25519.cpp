/*
 * Key agreement and signatures on Curve25519, behind the interface of the other curves. Private
 * numbers become 32 secret bytes and points are checked for their length before either reaches the
 * X25519 or Ed25519 functions. The type given at construction decides only which kind of public
 * point CalcPublicPoint, and so GenerateKeyPair, makes.
 */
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
  // Words that the number lacks stay zero from the initialization above. More than four words
  // would run past the array, hence the limit of 256 bits.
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

bool TKvECCryptographyX25519::Equals(const TKvCustomECCryptography& other) const {
  // The type of the public point is not compared: objects for agreement and for signatures count
  // as equal.
  return dynamic_cast<const TKvECCryptographyX25519*>(&other) != nullptr;
}

TKvECData TKvECCryptographyX25519::GenerateKeyPair(IKvRandom* random) const {
  TSecret<TBytes32> bytes;
  TKvRandom::Random(bytes, random);
  const TBigInteger koef = TBigInteger::FromBytesLE(bytes);
  return {CalcPublicPoint(koef), koef};
}

TBytes TKvECCryptographyX25519::CalcPublicPoint(const TBigInteger& privateKoef) const {
  // This has to come first, because below everything but phPure takes the Ed25519 branch.
  if (preHashType_ == phCtx) throw EKvError(sePreHashTypeNotSupported);
  const TSecret<TBytes32> koef = PrivateBytes(privateKoef);
  return ToBytes(preHashType_ == phPure ? X25519ScalarMult(koef, kX25519BasePoint) : Ed25519CalcPublicKey(koef));
}

TBytes TKvECCryptographyX25519::MulPoint(TByteView point, const TBigInteger& koef) const {
  return ToBytes(X25519ScalarMult(PrivateBytes(koef), DecodePoint(point)));
}

TBytes TKvECCryptographyX25519::SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const {
  TBytes secret = MulPoint(peerPoint, privateKoef);
  // A product of zeros does not depend on the private number, so it must not pass as a shared
  // secret.
  if (EqualInConstantTime(secret, TBytes32{})) throw EKvError(sePointInfinitive);
  return secret;
}

TBytes TKvECCryptographyX25519::SignHash(TByteView message, const TKvECData& key, TKvECSignatureFormat) const {
  return ToBytes(Ed25519Sign(message, PrivateBytes(key.PrivateKoef), DecodePoint(key.PublicPoint)));
}

bool TKvECCryptographyX25519::VerifyHash(TByteView message, TByteView signature, TByteView publicPoint,
                                         TKvECSignatureFormat) const {
  return Ed25519Verify(message, signature, DecodePoint(publicPoint));
}

}  // namespace kelvorn
