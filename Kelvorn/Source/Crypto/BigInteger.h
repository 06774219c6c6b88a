// Integers of any size, signed, with the number theory of public-key cryptography.
#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "Base/Bytes.h"
#include "Base/Secret.h"

namespace kelvorn {

class TBigInteger {
 public:
  // A magnitude, least significant word first. Most are keys or follow from one, so they are cleared when they go.
  using TWords = std::vector<uint64_t, TWipingAllocator<uint64_t>>;

  TBigInteger() = default;
  template <std::integral T>
  TBigInteger(T value) : negative_(std::is_signed_v<T> && value < T{0}) {
    if (value != 0) words_.push_back(negative_ ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value));
  }
  explicit TBigInteger(TWords magnitude, bool negative = false);
  // Digits 0 to 9 and A to Z in either case, behind an optional "-", with blanks around them.
  TBigInteger(std::string_view text, int radix);

  // Bytes are always an unsigned magnitude, without a sign byte.
  static TBigInteger FromBytes(TByteView bigEndian);
  static TBigInteger FromBytesLE(TByteView littleEndian);
  // As few bytes as hold the value, one for zero; or exactly `count`, filled up with zeros in front.
  // Fails for a negative value and for one that needs more than `count`.
  TBytes GetBytes() const;
  TBytes GetBytes(size_t count) const;
  TBytes GetBytesLE() const;

  const TWords& Words() const { return words_; }
  // The lowest 64 bits; of a negative value in two's complement, as a cast to int64_t wants them.
  uint64_t LongValue() const;
  std::string ToString(int radix = 10) const;

  bool IsZero() const { return words_.empty(); }
  bool IsNegative() const { return negative_; }
  bool IsOdd() const { return !words_.empty() && (words_[0] & 1) != 0; }

  bool operator==(const TBigInteger&) const = default;
  std::strong_ordering operator<=>(const TBigInteger& other) const;

  TBigInteger operator-() const { return TBigInteger(words_, !negative_); }
  TBigInteger Abs() const { return TBigInteger(words_); }
  friend TBigInteger operator+(const TBigInteger& a, const TBigInteger& b) { return Sum(a, b, b.negative_); }
  friend TBigInteger operator-(const TBigInteger& a, const TBigInteger& b) { return Sum(a, b, !b.negative_); }
  friend TBigInteger operator*(const TBigInteger& a, const TBigInteger& b);
  // Rounds toward zero. Like every division here, fails with seInvalidInputArgs when the divisor is zero.
  friend TBigInteger operator/(const TBigInteger& a, const TBigInteger& b);
  // The remainder in [0, |modulus|), whatever the signs.
  TBigInteger Mod(const TBigInteger& modulus) const;

  // These take a negative value in two's complement, over the 32-bit words of the longer one, and are never
  // negative themselves: -1 | 0 is 0xFFFFFFFF.
  friend TBigInteger operator&(const TBigInteger& a, const TBigInteger& b);
  friend TBigInteger operator|(const TBigInteger& a, const TBigInteger& b);
  friend TBigInteger operator^(const TBigInteger& a, const TBigInteger& b);
  // Shifts move the magnitude and keep the sign.
  TBigInteger operator<<(size_t bits) const;
  TBigInteger operator>>(size_t bits) const;
  // The significant bits of a value that is not negative.
  size_t BitCount() const;
  bool GetBit(size_t bit) const { return bit / 64 < words_.size() && (words_[bit / 64] >> bit % 64 & 1) != 0; }
  void SetBit(size_t bit);

  // this^exponent mod |modulus|, for a base and an exponent that are not negative.
  TBigInteger ModPow(const TBigInteger& exponent, const TBigInteger& modulus) const;
  // The x in [0, |modulus|) with this * x = 1 (mod modulus). Fails with seValueHasNoInverse when there is none.
  TBigInteger ModInverse(const TBigInteger& modulus) const;

 private:
  static TBigInteger Sum(const TBigInteger& a, const TBigInteger& b, bool bNegative);

  TWords words_;  // without zero words at the top; empty for zero
  bool negative_ = false;
};

// The greatest common divisor of |a| and |b|.
TBigInteger Gcd(TBigInteger a, TBigInteger b);

}  // namespace kelvorn
