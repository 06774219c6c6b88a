// Points over a binary field, after Lopez and Dahab: no division before the end.
#include "Crypto/CurvesBI.h"

namespace kelvorn {

TKvECPointBI TKvECCryptographyF2m::DoublePoint(const TKvECPointBI& point) const {
  const TBigInteger xx = field_.Sqr(point.X);
  const TBigInteger zz = field_.Sqr(point.Z);
  const TBigInteger bzzzz = field_.Mul(b_, field_.Sqr(zz));
  const TBigInteger x = field_.Sqr(xx) ^ bzzzz;
  const TBigInteger z = field_.Mul(xx, zz);
  const TBigInteger sum = field_.Mul(a_, z) ^ field_.Sqr(point.Y) ^ bzzzz;
  return {x, field_.Mul(bzzzz, z) ^ field_.Mul(x, sum), z};
}

TKvECPointBI TKvECCryptographyF2m::AddPoints(const TKvECPointBI& a, const TKvECPointBI& b) const {
  if (a.Z.IsZero()) return b;
  const TBigInteger r = field_.Mul(field_.Sqr(a.Z), b.Y) ^ a.Y;
  const TBigInteger h = field_.Mul(a.Z, b.X) ^ a.X;
  if (h.IsZero()) return r.IsZero() ? DoublePoint(b) : TKvECPointBI{};
  const TBigInteger c = field_.Mul(a.Z, h);
  const TBigInteger z = field_.Sqr(c);
  const TBigInteger x = field_.Sqr(r) ^ field_.Mul(c, r ^ field_.Sqr(h) ^ field_.Mul(a_, c));
  const TBigInteger y = field_.Mul(x ^ field_.Mul(b.X, z), field_.Mul(c, r) ^ z);
  return {x, y ^ field_.Mul(b.X ^ b.Y, field_.Sqr(z)), z};
}

TKvECPointBI TKvECCryptographyF2m::NormalizePoint(const TKvECPointBI& point) const {
  const TBigInteger i = field_.Inverse(point.Z);
  return {field_.Mul(point.X, i), field_.Mul(point.Y, field_.Sqr(i)), 1};
}

bool TKvECCryptographyF2m::IsPointOnCurve(const TBigInteger& x, const TBigInteger& y) const {
  return (field_.Mul(field_.Mul(x ^ a_, x) ^ y, x) ^ b_ ^ field_.Sqr(y)).IsZero();
}

}  // namespace kelvorn
