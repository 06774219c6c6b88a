/*
 * Turns texts, timestamps, zoned timestamps and millisecond counts into a TSQLTimeStamp. When a
 * moment is refused, Refuse puts kNoMoment in the result and passes the status on. The zoned
 * overload leans on the others: it checks the moment as it stands, mends a copy, goes through UTC
 * milliseconds and ends in the overload for a double.
 */
#include "Convert/Dates.h"

#include <algorithm>
#include <cmath>

#include "Base/Text.h"
#include "Base/TimeZone.h"
#include "Data/DateTimeText.h"

namespace rynx {
namespace {

TConvertStatus Refuse(TSQLTimeStamp& to, TConvertStatus status) {
  to = kNoMoment;
  return status;
}

}  // namespace

TConvertStatus ConvertDate(std::string_view text, TSQLTimeStamp& to, const TFormatSettings& settings) {
  to = {};
  if (const auto moment = ParseDateTime(text, settings)) {
    to = *moment;
    return csSuccess;
  }
  // Only a date of zeros can still pass, and the result is then the zeros set above. 0000-00-00
  // 00:00:00 passes; with 12:00:00 it is refused.
  text = kelvorn::Trim(text);
  const size_t end = std::min(text.find(' '), text.size());
  const bool isNoDate = end >= 10 && text[0] == '0' && text.find_first_not_of("0-/.") >= end;
  const bool isMidnight = end == text.size() || ParseDateTime(text.substr(end), settings) == kNoMoment;
  return isNoDate && isMidnight ? csSuccess : Refuse(to, csInvalidDateTimeValue);
}

TConvertStatus ConvertDate(const TSQLTimeStamp& value, TSQLTimeStamp& to) {
  to = value;
  return IsValidTimeStamp(WithDate(value)) ? csSuccess : Refuse(to, csInvalidSQLTimeStampValue);
}

TConvertStatus ValidateSQLTimeStampOffset(TSQLTimeStampOffset& value) {
  // Refuse replaces the moment alone; the zone stays as it was.
  if (!IsValidTimeStamp(WithDate(value))) return Refuse(value, csInvalidSQLTimeStampValue);
  if (value.TimeZoneMinute >= 0 && value.TimeZoneMinute <= 59) return csSuccess;
  value.TimeZoneMinute = 0;
  return csInvalidSQLTimeStampValue;
}

TConvertStatus ConvertDate(const TSQLTimeStampOffset& value, TSQLTimeStamp& to) {
  TConvertStatus status = ConvertDate(static_cast<const TSQLTimeStamp&>(value), to);
  // A time without a date has no day to shift.
  if (status != csSuccess || value.Date() == TODBCDate()) return status;

  TSQLTimeStampOffset checked = value;
  status = ValidateSQLTimeStampOffset(checked);
  const int64_t utc = MSecsOfTimeStamp(SQLTimeStampOffsetToUTC(checked));
  const TConvertStatus shifted =
      ConvertDate(static_cast<double>(utc + kelvorn::LocalUtcOffsetMinutes() * int64_t{60'000}), to);
  if (shifted != csSuccess) return shifted;
  // Shifting by whole minutes leaves the fraction alone, and milliseconds might not carry all of
  // it.
  to.Fractions = value.Fractions;
  return status;
}

TConvertStatus ConvertDate(double msecs, TSQLTimeStamp& to) {
  constexpr int64_t kFirst = kMSecsPerDay, kEnd = 3652060 * kMSecsPerDay;  // 0001-01-01, 10000-01-01
  // Rounded before the check, so that nothing just below kEnd slips past it; the negated test
  // refuses NaN too.
  msecs = std::nearbyint(msecs);
  if (!(msecs >= kFirst && msecs < kEnd)) return Refuse(to, csInvalidDateTimeValue);
  to = TimeStampOfMSecs(static_cast<int64_t>(msecs));
  return csSuccess;
}

}  // namespace rynx
