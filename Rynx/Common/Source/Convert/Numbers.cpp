/*
 * Converts between doubles, decimals and texts where the work is too long for a header.
 * WriteNumber lays out the digits that TDigits extracts. Texts pass through TrimNumber, and those
 * for TCurrency go through TBcd, so that no double rounds them. ShiftBcd turns a decimal into an
 * integer, wide enough for its callers to see an overflow. FitDecimal then cuts a decimal down to
 * a given precision and scale.
 */
#include "Convert/Numbers.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "Base/Text.h"
#include "Data/LongDecimal.h"

namespace rynx {
namespace {

constexpr int kDigits = 15;

// The digits of a number and the power of ten that the first of them counts.
struct TDigits {
  char At[64];
  int Count;
  int Exponent;

  // Without a precision as few as tell the number from all others.
  template <class... TPrecision>
  void Read(double magnitude, TPrecision... precision) {
    char* const end = std::to_chars(At, std::end(At), magnitude, std::chars_format::scientific, precision...).ptr;
    char* const mark = std::find(At, end, 'e');
    // from_chars takes a minus but no plus, so a plus is skipped.
    std::from_chars(mark + (mark[1] == '+' ? 2 : 1), end, Exponent);
    // Closes the gap of the point: 1.2345675e+06 becomes 12345675 with a Count of 8 and an
    // Exponent of 6.
    Count = static_cast<int>((mark > At + 1 ? std::copy(At + 2, mark, At + 1) : mark) - At);
  }

