// Dates and times as text, and back.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "Data/DateTime.h"
#include "Data/FormatSettings.h"

namespace rynx {

// Writers of the invariant forms, for settings that HasInvariantDates. They take every value, valid or not, answer
// the end of the text, and need at most kDateTimeText bytes together.
inline constexpr size_t kDateTimeText = 48;
char* WriteDate(char* to, const TODBCDate& date);            // 2024-02-29
char* WriteTime(char* to, const TODBCTime& time);            // 07:05:09
char* WriteTimeStamp(char* to, const TSQLTimeStamp& value);  // date, blank, time: no fraction
// The point and the first digits of the fraction, 9 at most: .005
char* WriteFraction(char* to, uint32_t nanoseconds, int digits);

// Writes the value as the format says, in letters of either case:
//   d dd       day                          ddd dddd   name of the day
//   m mm       month, behind an h: minute   mmm mmmm   name of the month
//   y yy       year in two digits           yyy yyyy   in four
//   h hh       hour                         n nn       minute
//   s ss       second                       z to zzzzzzz  first digits of the fraction
//   ddddd      short date format            dddddd     long date format
//   t          short time format            tt         long time format
//   c          ddddd, and tt unless it is midnight; an empty format is the same
//   am/pm a/p  half of the day in these letters, ampm in the words of the settings; the hour then ends at 12
//   / :        separators of the settings
// Text in quotes is copied, and so is everything else.
std::string FormatSQLTimeStamp(std::string_view format, const TSQLTimeStamp& value, const TFormatSettings& settings);

// The year that the server takes two digits for: 1970 to 2069.
constexpr int FullYear(int twoDigits) {
  return twoDigits < 70 ? 2000 + twoDigits : 1900 + twoDigits;
}

// Reads a date, a time, or both with blanks between them. The numbers of a date stand in the order of the short date
// format, or with the year first when it has more than two digits; "-", "/" and "." divide them. A time has hours and
// minutes at least, a fraction only after seconds, AM or PM behind it. A time alone gets the date 1899-12-30.
// Nothing for a text that is something else, also in part, or names a moment that does not exist.
std::optional<TSQLTimeStamp> ParseDateTime(std::string_view text, const TFormatSettings& settings);

}  // namespace rynx
