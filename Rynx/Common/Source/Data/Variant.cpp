/*
 * Converts the held value into integers, a double, a truth value, a decimal, a time stamp or UTF-8
 * text. The conversions lean on each other: integers try decimal, then double, then truth; a
 * number's truth comes from its double; numbers become decimals by way of their text. Each visit
 * picks the rule for the type held, and a generic rule takes the types not named. The value itself
 * is not changed, and a conversion that finds no answer gives an empty optional.
 */
#include "Data/Variant.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <utility>

#include "Base/Text.h"
#include "Data/DateTimeText.h"
#include "Data/NumberText.h"

namespace rynx {
namespace {

// One function for each type that has a rule of its own, and a template for the rest.
template <class... Functions>
struct TRules : Functions... {
  using Functions::operator()...;
};

// The upper end is a power of two and excluded, because the largest 64-bit integers have no exact
// double: 2^63 - 1 would turn into 2^63 and let that value through. NaN fails the comparison and
// gives nothing. For the unsigned type -0.4 rounds to minus zero, which passes and gives 0.
template <class T>
std::optional<T> Rounded(double number) {
  // Follows the current rounding mode, by default to nearest with halves to even: 2.5 gives 2, 3.5
  // gives 4.
  number = std::nearbyint(number);
  constexpr double end = std::is_signed_v<T> ? 0x1p63 : 0x1p64;
  if (!(number >= static_cast<double>(std::numeric_limits<T>::min()) && number < end)) return std::nullopt;
  return static_cast<T>(number);
}

template <class T>
std::optional<T> Rounded(const TBcd& number) {
  TBcd whole, tenths;
  BcdRescale(number, whole, TBcd::kMaxDigits, 0);
  BcdRescale(number, tenths, TBcd::kMaxDigits, 1);
  auto magnitude = BcdMagnitude(whole);
  if (!magnitude) return std::nullopt;
  const int firstDecimal = tenths.Digit(TBcd::kMaxDigits - 1);
  // A 5 with nothing behind it is a tie, and a tie raises only an odd magnitude: 2.5 stays 2, 3.5
  // becomes 4. With more decimals it lies above half, so 2.51 becomes 3.
  const bool aboveHalf = firstDecimal > 5 || (firstDecimal == 5 && BcdFractionDigits(number) > 1);
  if (aboveHalf || (firstDecimal == 5 && *magnitude % 2 == 1)) ++*magnitude;

  constexpr auto max = static_cast<TMagnitude>(std::numeric_limits<T>::max());
  // Signed types reach one further below zero than above it. Unsigned ones stop at 0, so -0.4
  // gives 0 and -1 gives nothing.
  constexpr TMagnitude lowest = std::is_signed_v<T> ? max + 1 : 0;
  if (*magnitude > (number.IsNegative() ? lowest : max)) return std::nullopt;
  return static_cast<T>(number.IsNegative() ? 0 - *magnitude : *magnitude);
}

template <class T>
std::optional<T> ToInteger(const Variant& value) {
  using TResult = std::optional<T>;
  const auto fromInteger = [](auto number) { return std::in_range<T>(number) ? TResult(number) : std::nullopt; };
  return std::visit(
      TRules{[](std::monostate) { return TResult(0); }, [](bool truth) { return TResult(truth ? -1 : 0); },
             [&](int64_t number) { return fromInteger(number); },
             [&](uint64_t number) { return fromInteger(number); }, [](double number) { return Rounded<T>(number); },
             [](TDateTime moment) { return Rounded<T>(moment.Days); },
             [&](const auto&) {
               // Decimal is tried before double because a double has 53 bits: the text
               // 9007199254740993 keeps its last digit here and would end in 2 as a double. A
               // decimal that is out of range ends the search with nothing.
               if (const auto decimal = value.ToBcd()) return Rounded<T>(*decimal);
               if (const auto days = value.ToDouble()) return Rounded<T>(*days);
               // The last chance for a text that is no number. Null, bytes, large objects and
               // arrays have failed every step by now.
               const auto truth = value.ToBool();
               return truth ? TResult(*truth ? -1 : 0) : std::nullopt;
             }},
      value.Value());
}

// Without a precision, to_chars writes the shortest digits that read back as the same double, so
// 0.1 stays 0.1. Very large or small numbers in fixed form would outgrow the buffer; 1e15 is the
// first to be written as 1e+15.
std::string DoubleToText(double number) {
  const double magnitude = std::abs(number);
  const bool plain = magnitude == 0 || (magnitude >= 1e-5 && magnitude < 1e15);
  char text[32];
  const auto form = plain ? std::chars_format::fixed : std::chars_format::scientific;
  return std::string(text, std::to_chars(text, text + sizeof text, number, form).ptr);
}

std::string TimeStampToText(const TSQLTimeStamp& value) {
  char text[kDateTimeText];
  char* end = WriteTimeStamp(text, value);
  if (value.Fractions) {
    // Nine digits, since the fraction counts nanoseconds: 500,000,000 is cut down to a single 5.
    // The loop ends because a fraction other than 0 has a digit other than 0.
    end = WriteFraction(end, value.Fractions, 9);
    while (end[-1] == '0') --end;
  }
  return std::string(text, end);
}

}  // namespace

std::optional<int64_t> Variant::ToInt64() const {
  return ToInteger<int64_t>(*this);
}

std::optional<uint64_t> Variant::ToUInt64() const {
  return ToInteger<uint64_t>(*this);
}

std::optional<double> Variant::ToDouble() const {
  using TResult = std::optional<double>;
  if (Is<TODBCDate>() || Is<TODBCTime>() || Is<TSQLTimeStamp>() || Is<TSQLTimeStampOffset>()) {
    const TSQLTimeStamp moment = *ToSQLTimeStamp();
    const auto days = TryMakeDateTime(moment.Date(), moment.Time(), moment.Fractions / 1'000'000);
    return days ? TResult(days->Days) : std::nullopt;
  }
  return std::visit(
      TRules{[](std::monostate) { return TResult(0); }, [](bool truth) { return TResult(truth ? -1 : 0); },
             [](int64_t number) { return TResult(number); }, [](uint64_t number) { return TResult(number); },
             [](double number) { return TResult(number); },
             [](TCurrency money) { return TResult(money.Scaled / 10000.0); },
             [](const TBcd& decimal) { return TextToDouble(BcdToText(decimal)); },
             [](TDateTime moment) { return TResult(moment.Days); },
             [](const std::string& text) { return TextToDouble(kelvorn::Trim(text)); },
             [](const std::u16string& text) { return Variant(kelvorn::Utf16ToUtf8(text)).ToDouble(); },
             [](const auto&) { return TResult(); }},
      value_);
}

std::optional<bool> Variant::ToBool() const {
  if (Is<std::string>() || Is<std::u16string>()) return TextToBool(kelvorn::Trim(*ToText()));
  const auto number = ToDouble();
  return number ? std::optional(*number != 0) : std::nullopt;
}

std::optional<TBcd> Variant::ToBcd() const {
  if (const auto* decimal = Get<TBcd>()) return *decimal;
  const bool isNumber =
      std::visit([]<class T>(const T&) { return std::is_arithmetic_v<T> && !std::is_same_v<T, bool>; }, value_);
  // The double 0.1 becomes the decimal 0.1 through its text, not the long binary fraction that it
  // really holds. A date structure gives nothing here, which sends ToInteger on to its number of
  // days.
  if (!isNumber && !Is<TCurrency>() && !Is<std::string>() && !Is<std::u16string>()) return std::nullopt;
  const auto text = ToText();
  return text ? TextToBcd(kelvorn::Trim(*text)) : std::nullopt;
}

std::optional<TSQLTimeStamp> Variant::ToSQLTimeStamp() const {
  using TResult = std::optional<TSQLTimeStamp>;
  return std::visit(
      TRules{[](const TSQLTimeStamp& value) { return TResult(value); },
             [](const TSQLTimeStampOffset& value) { return TResult(value); },
             [](const TODBCDate& date) {
               return TResult({date.Year, date.Month, date.Day, 0, 0, 0, 0});
             },
             [](const TODBCTime& time) {
               return TResult({1899, 12, 30, time.Hour, time.Minute, time.Second, 0});
             },
             [](const std::string& text) { return ParseDateTime(text, InvariantFormatSettings); },
             [](const std::u16string& text) { return Variant(kelvorn::Utf16ToUtf8(text)).ToSQLTimeStamp(); },
             [this](const auto&) {
               const auto days = ToDouble();
               // No number and a count of 0 milliseconds are treated alike: both give no moment.
               const int64_t msecs = days ? TDateTime{*days}.MSecs() : 0;
               return msecs ? TResult(TimeStampOfMSecs(msecs)) : std::nullopt;
             }},
      value_);
}

// Empty and null give an empty text, while bytes, large objects, arrays, infinity and NaN give no
// text. TDateTime and both kinds of time stamp take the last rule, which writes what
// ToSQLTimeStamp makes of them.
std::optional<std::string> Variant::ToText() const {
  using TResult = std::optional<std::string>;
  char buffer[kDateTimeText];
  return std::visit(
      TRules{[](std::monostate) { return TResult(""); }, [](TNull) { return TResult(""); },
             [](bool truth) { return TResult(truth ? "True" : "False"); },
             [](int64_t number) { return TResult(std::to_string(number)); },
             [](uint64_t number) { return TResult(std::to_string(number)); },
             [](double number) { return std::isfinite(number) ? TResult(DoubleToText(number)) : std::nullopt; },
             [](TCurrency money) { return TResult(CurrencyToText(money)); },
             [](const TBcd& decimal) { return TResult(BcdToText(decimal)); },
             [&](const TODBCDate& date) { return TResult(std::string(buffer, WriteDate(buffer, date))); },
             [&](const TODBCTime& time) { return TResult(std::string(buffer, WriteTime(buffer, time))); },
             [](const std::string& text) { return TResult(text); },
             [](const std::u16string& text) { return TResult(kelvorn::Utf16ToUtf8(text)); },
             [](const kelvorn::TBytes&) { return TResult(); },
             [](const std::shared_ptr<TBlob>&) { return TResult(); },
             [](const std::vector<Variant>&) { return TResult(); },
             [this](const auto&) {
               const auto moment = ToSQLTimeStamp();
               return moment ? TResult(TimeStampToText(*moment)) : std::nullopt;
             }},
      value_);
}

}  // namespace rynx
