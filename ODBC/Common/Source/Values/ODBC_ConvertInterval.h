// Intervals: the values of the C types SQL_C_INTERVAL_YEAR to SQL_C_INTERVAL_MINUTE_TO_SECOND.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "Data/Bcd.h"
#include "Data/DataTypes.h"
#include "Handles/ODBC_Platform.h"

namespace odbc {

// The interval structure of ODBC, with the fields of its two halves in the same places.
struct TInterval {
  int32_t Type;         // SQL_IS_YEAR to SQL_IS_MINUTE_TO_SECOND
  int16_t Sign = 0;     // 1 is negative
  int16_t Padding = 0;  // a member, or bytes of our stack would reach the application
  // Years or days, months or hours, minutes, seconds; then what is written behind the point of the seconds, read as a
  // whole number.
  uint32_t Fields[5] = {};
};
static_assert(sizeof(TInterval) == sizeof(SQL_INTERVAL_STRUCT));

constexpr int32_t IntervalTypeOf(rynx::TDataType type) {
  return static_cast<int32_t>(type) - static_cast<int32_t>(rynx::dtIntervalYear) + SQL_IS_YEAR;
}

// The value in a buffer of that type. Applications may leave anything in the structure's own Type.
TInterval LoadInterval(const void* buffer, rynx::TDataType type);

// ConvertInterval makes an interval of the type that `to` names already: of the value or, where it has no room for
// all of it, of the best that remains. The status says what was lost.

// Reads a literal, {INTERVAL -'1 10:30' DAY TO MINUTE}. The braces and the words may be left out, and so may the
// quotes when nothing follows them.
rynx::TConvertStatus ConvertInterval(std::string_view literal, TInterval& to);
// For types of one field.
rynx::TConvertStatus ConvertInterval(int64_t number, TInterval& to);
rynx::TConvertStatus ConvertInterval(const TInterval& value, TInterval& to);

std::string IntervalToText(TInterval value);
// What stands in the quotes of the literal, with the sign: -1 10:30
std::string IntervalToFields(const TInterval& value);
// The same of a literal, with the zeros that a fraction begins with: the structure has no place for them. Nothing for
// what is no literal of that type.
std::optional<std::string> LiteralToFields(std::string_view literal, rynx::TDataType type);
// For types of one field.
rynx::TBcd IntervalToBcd(const TInterval& value);

}  // namespace odbc
