// The column types of MySQL: what the server calls them, and the types in which the driver holds their values.
#pragma once

#include <span>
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
  stTimeAsDateTime = 22,
  stDatetime = 23,
  stTimestamp = 24,
  stExtBinary = 27,  // these two in dtExtVarBytes
  stExtVarbinary = 28,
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

struct TMyTypeInfo {
  TDBType DBType;
  std::string_view Name;
  bool HasLength;  // rules may be for some lengths only
  bool HasScale;
  TDataType DataType;  // holds the values, unless a column's length or a rule calls for another one
  TSubDataType SubDataType;
};
std::span<const TMyTypeInfo> MyTypeInfos();
// Null for a type that the driver does not know.
const TMyTypeInfo* FindTypeInfo(TDBType type);

// Wishes for the types of columns. Those that a mapping rule fits follow the rule.
struct TTypeOptions {
  bool EnableBoolean = false;         // TINYINT(1) is dtBool
  bool OptimizedBigInt = false;       // narrow BIGINT and BIT columns are dtInt32
  bool BinaryAsString = false;        // BINARY and VARBINARY are texts
  bool FieldsAsString = false;        // all but large objects are
  bool NumberFieldsAsString = false;  // numbers, dates and times are
  bool LongStrings = true;            // else texts of 256 characters and more are memos
  bool FlatBuffers = true;            // else strings of 32 and more, or of unknown length, have the types of the heap
};

// The type that holds the values of a column unless a rule says otherwise, and its subtype. The length is in
// characters, for decimals in digits.
TDataType MySQLTypeToDataType(TDBType type, uint32_t length, bool useUnicode, const TTypeOptions& options = {});
TSubDataType GetSubDataType(TDBType type, uint32_t length);

}  // namespace rynx
