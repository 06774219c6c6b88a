// What becomes of a date or time in another type.
//
// ConvertDate sets its result to the value or to what remains of it; the status says what was lost. What names no
// moment becomes 1899-12-30 00:00:00. A date may be all zeros: the server has such ones, and so has a time alone.
#pragma once

#include <string_view>

#include "Data/DataTypes.h"
#include "Data/DateTime.h"
#include "Data/FormatSettings.h"

namespace rynx {

inline constexpr TSQLTimeStamp kNoMoment{1899, 12, 30, 0, 0, 0, 0};

// For types that count days: a date of zeros becomes that of kNoMoment.
constexpr TSQLTimeStamp WithDate(const TSQLTimeStamp& value) {
  if (value.Date() != TODBCDate()) return value;
  return {kNoMoment.Year, kNoMoment.Month, kNoMoment.Day, value.Hour, value.Minute, value.Second, value.Fractions};
}

// Between the structures of ODBC. Nothing is checked, and a fraction is dropped without a word.
inline TConvertStatus ConvertDate(const TSQLTimeStamp& value, TODBCDate& to) {
  to = value.Date();
  return value.Time() == TODBCTime() ? csSuccess : csValueOutOfRange;
}
inline TConvertStatus ConvertDate(const TSQLTimeStamp& value, TODBCTime& to) {
  to = value.Time();
  return value.Date() == TODBCDate() || value.Date() == kNoMoment.Date() ? csSuccess : csDataTruncated;
}
inline TConvertStatus ConvertDate(const TODBCDate& value, TSQLTimeStamp& to) {
  to = {value.Year, value.Month, value.Day, 0, 0, 0, 0};
  return csSuccess;
}
inline TConvertStatus ConvertDate(const TODBCTime& value, TSQLTimeStamp& to) {
  to = {0, 0, 0, value.Hour, value.Minute, value.Second, 0};
  return csSuccess;
}

// Texts as ParseDateTime reads them, and 0000-00-00 in the form of any settings.
TConvertStatus ConvertDate(std::string_view text, TSQLTimeStamp& to, const TFormatSettings& settings);
template <class T>
TConvertStatus ConvertDate(std::string_view text, T& to, const TFormatSettings& settings) {
  TSQLTimeStamp moment;
  const TConvertStatus status = ConvertDate(text, moment, settings);
  const bool isWhole = ConvertDate(moment, to) == csSuccess;
  return status == csSuccess && !isWhole ? csDataTruncated : status;
}

// The following check the value.
TConvertStatus ConvertDate(const TSQLTimeStamp& value, TSQLTimeStamp& to);
// In the time zone of this machine.
TConvertStatus ConvertDate(const TSQLTimeStampOffset& value, TSQLTimeStamp& to);
// Milliseconds counted as MSecsOfTimeStamp does.
TConvertStatus ConvertDate(double msecs, TSQLTimeStamp& to);

// Mends what is wrong, the moment or else the minutes of the zone, and stays in that zone.
TConvertStatus ValidateSQLTimeStampOffset(TSQLTimeStampOffset& value);

}  // namespace rynx
