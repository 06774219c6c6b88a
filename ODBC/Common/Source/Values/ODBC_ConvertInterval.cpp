/*
 * Converts ODBC intervals from and to literals, and from whole numbers, to decimal numbers and
 * between interval types. An interval's type selects a row of kKinds, whose First and Last say
 * which slots of Fields are in use; reading, copying and printing are loops over that range.
 * TLiteral splits literals into tokens and fills the slots. Type must hold a valid interval type
 * before a conversion starts, because it is the index into the table.
 */
#include "Values/ODBC_ConvertInterval.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "Base/Bytes.h"
#include "SQL/Lexer.h"

namespace odbc {

using namespace rynx;

namespace {

constexpr int kSeconds = 3, kFraction = 4;

struct TKind {
  std::string_view Name;
  int First, Last;         // fields; the fraction goes with the seconds
  bool HasMonths = false;  // years and months don't convert to days, hours, minutes and seconds
};

// By interval type.
constexpr TKind kKinds[] = {
    {"YEAR", 0, 0, true},
    {"MONTH", 1, 1, true},
    {"DAY", 0, 0},
    {"HOUR", 1, 1},
    {"MINUTE", 2, 2},
    {"SECOND", 3, 3},
    {"YEAR TO MONTH", 0, 1, true},
    {"DAY TO HOUR", 0, 1},
    {"DAY TO MINUTE", 0, 2},
    {"DAY TO SECOND", 0, 3},
    {"HOUR TO MINUTE", 1, 2},
    {"HOUR TO SECOND", 1, 3},
    {"MINUTE TO SECOND", 2, 3},
};

// The rows must keep the order of ODBC's codes, which start at SQL_IS_YEAR = 1.
// SQL_IS_DAY_TO_MINUTE is 9 and so finds row 8.
const TKind& KindOf(const TInterval& value) {
  return kKinds[value.Type - SQL_IS_YEAR];
}

// What stands before a field that is not the first.
char SeparatorOf(const TKind& kind, int field) {
  // Field 1 follows either years or days, so only there does the kind matter: 2-6 against 1 10.
  return field > 1 ? ':' : kind.HasMonths ? '-' : ' ';
}

std::string SecondsToText(const TInterval& value) {
  const uint32_t fraction = value.Fields[kFraction];
  return std::to_string(value.Fields[kSeconds]) + (fraction ? '.' + std::to_string(fraction) : "");
}

// A literal, read token by token.
class TLiteral : public TSQLParser {
 public:
  explicit TLiteral(std::string_view text) : TSQLParser(text) {
    // Must come before the first GetNext, or 5.25 could be read as one number.
    DecSeparator = 0;  // a fraction is a field of its own
    GetNext();
  }

  bool IsAtEnd() const { return Token().Kind == tkEnd; }

  // Moves on only after a match, so optional parts can be tried one after another.
  bool Skip(std::string_view wordOrSymbol) {
    const bool found = Token().Is(wordOrSymbol);
    if (found) GetNext();
    return found;
  }

  // The whole token must be digits, up to 2147483647. The token is passed over even when it is
  // refused.
  bool ReadNumber(uint32_t& to) {
    const std::string_view text = Token().Text;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), to);
    GetNext();
    return error == std::errc() && end == text.data() + text.size() && to <= INT32_MAX;
  }

  bool ReadFields(TInterval& to) {
    const TKind& kind = KindOf(to);
    for (int field = kind.First; field <= kind.Last; ++field) {
      const char separator = SeparatorOf(kind, field);
      // A blank is not looked for, as it only keeps two tokens apart. For DAY TO MINUTE, 1 10:30
      // fills slots 0, 1 and 2 and needs just the colon.
      if (field > kind.First && separator != ' ' && !Skip({&separator, 1})) return false;
      if (!ReadNumber(to.Fields[field])) return false;
    }
    // The fraction is optional, but a point must have digits behind it.
    return kind.Last != kSeconds || !Skip(".") || ReadNumber(to.Fields[kFraction]);
  }

  // The words that name the type. Behind each may stand how many digits it has.
  bool SkipName(const TKind& kind) {
    // The name is split by the same parser as the literal, so both fall into the same words. The
    // numbers in brackets, as in SECOND(2, 6), are checked for their form and then dropped.
    for (TLiteral words(kind.Name); !words.IsAtEnd(); words.GetNext()) {
      if (!Skip(words.Token().Text)) return false;
      uint32_t digits;
      if (Skip("("))
        while (!Skip(")"))
          if (!Skip(",") && !ReadNumber(digits)) return false;
    }
    return true;
  }
};

