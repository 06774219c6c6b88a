#include "Data/DateTime.h"

#include <cmath>

#include "Base/Errors.h"

namespace rynx {
namespace {

constexpr int32_t kUnixDay = 719163;  // 1970-01-01

}  // namespace

int32_t DayOfDate(const TODBCDate& date) {
  using namespace std::chrono;
  const sys_days days = year_month_day(year(date.Year), month(date.Month), day(date.Day));
  return days.time_since_epoch().count() + kUnixDay;
}

TODBCDate DateOfDay(int32_t day) {
  using namespace std::chrono;
  const year_month_day date{sys_days(days(day - kUnixDay))};
  return {static_cast<int16_t>(static_cast<int>(date.year())),
          static_cast<uint16_t>(static_cast<unsigned>(date.month())),
          static_cast<uint16_t>(static_cast<unsigned>(date.day()))};
}

int64_t MSecsOfTimeStamp(const TSQLTimeStamp& value) {
  return DayOfDate(value.Date()) * kMSecsPerDay +
         ((value.Hour * 60 + value.Minute) * 60 + value.Second) * int64_t{1000} + value.Fractions / 1'000'000;
}

TSQLTimeStamp TimeStampOfMSecs(int64_t msecs) {
  const auto [year, month, day] = DateOfDay(static_cast<int32_t>(msecs / kMSecsPerDay));
  const auto ofDay = static_cast<uint32_t>(msecs % kMSecsPerDay);
  const auto part = [ofDay](uint32_t unit, uint32_t modulus) {
    return static_cast<uint16_t>(ofDay / unit % modulus);
  };
  return {year, month, day, part(3'600'000, 24), part(60'000, 60), part(1000, 60), ofDay % 1000 * 1'000'000};
}

TDateTime TDateTime::OfMSecs(int64_t msecs) {
  const auto day = static_cast<double>(msecs / kMSecsPerDay - kDateTimeDay);
  const double time = static_cast<double>(msecs % kMSecsPerDay) / kMSecsPerDay;
  return {day < 0 ? day - time : day + time};
}

int64_t TDateTime::MSecs() const {
  constexpr double kBefore = -kDateTimeDay, kEnd = 3652060 - kDateTimeDay;  // day 0, 10000-01-01
  if (!(Days > kBefore && Days < kEnd)) return 0;
  const auto msecs = static_cast<int64_t>(std::nearbyint(Days * kMSecsPerDay));
  return (msecs / kMSecsPerDay + kDateTimeDay) * kMSecsPerDay + std::abs(msecs % kMSecsPerDay);
}

std::optional<TDateTime> TryMakeDateTime(const TODBCDate& date, const TODBCTime& time, unsigned msecs) {
  if (!IsValidDate(date) || !IsValidTime(time) || msecs >= 1000) return std::nullopt;
  return TDateTime::OfMSecs(
      MSecsOfTimeStamp({date.Year, date.Month, date.Day, time.Hour, time.Minute, time.Second, 0}) + msecs);
}

TDateTime DateTimeFromTimeStamp(int32_t day, int32_t msecs) {
  if (day <= 0 || msecs < 0)
    throw kelvorn::EConvertError(kelvorn::Format("'%d.%d' is not a valid timestamp", day, msecs));
  return TDateTime::OfMSecs(day * kMSecsPerDay + msecs);
}

TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value) {
  TSQLTimeStamp utc = TimeStampOfMSecs(MSecsOfTimeStamp(value) - value.OffsetMinutes() * int64_t{60'000});
  utc.Fractions = value.Fractions;
  return utc;
}

std::strong_ordering TSQLTimeStampOffset::operator<=>(const TSQLTimeStampOffset& other) const {
  return SQLTimeStampOffsetToUTC(*this) <=> SQLTimeStampOffsetToUTC(other);
}

}  // namespace rynx
