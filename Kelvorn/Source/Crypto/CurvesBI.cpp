/*
 * Curve arithmetic shared by prime and binary fields: multiplying points, reading and writing them
 * as octets, making key pairs and agreeing on secrets. Derived classes supply the field's formulas
 * through virtual methods. A peer's octets are decoded and checked, multiplied in projective
 * coordinates, and made affine again by MulPoint before a coordinate is written out.
 */
#include "Crypto/CurvesBI.h"

#include <typeinfo>

#include "Base/Errors.h"
#include "Crypto/Primes.h"

namespace kelvorn {

TKvECCryptographyBI::TKvECCryptographyBI(const TKvECParameters& parameters)
    : modulus_(parameters.p, 16),
      a_(parameters.a, 16),
      b_(parameters.b, 16),
      order_(parameters.n, 16),
      base_{TBigInteger(parameters.Gx, 16), TBigInteger(parameters.Gy, 16), 1},
      isNamed_(true) {}

TKvECCryptographyBI::TKvECCryptographyBI(const TKvECExplicitParameters& parameters)
    : modulus_(parameters.p),
      a_(parameters.a),
      b_(parameters.b),
      order_(parameters.n),
      base_{parameters.Gx, parameters.Gy, 1},
      seed_(parameters.Seed),
      cofactor_(parameters.Cofactor) {
  if (modulus_ < 2 || order_ < 2) throw EKvError(seECCryptographyNotInitialized);
}

bool TKvECCryptographyBI::Equals(const TKvCustomECCryptography& other) const {
  // The types must match first, for the cast and because equal numbers over different kinds of
  // field are different curves. Name, seed and cofactor do not count.
  if (typeid(*this) != typeid(other)) return false;
  const auto& curve = static_cast<const TKvECCryptographyBI&>(other);
  return modulus_ == curve.modulus_ && a_ == curve.a_ && b_ == curve.b_ && order_ == curve.order_ &&
         base_ == curve.base_;
}

TKvECPointBI TKvECCryptographyBI::Multiply(const TKvECPointBI& point, const TBigInteger& koef) const {
  // AddPoints takes its second point as affine, so another Z would give a wrong sum. Infinity is
  // refused here too.
  if (point.Z != 1) throw EKvError(seInvalidInputArgs);
  TKvECPointBI product;
  // From the top bit down, double, then add where the bit is set: for 5, binary 101, the product
  // runs P, 2P, 4P, 5P.
  for (size_t bit = koef.BitCount(); bit-- > 0;) {
    product = DoublePoint(product);
    if (koef.GetBit(bit)) product = AddPoints(product, point);
  }
  return product;
}

TKvECPointBI TKvECCryptographyBI::MulPoint(const TKvECPointBI& point, const TBigInteger& koef) const {
  const TKvECPointBI product = Multiply(point, koef);
  if (product.Z.IsZero()) throw EKvError(sePointInfinitive);
  return NormalizePoint(product);
}

TKvECPointBI TKvECCryptographyBI::DecodePointFromOctetString(TByteView octets) const {
  if (octets.size() == 1 && octets[0] == 0) return {};
  const size_t size = Size();
  if (octets.size() != 2 * size + 1 || octets[0] != 4) throw EKvError(seWrongECPointFormat);
  TKvECPointBI point{TBigInteger::FromBytes(octets.subspan(1, size)), TBigInteger::FromBytes(octets.last(size)), 1};
  // The prime field's formulas for doubling and adding never use b, so a point off the curve would
  // be multiplied on another curve unnoticed.
  if (!IsPointOnCurve(point.X, point.Y)) throw EKvError(seWrongECPointFormat);
  return point;
}

TBytes TKvECCryptographyBI::EncodePointToOctetString(const TKvECPointBI& point) const {
  if (point.Z.IsZero()) return {0};
  TBytes octets = {4};
  for (const TBigInteger* coordinate : {&point.X, &point.Y}) {
    // The fixed width keeps leading zeros, without which the decoder could not tell X from Y.
    const TBytes bytes = coordinate->GetBytes(Size());
    octets.insert(octets.end(), bytes.begin(), bytes.end());
  }
  return octets;
}

TKvECData TKvECCryptographyBI::GenerateKeyPair(IKvRandom* random) const {
  const TBigInteger koef = RandomBelow(order_, random);
  const TKvECPointBI point = MulPoint(base_, koef);
  if (!IsPointOnCurve(point.X, point.Y)) throw EKvError(seWrongEllipticCurvesParameters);
  return {EncodePointToOctetString(point), koef};
}

TBytes TKvECCryptographyBI::SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const {
  return MulPoint(DecodePointFromOctetString(peerPoint), privateKoef).X.GetBytes(Size());
}

}  // namespace kelvorn
