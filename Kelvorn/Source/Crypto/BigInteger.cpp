/*
 * Does arithmetic on a sign and a magnitude of 64-bit words. The free functions work on bare
 * magnitudes and may leave zero words on top; the constructor that takes a magnitude drops them,
 * and comparisons and BitCount rely on that. Long division underlies Mod, and through it ModPow,
 * ModInverse and Gcd, while BarrettReduction multiplies instead, once PrepareForBarrettReduction
 * has stored a constant in the modulus. Two's complement is made only when the bits of a negative
 * value are asked for.
 */
#include "Crypto/BigInteger.h"

#include <algorithm>
#include <bit>
#include <functional>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Crypto/ByteHelpers.h"

namespace kelvorn {
namespace {

using TWords = TBigInteger::TWords;
using TDoubleWord = unsigned __int128;

void DropTopZeros(TWords& words) {
  while (!words.empty() && words.back() == 0) words.pop_back();
}

// The longer magnitude counts as the greater, which holds only when neither has zero words on top.
std::strong_ordering Compare(const TWords& a, const TWords& b) {
  if (a.size() != b.size()) return a.size() <=> b.size();
  return std::lexicographical_compare_three_way(a.rbegin(), a.rend(), b.rbegin(), b.rend());
}

TWords Add(TWords a, const TWords& b) {
  a.resize(std::max(a.size(), b.size()) + 1);
  TDoubleWord carry = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    carry += a[i];
    if (i < b.size()) carry += b[i];
    a[i] = static_cast<uint64_t>(carry);
    carry >>= 64;
  }
  return a;
}

// For a >= b.
TWords Subtract(TWords a, const TWords& b) {
  bool borrow = false;
  for (size_t i = 0; i < b.size() || borrow; ++i) {
    // The sum needs the wider type: a word of ones plus the borrow is 2^64, which takes nothing
    // from a[i] but keeps the borrow. As a >= b, the borrow ends within a.
    const TDoubleWord taken = TDoubleWord{i < b.size() ? b[i] : 0} + borrow;
    borrow = a[i] < taken;
    a[i] -= static_cast<uint64_t>(taken);
  }
  return a;
}

// words := words * factor + addend
void MultiplyByWord(TWords& words, uint64_t factor, uint64_t addend) {
  TDoubleWord carry = addend;
  for (uint64_t& word : words) {
    // Cannot overflow: (2^64 - 1)^2 plus a carry of at most 2^64 - 1 stays below 2^128.
    carry += TDoubleWord{word} * factor;
    word = static_cast<uint64_t>(carry);
    carry >>= 64;
  }
  if (carry != 0) words.push_back(static_cast<uint64_t>(carry));
}

// Leaves the quotient in `words`, returns the remainder.
uint64_t DivideByWord(TWords& words, uint64_t divisor) {
  uint64_t rest = 0;
  for (size_t i = words.size(); i-- > 0;) {
    // The rest is below the divisor, so each quotient fits one word.
    const TDoubleWord part = TDoubleWord{rest} << 64 | words[i];
    words[i] = static_cast<uint64_t>(part / divisor);
    rest = static_cast<uint64_t>(part) - words[i] * divisor;
  }
  DropTopZeros(words);
  return rest;
}

TWords ShiftLeft(const TWords& words, size_t bits) {
  // The additional word is there even when nothing moves into it; Divide counts on it for its
  // first digit.
  TWords shifted(words.size() + bits / 64 + 1);
  for (size_t i = 0; i < words.size(); ++i) {
    const TDoubleWord moved = TDoubleWord{words[i]} << bits % 64;
    shifted[i + bits / 64] |= static_cast<uint64_t>(moved);
    shifted[i + bits / 64 + 1] = static_cast<uint64_t>(moved >> 64);
  }
  return shifted;
}

TWords ShiftRight(const TWords& words, size_t bits) {
  const size_t skipped = bits / 64;
  if (skipped >= words.size()) return {};
  TWords shifted(words.begin() + skipped, words.end());
  // Goes upwards, since each word needs the one above it still unshifted.
  for (size_t i = 0; i < shifted.size(); ++i) {
    const uint64_t above = i + 1 < shifted.size() ? shifted[i + 1] : 0;
    shifted[i] = static_cast<uint64_t>((TDoubleWord{above} << 64 | shifted[i]) >> bits % 64);
  }
  return shifted;
}

// Long division (Knuth, The Art of Computer Programming, 4.3.1, algorithm D).
// Leaves the remainder in `rest`, returns the quotient.
TWords Divide(TWords& rest, const TWords& divisor) {
  if (divisor.empty()) throw EKvError(seInvalidInputArgs);
  const size_t n = divisor.size();
  if (rest.size() < n) return {};
  if (n == 1) {
    TWords quotient = std::move(rest);
    rest = {DivideByWord(quotient, divisor[0])};
    return quotient;
  }

  // With the divisor's top bit set, a digit guessed from its top word is close. Shifting both
  // operands alike leaves the quotient as it is; only the remainder has to be shifted back.
  const int shift = std::countl_zero(divisor.back());
  const TWords d = ShiftLeft(divisor, shift);
  rest = ShiftLeft(rest, shift);
  TWords quotient(rest.size() - n);
  for (size_t j = quotient.size(); j-- > 0;) {
    // The guess from the top words is at most one too high after the test against the next word.
    const TDoubleWord top = TDoubleWord{rest[j + n]} << 64 | rest[j + n - 1];
    // When the top word reaches the divisor's, the quotient would not fit 64 bits, so the guess is
    // the largest digit.
    uint64_t digit = rest[j + n] >= d[n - 1] ? ~uint64_t{0} : static_cast<uint64_t>(top / d[n - 1]);
    TDoubleWord over = top - TDoubleWord{digit} * d[n - 1];
    // Once `over` passes 64 bits the guess has passed the test, and shifting it further would lose
    // its top.
    while (over >> 64 == 0 && TDoubleWord{digit} * d[n - 2] > (over << 64 | rest[j + n - 2])) {
      --digit;
      over += d[n - 1];
    }

    // The carry holds the upper half of the product together with the borrow of the subtraction.
    TDoubleWord carry = 0;
    for (size_t i = 0; i < n; ++i) {
      carry += TDoubleWord{digit} * d[i];
      const auto low = static_cast<uint64_t>(carry);
      carry = (carry >> 64) + (rest[i + j] < low);
      rest[i + j] -= low;
    }
    const bool tooHigh = rest[j + n] < carry;
    rest[j + n] -= static_cast<uint64_t>(carry);
    // The subtraction went below zero, so the divisor is added back once; the final carry cancels
    // the borrow.
    if (tooHigh) {
      --digit;
      carry = 0;
      for (size_t i = 0; i < n; ++i) {
        carry += TDoubleWord{rest[i + j]} + d[i];
        rest[i + j] = static_cast<uint64_t>(carry);
        carry >>= 64;
      }
      rest[j + n] += static_cast<uint64_t>(carry);
    }
    quotient[j] = digit;
  }
  rest = ShiftRight(rest, shift);
  return quotient;
}

// How many words GetData() has.
size_t DataLength(const TBigInteger& value) {
  const size_t length = std::max<size_t>(1, (value.Abs().BitCount() + 31) / 32);
  // A complement with a zero on top needs one word more: -(2^64 - 1) is 1, 0 in two words but 1,
  // 0, 0xFFFFFFFF in three, the lowest first.
  const bool endsInZero = value.IsNegative() && ((TBigInteger(1) << 32 * length) + value) >> 32 * (length - 1) == 0;
  return length + endsInZero;
}

// The two's complement in so many words of 32 bits.
TWords BitsOf(const TBigInteger& value, size_t length) {
  // Adding 2^(32 * length) gives the complement: -1 in two words is 2^64 - 1. Other values ignore
  // the length.
  return value.IsNegative() ? ((TBigInteger(1) << 32 * length) + value).Words() : value.Words();
}

// The same in the words of GetData(). Binary fields add by this, so what is not negative takes the short way.
TWords BitsOf(const TBigInteger& value) {
  return value.IsNegative() ? BitsOf(value, DataLength(value)) : value.Words();
}

template <class TOperation>
TBigInteger Combine(TWords a, const TWords& b, TOperation operation) {
  a.resize(std::max(a.size(), b.size()));
  for (size_t i = 0; i < a.size(); ++i) a[i] = operation(a[i], i < b.size() ? b[i] : 0);
  return TBigInteger(std::move(a));
}

template <class TOperation>
TBigInteger CombineWithSigns(const TBigInteger& a, const TBigInteger& b, TOperation operation) {
  // Both operands get the longer length, so that the ones of a negative value reach far enough: -1
  // & 2^40 is 2^40.
  const size_t length = std::max(DataLength(a), DataLength(b));
  return Combine(BitsOf(a, length), BitsOf(b, length), operation);
}

int DigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c = AsciiUpper(c);
  // The huge value for anything else lets the parser refuse it with the same test as a digit too
  // high for the radix.
  return c >= 'A' && c <= 'Z' ? c - 'A' + 10 : INT32_MAX;
}

}  // namespace

