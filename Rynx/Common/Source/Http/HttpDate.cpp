/*
 * Writes a moment in the fixed form of HTTP and reads that form and several looser ones. Reading
 * works from left to right on a view that grows shorter: the weekday goes first, then day and
 * month in either order, then the year, with the time before or behind it. Numbers and names are
 * checked only when the pieces are put together, and a piece that cannot be right makes the whole
 * text no date.
 */
#include "Http/HttpDate.h"

#include <algorithm>

#include "Base/Format.h"
#include "Base/Text.h"
#include "Data/NumberText.h"

namespace rynx {
namespace {

using namespace std::chrono;
using kelvorn::EqualsNoCase;
using kelvorn::TakeToken;
using kelvorn::TextBefore;

// Sunday comes first because c_encoding numbers it 0.
constexpr std::string_view kWeekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

// The first name of each month is the one that is written.
constexpr std::string_view kMonths[] = {
    "Jan ENO JANV",
    "Feb FBRO FÉV FéV FÉVR FéVR",
    "Mar MZO MRZ MRT MARS",
    "Apr AB AVR",
    "May MAI MEI MAJ",
    "Jun JUNE JUIN",
    "Jul JULY JUIL JUI",
    "Aug AGTO AVG AOÛ AOû AOÛT AOûT",
    "Sep SEPT SBRE",
    "Oct OBRE OKT",
    "Nov NBRE",
    "Dec DBRE DEZ DÉC DéC",
};

// 1 to 12; 0 for what is no month.
unsigned MonthIndex(std::string_view word) {
  for (unsigned i = 0; i < std::size(kMonths); ++i)
    for (std::string_view names = kMonths[i]; !names.empty();)
      if (EqualsNoCase(TakeToken(names, " "), word)) return i + 1;
  return 0;
}

// The rest is trimmed, so several spaces count as one, as in "Nov  6".
std::string_view TakeWord(std::string_view& text, std::string_view separator = " ") {
  const std::string_view word = TakeToken(text, separator);
  text = kelvorn::Trim(text);
  return word;
}

void SkipWeekday(std::string_view& text) {
  const auto startsText = [&](std::string_view name) { return EqualsNoCase(text.substr(0, 3), name); };
  // The comma is the end only directly behind three letters, which also serves "Sun,06 Nov 1994".
  // "Sunday, 06-Nov-94" is cut at the space, comma included.
  if (std::ranges::any_of(kWeekdays, startsText)) TakeWord(text, text.substr(3).starts_with(',') ? "," : " ");
}

std::optional<year_month_day> MakeDate(int64_t number, unsigned monthIndex, int64_t dayNumber) {
  // Short years: 94 is 1994, 49 is 2049, and 112, counted from 1900, is 2012.
  if (number >= 0 && number < 1000) number += number < 50 ? 2000 : 1900;
  // Checked before the casts, which could otherwise turn a wild number into a valid one. A month
  // of 0 and days such as 31 February fail in ok().
  if (number < 1 || number > 9999 || dayNumber < 1 || dayNumber > 31) return std::nullopt;
  const year_month_day date{year(static_cast<int>(number)), month(monthIndex), day(static_cast<unsigned>(dayNumber))};
  return date.ok() ? std::optional(date) : std::nullopt;
}

std::optional<seconds> ParseTime(std::string_view text) {
  const bool isAm = text.find("AM") != text.npos;
  const bool isPm = !isAm && text.find("PM") != text.npos;
  std::string_view word = TextBefore(TextBefore(text, isAm ? "AM" : "PM"), " ");
  const char* const separator = word.find('.') != word.npos ? "." : ":";
  // A text without a separator, such as an empty one or a zone alone, means midnight.
  if (word.find(separator) == word.npos) return seconds(0);

  // Missing parts count as 0. A negative one becomes huge as unsigned and fails the range check.
  const auto next = [&] { return static_cast<uint64_t>(TextToInt64(TakeToken(word, separator)).value_or(0)); };
  uint64_t hour = next();
  const uint64_t minute = next();
  const uint64_t second = next();
  // 12 AM is hour 0 and 12 PM stays 12, while 1 PM becomes 13.
  if (isAm && hour == 12) hour = 0;
  if (isPm && hour < 12) hour += 12;
  if (hour > 23 || minute > 59 || second > 59) return std::nullopt;
  return hours(hour) + minutes(minute) + seconds(second);
}

}  // namespace

std::string DateTimeToHttpDate(THttpDate date) {
  // Rounds down also before 1970, so the time of day is never negative: one second before the
  // epoch is 23:59:59 on 31 December 1969.
  const sys_days midnight = floor<days>(date);
  const year_month_day calendar(midnight);
  const hh_mm_ss time(date - midnight);
  return kelvorn::Format("%s, %.2d %s %d %.2d:%.2d:%.2d GMT", kWeekdays[weekday(midnight).c_encoding()],
                         unsigned(calendar.day()), kMonths[unsigned(calendar.month()) - 1].substr(0, 3),
                         int(calendar.year()), time.hours().count(), time.minutes().count(), time.seconds().count());
}

std::optional<THttpDate> TryParseHttpDate(std::string_view text) {
  text = kelvorn::Trim(text);
  SkipWeekday(text);

  const size_t hyphen = TextBefore(text, " ").find('-');
  const char* const separator = hyphen != 0 && hyphen != text.npos ? "-" : " ";
  std::string_view dayWord = TakeWord(text, separator);
  std::string_view monthWord = TakeWord(text, separator);
  // In "Nov 6 08:49:37 1994" the month was taken as the day.
  if (MonthIndex(dayWord) != 0) std::swap(dayWord, monthWord);

  std::string timeText;
  const std::string_view word = TakeWord(text);
  auto yearNumber = TextToInt64(word);
  if (!yearNumber) {  // the time comes before the year
    // The space keeps the time apart from what follows the year, which is appended below.
    timeText = std::string(word) + ' ';
    yearNumber = TextToInt64(TakeWord(text));
  }
  if (!yearNumber) return std::nullopt;

  // A day that is no number counts as the first of the month.
  const auto date = MakeDate(*yearNumber, MonthIndex(monthWord), TextToInt64(dayWord).value_or(1));
  const auto time = ParseTime(timeText.append(text));
  if (!date || !time) return std::nullopt;
  return sys_days(*date) + *time;
}

}  // namespace rynx
