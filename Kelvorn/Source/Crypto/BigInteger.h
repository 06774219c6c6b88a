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
  // Writes GetBytesLE() to the start of `dest`, which must have room, and answers how many they are.
  static size_t PutBigIntegerLE(const TBigInteger& value, std::span<uint8_t> dest);
  // The same number as GetBytes() has it; no bytes for none.
  static TBytes GetBigIntegerLE(TByteView littleEndian);

  const TWords& Words() const { return words_; }
  // 32-bit words of a magnitude, the most significant first.
  static TBigInteger FromData(std::span<const uint32_t> words);
  // 32-bit words, the least significant first: one for zero, and otherwise the fewest whose last is not zero. A
  // negative value is in two's complement, without the ones that go on above it: -1 is the one word 0xFFFFFFFF.
  std::vector<uint32_t> GetData() const;
  // The first of these words, and the first two.
  uint32_t IntValue() const { return static_cast<uint32_t>(LongValue()); }
  uint64_t LongValue() const;
  std::string ToString(int radix = 10) const;

  bool IsZero() const { return words_.empty(); }
  bool IsNegative() const { return negative_; }
  bool IsNegativeOrZero() const { return negative_ || IsZero(); }
  bool IsOdd() const { return !words_.empty() && (words_[0] & 1) != 0; }

  bool operator==(const TBigInteger& other) const { return negative_ == other.negative_ && words_ == other.words_; }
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

  // These work on the words of GetData() and are never negative: -1 | 0 is 0xFFFFFFFF. For & and |, the ones of a
  // negative value go on as far as the other has words.
  friend TBigInteger operator&(const TBigInteger& a, const TBigInteger& b);
  friend TBigInteger operator|(const TBigInteger& a, const TBigInteger& b);
  friend TBigInteger operator^(const TBigInteger& a, const TBigInteger& b);
  // Shifts move the magnitude and keep the sign.
  TBigInteger operator<<(size_t bits) const;
  TBigInteger operator>>(size_t bits) const;
  // The significant bits of a value that is not negative.
  size_t BitCount() const;
  // These two count the bits of GetData().
  bool GetBit(size_t bit) const;
  void SetBit(size_t bit);

  // Makes this positive value a modulus for the two operations below, until it is changed. Threads may then share it.
  void PrepareForBarrettReduction();
  // The remainder as Mod gives it, found by multiplying. Both fail with seInvalidInputArgs for an unprepared modulus.
  TBigInteger BarrettReduction(const TBigInteger& modulus) const;
  TBigInteger ModMul(const TBigInteger& factor, const TBigInteger& modulus) const;

  // this^exponent mod |modulus|, for a base and an exponent that are not negative.
  TBigInteger ModPow(const TBigInteger& exponent, const TBigInteger& modulus) const;
  // The x in [0, |modulus|) with this * x = 1 (mod modulus). Fails with seValueHasNoInverse when there is none.
  TBigInteger ModInverse(const TBigInteger& modulus) const;

 private:
  static TBigInteger Sum(const TBigInteger& a, const TBigInteger& b, bool bNegative);

  TWords words_;  // without zero words at the top; empty for zero
  bool negative_ = false;
  TWords barrettConstant_;  // 2^(128 * words) / this; empty unless prepared
};

// The greatest common divisor of |a| and |b|.
TBigInteger Gcd(TBigInteger a, TBigInteger b);

}  // namespace kelvorn
