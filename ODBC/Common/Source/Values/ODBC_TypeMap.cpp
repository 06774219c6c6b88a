/*
 * Translates between the type codes of ODBC and the types in which the driver holds values. C
 * types go through a table indexed by code, SQL types through a searched list of pairs, and the
 * way back from a driver type goes through Describe. Interval types are in none of the lists,
 * because a constant distance converts them in both directions. The remaining functions sort SQL
 * types into groups; those that deal with dates first bring ODBC 2.x codes to their 3.x form
 * through GetConciseTypeByVer.
 */
#include "Values/ODBC_TypeMap.h"

#include <algorithm>
#include <array>

#include "Base/Errors.h"
#include "Columns/MyTypeMap.h"
#include "Data/DateTime.h"
#include "Data/Numeric.h"

namespace odbc {
namespace {

using namespace rynx;

// The types below that hold ODBC's structures have their fields in the same places.
static_assert(sizeof(TODBCDate) == sizeof(SQL_DATE_STRUCT) && sizeof(TODBCTime) == sizeof(SQL_TIME_STRUCT) &&
              sizeof(TSQLTimeStamp) == sizeof(SQL_TIMESTAMP_STRUCT) &&
              sizeof(TNumeric) == sizeof(SQL_NUMERIC_STRUCT));

// Interval types of ODBC and of the driver run side by side.
constexpr int kIntervalDistance = static_cast<int>(dtIntervalYear) - SQL_INTERVAL_YEAR;

// The code is a C type in kCTypes and an SQL type in kSqlTypes. The two sets overlap in value, so
// a code must be looked up in the table of its own kind.
struct TCodePair {
  SQLSMALLINT Code;
  TDataType Type;
};

// Source of the indexed table below, where a code listed twice would keep its last type.
// SQL_BIGINT is accepted as a C type beside SQL_C_SBIGINT.
constexpr TCodePair kCTypes[] = {
    {SQL_C_CHAR, dtAStr},
    {SQL_C_WCHAR, dtWStr},
    {SQL_C_NUMERIC, dtNumeric},
    {SQL_C_LONG, dtInt32},
    {SQL_C_SLONG, dtInt32},
    {SQL_C_ULONG, dtUInt32},
    {SQL_C_SHORT, dtInt16},
    {SQL_C_SSHORT, dtInt16},
    {SQL_C_USHORT, dtUInt16},
    {SQL_C_TINYINT, dtInt8},
    {SQL_C_STINYINT, dtInt8},
    {SQL_C_UTINYINT, dtUInt8},
    {SQL_BIGINT, dtInt64},
    {SQL_C_SBIGINT, dtInt64},
    {SQL_C_UBIGINT, dtUInt64},
    {SQL_C_FLOAT, dtSingle},
    {SQL_C_DOUBLE, dtFloat},
    {SQL_C_DATE, dtODBCDate},
    {SQL_C_TYPE_DATE, dtODBCDate},
    {SQL_C_TIME, dtODBCTime},
    {SQL_C_TYPE_TIME, dtODBCTime},
    {SQL_C_TIMESTAMP, dtSQLTimeStamp},
    {SQL_C_TYPE_TIMESTAMP, dtSQLTimeStamp},
    {SQL_C_BIT, dtBit},
    {SQL_C_BINARY, dtBytes},
    {SQL_C_GUID, dtODBCGuid},
    {SQL_C_DEFAULT, dtUnknown},
};

// Read for every value that SQLGetData returns, hence by index.
constexpr SQLSMALLINT kFirstCType = SQL_C_UTINYINT;
// Built at compile time. Index 0 is SQL_C_UTINYINT, the lowest code; a lower one in kCTypes would
// index outside the array and fail to compile. SQL_C_CHAR, code 1, lands at 1 + 28 = 29.
constexpr auto kTypesOfCTypes = [] {
  // Entries start empty, and codes that nothing fills stay so, which marks them as no C types.
  std::array<std::optional<TDataType>, SQL_INTERVAL_MINUTE_TO_SECOND - kFirstCType + 1> table{};
  for (const auto& [code, type] : kCTypes) table[code - kFirstCType] = type;
  // Relies on both enumerations listing the intervals in the same order without gaps.
  for (int code = SQL_INTERVAL_YEAR; code <= SQL_INTERVAL_MINUTE_TO_SECOND; ++code)
    table[code - kFirstCType] = static_cast<TDataType>(code + kIntervalDistance);
  return table;
}();

// Dates and times of parameters are held as the structures of ODBC, which know 0000-00-00 and 838:59:59.
constexpr TCodePair kSqlTypes[] = {
    {SQL_UNKNOWN_TYPE, dtUnknown},
    {SQL_CHAR, dtAStr},
    {SQL_VARCHAR, dtAStr},
    {SQL_LONGVARCHAR, dtMemo},
    {SQL_WCHAR, dtWStr},
    {SQL_WVARCHAR, dtWStr},
    {SQL_WLONGVARCHAR, dtWideMemo},
    {SQL_NUMERIC, dtFMTBCD},
    {SQL_DECIMAL, dtFMTBCD},
    {SQL_INTEGER, dtInt32},
    {SQL_SMALLINT, dtInt16},
    {SQL_TINYINT, dtInt8},
    {SQL_BIGINT, dtInt64},
    {SQL_REAL, dtSingle},
    {SQL_FLOAT, dtFloat},
    {SQL_DOUBLE, dtFloat},
    {SQL_BIT, dtBool},
    {SQL_TYPE_DATE, dtODBCDate},
    {SQL_TYPE_TIME, dtODBCTime},
    {SQL_TYPE_TIMESTAMP, dtSQLTimeStamp},
    {SQL_BINARY, dtBytes},
    {SQL_VARBINARY, dtVarBytes},
    {SQL_LONGVARBINARY, dtBlob},
    {SQL_GUID, dtGuid},
};

// Several driver types may share a concise type: dtInt8 and dtUInt8 are both SQL_TINYINT. The sign
// is lost there, and the way back gives dtInt8.
constexpr struct TInternalType {
  TDataType Type;
  SQLSMALLINT CType;
  SQLSMALLINT ConciseType;
} kInternalTypes[] = {
    {dtAStr, SQL_C_CHAR, SQL_VARCHAR},
    {dtExtAStr, SQL_C_CHAR, SQL_VARCHAR},
    {dtWStr, SQL_C_WCHAR, SQL_WVARCHAR},
    {dtExtWStr, SQL_C_WCHAR, SQL_WVARCHAR},
    {dtInt8, SQL_C_STINYINT, SQL_TINYINT},
    {dtInt16, SQL_C_SSHORT, SQL_SMALLINT},
    {dtInt32, SQL_C_SLONG, SQL_INTEGER},
    {dtInt64, SQL_C_SBIGINT, SQL_BIGINT},
    {dtUInt8, SQL_C_UTINYINT, SQL_TINYINT},
    {dtUInt16, SQL_C_USHORT, SQL_SMALLINT},
    {dtUInt32, SQL_C_ULONG, SQL_INTEGER},
    {dtUInt64, SQL_C_UBIGINT, SQL_BIGINT},
    {dtSingle, SQL_C_FLOAT, SQL_REAL},
    {dtFloat, SQL_C_DOUBLE, SQL_DOUBLE},
    {dtExtended, SQL_C_DOUBLE, SQL_DOUBLE},
    {dtCurrency, SQL_C_CHAR, SQL_DOUBLE},
    {dtBCD, SQL_C_CHAR, SQL_DECIMAL},
    {dtFMTBCD, SQL_C_CHAR, SQL_DECIMAL},
    {dtDate, SQL_C_TYPE_DATE, SQL_TYPE_DATE},
    {dtTime, SQL_C_TYPE_TIME, SQL_TYPE_TIME},
    {dtDateTime, SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP},
    {dtSQLTimeStamp, SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP},
    {dtSQLTimeStampOffset, SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP},
    {dtBool, SQL_C_BIT, SQL_BIT},
    {dtBytes, SQL_C_BINARY, SQL_BINARY},
    {dtVarBytes, SQL_C_BINARY, SQL_VARBINARY},
    {dtExtVarBytes, SQL_C_BINARY, SQL_VARBINARY},
    {dtBlob, SQL_C_BINARY, SQL_LONGVARBINARY},
    {dtMemo, SQL_C_CHAR, SQL_LONGVARCHAR},
    {dtWideMemo, SQL_C_WCHAR, SQL_WLONGVARCHAR},
    {dtGuid, SQL_C_GUID, SQL_GUID},
    {dtODBCDate, SQL_C_TYPE_DATE, SQL_TYPE_DATE},
    {dtODBCTime, SQL_C_TYPE_TIME, SQL_TYPE_TIME},
    {dtNumeric, SQL_C_CHAR, SQL_NUMERIC},
    {dtDecimal, SQL_C_CHAR, SQL_DECIMAL},
    {dtODBCGuid, SQL_C_GUID, SQL_GUID},
    {dtBit, SQL_C_BIT, SQL_BIT},
};

// Throws for a type without a row, dtUnknown among them, so callers must have settled on a real
// type before. The row is returned by value because that of an interval is made on the spot.
TInternalType Describe(TDataType type) {
  if (IsInterval(type)) {
    // ODBC uses the same code for an interval as C type and as SQL type, hence the code twice.
    const auto code = static_cast<SQLSMALLINT>(static_cast<int>(type) - kIntervalDistance);
    return {type, code, code};
  }
  const auto found = std::ranges::find(kInternalTypes, type, &TInternalType::Type);
  if (found == std::end(kInternalTypes)) throw kelvorn::Exception("Internal error: invalid internal data type");
  return *found;
}

bool IsOneOf(SQLSMALLINT type, std::initializer_list<SQLSMALLINT> types) {
  return std::ranges::find(types, type) != types.end();
}

}  // namespace

std::optional<TDataType> ConvertCTypeToInternalType(SQLSMALLINT cType) {
  // A code below the first gives a negative difference, which the cast turns into a huge index.
  // The one comparison below thus rejects codes beyond either end.
  const auto index = static_cast<size_t>(cType - kFirstCType);
  return index < kTypesOfCTypes.size() ? kTypesOfCTypes[index] : std::nullopt;
}

SQLSMALLINT ConvertInternalTypeToCType(TDataType type) {
  return Describe(type).CType;
}

// The result may be dtUnknown, for SQL_UNKNOWN_TYPE, which is not the same as no result.
std::optional<TDataType> ConvertConciseTypeToInternalType(SQLSMALLINT conciseType) {
  if (IsIntervalType(conciseType)) return static_cast<TDataType>(conciseType + kIntervalDistance);
  // SQL_DATE becomes SQL_TYPE_DATE here, as the list has only the 3.x codes.
  const SQLSMALLINT type = GetConciseTypeByVer(conciseType, SQL_OV_ODBC3);
  const auto found = std::ranges::find(kSqlTypes, type, &TCodePair::Code);
  if (found == std::end(kSqlTypes)) return std::nullopt;
  return found->Type;
}

// Starts from the general type and narrows it by the subtype: dtAStr is SQL_VARCHAR, but SQL_CHAR
// with stFixed. The test is on the concise type, so dtExtAStr follows the same rule, while a memo
// is left alone.
SQLSMALLINT ConvertInternalTypeToConciseType(TDataType type, uint16_t subType) {
  const SQLSMALLINT conciseType = Describe(type).ConciseType;
  if (conciseType == SQL_VARCHAR && subType == stFixed) return SQL_CHAR;
  if (conciseType == SQL_WVARCHAR && subType == stFixed) return SQL_WCHAR;
  if (type == dtFloat && subType == stFloat) return SQL_REAL;
  return conciseType;
}

// True for SQL_C_DEFAULT as well, whose entry is dtUnknown and not empty.
bool IsCType(SQLSMALLINT type) {
  return ConvertCTypeToInternalType(type).has_value();
}

// SQL_UNKNOWN_TYPE is excluded by name because it has an entry in kSqlTypes.
bool IsSqlType(SQLSMALLINT type) {
  return type != SQL_UNKNOWN_TYPE && ConvertConciseTypeToInternalType(type);
}

// Moves the three date and time codes by 91 - 9 = 82, down for ODBC 2.x and up for any other
// version. Other codes, and those already in the wanted form, pass unchanged, so converting twice
// does no harm.
SQLSMALLINT GetConciseTypeByVer(SQLSMALLINT conciseType, int odbcVersion) {
  constexpr SQLSMALLINT kDistance = SQL_TYPE_DATE - SQL_DATE;
  static_assert(SQL_TYPE_TIME - SQL_TIME == kDistance && SQL_TYPE_TIMESTAMP - SQL_TIMESTAMP == kDistance);
  if (odbcVersion == SQL_OV_ODBC2)
    return conciseType >= SQL_TYPE_DATE && conciseType <= SQL_TYPE_TIMESTAMP ? conciseType - kDistance : conciseType;
  return conciseType >= SQL_DATE && conciseType <= SQL_TIMESTAMP ? conciseType + kDistance : conciseType;
}

// Subcodes count up from the first of their group: SQL_INTERVAL_DAY_TO_SECOND gives 110 - 101 + 1
// = 10, and SQL_TYPE_TIMESTAMP gives 93 - 91 + 1 = 3.
TVerboseType ConvertConciseTypeToSqlType(SQLSMALLINT conciseType) {
  if (IsIntervalType(conciseType))
    return {SQL_INTERVAL, static_cast<SQLSMALLINT>(conciseType - SQL_INTERVAL_YEAR + SQL_CODE_YEAR)};
  const SQLSMALLINT type = GetConciseTypeByVer(conciseType, SQL_OV_ODBC3);
  if (type >= SQL_TYPE_DATE && type <= SQL_TYPE_TIMESTAMP)
    return {SQL_DATETIME, static_cast<SQLSMALLINT>(type - SQL_TYPE_DATE + SQL_CODE_DATE)};
  return {type, 0};
}

bool IsVerboseType(SQLSMALLINT type) {
  // SQL_INTERVAL has the value of the 2.x SQL_TIME, and SQL_TIMESTAMP is a 2.x code too. The
  // conversion would turn both into SQL_DATETIME and the comparison would fail, so they are named
  // here.
  return type == SQL_DATETIME || type == SQL_INTERVAL || type == SQL_TIMESTAMP ||
         ConvertConciseTypeToSqlType(type).Type == type;
}

// Accepts the 2.x codes of time and timestamp too.
bool HasSeconds(SQLSMALLINT conciseType) {
  return IsOneOf(GetConciseTypeByVer(conciseType, SQL_OV_ODBC3),
                 {SQL_TYPE_TIME, SQL_TYPE_TIMESTAMP, SQL_INTERVAL_SECOND, SQL_INTERVAL_DAY_TO_SECOND,
                  SQL_INTERVAL_HOUR_TO_SECOND, SQL_INTERVAL_MINUTE_TO_SECOND});
}

bool HasScale(SQLSMALLINT conciseType) {
  return IsOneOf(conciseType, {SQL_NUMERIC, SQL_DECIMAL, SQL_FLOAT, SQL_REAL, SQL_DOUBLE});
}

bool IsIntegerType(SQLSMALLINT conciseType) {
  return IsOneOf(conciseType, {SQL_TINYINT, SQL_SMALLINT, SQL_INTEGER, SQL_BIGINT});
}

bool IsTextOrBinary(SQLSMALLINT conciseType) {
  return IsOneOf(conciseType, {SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_WCHAR, SQL_WVARCHAR, SQL_WLONGVARCHAR,
                               SQL_BINARY, SQL_VARBINARY, SQL_LONGVARBINARY});
}

// What is no C type is treated like SQL_C_DEFAULT.
SQLLEN GetDefBufferSize(SQLSMALLINT cType) {
  return static_cast<SQLLEN>(FixedSize(ConvertCTypeToInternalType(cType).value_or(dtUnknown)));
}

}  // namespace odbc
