/*
 * Turns dates and times into text in two ways. The Write functions put fixed forms into a buffer
 * of the caller, and each answers the end of what it wrote, so that calls chain.
 * FormatSQLTimeStamp instead walks a format from left to right: TFormatter takes a run of equal
 * letters at a time, appends to one string and calls itself for the formats that the settings
 * hold. What a letter means can depend on its neighbours, so the walk remembers the element before
 * and looks ahead for a marker of the half of the day.
 */
#include <algorithm>
#include <charconv>

#include "Base/Text.h"
#include "Data/DateTimeText.h"

namespace rynx {
namespace {

// Pads with zeros on the left but cuts nothing: with two digits 7 gives 07 and 123 gives 123. Ten
// digits hold the largest 32-bit number.
char* WriteNumber(char* to, unsigned number, int minDigits) {
  char digits[10];
  const auto size = std::to_chars(digits, digits + sizeof digits, number).ptr - digits;
  to = std::fill_n(to, std::max<ptrdiff_t>(0, minDigits - size), '0');
  return std::copy_n(digits, size, to);
}

// Most parts of a date have two digits.
char* WritePair(char* to, unsigned number) {
  // Two digits can't hold more than 99, so a part that is out of range makes the text longer.
  if (number > 99) return WriteNumber(to, number, 2);
  to[0] = static_cast<char>('0' + number / 10);
  to[1] = static_cast<char>('0' + number % 10);
  return to + 2;
}

// The length of the marker for the half of the day that the text begins with, or 0.
size_t MarkerSize(std::string_view text) {
  // The sizes 5, 4 and 3 differ, and HalfOfDay tells the markers apart by them.
  for (const std::string_view marker : {"AM/PM", "AMPM", "A/P"})
    if (kelvorn::EqualsNoCase(text.substr(0, marker.size()), marker)) return marker.size();
  return 0;
}

// Whether a marker follows, outside of quotes and before another hour.
bool MarkerFollows(std::string_view format) {
  char quote = 0;
  for (size_t i = 0; i < format.size(); ++i) {
    const char c = kelvorn::AsciiUpper(format[i]);
    if (quote) {
      if (c == quote) quote = 0;
    } else if (c == '"' || c == '\'') {
      quote = c;
    } else if (c == 'A' || c == 'H') {
      // The first A or H decides: in "h:nn am/pm" the a begins a marker, while in "h - h am/pm"
      // the first hour meets the second and stays in 24 hours.
      return MarkerSize(format.substr(i)) > 0;
    }
  }
  return false;
}

// Must not outlive the value and the settings, since it only refers to them.
class TFormatter {
 public:
  TFormatter(const TSQLTimeStamp& value, const TFormatSettings& settings) : value_(value), settings_(settings) {}

  std::string Text;