// Keeps two invariants: no zero word on top, and no negative zero. Without them equal numbers
// could compare as different.
TBigInteger::TBigInteger(TWords magnitude, bool negative) : words_(std::move(magnitude)) {
  DropTopZeros(words_);
  negative_ = negative && !words_.empty();
}

TBigInteger::TBigInteger(std::string_view text, int radix) {
  text = Trim(text);
  const bool negative = text.starts_with('-');
  if (negative) text.remove_prefix(1);
  for (const char c : text) {
    const int digit = DigitValue(c);
    if (digit >= radix) throw EKvError(seInvalidInputArgs);
    MultiplyByWord(words_, radix, digit);
  }
  // Both "-0" and a lone "-" fail here, while an empty text is zero.
  if (negative && words_.empty()) throw EKvError(seNegativeUnderflow);
  negative_ = negative;
}

TBigInteger TBigInteger::FromBytes(TByteView bigEndian) {
  TWords words((bigEndian.size() + 7) / 8);
  for (size_t i = 0; i < bigEndian.size(); ++i)
    words[i / 8] |= uint64_t{bigEndian[bigEndian.size() - 1 - i]} << i % 8 * 8;
  return TBigInteger(std::move(words));
}

TBigInteger TBigInteger::FromBytesLE(TByteView littleEndian) {
  TWords words((littleEndian.size() + 7) / 8);
  // Copying bytes straight into words needs a little-endian machine. An empty view may hold a null
  // pointer, which memcpy must not get.
  if (!words.empty()) std::memcpy(words.data(), littleEndian.data(), littleEndian.size());
  return TBigInteger(std::move(words));
}

