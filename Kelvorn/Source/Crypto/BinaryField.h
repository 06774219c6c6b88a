// The fields GF(2^m) under the binary elliptic curves.
#pragma once

#include "Crypto/BigInteger.h"

namespace kelvorn {

// An element is a polynomial over one bit: bit i of the integer is the coefficient of x^i. Two are added with ^.
class TBinaryField {
 public:
  // The reduction polynomial has three or five terms, the last of them 1; others fail with seInvalidInputArgs.
  explicit TBinaryField(const TBigInteger& polynomial);

  TBigInteger Mod(const TBigInteger& a) const;
  TBigInteger Mul(const TBigInteger& a, const TBigInteger& b) const;
  TBigInteger Sqr(const TBigInteger& a) const;
  // Fails with seInvalidInputArgs for zero.
  TBigInteger Inverse(const TBigInteger& a) const;

 private:
  TBigInteger Reduce(TBigInteger::TWords words) const;

  TBigInteger polynomial_;
  std::vector<size_t> terms_;  // exponents, highest first
};

}  // namespace kelvorn
