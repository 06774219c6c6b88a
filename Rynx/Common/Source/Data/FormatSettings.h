// How numbers and dates look in texts.
#pragma once

#include <algorithm>
#include <array>
#include <string_view>

namespace rynx {

// The formats are written in the letters of FormatSQLTimeStamp. All texts live as long as the process: copy freely.
// As it is constructed it holds the invariant settings, which do not depend on machine or user.
struct TFormatSettings {
  std::string_view DecimalSeparator = ".";
  std::string_view DateSeparator = "-";
  std::string_view TimeSeparator = ":";
  std::string_view ShortDateFormat = "yyyy-mm-dd";
  std::string_view LongDateFormat = "yyyy-mmm-dd";
  std::string_view ShortTimeFormat = "hh:mm";
  std::string_view LongTimeFormat = "hh:mm:ss";
  std::string_view TimeAMString = "AM";
  std::string_view TimePMString = "PM";
  std::array<std::string_view, 12> ShortMonthNames = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                                      "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
  std::array<std::string_view, 12> LongMonthNames = {"January",   "February", "March",    "April",
                                                     "May",       "June",     "July",     "August",
                                                     "September", "October",  "November", "December"};
  std::array<std::string_view, 7> ShortDayNames = {"SUN", "MON", "TUE", "WED", "THU", "FRI", "SAT"};
  std::array<std::string_view, 7> LongDayNames = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                                  "Thursday", "Friday", "Saturday"};
  // Dates and times look as above: DateTimeText.h writes them directly.
  bool HasInvariantDates = true;

  // The bytes that AM or PM take at the end of a time; 0 where the clock has 24 hours.
  size_t HalfOfDaySize() const {
    return LongTimeFormat.ends_with("ampm") ? 1 + std::max(TimeAMString.size(), TimePMString.size()) : 0;
  }
};

inline constexpr TFormatSettings InvariantFormatSettings;

// The invariant settings, with numbers or dates as the user's locale has them where that is asked for. The locale is
// the environment's; the one that the program has set is neither read nor changed.
TFormatSettings RegionalFormatSettings(bool numbers, bool dates);

}  // namespace rynx
