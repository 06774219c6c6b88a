#include "Data/FormatSettings.h"

#include <langinfo.h>
#include <locale.h>

#include <cstring>
#include <string>
#include <utility>

#include "Base/Text.h"

namespace rynx {
namespace {

// What the conversions of strftime are in our letters. Many locales ask for %y, but a date must keep its century.
constexpr std::pair<char, std::string_view> kConversions[] = {
    {'Y', "yyyy"},
    {'y', "yyyy"},
    {'m', "mm"},
    {'b', "mmm"},
    {'h', "mmm"},
    {'B', "mmmm"},
    {'d', "dd"},
    {'e', "d"},
    {'a', "ddd"},
    {'A', "dddd"},
    {'H', "hh"},
    {'I', "hh"},
    {'k', "h"},
    {'l', "h"},
    {'M', "nn"},
    {'S', "ss"},
    {'p', "ampm"},
    {'P', "ampm"},
    {'T', "hh:nn:ss"},
    {'R', "hh:nn"},
    {'D', "mm/dd/yyyy"},
    {'F', "yyyy-mm-dd"},
    {'r', "hh:nn:ss ampm"},
};

// Translates a pattern of strftime; conversions that we have no letters for (the time zone) fall out.
std::string ToLetters(std::string_view pattern) {
  std::string format;
  for (size_t i = 0; i < pattern.size(); ++i) {
    const char c = pattern[i];
    if (c == '%') {
      do ++i;
      while (i < pattern.size() && std::strchr("EO-_0^#", pattern[i]));
      for (const auto& [conversion, letters] : kConversions)
        if (i < pattern.size() && pattern[i] == conversion) format += letters;
    } else if (kelvorn::AsciiLower(c) >= 'a' && kelvorn::AsciiLower(c) <= 'z') {
      format.append({'"', c, '"'});
    } else {
      format += c;
    }
  }
  return std::string(kelvorn::Trim(format));
}

// The settings hold views, and are copied into connections: what they point to stays for good.
std::string_view Keep(const std::string& text) {
  return ::strdup(text.c_str());
}

TFormatSettings ReadUserSettings() {
  TFormatSettings settings;
  static const locale_t locale = ::newlocale(LC_ALL_MASK, "", nullptr);
  if (!locale) return settings;
  const auto info = [](nl_item item) { return std::string_view(::nl_langinfo_l(item, locale)); };
  const auto readNames = [info](nl_item first, auto& names) {
    for (size_t i = 0; i < names.size(); ++i) names[i] = info(first + static_cast<nl_item>(i));
  };

  settings.DecimalSeparator = info(RADIXCHAR);
  settings.HasInvariantDates = false;
  settings.ShortDateFormat = Keep(ToLetters(info(D_FMT)));
  settings.LongDateFormat = "d mmmm yyyy";
  settings.LongTimeFormat = settings.ShortTimeFormat = Keep(ToLetters(info(T_FMT)));
  const auto separator = [](std::string_view format, std::string_view usual, std::string_view other) {
    return format.find(usual) == format.npos && format.find(other) != format.npos ? other : usual;
  };
  settings.DateSeparator = separator(settings.ShortDateFormat, "/", separator(settings.ShortDateFormat, "-", "."));
  settings.TimeSeparator = separator(settings.LongTimeFormat, ":", ".");
  settings.TimeAMString = info(AM_STR);
  settings.TimePMString = info(PM_STR);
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
  settings.DecimalSeparator = numbers ? user.DecimalSeparator : InvariantFormatSettings.DecimalSeparator;
  return settings;
}

}  // namespace rynx