bool ReadLiteral(std::string_view text, TInterval& to) {
  const TKind& kind = KindOf(to);
  TLiteral literal(text);
  const bool isInBraces = literal.Skip("{");
  literal.Skip("INTERVAL");
  // The sign stands before the quotes. Inside them it makes ReadNumber fail.
  to.Sign = literal.Skip("-");
  if (!to.Sign) literal.Skip("+");

  if (literal.Token().Kind != tkString) {
    if (!literal.ReadFields(to)) return false;
  } else {
    const std::string_view quoted = literal.Token().Text;
    // The size is checked so that a lone quote does not pass as both the opening and the closing
    // one.
    if (quoted.size() < 2 || quoted.back() != quoted.front()) return false;
    TLiteral value(quoted.substr(1, quoted.size() - 2));
    if (!value.ReadFields(to) || !value.IsAtEnd()) return false;
    literal.GetNext();
    if (!literal.IsAtEnd() && !literal.Token().Is("}")) {
      if (!literal.SkipName(kind)) return false;
      if (kind.First != kind.Last) return true;  // whatever follows
    }
  }
  return (!isInBraces || literal.Skip("}")) && literal.IsAtEnd();
}

}  // namespace

TInterval LoadInterval(const void* buffer, TDataType type) {
  auto value = kelvorn::Load<TInterval>(buffer);
  value.Type = IntervalTypeOf(type);
  return value;
}

// A failed read may have filled some fields and the sign already, so everything but the type is
// cleared.
TConvertStatus ConvertInterval(std::string_view literal, TInterval& to) {
  if (ReadLiteral(literal, to)) return csSuccess;
  to = {to.Type};
  return csInvalidIntervalValue;
}

TConvertStatus ConvertInterval(int64_t number, TInterval& to) {
  constexpr uint64_t kMax = std::numeric_limits<uint32_t>::max();
  // Negated as unsigned, because the lowest int64_t has no positive counterpart in its own type.
  const uint64_t magnitude = number < 0 ? 0 - static_cast<uint64_t>(number) : static_cast<uint64_t>(number);
  to = {to.Type, number < 0};
  // Too large a number is held at the limit: 5000000000 becomes 4294967295 with csValueOutOfRange.
  to.Fields[KindOf(to).First] = static_cast<uint32_t>(std::min(magnitude, kMax));
  return magnitude <= kMax ? csSuccess : csValueOutOfRange;
}

// `to` is cleared before the fields are copied, so it must not be the same object as `value`.
TConvertStatus ConvertInterval(const TInterval& value, TInterval& to) {
  const TKind &from = KindOf(value), &kind = KindOf(to);
  to = {to.Type, value.Sign};
  const int first = std::max(from.First, kind.First), last = std::min(from.Last, kind.Last);
  // Years and days share a slot, so overlapping ranges are not enough: both must be of the same
  // family.
  if (from.HasMonths != kind.HasMonths || first > last) return csInvalidDataMapping;

  TConvertStatus status = csSuccess;
  // Nothing is carried over. 1 10:30:05 as HOUR TO MINUTE gives 10:30, not 34:30, and the day and
  // the seconds left behind make the status csValueOutOfRange.
  for (int field = from.First; field <= from.Last; ++field)
    if (field >= first && field <= last)
      to.Fields[field] = value.Fields[field];
    else if (value.Fields[field] != 0)
      status = csValueOutOfRange;
  if (last == kSeconds) to.Fields[kFraction] = value.Fields[kFraction];
  return status;
}

std::string IntervalToFields(const TInterval& value) {
  const TKind& kind = KindOf(value);
  std::string text = value.Sign == 1 ? "-" : "";
  for (int field = kind.First; field <= kind.Last; ++field) {
    if (field > kind.First) text += SeparatorOf(kind, field);
    text += field == kSeconds ? SecondsToText(value) : std::to_string(value.Fields[field]);
  }
  return text;
}

std::optional<std::string> LiteralToFields(std::string_view literal, TDataType type) {
  TInterval value{IntervalTypeOf(type)};
  if (ConvertInterval(literal, value) != csSuccess) return std::nullopt;
  std::string text = IntervalToFields(value);
  const size_t fraction = literal.find('.') + 1;
  // For 5.05 the structure holds 5 and 5, which prints as 5.5. In the literal the digits start at
  // 2 and the first that is not zero is at 3, so one zero goes in behind the point. A fraction
  // other than zero guarantees both the point and such a digit.
  if (value.Fields[kFraction])
    text.insert(text.find('.') + 1, literal.find_first_not_of('0', fraction) - fraction, '0');
  return text;
}

std::string IntervalToText(TInterval value) {
  // The sign is taken out of the copy, or IntervalToFields would write it again inside the quotes.
  std::string text = std::exchange(value.Sign, 0) == 1 ? "{INTERVAL -'" : "{INTERVAL '";
  return text.append(IntervalToFields(value)).append("' ").append(KindOf(value).Name).append("}");
}

TBcd IntervalToBcd(const TInterval& value) {
  const int field = KindOf(value).First;
  const std::string number = field == kSeconds ? SecondsToText(value) : std::to_string(value.Fields[field]);
  return *TextToBcd((value.Sign == 1 ? "-" : "") + number);
}

}  // namespace odbc
