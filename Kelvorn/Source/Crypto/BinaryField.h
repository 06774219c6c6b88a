// The fields GF(2^m) under the binary elliptic curves.
#pragma once

#include "Crypto/BigInteger.h"

namespace kelvorn {

// An element is a polynomial over one bit: bit i of the integer is the coefficient of x^i. Two are added with ^.
class TBinaryField {
 public:
  // The reduction polynomial has three or five terms, the last of them 1; others fail with seInvalidInputArgs.
  explicit TBinaryField(const TBigInteger& polynomial);

  // The exponents of its terms, the highest first.
  const std::vector<size_t>& GetSetBitsArray() const { return terms_; }

  TBigInteger Mod_GF2m(const TBigInteger& a) const;
  TBigInteger ModMul_GF2m(const TBigInteger& a, const TBigInteger& b) const;
  TBigInteger ModSqr_GF2m(const TBigInteger& a) const;
  // Both fail with seInvalidInputArgs for a divisor that is zero, or shares a factor with a reducible polynomial.
  TBigInteger ModInv_GF2m(const TBigInteger& a) const;
  TBigInteger ModDiv_GF2m(const TBigInteger& a, const TBigInteger& b) const { return ModMul_GF2m(a, ModInv_GF2m(b)); }

 private:
  TBigInteger Reduce(TBigInteger::TWords words) const;

  TBigInteger polynomial_;
  std::vector<size_t> terms_;
};

}  // namespace kelvorn