TBytes TBigInteger::GetBytes() const {
  return GetBytes(std::max<size_t>(1, (BitCount() + 7) / 8));
}

TBytes TBigInteger::GetBytes(size_t count) const {
  if (count == 0 || count < (BitCount() + 7) / 8) throw EKvError(seInvalidInputArgs);
  TBytes bytes(count);
  // Bytes beyond the words stay zero: 0x0102 in four bytes is 00 00 01 02.
  for (size_t i = 0; i < std::min(count, words_.size() * 8); ++i)
    bytes[count - 1 - i] = static_cast<uint8_t>(words_[i / 8] >> i % 8 * 8);
  return bytes;
}

TBytes TBigInteger::GetBytesLE() const {
  TBytes bytes = GetBytes();
  std::reverse(bytes.begin(), bytes.end());
  return bytes;
}

size_t TBigInteger::PutBigIntegerLE(const TBigInteger& value, std::span<uint8_t> dest) {
  return CopyBlock(value.GetBytesLE(), dest).size();
}

TBytes TBigInteger::GetBigIntegerLE(TByteView littleEndian) {
  return littleEndian.empty() ? TBytes() : FromBytesLE(littleEndian).GetBytes();
}

TBigInteger TBigInteger::FromData(std::span<const uint32_t> words) {
  TWords magnitude((words.size() + 1) / 2);
  // Reads from the back, so {1, 0} is 2^32. GetData() has the opposite order, so its result must
  // be reversed before it comes here.
  for (size_t i = 0; i < words.size(); ++i) magnitude[i / 2] |= uint64_t{words[words.size() - 1 - i]} << i % 2 * 32;
  return TBigInteger(std::move(magnitude));
}

