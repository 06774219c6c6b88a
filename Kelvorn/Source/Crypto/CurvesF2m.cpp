// Points over a binary field, after Lopez and Dahab: no division before the end.
#include "Crypto/CurvesBI.h"

namespace kelvorn {

// Adding is XOR in this field. The new Z is X^2 * Z^2, so infinity stays infinity, and a point
// with X zero doubles to it.
TKvECPointBI TKvECCryptographyF2m::DoublePoint(const TKvECPointBI& point) const {
  const TBigInteger xx = field_.ModSqr_GF2m(point.X);
  const TBigInteger zz = field_.ModSqr_GF2m(point.Z);
  const TBigInteger bzzzz = field_.ModMul_GF2m(b_, field_.ModSqr_GF2m(zz));
  const TBigInteger x = field_.ModSqr_GF2m(xx) ^ bzzzz;
  const TBigInteger z = field_.ModMul_GF2m(xx, zz);
  const TBigInteger sum = field_.ModMul_GF2m(a_, z) ^ field_.ModSqr_GF2m(point.Y) ^ bzzzz;
  return {x, field_.ModMul_GF2m(bzzzz, z) ^ field_.ModMul_GF2m(x, sum), z};
}

TKvECPointBI TKvECCryptographyF2m::AddPoints(const TKvECPointBI& a, const TKvECPointBI& b) const {
  // Infinity has to leave first: with X, Y and Z all zero, h and r would both vanish and the
  // answer would be 2b instead of b.
  if (a.Z.IsZero()) return b;
  const TBigInteger r = field_.ModMul_GF2m(field_.ModSqr_GF2m(a.Z), b.Y) ^ a.Y;
  const TBigInteger h = field_.ModMul_GF2m(a.Z, b.X) ^ a.X;
  // h compares the X coordinates and r the Y coordinates, brought to a common Z. Equal points need
  // doubling; if only X agrees, they are opposites and cancel out.
  if (h.IsZero()) return r.IsZero() ? DoublePoint(b) : TKvECPointBI{};
  const TBigInteger c = field_.ModMul_GF2m(a.Z, h);
  const TBigInteger z = field_.ModSqr_GF2m(c);
  const TBigInteger x =
      field_.ModSqr_GF2m(r) ^ field_.ModMul_GF2m(c, r ^ field_.ModSqr_GF2m(h) ^ field_.ModMul_GF2m(a_, c));
  const TBigInteger y = field_.ModMul_GF2m(x ^ field_.ModMul_GF2m(b.X, z), field_.ModMul_GF2m(c, r) ^ z);
  return {x, y ^ field_.ModMul_GF2m(b.X ^ b.Y, field_.ModSqr_GF2m(z)), z};
}

TKvECPointBI TKvECCryptographyF2m::NormalizePoint(const TKvECPointBI& point) const {
  const TBigInteger i = field_.ModInv_GF2m(point.Z);
  return {field_.ModMul_GF2m(point.X, i), field_.ModMul_GF2m(point.Y, field_.ModSqr_GF2m(i)), 1};
}

bool TKvECCryptographyF2m::IsPointOnCurve(const TBigInteger& x, const TBigInteger& y) const {
  // Horner's form of x^3 + ax^2 + xy + b + y^2, which is zero when both sides of the equation
  // agree.
  return (field_.ModMul_GF2m(field_.ModMul_GF2m(x ^ a_, x) ^ y, x) ^ b_ ^ field_.ModSqr_GF2m(y)).IsZero();
}

}  // namespace kelvorn
