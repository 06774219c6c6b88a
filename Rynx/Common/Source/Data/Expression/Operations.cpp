/*
 * Gives the evaluator its rules for comparing, matching, calculating with and converting single
 * values. The functions keep no state, and apart from IsTrue they count on the caller to have
 * dealt with NULL. Comparisons end in CompareAsValues, except where whole numbers or doubles are
 * compared directly. Calculate first tries exact digits through TExact and falls back to doubles
 * from NumberOf when there is no exact form or it overflows. Several functions depend on the order
 * of TExpressionType, so a new function must be put in its proper group there.
 */
#include "Data/Expression/Operations.h"

#include <cmath>
#include <utility>

#include "Base/Errors.h"
#include "Base/Mask.h"
#include "Base/Text.h"
#include "Data/Compare.h"
#include "Data/FieldValue.h"
#include "Data/Numeric.h"

namespace rynx {
namespace {

// What does not stand for itself in a pattern.
constexpr std::string_view kSpecial = "%*_\\";

// The first can be taken as another type than it is held in.
std::weak_ordering CompareAsValues(const Variant& a, const Variant& b, std::optional<TDataType> typeOfA = {}) {
  // The ranges handed on point into textA and textB, which must live until the comparison is done.
  // A type given for the first value changes only how its bytes are read, not the bytes.
  const auto [typeA, textA] = AsTypedValue(a);
  const auto [typeB, textB] = AsTypedValue(b);
  return CompareValues(typeOfA.value_or(typeA), {textA.data(), textA.size()}, typeB, {textB.data(), textB.size()},
                       {coOrdinalCompare});
}

// A moment is tried only when the value has no number of its own, and counts as days with the time
// as a fraction.
double NumberOf(const Variant& value) {
  auto number = value.ToDouble();
  if (const auto moment = number ? std::nullopt : value.ToSQLTimeStamp(); moment && IsValidTimeStamp(*moment))
    number = TDateTime::OfMSecs(MSecsOfTimeStamp(*moment)).Days;
  if (!number) throw kelvorn::EConvertError();
  return *number;
}

// Digits, and how many of them stand behind the point.
struct TExact {
  // The value is Digits divided by ten to the power of Scale: 12.50 is 1250 with a scale of 2.
  __int128 Digits;
  int Scale;

  // Doubles, texts and moments have no exact form and give nothing, which sends Calculate to
  // doubles. Currency has four fixed places, so 1.5 is 15000 with a scale of 4.
  static std::optional<TExact> Of(const Variant& value) {
    if (const auto* whole = value.Get<int64_t>()) return TExact{*whole, 0};
    if (const auto* whole = value.Get<uint64_t>()) return TExact{*whole, 0};
    if (const auto* money = value.Get<TCurrency>()) return TExact{money->Scaled, 4};
    const auto* decimal = value.Get<TBcd>();
    const auto magnitude = decimal ? BcdMagnitude(*decimal) : std::nullopt;
    // A magnitude that uses the top bit would not fit into the signed Digits.
    if (!magnitude || *magnitude >> 127) return std::nullopt;
    return TExact{static_cast<__int128>(*magnitude) * (decimal->IsNegative() ? -1 : 1), decimal->Scale()};
  }

  // Only ever adds places: 1.5 widened to 3 goes from 15 to 1500, and a smaller scale changes
  // nothing. After false the digits are spoilt and must not be used.
  bool Widen(int scale) {
    for (; Scale < scale; ++Scale)
      if (__builtin_mul_overflow(Digits, 10, &Digits)) return false;
    return true;
  }

