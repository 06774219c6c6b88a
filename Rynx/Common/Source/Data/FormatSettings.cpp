/*
 * Reads the user's locale into settings for numbers and dates. ReadUserSettings asks nl_langinfo_l
 * for the raw items, and ReadDates and ReadTimes reduce the locale's strftime patterns to an
 * order, a separator and a clock of 12 or 24 hours. RegionalFormatSettings has this done once per
 * process and mixes the result with the invariant settings as asked.
 */
#include "Data/FormatSettings.h"

#include <langinfo.h>
#include <locale.h>

#include <algorithm>
#include <utility>

namespace rynx {
namespace {

// Locales may have names of months in their dates, words between the parts, or times without seconds. Ours are always
// complete and in numbers, so that they can be read again.

// The part that a locale's pattern for strftime begins with tells the order.
constexpr std::pair<std::string_view, std::string_view> kDateOrders[] = {
    {"YyF", "yyyy/mm/dd"}, {"mbBhD", "mm/dd/yyyy"}, {"de", "dd/mm/yyyy"}};

void ReadDates(std::string_view pattern, TFormatSettings& settings) {
  for (size_t at = pattern.find('%'); at < pattern.size(); at = pattern.find('%', at)) {
    // Flags and modifiers between the percent sign and the letter are skipped. %d.%m.%Y gives
    // dd/mm/yyyy with a point as separator; a pattern without a known letter leaves the invariant
    // format and separator.
    at = std::min(pattern.find_first_not_of("EO-_0^#", at + 1), pattern.size());
    for (const auto& [conversions, format] : kDateOrders) {
      if (at == pattern.size() || conversions.find(pattern[at]) == conversions.npos) continue;
      const std::string_view next = pattern.substr(at + 1, 1);
      settings.DateSeparator = next == "-" || next == "." ? next : "/";
      settings.ShortDateFormat = format;
      return;
    }
  }
}

void ReadTimes(std::string_view pattern, TFormatSettings& settings) {
  const auto has = [pattern](std::string_view text) { return pattern.find(text) != pattern.npos; };
  if (has(".%M")) settings.TimeSeparator = ".";
  const bool hasHalves = !settings.TimeAMString.empty() && !settings.TimePMString.empty();
  if (hasHalves && (has("%p") || has("%P") || has("%r"))) settings.LongTimeFormat = "hh:mm:ss ampm";
}

TFormatSettings ReadUserSettings() {
  TFormatSettings settings;
  // Never freed, because the settings hold views into its strings.
  static const locale_t locale = ::newlocale(LC_ALL_MASK, "", nullptr);
  if (!locale) return settings;
  const auto info = [](nl_item item) { return std::string_view(::nl_langinfo_l(item, locale)); };
  const auto readNames = [info](nl_item first, auto& names) {
    for (size_t i = 0; i < names.size(); ++i) names[i] = info(first + static_cast<nl_item>(i));
  };

  settings.DecimalSeparator = info(RADIXCHAR);
  settings.HasInvariantDates = false;
  settings.TimeAMString = info(AM_STR);
  settings.TimePMString = info(PM_STR);
  ReadDates(info(D_FMT), settings);
  // Needs the names of AM and PM from above: without them the clock keeps 24 hours.
  ReadTimes(info(T_FMT), settings);
  settings.LongDateFormat = "d mmmm yyyy";
  readNames(ABMON_1, settings.ShortMonthNames);
  readNames(MON_1, settings.LongMonthNames);
  readNames(ABDAY_1, settings.ShortDayNames);
  readNames(DAY_1, settings.LongDayNames);
  return settings;
}

}  // namespace

TFormatSettings RegionalFormatSettings(bool numbers, bool dates) {
  if (!numbers && !dates) return {};
  static const TFormatSettings user = ReadUserSettings();
  TFormatSettings settings = dates ? user : TFormatSettings();
  // A copy of the user's settings has the user's separator too, so it is set back if only dates
  // are wanted.
  settings.DecimalSeparator = numbers ? user.DecimalSeparator : InvariantFormatSettings.DecimalSeparator;
  return settings;
}

}  // namespace rynx
