// The curves over big integers: the formulas of prime and of binary fields, and what rests on them.
#pragma once

#include "Crypto/BinaryField.h"
#include "Crypto/Curves.h"

namespace kelvorn {

// Z is 1 for a point in affine coordinates and 0 for the point at infinity. Other values occur only between the steps
// of a multiplication, in the projective coordinates of the curve's class.
struct TKvECPointBI {
  TBigInteger X, Y, Z;

  bool operator==(const TKvECPointBI&) const = default;
};

// A curve by its numbers, as keys may spell it out. Seed and cofactor are only kept, and may be missing.
struct TKvECExplicitParameters {
  TBigInteger p, a, b, Gx, Gy, n;
  TBytes Seed = {};
  int64_t Cofactor = 0;
};

class TKvECCryptographyBI : public TKvCustomECCryptography {
 public:
  size_t BitCount() const override { return modulus_.BitCount(); }
  const TKvECPointBI& BasePoint() const { return base_; }
  const TBigInteger& Order() const { return order_; }
  const TBytes& Seed() const { return seed_; }
  int64_t Cofactor() const { return cofactor_; }
  bool IsNamed() const override { return isNamed_; }
  bool Equals(const TKvCustomECCryptography& other) const override;

  TKvECData GenerateKeyPair(IKvRandom* random = nullptr) const override;
  TBytes SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const override;
  TBytes SignHash(TByteView hash, const TKvECData& key, TKvECSignatureFormat format) const override;
  bool VerifyHash(TByteView hash, TByteView signature, TByteView publicPoint,
                  TKvECSignatureFormat format) const override;

  // koef * point, both and the result in affine coordinates. Fails with sePointInfinitive for the point at infinity.
  TKvECPointBI MulPoint(const TKvECPointBI& point, const TBigInteger& koef) const;

  // The uncompressed form of SEC 1: 4, X, Y; a single 0 is the point at infinity. Compressed points are not read.
  TKvECPointBI DecodePointFromOctetString(TByteView octets) const;
  TBytes EncodePointToOctetString(const TKvECPointBI& point) const;

 protected:
  explicit TKvECCryptographyBI(const TKvECParameters& parameters);
  // Fails with seECCryptographyNotInitialized without a modulus or an order.
  explicit TKvECCryptographyBI(const TKvECExplicitParameters& parameters);

  virtual TKvECPointBI DoublePoint(const TKvECPointBI& point) const = 0;
  // The second point is affine.
  virtual TKvECPointBI AddPoints(const TKvECPointBI& a, const TKvECPointBI& b) const = 0;
  // The affine X and Y of a point that is not at infinity.
  virtual TKvECPointBI NormalizePoint(const TKvECPointBI& point) const = 0;
  virtual bool IsPointOnCurve(const TBigInteger& x, const TBigInteger& y) const = 0;

  const TBigInteger modulus_, a_, b_;

 private:
  TKvECPointBI Multiply(const TKvECPointBI& point, const TBigInteger& koef) const;
  TBigInteger HashToNumber(TByteView hash) const;

  const TBigInteger order_;
  const TKvECPointBI base_;
  const TBytes seed_;
  const int64_t cofactor_ = 0;
  const bool isNamed_ = false;
};

// y^2 = x^3 + ax + b over the integers modulo a prime. (X, Y, Z) stands for (X/Z^2, Y/Z^3).
class TKvECCryptographyFp final : public TKvECCryptographyBI {
 public:
  explicit TKvECCryptographyFp(const TKvECParameters& parameters) : TKvECCryptographyBI(parameters) {}
  explicit TKvECCryptographyFp(const TKvECExplicitParameters& parameters) : TKvECCryptographyBI(parameters) {}

 private:
  TKvECPointBI DoublePoint(const TKvECPointBI& point) const override;
  TKvECPointBI AddPoints(const TKvECPointBI& a, const TKvECPointBI& b) const override;
  TKvECPointBI NormalizePoint(const TKvECPointBI& point) const override;
  bool IsPointOnCurve(const TBigInteger& x, const TBigInteger& y) const override;
};

// y^2 + xy = x^3 + ax^2 + b over a binary field. (X, Y, Z) stands for (X/Z, Y/Z^2).
class TKvECCryptographyF2m final : public TKvECCryptographyBI {
 public:
  explicit TKvECCryptographyF2m(const TKvECParameters& parameters)
      : TKvECCryptographyBI(parameters), field_(modulus_) {}
  explicit TKvECCryptographyF2m(const TKvECExplicitParameters& parameters)
      : TKvECCryptographyBI(parameters), field_(modulus_) {}

 private:
  TKvECPointBI DoublePoint(const TKvECPointBI& point) const override;
  TKvECPointBI AddPoints(const TKvECPointBI& a, const TKvECPointBI& b) const override;
  TKvECPointBI NormalizePoint(const TKvECPointBI& point) const override;
  bool IsPointOnCurve(const TBigInteger& x, const TBigInteger& y) const override;

  const TBinaryField field_;
};

}  // namespace kelvorn
