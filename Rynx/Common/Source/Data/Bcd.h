// Packed decimals of up to 64 digits.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rynx {

// Holds every number of 38 decimal digits.
using TMagnitude = unsigned __int128;

// Two digits in each byte, the first in the high nibble. Well-formed when the scale is not above the precision, the
// precision not above 64, and the nibbles behind the last digit are zero.
struct TBcd {
  static constexpr int kMaxDigits = 64;

  uint8_t Precision = 0;          // digits held
  uint8_t SignSpecialPlaces = 0;  // bit 7: negative; bits 0 to 5: digits after the point
  uint8_t Fraction[kMaxDigits / 2] = {};

  int Scale() const { return SignSpecialPlaces & 0x3F; }
  bool IsNegative() const { return SignSpecialPlaces & 0x80; }
  int Digit(int index) const { return index % 2 ? Fraction[index / 2] & 15 : Fraction[index / 2] >> 4; }
  void SetDigit(int index, int digit);
};
static_assert(sizeof(TBcd) == 34);

// A decimal with four places: the value times 10000.
struct TCurrency {
  int64_t Scaled;
  auto operator<=>(const TCurrency&) const = default;
};
std::string CurrencyToText(TCurrency value);  // shortest: 1.5, -0.0001, 3

// What a number that cannot be read is replaced with.
inline constexpr TBcd kZeroBcd{8, 2};

// Reads [sign] digits [. digits] [E exponent]. No digits at all are zero; an odd count of them gets one more zero
// behind the point; those that pass the 64th are dropped behind the point, and refused before it.
std::optional<TBcd> TextToBcd(std::string_view text);

// The shortest text: no zeros in front but one before the point, none behind the last digit after it, no exponent.
// Raises "BCD overflow" for a malformed value.
std::string BcdToText(const TBcd& value);

// The digits as one whole number, sign and point left aside; nothing when it takes more than 128 bits.
std::optional<TMagnitude> BcdMagnitude(const TBcd& value);

// By value: 1.5 equals 1.500.
std::strong_ordering CompareBcd(const TBcd& a, const TBcd& b);

// Digits from the first that is not zero to the last that is not.
int BcdDigitSpan(const TBcd& value);
// The scale without its trailing zeros.
int BcdFractionDigits(const TBcd& value);
bool BcdIsWhole(const TBcd& value);

// Copies the value to another precision and scale. Digits without a place there are dropped, never rounded; false
// when one of them was not zero. A precision above 64 or a scale above 63 is refused and leaves the destination
// alone.
bool BcdRescale(const TBcd& source, TBcd& dest, int precision, int scale);

}  // namespace rynx
