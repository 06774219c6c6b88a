/*
 * Reads, writes, compares and rescales packed decimals, working digit by digit on the nibbles.
 * Digits are counted from the first one held, so the point stands after Precision minus Scale of
 * them, and values are lined up there before they are compared or moved. TextToBcd answers a
 * refused text with an empty result and BcdToText throws on a malformed value, while the functions
 * that measure, compare or rescale cut the precision they read to 64.
 */
#include "Data/Bcd.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {

using kelvorn::IsDigit;

namespace {

constexpr int kMaxDigits = TBcd::kMaxDigits;

// Values come from applications as raw bytes: nothing below may trust the precision.
int DigitCount(const TBcd& value) {
  return std::min<int>(value.Precision, kMaxDigits);
}
int DigitOrZero(const TBcd& value, int index) {
  return index >= 0 && index < DigitCount(value) ? value.Digit(index) : 0;
}

// The whole text as a number with an optional sign.
std::optional<int> ReadExponent(std::string_view text) {
  // from_chars takes no plus sign. It is removed only before a digit, so that "+-5" is still
  // refused.
  if (text.size() > 1 && text[0] == '+' && IsDigit(text[1])) text.remove_prefix(1);
  int exponent;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), exponent);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return exponent;
}

}  // namespace

std::optional<TBcd> TextToBcd(std::string_view text) {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  int exponent = 0;
  if (const size_t mark = text.find_first_of("eE"); mark != text.npos) {
    const auto read = ReadExponent(text.substr(mark + 1));
    if (!read) return std::nullopt;
    exponent = *read;
    text = text.substr(0, mark);
  }
  // A text of zeros alone becomes empty here and ends as the plain zero below, without sign.
  text.remove_prefix(std::min(text.find_first_not_of('0'), text.size()));

  uint8_t digits[kMaxDigits];
  int count = 0, scale = 0;
  bool point = false;
  for (const char c : text) {
    if (c == '.' && !point) {
      point = true;
      if (count == 0) digits[count++] = 0;
    } else if (!IsDigit(c)) {
      return std::nullopt;
    } else if (c == '0' && exponent > 0 && count == 1 && digits[0] == 0 && text.size() > kMaxDigits) {
      --exponent;  // a zero that the point will move past must not take the place of a digit
    } else if (count < kMaxDigits) {
      digits[count++] = c - '0';
      scale += point;
    } else if (!point) {
      return std::nullopt;
    }
  }
  if (count == 0) return TBcd{10, 2};
  if (std::abs(int64_t{exponent}) > 2 * kMaxDigits) return std::nullopt;

  // The exponent moves the point; zeros fill what lies between it and the digits.
  scale -= exponent;
  // One digit at least stays before the point. "1.5e-3" has the digits 1 and 5 and now scale 4, so
  // 3 zeros go in front: precision 5, made even as 6 with scale 5, which is 0.00150.
  const int zerosInFront = std::max(0, scale + 1 - count);
  int precision = zerosInFront + count + std::max(0, -scale);
  scale = std::max(0, scale);
  if (precision > kMaxDigits) return std::nullopt;
  if (precision % 2) ++precision, ++scale;

  TBcd value;
  value.Precision = static_cast<uint8_t>(precision);
  value.SignSpecialPlaces = static_cast<uint8_t>(scale | (negative ? 0x80 : 0));
  for (int i = 0; i < count; ++i) value.SetDigit(zerosInFront + i, digits[i]);
  return value;
}

// Leaves the other nibble of the byte as it was. The digit must fit a nibble.
void TBcd::SetDigit(int index, int digit) {
  uint8_t& pair = Fraction[index / 2];
  pair = static_cast<uint8_t>(index % 2 ? (pair & 0xF0) | digit : (pair & 0x0F) | digit << 4);
}