std::vector<uint32_t> TBigInteger::GetData() const {
  const TWords bits = BitsOf(*this);
  std::vector<uint32_t> data(DataLength(*this));
  if (!bits.empty()) std::memcpy(data.data(), bits.data(), data.size() * sizeof(uint32_t));
  return data;
}

uint64_t TBigInteger::LongValue() const {
  // For -1 this is 0xFFFFFFFF, not 64 ones, since its complement is only one 32-bit word long.
  return IsZero() ? 0 : BitsOf(*this)[0];
}

std::string TBigInteger::ToString(int radix) const {
  if (radix < 2 || radix > 36) throw EKvError(seInvalidBigIntegerRadix);
  std::string text;
  TWords rest = words_;
  // Digits come out lowest first and the sign last, until the reversal. Zero passes through once
  // and gives "0".
  do {
    text += "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[DivideByWord(rest, radix)];
  } while (!rest.empty());
  if (negative_) text += '-';
  std::reverse(text.begin(), text.end());
  return text;
}

std::strong_ordering TBigInteger::operator<=>(const TBigInteger& other) const {
  if (negative_ != other.negative_) return other.negative_ <=> negative_;
  return negative_ ? Compare(other.words_, words_) : Compare(words_, other.words_);
}

// bNegative replaces b's own sign, so that subtraction can pass the flipped one. With unlike signs
// the smaller magnitude is taken from the greater, whose sign stays: 3 - 5 becomes -(5 - 3).
TBigInteger TBigInteger::Sum(const TBigInteger& a, const TBigInteger& b, bool bNegative) {
  if (a.negative_ == bNegative) return TBigInteger(Add(a.words_, b.words_), bNegative);
  if (Compare(a.words_, b.words_) < 0) return TBigInteger(Subtract(b.words_, a.words_), bNegative);
  return TBigInteger(Subtract(a.words_, b.words_), a.negative_);
}

TBigInteger operator*(const TBigInteger& a, const TBigInteger& b) {
  TWords product(a.words_.size() + b.words_.size());
  for (size_t i = 0; i < a.words_.size(); ++i) {
    TDoubleWord carry = 0;
    for (size_t j = 0; j < b.words_.size(); ++j) {
      // The largest product plus two full words is exactly 2^128 - 1, so the carry cannot
      // overflow.
      carry += TDoubleWord{a.words_[i]} * b.words_[j] + product[i + j];
      product[i + j] = static_cast<uint64_t>(carry);
      carry >>= 64;
    }
    product[i + b.words_.size()] = static_cast<uint64_t>(carry);
  }
  return TBigInteger(std::move(product), a.negative_ != b.negative_);
}

TBigInteger operator/(const TBigInteger& a, const TBigInteger& b) {
  TWords rest = a.words_;
  // -7 / 2 is -3 but (-7).Mod(2) is 1, so the two do not belong together for a negative dividend.
  return TBigInteger(Divide(rest, b.words_), a.negative_ != b.negative_);
}

TBigInteger TBigInteger::Mod(const TBigInteger& modulus) const {
  TWords rest = words_;
  Divide(rest, modulus.words_);
  // Otherwise a remainder of zero would not look empty, and Subtract could run past the words of
  // the modulus.
  DropTopZeros(rest);
  return TBigInteger(negative_ && !rest.empty() ? Subtract(modulus.words_, rest) : std::move(rest));
}

TBigInteger operator&(const TBigInteger& a, const TBigInteger& b) {
  return CombineWithSigns(a, b, std::bit_and<uint64_t>());
}
TBigInteger operator|(const TBigInteger& a, const TBigInteger& b) {
  return CombineWithSigns(a, b, std::bit_or<uint64_t>());
}
TBigInteger operator^(const TBigInteger& a, const TBigInteger& b) {
  return Combine(BitsOf(a), BitsOf(b), std::bit_xor<uint64_t>());
}

TBigInteger TBigInteger::operator<<(size_t bits) const {
  return TBigInteger(ShiftLeft(words_, bits), negative_);
}

TBigInteger TBigInteger::operator>>(size_t bits) const {
  return TBigInteger(ShiftRight(words_, bits), negative_);
}

size_t TBigInteger::BitCount() const {
  if (negative_) throw EKvError(seNegativeUnderflow);
  return words_.empty() ? 0 : words_.size() * 64 - std::countl_zero(words_.back());
}

