// The type codes of a value: the application's C type, the SQL type of its column or parameter, and the type in which
// the driver holds it.
//
// A concise type names one type (SQL_TYPE_DATE). The verbose type puts all dates and times under SQL_DATETIME and all
// intervals under SQL_INTERVAL, and a subcode tells them apart.
#pragma once

#include <optional>

#include "Data/DataTypes.h"
#include "Handles/ODBC_Platform.h"

namespace odbc {

// dtUnknown for SQL_C_DEFAULT, which takes the column's or parameter's own type. Nothing for what is no C type.
std::optional<rynx::TDataType> ConvertCTypeToInternalType(SQLSMALLINT cType);
// The C type that SQL_C_DEFAULT stands for. Decimals go as texts then.
SQLSMALLINT ConvertInternalTypeToCType(rynx::TDataType type);

// The type that holds the values of a parameter. Nothing for an SQL type whose values the driver cannot hold.
std::optional<rynx::TDataType> ConvertConciseTypeToInternalType(SQLSMALLINT conciseType);
// The subtype is the one of the column (rynx::TSubDataType).
SQLSMALLINT ConvertInternalTypeToConciseType(rynx::TDataType type, uint16_t subType);

bool IsCType(SQLSMALLINT type);
bool IsSqlType(SQLSMALLINT type);

// Dates, times and timestamps have other concise types in ODBC 2.x.
SQLSMALLINT GetConciseTypeByVer(SQLSMALLINT conciseType, int odbcVersion);

struct TVerboseType {
  SQLSMALLINT Type;
  SQLSMALLINT SubCode;  // 0 for types that have none
};
TVerboseType ConvertConciseTypeToSqlType(SQLSMALLINT conciseType);

// SQL_DATETIME, SQL_INTERVAL, and the types without subcodes. SQL_TIMESTAMP counts as one of these.
bool IsVerboseType(SQLSMALLINT type);

constexpr bool IsIntervalType(SQLSMALLINT conciseType) {
  return conciseType >= SQL_INTERVAL_YEAR && conciseType <= SQL_INTERVAL_MINUTE_TO_SECOND;
}
// Types whose precision counts the digits of a second's fraction.
bool HasSeconds(SQLSMALLINT conciseType);
// Types with a precision and a scale of their own.
bool HasScale(SQLSMALLINT conciseType);
bool IsIntegerType(SQLSMALLINT conciseType);
inline bool IsNumber(SQLSMALLINT conciseType) {
  return HasScale(conciseType) || IsIntegerType(conciseType);
}
// Types whose values can be read and sent in pieces.
bool IsTextOrBinary(SQLSMALLINT conciseType);

// Bytes of a value of a C type that has a fixed size; 0 for texts, bytes and SQL_C_DEFAULT.
SQLLEN GetDefBufferSize(SQLSMALLINT cType);

}  // namespace odbc
