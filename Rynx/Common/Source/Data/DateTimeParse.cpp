/*
 * Takes a text apart from left to right and answers a moment only if the whole of it fits.
 * TScanner holds what is not read yet and cuts groups of numbers, blanks and words off its front.
 * A group is read before it is known to be a date or a time; its separator and digit counts decide
 * that. A group that can't be read leaves the scanner in the middle of the text, and ParseDateTime
 * then answers nothing.
 */
#include <algorithm>

#include "Base/Text.h"
#include "Data/DateTimeText.h"

namespace rynx {
namespace {

// Up to three numbers with the same separator between them.
struct TGroup {
  int Numbers[3] = {};
  size_t Digits[3] = {};
  // Stays 0 when no proper group was found, which ReadDate and ReadTime both refuse.
  int Count = 0;
  char Separator = 0;
};

class TScanner {
 public:
  explicit TScanner(std::string_view text) : rest_(text) {}

  bool AtEnd() const { return rest_.empty(); }

  // Moves past the word, in letters of either case.
  bool Next(std::string_view word) {
    // An empty word matches nothing, so an empty string in the settings can't pass for a marker.
    if (word.empty() || !kelvorn::EqualsNoCase(rest_.substr(0, word.size()), word)) return false;
    rest_.remove_prefix(word.size());
    return true;
  }

  bool SkipBlanks() {
    const size_t blanks = std::min(rest_.find_first_not_of(' '), rest_.size());
    rest_.remove_prefix(blanks);
    return blanks > 0;
  }

  std::string_view Digits() {
    const std::string_view digits = rest_.substr(0, rest_.find_first_not_of("0123456789"));
    rest_.remove_prefix(digits.size());
    return digits;
  }

  // Goes on as long as the separator is the same. What ends the group is left for the caller to judge.
  TGroup Group() {
    TGroup group;
    while (group.Count < 3) {
      const std::string_view digits = Digits();
      // Four digits at most keep each number within 16 bits for the casts in ReadDate and
      // ReadTime. A separator with no digit behind it, as in "12:", fails here too.
      if (digits.empty() || digits.size() > 4) return {};
      int& number = group.Numbers[group.Count];
      for (const char digit : digits) number = number * 10 + (digit - '0');
      group.Digits[group.Count++] = digits.size();

      const char next = rest_.empty() ? '\0' : rest_[0];
      if (group.Count == 1 && (next == ':' || next == '-' || next == '/' || next == '.')) group.Separator = next;
      // At the end of the text next is 0, and so is the separator of a lone number; without the
      // check for it the two would match.
      if (group.Count == 3 || next == '\0' || next != group.Separator) break;
      rest_.remove_prefix(1);
    }
    return group;
  }

 private:
  std::string_view rest_;
};

bool IsTime(const TGroup& group, const TFormatSettings& settings) {
  if (group.Separator != '.') return group.Separator == ':';
  // With "." between the parts of a time, 12.30 is a time but 29.02.2024 is a date.
  return settings.TimeSeparator == "." && std::max(group.Digits[0], group.Digits[2]) <= 2;  // no year among them
}

bool ReadDate(const TGroup& group, std::string_view format, TSQLTimeStamp& value) {
  if (group.Count < 3) return false;
  if (group.Digits[0] > 2) format = "y-m-d";
  const size_t year = format.find('y'), month = format.find('m'), day = format.find('d');
  // Counts the letters that stand earlier: in "dd/mm/yyyy" 0 for the day, 1 for the month, 2 for
  // the year. No letter stands before itself, so the place is at most 2.
  const auto placeOf = [=](size_t letter) { return (year < letter) + (month < letter) + (day < letter); };
  const int yearPlace = placeOf(year);
  const int number = group.Numbers[yearPlace];
  value.Year = static_cast<int16_t>(group.Digits[yearPlace] <= 2 ? FullYear(number) : number);
  value.Month = static_cast<uint16_t>(group.Numbers[placeOf(month)]);
  value.Day = static_cast<uint16_t>(group.Numbers[placeOf(day)]);
  return IsValidDate(value.Date());
}

bool ReadTime(const TGroup& group, TScanner& text, const TFormatSettings& settings, TSQLTimeStamp& value) {
  if (group.Count < 2) return false;
  value.Hour = static_cast<uint16_t>(group.Numbers[0]);
  value.Minute = static_cast<uint16_t>(group.Numbers[1]);
  value.Second = static_cast<uint16_t>(group.Numbers[2]);
  if (group.Count == 3 && (text.Next(".") || text.Next(settings.DecimalSeparator))) {
    const std::string_view digits = text.Digits();
    if (digits.empty()) return false;
    // Nine rounds in any case, to reach nanoseconds: "5" becomes 500000000, and digits after the
    // ninth are dropped.
    for (size_t i = 0; i < 9; ++i) value.Fractions = value.Fractions * 10 + (i < digits.size() ? digits[i] - '0' : 0);
  }

  text.SkipBlanks();
  const bool morning = text.Next("AM") || text.Next(settings.TimeAMString);
  if (morning || text.Next("PM") || text.Next(settings.TimePMString)) {
    if (value.Hour < 1 || value.Hour > 12) return false;
    // 12 AM becomes 0, 12 PM stays 12 and 3 PM becomes 15.
    value.Hour = static_cast<uint16_t>(value.Hour % 12 + (morning ? 0 : 12));
  }
  return IsValidTime(value.Time());
}

}  // namespace

std::optional<TSQLTimeStamp> ParseDateTime(std::string_view text, const TFormatSettings& settings) {
  TScanner scanner(kelvorn::Trim(text));
  TSQLTimeStamp value{1899, 12, 30, 0, 0, 0, 0};
  TGroup group = scanner.Group();
  if (!IsTime(group, settings)) {
    if (!ReadDate(group, settings.ShortDateFormat, value)) return std::nullopt;
    if (scanner.AtEnd()) return value;
    if (!scanner.SkipBlanks()) return std::nullopt;
    group = scanner.Group();
    if (!IsTime(group, settings)) return std::nullopt;
  }
  if (!ReadTime(group, scanner, settings, value) || !scanner.AtEnd()) return std::nullopt;
  return value;
}

}  // namespace rynx
