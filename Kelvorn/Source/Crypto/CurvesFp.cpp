// Points over a prime field: IEEE 1363, A.10.
#include "Crypto/CurvesBI.h"

namespace kelvorn {

// On y^2 = x^3 + 2x + 2 modulo 17, doubling (5, 1, 1) gives slope 9, s = 3 and the result (7, 7,
// 2), which stands for the affine point (6, 3).
TKvECPointBI TKvECCryptographyFp::DoublePoint(const TKvECPointBI& point) const {
  const auto& [x, y, z] = point;
  const TBigInteger& p = modulus_;
  const TBigInteger yy = (y * y).Mod(p);
  const TBigInteger zz = (z * z).Mod(p);
  const TBigInteger slope = (3 * x * x + a_ * (zz * zz).Mod(p)).Mod(p);
  const TBigInteger s = (4 * x * yy).Mod(p);
  const TBigInteger doubledX = (slope * slope - 2 * s).Mod(p);
  return {doubledX, (slope * (s - doubledX) - 8 * yy * yy).Mod(p), (2 * y * z).Mod(p)};
}

TKvECPointBI TKvECCryptographyFp::AddPoints(const TKvECPointBI& a, const TKvECPointBI& b) const {
  if (a.Z.IsZero()) return b;
  const TBigInteger& p = modulus_;
  const TBigInteger zz = (a.Z * a.Z).Mod(p);
  const TBigInteger h = (b.X * zz - a.X).Mod(p);
  const TBigInteger r = (b.Y * (zz * a.Z).Mod(p) - a.Y).Mod(p);
  // Equal X. The general formula would give Z = 0 even for equal points, so those go to
  // DoublePoint; opposite points do sum to infinity.
  if (h.IsZero()) return r.IsZero() ? DoublePoint(b) : TKvECPointBI{};
  const TBigInteger hh = (h * h).Mod(p);
  const TBigInteger hhh = (hh * h).Mod(p);
  const TBigInteger v = (a.X * hh).Mod(p);
  const TBigInteger x = (r * r - hhh - 2 * v).Mod(p);
  return {x, (r * (v - x) - a.Y * hhh).Mod(p), (a.Z * h).Mod(p)};
}

TKvECPointBI TKvECCryptographyFp::NormalizePoint(const TKvECPointBI& point) const {
  // One inversion serves both coordinates: for (7, 7, 2) modulo 17, i is 9 and ii is 13, so X
  // becomes 91 mod 17 = 6.
  const TBigInteger i = point.Z.ModInverse(modulus_);
  const TBigInteger ii = (i * i).Mod(modulus_);
  return {(point.X * ii).Mod(modulus_), (point.Y * ii * i).Mod(modulus_), 1};
}

bool TKvECCryptographyFp::IsPointOnCurve(const TBigInteger& x, const TBigInteger& y) const {
  return ((x * x + a_) * x + b_ - y * y).Mod(modulus_).IsZero();
}

}  // namespace kelvorn