std::string BcdToText(const TBcd& value) {
  const int whole = value.Precision - value.Scale();
  if (value.Precision > kMaxDigits || whole < 0) throw kelvorn::Exception("BCD overflow");
  int first = 0, end = value.Precision;
  while (first < whole && value.Digit(first) == 0) ++first;
  while (end > whole && value.Digit(end - 1) == 0) --end;
  // This drops the sign too: a negative zero reads "0".
  if (first == end) return "0";

  // Beside 64 digits there may be a sign, a zero before the point and the point.
  char text[kMaxDigits + 3];
  char* to = text;
  if (value.IsNegative()) *to++ = '-';
  if (first == whole) *to++ = '0';
  for (int i = first; i < end; ++i) {
    if (i == whole) *to++ = '.';
    if (value.Digit(i) > 9) throw kelvorn::Exception("BCD overflow");
    *to++ = static_cast<char>('0' + value.Digit(i));
  }
  return std::string(text, to);
}

std::string CurrencyToText(TCurrency value) {
  const uint64_t magnitude = value.Scaled < 0 ? 0 - static_cast<uint64_t>(value.Scaled) : value.Scaled;
  std::string text = (value.Scaled < 0 ? "-" : "") + std::to_string(magnitude / 10000);
  if (const auto fraction = magnitude % 10000) {
    // Adding 10000 keeps the zeros in front: a fraction of 1 makes 10001, then "0001".
    text += '.' + std::to_string(10000 + fraction).substr(1);
    text.erase(text.find_last_not_of('0') + 1);
  }
  return text;
}

std::optional<TMagnitude> BcdMagnitude(const TBcd& value) {
  TMagnitude magnitude = 0;
  for (int i = 0; i < DigitCount(value); ++i)
    if (__builtin_mul_overflow(magnitude, TMagnitude{10}, &magnitude) ||
        __builtin_add_overflow(magnitude, TMagnitude(value.Digit(i)), &magnitude))
      return std::nullopt;
  return magnitude;
}

// Walks from the highest place to the lowest, with i = 0 the first digit after the point; a digit
// that one value lacks counts as zero. Digits carry the sign of their value, so the first
// difference decides for negative values too, and -0 equals 0.
std::strong_ordering CompareBcd(const TBcd& a, const TBcd& b) {
  const int wholeA = DigitCount(a) - a.Scale(), wholeB = DigitCount(b) - b.Scale();
  const int whole = std::max(wholeA, wholeB), scale = std::max(a.Scale(), b.Scale());
  for (int i = -whole; i < scale; ++i) {
    const int digitA = DigitOrZero(a, wholeA + i), digitB = DigitOrZero(b, wholeB + i);
    const auto order = (a.IsNegative() ? -digitA : digitA) <=> (b.IsNegative() ? -digitB : digitB);
    if (order != 0) return order;
  }
  return std::strong_ordering::equal;
}

// Zeros before the point go too: 1200 spans 2 digits, 1002 spans 4, zero spans none.
int BcdDigitSpan(const TBcd& value) {
  int first = 0, end = DigitCount(value);
  while (first < end && value.Digit(first) == 0) ++first;
  while (end > first && value.Digit(end - 1) == 0) --end;
  return end - first;
}

int BcdFractionDigits(const TBcd& value) {
  const int whole = DigitCount(value) - value.Scale();
  if (whole < 0) return 0;
  int end = DigitCount(value);
  while (end > whole && value.Digit(end - 1) == 0) --end;
  return end - whole;
}

bool BcdIsWhole(const TBcd& value) {
  return BcdFractionDigits(value) == 0;
}

bool BcdRescale(const TBcd& source, TBcd& dest, int precision, int scale) {
  if (precision > kMaxDigits || scale >= kMaxDigits) return false;
  TBcd moved;
  moved.Precision = static_cast<uint8_t>(precision);
  moved.SignSpecialPlaces = static_cast<uint8_t>(scale | (source.SignSpecialPlaces & 0x80));
  // How many whole digits the destination has fewer. From 12.50 (precision 4, scale 2) to
  // precision 6 and scale 1 it is 2 - 5 = -3: each digit moves to an index 3 higher, and the last
  // zero falls out without loss.
  const int shift = (DigitCount(source) - source.Scale()) - (precision - scale);
  bool complete = true;
  for (int i = 0; i < DigitCount(source); ++i) {
    const int to = i - shift;
    if (to >= 0 && to < precision)
      moved.SetDigit(to, source.Digit(i));
    else if (source.Digit(i) != 0)
      complete = false;
  }
  // Written at the end, so source and dest may be one object. It is written even when digits were
  // lost.
  dest = moved;
  return complete;
}

}  // namespace rynx