bool TBigInteger::GetBit(size_t bit) const {
  if (!negative_) return bit / 64 < words_.size() && (words_[bit / 64] >> bit % 64 & 1) != 0;
  const std::vector<uint32_t> data = GetData();
  return bit / 32 < data.size() && (data[bit / 32] >> bit % 32 & 1) != 0;
}

void TBigInteger::SetBit(size_t bit) {
  if (negative_) {
    const TBigInteger value = TBigInteger(1) << bit;
    // Adding the value of a clear bit sets it without a carry: -4 with bit 0 becomes -3. Beyond
    // the words of GetData() the result is positive: -1 with bit 40 becomes 2^64 - 1.
    if (!GetBit(bit)) *this = bit / 32 < GetData().size() ? *this + value : *this | value;
    return;
  }
  if (bit / 64 >= words_.size()) words_.resize(bit / 64 + 1);
  words_[bit / 64] |= uint64_t{1} << bit % 64;
  // The constant belongs to the old value; with it gone, BarrettReduction refuses this modulus
  // until it is prepared again.
  barrettConstant_.clear();
}

void TBigInteger::PrepareForBarrettReduction() {
  if (IsNegativeOrZero()) throw EKvError(seInvalidInputArgs);
  if (barrettConstant_.empty()) barrettConstant_ = ((TBigInteger(1) << 128 * words_.size()) / *this).words_;
}

// Handbook of Applied Cryptography, 14.42. The guessed quotient is at most two too low.
TBigInteger TBigInteger::BarrettReduction(const TBigInteger& modulus) const {
  if (modulus.barrettConstant_.empty()) throw EKvError(seInvalidInputArgs);
  const size_t k = modulus.words_.size();
  // The estimate below holds for up to twice the words of the modulus, enough for a product of two
  // reduced factors.
  if (negative_ || words_.size() > 2 * k) return Mod(modulus);
  // The estimate is never too high, so the rest is not negative. For 60 modulo 10 it is 5, as the
  // stored constant was rounded down; that leaves 10, and one subtraction gives 0.
  const TBigInteger quotient = ((*this >> 64 * (k - 1)) * TBigInteger(modulus.barrettConstant_)) >> 64 * (k + 1);
  TBigInteger rest = *this - quotient * modulus;
  while (rest >= modulus) rest = rest - modulus;
  return rest;
}

TBigInteger TBigInteger::ModMul(const TBigInteger& factor, const TBigInteger& modulus) const {
  return (*this * factor).BarrettReduction(modulus);
}

TBigInteger TBigInteger::ModPow(const TBigInteger& exponent, const TBigInteger& modulus) const {
  if (negative_ || exponent.negative_) throw EKvError(seNotPositiveExponents);
  const TBigInteger base = Mod(modulus);
  TBigInteger power = 1;
  // Squares for each exponent bit from the top and multiplies where it is set: 5, binary 101, goes
  // through base, base^2, base^4 and base^5.
  for (size_t bit = exponent.BitCount(); bit-- > 0;) {
    power = (power * power).Mod(modulus);
    if (exponent.GetBit(bit)) power = (power * base).Mod(modulus);
  }
  return power;
}

TBigInteger TBigInteger::ModInverse(const TBigInteger& modulus) const {
  // Euclid's algorithm on the modulus and this value; each remainder a is x * this (mod modulus).
  TBigInteger a = modulus.Abs(), b = Mod(modulus), x = 0, y = 1;
  while (!b.IsZero()) {
    // For 3 modulo 7, a runs through 7, 3, 1 and x through 0, 1, -2. Mod turns -2 into 5, and 3 *
    // 5 = 15 leaves 1.
    const TBigInteger quotient = a / b;
    a = std::exchange(b, a - quotient * b);
    x = std::exchange(y, x - quotient * y);
  }
  if (a != 1) throw EKvError(seValueHasNoInverse);
  return x.Mod(modulus);
}

TBigInteger Gcd(TBigInteger a, TBigInteger b) {
  while (!b.IsZero()) a = std::exchange(b, a.Mod(b));
  // Mod is never negative, but a may still be an argument with its sign: Gcd(4, -2) ends with a =
  // -2.
  return a.Abs();
}

}  // namespace kelvorn