  Variant ToVariant() const {
    // Only a scale of 0 gives a whole number: 2 * 3 is the integer 6, but 2.5 * 2 is 50 with a
    // scale of 1 and stays a decimal.
    if (Scale == 0 && Digits >= INT64_MIN && Digits <= INT64_MAX) return static_cast<int64_t>(Digits);
    TNumeric numeric{0, static_cast<int8_t>(Scale), Digits >= 0};
    // Subtracting after the cast avoids negating the smallest __int128, which has no positive
    // counterpart.
    numeric.SetMagnitude(Digits < 0 ? 0 - static_cast<TMagnitude>(Digits) : Digits);
    return NumericToBcd(numeric);
  }
};

std::optional<TExact> CalculateExactly(TExpressionType operation, TExact a, TExact b) {
  constexpr int kMaxScale = 38;
  if (operation == ntMul) {
    a.Scale += b.Scale;
    if (__builtin_mul_overflow(a.Digits, b.Digits, &a.Digits)) return std::nullopt;
  } else if (!a.Widen(b.Scale) || !b.Widen(a.Scale) ||
             (operation == ntPlus ? __builtin_add_overflow(a.Digits, b.Digits, &a.Digits)
                                  : __builtin_sub_overflow(a.Digits, b.Digits, &a.Digits))) {
    return std::nullopt;
  }
  return a.Scale <= kMaxScale ? std::optional(a) : std::nullopt;
}

std::string ApplyToText(TExpressionType function, std::string_view text) {
  if (function == ntLower) return kelvorn::LowerCase(text);
  if (function == ntUpper) return kelvorn::UpperCase(text);
  const std::string_view trimmed = kelvorn::Trim(text);
  // A text of blanks alone ends here, before its position is worked out from the trimmed view.
  if (function == ntTrim || trimmed.empty()) return std::string(trimmed);
  // Trim answers a view into the text, so the distance of the pointers is the number of leading
  // blanks. For "  ab " it is 2: TRIMLEFT keeps "ab " and TRIMRIGHT the first 2 + 2 characters, "
  // ab".
  const size_t start = trimmed.data() - text.data();
  return std::string(function == ntTrimLeft ? text.substr(start) : text.substr(0, start + trimmed.size()));
}

}  // namespace

bool IsTrue(const Variant& value) {
  if (value.IsNull()) return false;
  if (const auto truth = value.ToBool()) return *truth;
  throw kelvorn::EConvertError();
}

bool IsMoment(const Variant& value) {
  return value.Is<TSQLTimeStamp>() || value.Is<TODBCDate>() || value.Is<TODBCTime>() || value.Is<TDateTime>() ||
         value.Is<TSQLTimeStampOffset>();
}

std::string TextOf(const Variant& value) {
  auto text = value.ToText();
  return text ? std::move(*text) : AsTypedValue(value).second;
}

std::partial_ordering Order(const Variant& a, const Variant& b, bool areMoments) {
  if (a.Is<int64_t>() && b.Is<int64_t>()) return *a.Get<int64_t>() <=> *b.Get<int64_t>();
  // A double has no digits when it is infinite, and is the nearest to many decimals otherwise.
  const auto goesByNearest = [](const Variant& value, const Variant& other) {
    const auto* number = value.Get<double>();
    return number && (other.Is<TBcd>() || !std::isfinite(*number));
  };
  // Both sides become doubles, so that the double 0.1 equals the decimal 0.1. One that is no
  // number makes the result unordered.
  if (goesByNearest(a, b) || goesByNearest(b, a)) return NumberOf(a) <=> NumberOf(b);
  const bool areBothTexts = a.Is<std::string>() && b.Is<std::string>();
  return CompareAsValues(a, b, areMoments && areBothTexts ? std::optional(dtSQLTimeStamp) : std::nullopt);
}

bool AreEqual(const Variant& a, const Variant& b, bool areMoments) {
  // A value without a truth value gives an empty optional, which equals neither true nor false.
  if (a.Is<bool>() || b.Is<bool>()) return a.ToBool() == b.ToBool();
  return IsMoment(a) && IsMoment(b) ? CompareAsValues(a, b, dtDateTime) == 0 : Order(a, b, areMoments) == 0;
}

bool HasWildcard(std::string_view pattern) {
  return pattern.find_first_of(kSpecial) != pattern.npos;
}

bool IsLike(std::string_view text, std::string_view pattern) {
  if (!HasWildcard(pattern)) return text == pattern;
  kelvorn::TWildcardPattern compiled;
  while (!pattern.empty()) {
    // TakeCharacter also shortens the pattern, so the test for a backslash looks at what follows
    // it. In '50\%' the percent sign stands right behind and is added as itself; a backslash
    // before any other character is an ordinary one.
    const char32_t c = kelvorn::TakeCharacter(pattern);
    if (c == '%' || c == '*')
      compiled.AddStar();
    else if (c == '_')
      compiled.AddAnyCharacter();
    else if (c == '\\' && pattern.find_first_of(kSpecial) == 0)
      compiled.AddCharacter(kelvorn::TakeCharacter(pattern));
    else
      compiled.AddCharacter(c);
  }
  return compiled.Matches(text);
}

Variant Calculate(TExpressionType operation, const Variant& a, const Variant& b) {
  if (operation == ntPlus && a.Is<std::string>() && b.Is<std::string>()) return TextOf(a) + TextOf(b);
  // Division never goes this way: 6 / 2 is the double 3.
  if (const auto x = TExact::Of(a), y = TExact::Of(b); x && y && operation != ntDiv)
    if (const auto exact = CalculateExactly(operation, *x, *y)) return exact->ToVariant();

  const double x = NumberOf(a), y = NumberOf(b);
  if (operation == ntMul) return x * y;
  // Multiplying by infinity gives a zero divisor its result: infinite with the sign of x, or no
  // number when x is zero too.
  if (operation == ntDiv) return y != 0 ? x / y : x * INFINITY;
  const double sum = operation == ntPlus ? x + y : x - y;
  // A moment and a number make a moment, such as a date plus 1 for the next day. Two moments make
  // a plain number, such as 7 for dates a week apart.
  return IsMoment(a) != IsMoment(b) ? Variant(TDateTime{sum}) : Variant(sum);
}

Variant ApplyFunction(TExpressionType function, const Variant& value) {
  // The text functions stand before ntYear in the enumeration, and those for moments from there
  // on.
  if (function < ntYear) return ApplyToText(function, TextOf(value));
  const auto moment = value.ToSQLTimeStamp();
  if (!moment) return TNull{};
  if (function == ntDate) return moment->Date();
  // Day zero of TDateTime is the date, so that as days the result is only the fraction for the
  // time.
  if (function == ntTime)
    return TSQLTimeStamp{1899, 12, 30, moment->Hour, moment->Minute, moment->Second, moment->Fractions};
  // In the order of the enumeration from ntYear: ntHour lies three behind it and picks the fourth
  // part. ntDate and ntTime would fall outside and must be answered before.
  const int parts[] = {moment->Year, moment->Month, moment->Day, moment->Hour, moment->Minute, moment->Second};
  return parts[static_cast<int>(function) - static_cast<int>(ntYear)];
}

}  // namespace rynx
