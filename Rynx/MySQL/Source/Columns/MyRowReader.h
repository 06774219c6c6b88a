// Values out of the server's rows, in the types that the driver holds them in.
//
// They read the texts that the server writes for columns of their type, never past a value's end, and give what the
// digits there say: 0000-00-00 and 838:59:59 included.
#pragma once

#include <cstdint>
#include <string_view>

#include "Data/DateTime.h"

namespace rynx {

// An unsigned value above the largest signed one keeps its bits.
int64_t ReadInteger(std::string_view value);
// The bytes of a BIT column, most significant first.
int64_t ReadBits(std::string_view value);
// FLOAT and DOUBLE, and decimals as the nearest number.
double ReadFloat(std::string_view value);
float ReadSingle(std::string_view value);
// Also takes the forms without separators of old TIMESTAMP columns, down to the year alone.
TSQLTimeStamp ReadTimeStamp(std::string_view value);
TODBCDate ReadDate(std::string_view value);
// Times are read without their sign.
TODBCTime ReadTime(std::string_view value);
TSQLTimeStamp ReadTimeWithFraction(std::string_view value);

}  // namespace rynx
