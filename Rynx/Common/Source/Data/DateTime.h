// Dates and times: the structures that records and applications hold, and the calendar behind them.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>

namespace rynx {

// The first three are laid out as the structures of ODBC. They also hold what is no date: 0000-00-00 or 25:00:00.
struct TODBCDate {
  int16_t Year;
  uint16_t Month;
  uint16_t Day;
  auto operator<=>(const TODBCDate&) const = default;
};
// Some programs hold the zero date of a server as this day.
inline constexpr TODBCDate kZeroDateMarker{100, 1, 1};
struct TODBCTime {
  uint16_t Hour;
  uint16_t Minute;
  uint16_t Second;
  auto operator<=>(const TODBCTime&) const = default;
};
struct TSQLTimeStamp {
  int16_t Year;
  uint16_t Month;
  uint16_t Day;
  uint16_t Hour;
  uint16_t Minute;
  uint16_t Second;
  uint32_t Fractions;  // nanoseconds
  auto operator<=>(const TSQLTimeStamp&) const = default;

  constexpr TODBCDate Date() const { return {Year, Month, Day}; }
  constexpr TODBCTime Time() const { return {Hour, Minute, Second}; }
};
static_assert(sizeof(TODBCDate) == 6 && sizeof(TODBCTime) == 6 && sizeof(TSQLTimeStamp) == 16);

// The year is 1 to 9999, and the day exists.
constexpr bool IsValidDate(const TODBCDate& date) {
  using namespace std::chrono;
  return date.Year >= 1 && date.Year <= 9999 && date.Month <= 12 && date.Day <= 31 &&
         year_month_day(year(date.Year), month(date.Month), day(date.Day)).ok();
}
constexpr bool IsValidTime(const TODBCTime& time) {
  return time.Hour < 24 && time.Minute < 60 && time.Second < 60;
}
constexpr bool IsValidTimeStamp(const TSQLTimeStamp& value) {
  return IsValidDate(value.Date()) && IsValidTime(value.Time()) && value.Fractions < 1'000'000'000;
}

// Days are counted from 0001-01-01, which is day 1.
constexpr int32_t kDateTimeDay = 693594;  // 1899-12-30, the date that a time without a date gets
constexpr int64_t kMSecsPerDay = 86'400'000;

// The date must be valid; the day positive.
int32_t DayOfDate(const TODBCDate& date);
TODBCDate DateOfDay(int32_t day);

// Milliseconds counted like the days: day number times kMSecsPerDay plus the milliseconds of the day.
int64_t MSecsOfTimeStamp(const TSQLTimeStamp& value);
TSQLTimeStamp TimeStampOfMSecs(int64_t msecs);

// Days since 1899-12-30 with the time of day as the fraction. Before that day the fraction still counts forward in
// time: -1.25 is 06:00 on 1899-12-29.
struct TDateTime {
  double Days;
  auto operator<=>(const TDateTime&) const = default;

  static TDateTime OfMSecs(int64_t msecs);
  // Rounded to the nearest, halves to even. 0 for what lies outside the years 1 to 9999.
  int64_t MSecs() const;
};

// Nothing for a day or a time that does not exist.
std::optional<TDateTime> TryMakeDateTime(const TODBCDate& date, const TODBCTime& time, unsigned msecs);
inline std::optional<TDateTime> TryMakeDate(const TODBCDate& date) {
  return TryMakeDateTime(date, {}, 0);
}
inline std::optional<TDateTime> TryMakeTime(const TODBCTime& time, unsigned msecs) {
  return TryMakeDateTime({1899, 12, 30}, time, msecs);
}
// Of a day's number and the milliseconds since midnight. Raises EConvertError for a day before the first, or a time
// before midnight.
TDateTime DateTimeFromTimeStamp(int32_t day, int32_t msecs);

struct TSQLTimeStampOffset : TSQLTimeStamp {
  int16_t TimeZoneHour;
  int16_t TimeZoneMinute;  // has the sign of the hour

  // By the moment, whatever the offsets. The dates must be valid.
  std::strong_ordering operator<=>(const TSQLTimeStampOffset& other) const;
  bool operator==(const TSQLTimeStampOffset& other) const { return (*this <=> other) == 0; }

  int OffsetMinutes() const { return TimeZoneHour * 60 + (TimeZoneHour < 0 ? -TimeZoneMinute : TimeZoneMinute); }
};
static_assert(sizeof(TSQLTimeStampOffset) == 20);

// The date must be valid.
TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value);

}  // namespace rynx
