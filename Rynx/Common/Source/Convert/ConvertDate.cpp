/*
 * Writes dates, times and timestamps as text. The fraction and the zone are collected in a short
 * tail; the main part comes from fixed writers or from a format, and the tail is appended before
 * PutText stores the whole and reports a cut.
 */
#include "Convert/ConvertDate.h"

#include <algorithm>

#include "Data/DateTimeText.h"

namespace rynx {
namespace {

// Where a format is longer than the room, it loses the half of the day or what it can of the fraction.
std::string_view FitFormat(std::string_view format, int64_t room) {
  const auto isLong = [&] { return static_cast<int64_t>(format.size()) > room; };
  if (!isLong()) return format;
  for (const std::string_view marker : {"AM/PM", "AMPM", "A/P"})
    if (format.size() > marker.size() && format.ends_with(marker))
      return kelvorn::Trim(format.substr(0, format.size() - marker.size()));
  while (isLong() && format.ends_with('z')) format.remove_suffix(1);
  // With room for 8, "hh:nn:ss.zzz" loses each z and then the point, leaving "hh:nn:ss".
  if (format.ends_with('.')) format.remove_suffix(1);
  return kelvorn::Trim(format);
}

// " -05:30"
char* WriteZone(char* to, const TSQLTimeStampOffset& value) {
  const auto magnitude = [](int number) { return static_cast<uint16_t>(std::abs(number)); };
  *to++ = ' ';
  *to++ = value.TimeZoneHour < 0 ? '-' : '+';
  return WriteTime(to, {magnitude(value.TimeZoneHour), magnitude(value.TimeZoneMinute), 0}) - 3;  // without seconds
}

}  // namespace

TConvertStatus PutDateText(TDataType source, TDataType dest, TConvertInfo& info, const TSQLTimeStampOffset& value) {
  const bool isDate = source == dtDate, isTime = source == dtTime;
  char tail[32];
  // The tail stays empty for plain dates and times. A dtDateTime counts milliseconds, so a
  // SourceScale of 6 still gives 3 digits.
  char* end = tail;
  if (!isDate && !isTime && info.SourceScale > 0)
    end = WriteFraction(end, value.Fractions, std::min(info.SourceScale, source == dtDateTime ? 3 : 9));
  if (source == dtSQLTimeStampOffset) end = WriteZone(end, value);

  const TConvertStatus cut = IsTextDataType(dest) ? csValueOverflow : csStringTruncated;
  std::string_view format = FitFormat(info.Format, info.DestLen);
  // Only without a format of its own does a value take this path; otherwise the settings' default
  // formats apply below.
  if (format.empty() && info.FormatSettingsPtr->HasInvariantDates) {
    char text[kDateTimeText + sizeof tail];
    char* const to = isDate   ? WriteDate(text, value.Date())
                     : isTime ? WriteTime(text, value.Time())
                              : WriteTimeStamp(text, value);
    return PutText(dest, info, {text, std::copy(tail, end, to)}, cut);
  }
  if (format.empty()) format = isDate ? "ddddd" : isTime ? "tt" : "ddddd tt";
  return PutText(dest, info, FormatSQLTimeStamp(format, value, *info.FormatSettingsPtr).append(tail, end), cut);
}

}  // namespace rynx