  // The formats of the settings stand for letters and may hold such letters themselves. At the third level nothing is
  // written: by then they name each other.
  void Expand(std::string_view format, int level = 0) {
    if (level > 2) return;
    char previous = 0;    // the element before this one, literals left aside
    bool marked = false;  // AM or PM stands before
    while (!format.empty()) {
      const char letter = kelvorn::AsciiUpper(format[0]);
      const size_t run = std::min(format.find_first_not_of(format[0]), format.size());
      const int digits = run == 1 ? 1 : 2;
      // A case that does not use up just the run changes this. It never becomes 0, or the loop
      // would not end.
      size_t taken = run;
      switch (letter) {
        case 'A':
          marked = marked || MarkerSize(format) > 0;
          taken = HalfOfDay(format, run);
          break;
        case 'C':
          Expand(settings_.ShortDateFormat, level + 1);
          if (value_.Hour || value_.Minute || value_.Second || value_.Fractions) {
            Text += ' ';
            Expand(settings_.LongTimeFormat, level + 1);
          }
          break;
        case 'D':
          if (run <= 2)
            Number(value_.Day, digits);
          else if (run <= 4)
            Text += DayName(run == 3);
          else
            Expand(run == 5 ? settings_.ShortDateFormat : settings_.LongDateFormat, level + 1);
          break;
        case 'G':  // the era: our calendar has none
          break;
        case 'H': {
          const bool twelve = marked || MarkerFollows(format.substr(run));
          // Midnight and noon both give 12, and 13 gives (13 + 11) % 12 + 1 = 1.
          Number(twelve ? (value_.Hour + 11) % 12 + 1 : value_.Hour, digits);
          break;
        }
        case 'M':
          // Separators leave previous alone, so in "hh:mm" the m still follows the H and gives
          // minutes. A month outside 1 to 12 has no name: the check guards the index, and nothing
          // is written.
          if (previous == 'H' || run <= 2)
            Number(previous == 'H' ? value_.Minute : value_.Month, digits);
          else if (value_.Month >= 1 && value_.Month <= 12)
            Text += (run == 3 ? settings_.ShortMonthNames : settings_.LongMonthNames)[value_.Month - 1];
          break;
        case 'N':
          Number(value_.Minute, digits);
          break;
        case 'S':
          Number(value_.Second, digits);
          break;
        case 'T':
          Expand(run == 1 ? settings_.ShortTimeFormat : settings_.LongTimeFormat, level + 1);
          break;
        case 'Y':
        case 'E':
          // For 2005, "y" gives 05, "e" gives 5 and "yyyy" gives 2005.
          Number(std::abs(value_.Year) % (run <= 2 ? 100 : 100'000), run > 2 ? 4 : letter == 'E' ? digits : 2);
          break;
        case 'Z': {
          char fraction[10];
          // Starts behind the point that WriteFraction puts first.
          Text.append(fraction + 1, WriteFraction(fraction, value_.Fractions, std::min<int>(run, 7)));
          break;
        }
        case '/':
          Text += settings_.DateSeparator;
          // One character at a time, so "//" writes the separator twice.
          taken = 1;
          break;
        case ':':
          Text += settings_.TimeSeparator;
          taken = 1;
          break;
        case '"':
        case '\'': {
          // Without a closing quote the whole rest of the format is the literal.
          const size_t end = std::min(format.find(letter, 1), format.size());
          Text += format.substr(1, end - 1);
          taken = std::min(end + 1, format.size());
          break;
        }
        default:
          Text += format.substr(0, run);
      }
      if (std::string_view("CDGHMNSTYEZ").find(letter) != std::string_view::npos) previous = letter;
      format.remove_prefix(taken);
    }
  }

 private:
  void Number(unsigned number, int minDigits) {
    char digits[10];
    Text.append(digits, WriteNumber(digits, number, minDigits));
  }

  std::string_view DayName(bool isShort) const {
    if (!IsValidDate(value_.Date())) return {};
    return (isShort ? settings_.ShortDayNames : settings_.LongDayNames)[DayOfDate(value_.Date()) % 7];
  }

  // Answers how much of the format was used.
  size_t HalfOfDay(std::string_view format, size_t run) {
    const bool morning = value_.Hour < 12;
    const size_t size = MarkerSize(format);
    if (size == 4) {
      Text += morning ? settings_.TimeAMString : settings_.TimePMString;
    } else if (size > 0) {
      // The halves have 2 letters in "AM/PM" and 1 in "A/P", with a slash between. Copying them
      // from the format keeps their case.
      const size_t half = size / 2;
      Text += format.substr(morning ? 0 : half + 1, half);
    } else if (run == 3 || run == 4) {
      Text += DayName(run == 3);
      return run;
    } else {
      Text += format[0];
      // Only one letter is used, so a marker that begins at the next one is still found, as in
      // "aam/pm".
      return 1;
    }
    return size;
  }

  const TSQLTimeStamp& value_;
  const TFormatSettings& settings_;
};

}  // namespace

char* WriteDate(char* to, const TODBCDate& date) {
  const unsigned year = std::abs(date.Year);
  // Two pairs keep the zeros in front: 476 becomes 04 and 76.
  to = WritePair(WritePair(to, year / 100), year % 100);
  *to = '-';
  to = WritePair(to + 1, date.Month);
  *to = '-';
  return WritePair(to + 1, date.Day);
}

char* WriteTime(char* to, const TODBCTime& time) {
  to = WritePair(to, time.Hour);
  *to = ':';
  to = WritePair(to + 1, time.Minute);
  *to = ':';
  return WritePair(to + 1, time.Second);
}

char* WriteTimeStamp(char* to, const TSQLTimeStamp& value) {
  to = WriteDate(to, value.Date());
  *to = ' ';
  return WriteTime(to + 1, value.Time());
}

// Fills nine digits from the right and copies the first ones, so the fraction is cut and not
// rounded: 5000000 with 3 digits gives .005.
char* WriteFraction(char* to, uint32_t nanoseconds, int digits) {
  char all[9];
  for (int i = 9; i-- > 0; nanoseconds /= 10) all[i] = static_cast<char>('0' + nanoseconds % 10);
  *to = '.';
  return std::copy_n(all, digits, to + 1);
}

std::string FormatSQLTimeStamp(std::string_view format, const TSQLTimeStamp& value, const TFormatSettings& settings) {
  TFormatter formatter(value, settings);
  formatter.Expand(format.empty() ? "c" : format);
  // A plain return would copy the member, as only whole local objects are moved by themselves.
  return std::move(formatter.Text);
}

}  // namespace rynx
