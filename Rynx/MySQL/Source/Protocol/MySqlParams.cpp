#include "Protocol/MySqlParams.h"

namespace rynx {

void TMySqlParams::AddDate(const TODBCDate& date) {
  AddType(mtDate);
  values_ += 4;
  AppendDate(date);
}

void TMySqlParams::AddTime(const TODBCTime& time) {
  AddType(mtTime);
  values_ += 12;
  AppendInt<uint8_t>(values_, 0);  // not negative
  AppendInt<uint32_t>(values_, time.Hour / 24);
  AppendTime({static_cast<uint16_t>(time.Hour % 24), time.Minute, time.Second}, 0);
}

void TMySqlParams::AddTimeStamp(const TSQLTimeStamp& timeStamp) {
  AddType(mtDateTime);
  values_ += 11;
  AppendDate(timeStamp.Date());
  AppendTime(timeStamp.Time(), timeStamp.Fractions);
}

void TMySqlParams::AppendDate(const TODBCDate& date) {
  AppendInt<uint16_t>(values_, date.Year);
  AppendInt<uint8_t>(values_, date.Month);
  AppendInt<uint8_t>(values_, date.Day);
}

void TMySqlParams::AppendTime(const TODBCTime& time, uint32_t nanoseconds) {
  AppendInt<uint8_t>(values_, time.Hour);
  AppendInt<uint8_t>(values_, time.Minute);
  AppendInt<uint8_t>(values_, time.Second);
  AppendInt<uint32_t>(values_, nanoseconds / 1000);  // rounding up could make a second of it
}

void TMySqlParams::Clear() {
  nulls_.clear();
  types_.clear();
  values_.clear();
  longData_.clear();
}

}  // namespace rynx