  // Half a unit of the last digit is rounded up.
  void Round() {
    // Nines that would carry are dropped and the digit before them is raised. If all 15 are nines,
    // a single 1 remains, one power of ten higher.
    const bool up = At[kDigits] >= '5';
    Count = kDigits;
    while (up && Count > 0 && At[Count - 1] == '9') --Count;
    if (Count == 0) {
      At[Count++] = '1';
      ++Exponent;
    } else if (up) {
      ++At[Count - 1];
    }
    while (At[Count - 1] == '0') --Count;
  }
};

// A decimal comma is as good as a point.
template <class TRead>
auto ReadWithPoint(std::string_view text, TRead read) {
  // A comma after a point is left for the reader to judge. The changed copy dies on return, so
  // read must give back a value, not a view.
  text = TrimNumber(text);
  const size_t comma = text.find(',');
  if (comma == text.npos || comma > text.find('.')) return read(text);
  std::string own(text);
  own[comma] = '.';
  return read(own);
}

TConvertStatus ConvertLongDecimal(TLongDecimal number, TBcd& to) {
  to = kZeroBcd;
  // The whole digits go first: the fraction gets just the places they leave, and a whole part that
  // is too long is refused with a zero result.
  const int64_t whole = std::max<int64_t>(number.WholeDigits(), 1);  // the zero before the point takes a place
  if (whole > TBcd::kMaxDigits) return csInvalidNumericValue;
  const bool isCut = number.CutFraction(TBcd::kMaxDigits - whole);
  to = *TextToBcd(number.Text());
  return OrFraction(csSuccess, isCut);
}

}  // namespace

std::string_view WriteNumber(double value, TNumberBuffer& buffer) {
  // Catches -0 as well. Zero must not reach Round, whose last loop needs a digit other than 0 to
  // stop at.
  if (value == 0) return "0";
  if (std::isnan(value)) return "NAN";
  if (std::isinf(value)) return value < 0 ? "-INF" : "INF";

  TDigits digits;
  digits.Read(std::abs(value));
  // A subnormal may be short, such as 5e-324, yet it is read at length too and gives
  // 4.94065645841247E-324.
  if (digits.Count > kDigits || !std::isnormal(value)) {
    digits.Read(std::abs(value), 45);  // the 16th digit is then the number's own, not a rounded one
    digits.Round();
  }

  const auto& [at, count, exponent] = digits;
  char* to = buffer;
  const auto put = [&to](const char* from, int size) { to = std::copy_n(from, size, to); };
  if (value < 0) *to++ = '-';
  if (exponent < -4 || exponent >= kDigits) {
    *to++ = at[0];
    if (count > 1) *to++ = '.';
    put(at + 1, count - 1);
    *to++ = 'E';
    to = std::to_chars(to, std::end(buffer), exponent).ptr;
  } else if (exponent < 0) {
    // Takes the point and as many zeros as needed: for 0.00025 the exponent is -4, so all five
    // characters are put before 25.
    put("0.000", 1 - exponent);
    put(at, count);
  } else {
    const int whole = std::min(count, exponent + 1);
    put(at, whole);
    // Fills up to the point: 12000 has the digits 12 and an exponent of 4, so three zeros follow.
    to = std::fill_n(to, exponent + 1 - whole, '0');
    if (count > whole) *to++ = '.';
    put(at + whole, count - whole);
  }
  return {buffer, to};
}

std::string_view TrimNumber(std::string_view text) {
  text = kelvorn::Trim(text);
  return text.substr(0, text.find('\0'));
}

__int128 ShiftBcd(const TBcd& value, int places) {
  const int digits = std::min<int>(value.Precision, TBcd::kMaxDigits);
  constexpr __int128 kBeyond = __int128{1} << 65;
  __int128 shifted = 0;
  // For 12.34 and 4 places this takes 4 - 2 + 4 = 6 steps and gives 123400. Stopping at kBeyond
  // keeps the product within 128 bits, and still outside every 64-bit type.
  for (int i = 0; i < digits - value.Scale() + places && shifted < kBeyond; ++i)
    shifted = shifted * 10 + (i < digits ? value.Digit(i) : 0);
  return value.IsNegative() ? -shifted : shifted;
}

TConvertStatus ConvertNumber(const TBcd& value, double& to) {
  to = TextToDouble(BcdToText(value)).value_or(0);
  return csSuccess;
}

TConvertStatus ConvertNumber(std::string_view text, double& to) {
  const auto number = ReadWithPoint(text, TextToDouble);
  to = number.value_or(0);
  return number ? csSuccess : csInvalidNumericValue;
}

TConvertStatus ConvertNumber(double value, TCurrency& to, int tolerance) {
  constexpr double kMax = 922'337'203'685'477;
  if (!(value >= -kMax && value <= kMax)) {
    // The overload for whole numbers brings these down to its own bounds; NaN becomes 0.
    ConvertNumber(value < 0 ? INT64_MIN : value > 0 ? INT64_MAX : 0, to);
    return csValueOutOfRange;
  }
  // What differs beyond the eighth decimal is noise.
  const double whole = std::trunc(value);
  // 1.23456789 gives 23456789 here: 2345 goes into Scaled and 6789 is compared with the tolerance.
  // The sign of the value stays on both parts.
  const auto fraction = static_cast<int64_t>(std::nearbyint((value - whole) * 1e8));
  to.Scaled = static_cast<int64_t>(whole) * 10000 + fraction / 10000;
  return OrFraction(csSuccess, std::abs(fraction % 10000) > tolerance);
}

TConvertStatus ConvertNumber(const TBcd& value, TCurrency& to) {
  const __int128 scaled = ShiftBcd(value, 4);
  to.Scaled = static_cast<int64_t>(scaled);
  if (to.Scaled != scaled) {
    to.Scaled = scaled < 0 ? INT64_MIN : INT64_MAX;
    return csValueOutOfRange;
  }
  return OrFraction(csSuccess, BcdFractionDigits(value) > 4);
}

TConvertStatus ConvertNumber(std::string_view text, TCurrency& to) {
  TBcd decimal;
  const TConvertStatus status = ConvertNumber(text, decimal);
  // The greater status wins, so the order of TConvertStatus matters. After a failed read the
  // decimal is zero.
  return std::max(status, ConvertNumber(decimal, to));
}

TConvertStatus ConvertNumber(std::string_view text, TBcd& to) {
  // A text no longer than kMaxDigits cannot have too many digits. What TLongDecimal does not read
  // gets a second try below.
  const auto number = text.size() > TBcd::kMaxDigits ? TLongDecimal::Read(TrimNumber(text)) : std::nullopt;
  if (number) return ConvertLongDecimal(*number, to);
  const auto decimal = ReadWithPoint(text, TextToBcd);
  to = decimal.value_or(kZeroBcd);
  return decimal ? csSuccess : csInvalidNumericValue;
}

TConvertStatus ConvertNumber(std::string_view text, bool& to) {
  const auto truth = TextToBool(TrimNumber(text));
  to = truth.value_or(false);
  return truth ? csSuccess : csInvalidBooleanValue;
}

TConvertStatus FitDecimal(TCurrency& value, int64_t precision, int64_t scale) {
  if ((precision <= 0 && scale <= 0) || scale < 0 || scale > 3) return csSuccess;
  constexpr int64_t kUnits[] = {10000, 1000, 100, 10};
  // For a scale of 2 the unit is 100, so 12345 loses 45 and becomes 12300. The remainder has the
  // sign of the value, so the cut goes towards zero.
  const int64_t below = value.Scaled % kUnits[scale];
  value.Scaled -= below;
  return below == 0 ? csSuccess : csInvalidValueScale;
}

TConvertStatus FitDecimal(TBcd& value, int64_t precision, int64_t scale) {
  if (precision <= 0 && scale <= 0) return csSuccess;
  TConvertStatus status = csSuccess;
  if (scale >= 0 && scale < BcdFractionDigits(value)) {
    const int places = static_cast<int>(scale);
    // The whole digits keep their number: 12.345 cut to one place needs 5 - 3 + 1 = 3 digits.
    BcdRescale(value, value, value.Precision - value.Scale() + places, places);
    status = csInvalidValueScale;
  }
  if (precision > 0 && precision < BcdDigitSpan(value)) {
    const int places = static_cast<int>(std::clamp<int64_t>(scale, 0, TBcd::kMaxDigits - 1));
    // A precision of 5 with a scale of 2 gives 999.99. There are never fewer digits than places.
    const int digits = std::max(static_cast<int>(precision), places);
    const auto signAndPlaces = static_cast<uint8_t>(places | (value.IsNegative() ? 0x80 : 0));
    value = {static_cast<uint8_t>(digits), signAndPlaces};
    for (int i = 0; i < digits; ++i) value.SetDigit(i, 9);
    status = csValueOutOfRange;
  }
  return status;
}

}  // namespace rynx
