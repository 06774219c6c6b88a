// What becomes of a number in another type.
//
// ConvertNumber sets its result to the value or, where the type has no room for it, to the best that remains; the
// status says what was lost. It takes and makes whole numbers, floats, doubles, TCurrency and TBcd; it also reads
// texts, and makes booleans.
#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <limits>
#include <string_view>
#include <type_traits>
#include <utility>

#include "Data/Bcd.h"
#include "Data/DataTypes.h"
#include "Data/NumberText.h"

namespace rynx {

template <class T>
concept TWhole = std::integral<T> && !std::same_as<T, bool>;
template <class T>
concept TArithmetic = TWhole<T> || std::floating_point<T>;

// The type through which numbers with a fraction become whole.
template <TWhole To>
using TWidest = std::conditional_t<std::same_as<To, uint64_t>, uint64_t, int64_t>;

constexpr TConvertStatus OrFraction(TConvertStatus status, bool hasFraction) {
  return status == csSuccess && hasFraction ? csFractionTruncated : status;
}

using TNumberBuffer = char[32];

template <TWhole From>
std::string_view WriteNumber(From value, TNumberBuffer& buffer) {
  return {buffer, std::to_chars(buffer, std::end(buffer), value).ptr};
}
// With 15 digits at most, and "." whatever the settings: 0.1, 1234567.5, 1E15, -2.5E-7, INF.
std::string_view WriteNumber(double value, TNumberBuffer& buffer);

// To whole numbers. Beyond its range a type gets its nearest bound, but 0 for what takes more than 64 bits.
template <TWhole To, TWhole From>
constexpr TConvertStatus ConvertNumber(From value, To& to) {
  const bool fits = std::in_range<To>(value);
  to = fits ? static_cast<To>(value) : value < 0 ? std::numeric_limits<To>::min() : std::numeric_limits<To>::max();
  return fits ? csSuccess : csValueOutOfRange;
}

template <TWhole To>
constexpr TConvertStatus ConvertNumber(double value, To& to) {
  constexpr auto min = static_cast<double>(std::numeric_limits<TWidest<To>>::min());
  constexpr double end = min < 0 ? 0x1p63 : 0x1p64;
  to = 0;
  if (!(value >= min && value < end)) return csValueOutOfRange;
  const auto whole = static_cast<TWidest<To>>(value);
  return OrFraction(ConvertNumber(whole, to), static_cast<double>(whole) != value);
}

template <TWhole To>
constexpr TConvertStatus ConvertNumber(TCurrency value, To& to) {
  return OrFraction(ConvertNumber(value.Scaled / 10000, to), value.Scaled % 10000 != 0);
}

// The value times a power of ten, the digits behind the point dropped. What is beyond 64 bits may come out as another
// number beyond them.
__int128 ShiftBcd(const TBcd& value, int places);

template <TWhole To>
TConvertStatus ConvertNumber(const TBcd& value, To& to) {
  const __int128 whole = ShiftBcd(value, 0);
  const auto widest = static_cast<TWidest<To>>(whole);
  to = 0;
  if (widest != whole) return csValueOutOfRange;
  return OrFraction(ConvertNumber(widest, to), !BcdIsWhole(value));
}

// What is read of a text: neither the blanks around it nor anything from the first zero byte on.
std::string_view TrimNumber(std::string_view text);
// Digits behind the point that a TBcd has no room for are csFractionTruncated.
TConvertStatus ConvertNumber(std::string_view text, TBcd& to);

template <TWhole To>
TConvertStatus ConvertNumber(std::string_view text, To& to) {
  text = TrimNumber(text);
  if constexpr (std::same_as<To, uint64_t>) {
    if (const auto whole = TextToUInt64(text)) return ConvertNumber(*whole, to);
  } else {
    if (const auto whole = TextToInt64(text)) return ConvertNumber(*whole, to);
  }
  to = 0;
  const auto number = TextToDouble(text);
  if (!number) return csInvalidIntegerValue;
  // The text may have more digits than a double holds.
  const TConvertStatus status = ConvertNumber(*number, to);
  if (status == csValueOutOfRange) return status;
  TBcd decimal;
  const TConvertStatus read = ConvertNumber(text, decimal);
  return read == csInvalidNumericValue ? status : std::max(read, ConvertNumber(decimal, to));
}

// To floating-point numbers.
template <TArithmetic From>
constexpr TConvertStatus ConvertNumber(From value, double& to) {
  to = static_cast<double>(value);
  return csSuccess;
}
constexpr TConvertStatus ConvertNumber(TCurrency value, double& to) {
  return ConvertNumber(static_cast<double>(value.Scaled) / 10000, to);
}
TConvertStatus ConvertNumber(const TBcd& value, double& to);
TConvertStatus ConvertNumber(std::string_view text, double& to);

template <TWhole From>
constexpr TConvertStatus ConvertNumber(From value, float& to) {
  to = static_cast<float>(value);
  return csSuccess;
}
template <class From>
requires(!TWhole<From>) constexpr TConvertStatus ConvertNumber(const From& value, float& to) {
  constexpr double kMax = 3.4e38;
  double wide = 0;
  const TConvertStatus status = ConvertNumber(value, wide);
  const bool fits = !(wide < -kMax || wide > kMax);
  to = static_cast<float>(fits ? wide : wide < 0 ? -kMax : kMax);
  return fits ? status : csValueOutOfRange;
}

// To decimals.
template <TWhole From>
constexpr TConvertStatus ConvertNumber(From value, TCurrency& to) {
  constexpr int64_t kMax = std::numeric_limits<int64_t>::max() / 10000;
  const bool fits = !std::cmp_less(value, -kMax) && !std::cmp_greater(value, kMax);
  to.Scaled = (fits ? static_cast<int64_t>(value) : value < 0 ? -kMax : kMax) * 10000;
  return fits ? csSuccess : csValueOutOfRange;
}
// A loss behind the fourth decimal is reported when it is more than `tolerance` units of the eighth.
TConvertStatus ConvertNumber(double value, TCurrency& to, int tolerance = 0);
TConvertStatus ConvertNumber(const TBcd& value, TCurrency& to);
TConvertStatus ConvertNumber(std::string_view text, TCurrency& to);

template <TArithmetic From>
TConvertStatus ConvertNumber(From value, TBcd& to) {
  TNumberBuffer text;
  const auto decimal = TextToBcd(WriteNumber(value, text));
  to = decimal.value_or(kZeroBcd);
  return decimal ? csSuccess : csValueOutOfRange;
}
inline TConvertStatus ConvertNumber(TCurrency value, TBcd& to) {
  to = *TextToBcd(CurrencyToText(value));
  return csSuccess;
}

// Fit a decimal into so many digits, of which so many stand behind the point. A precision of 0 is no limit, nor is a
// scale of 0 beside it. What is too much behind the point is cut off; a number with too many digits altogether
// becomes the largest that there is room for.
TConvertStatus FitDecimal(TCurrency& value, int64_t precision, int64_t scale);
TConvertStatus FitDecimal(TBcd& value, int64_t precision, int64_t scale);

// To booleans.
template <TArithmetic From>
constexpr TConvertStatus ConvertNumber(From value, bool& to) {
  to = value != 0;
  return csSuccess;
}
// A decimal is true when its whole part is not zero.
template <class From>
requires(std::same_as<From, TCurrency> || std::same_as<From, TBcd>) TConvertStatus
    ConvertNumber(const From& value, bool& to) {
  int64_t whole;
  const TConvertStatus status = ConvertNumber(value, whole);
  to = whole != 0;
  return status;
}
TConvertStatus ConvertNumber(std::string_view text, bool& to);

}  // namespace rynx
