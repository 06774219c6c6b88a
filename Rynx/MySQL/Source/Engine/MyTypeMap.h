// The column types of MySQL: what the server calls them, and the types in which the driver holds their values.
#pragma once

#include <string_view>

#include "Data/DataTypes.h"
#include "Protocol/MySqlTypes.h"

namespace rynx {

enum class TDBType : uint16_t {
  dbUnknown = 0,
  dbBit = 201,
  dbTinyint,
  dbTinyintUnsigned,
  dbSmallint,
  dbSmallintUnsigned,
  dbMediumint,
  dbMediumintUnsigned,
  dbInteger,
  dbIntegerUnsigned,
  dbBigint,
  dbBigintUnsigned,
  dbFloat,
  dbDouble,
  dbDecimal,
  dbDate,
  dbTime,
  dbDatetime,
  dbTimestamp,
  dbYear,
  dbChar,
  dbVarchar,
  dbBinary,
  dbVarbinary,
  dbTinyBlob,
  dbBlob,
  dbTinyText,
  dbText,
  dbEnum,
  dbSet,
  dbLongBlob,
  dbMediumBlob,
  dbLongText,
  dbMediumText,
  dbJSON,
};
using enum TDBType;

// The server's type of a column of the protocol's type; dbUnknown for a type we do not know.
TDBType GetDBType(TMySqlFieldType type, uint32_t length, uint16_t flags, uint16_t charset);

constexpr bool IsEnumOrSet(TDBType type) {
  return type == dbEnum || type == dbSet;
}
constexpr bool IsFixedLength(TDBType type) {
  return type == dbChar || type == dbBinary || IsEnumOrSet(type);
}

// How the options of a connection change the types of its columns.
enum class TStringTypesMode : uint8_t { stmDefault, stmAnsi, stmUnicode };
using enum TStringTypesMode;

struct TMyMapRules {
  bool UseUnicode = false;                    // texts are held in UTF-16
  TStringTypesMode StringTypes = stmDefault;  // overrules UseUnicode for character columns
  bool TimeStampAsVarChar = false;
  bool WidenUnsigned = false;  // for clients that know no unsigned types
};

// The type that holds the values of a column. The length is in characters, for decimals the precision.
TDataType MySQLTypeToDataType(TDBType type, uint32_t length, const TMyMapRules& rules);

// Tells apart columns that are held in the same type, for descriptions and catalogs.
enum TSubDataType : uint16_t {
  stNone = 0,
  stFixed = 5,
  stInteger = 9,
  stBigint = 10,
  stTinyintUnsigned = 11,
  stSmallintUnsigned = 12,
  stIntegerUnsigned = 13,
  stBigintUnsigned = 14,
  stFloat = 15,
  stDouble = 16,
  stDatetime = 23,
  stTimestamp = 24,
  stMediumint = 101,
  stMediumintUnsigned = 102,
  stYear4 = 103,
  stYear2 = 104,
  stEnum = 105,
  stSet = 106,
  stTiny = 107,  // the smallest of the blobs and texts
  stNormal = 108,
  stMedium = 109,
};
TSubDataType GetSubDataType(TDBType type, uint32_t length);

}  // namespace rynx
