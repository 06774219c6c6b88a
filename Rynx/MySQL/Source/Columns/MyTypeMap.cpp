#include "Columns/MyTypeMap.h"

#include <algorithm>
#include <optional>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {
namespace {

constexpr TMyTypeInfo kDBTypes[] = {
    // has length, has scale
    {dbBit, "Bit", true, false, dtInt64, stNone},
    {dbTinyint, "Tinyint", true, false, dtInt8, stNone},
    {dbTinyintUnsigned, "Tinyint Unsigned", true, false, dtUInt8, stTinyintUnsigned},
    {dbSmallint, "Smallint", false, false, dtInt16, stNone},
    {dbSmallintUnsigned, "Smallint Unsigned", false, false, dtUInt16, stSmallintUnsigned},
    {dbMediumint, "Mediumint", false, false, dtInt32, stMediumint},
    {dbMediumintUnsigned, "Mediumint Unsigned", false, false, dtInt32, stMediumintUnsigned},
    {dbInteger, "Integer", false, false, dtInt32, stInteger},
    {dbIntegerUnsigned, "Integer Unsigned", false, false, dtUInt32, stIntegerUnsigned},
    {dbBigint, "Bigint", true, false, dtInt64, stBigint},
    {dbBigintUnsigned, "Bigint Unsigned", true, false, dtUInt64, stBigintUnsigned},
    {dbFloat, "Float", false, false, dtSingle, stFloat},
    {dbDouble, "Double", false, false, dtFloat, stDouble},
    {dbDecimal, "Decimal", true, true, dtDecimal, stNone},
    {dbDate, "Date", false, false, dtODBCDate, stNone},
    {dbTime, "Time", false, false, dtODBCTime, stNone},
    {dbDatetime, "Datetime", false, false, dtSQLTimeStamp, stDatetime},
    {dbTimestamp, "Timestamp", true, false, dtSQLTimeStamp, stTimestamp},
    {dbYear, "Year", true, false, dtUInt16, stYear4},
    {dbChar, "Char", true, false, dtAStr, stFixed},
    {dbVarchar, "Varchar", true, false, dtAStr, stNone},
    {dbBinary, "Binary", true, false, dtBytes, stFixed},
    {dbVarbinary, "Varbinary", true, false, dtVarBytes, stNone},
    {dbTinyBlob, "TinyBlob", false, false, dtBlob, stTiny},
    {dbMediumBlob, "MediumBlob", false, false, dtBlob, stMedium},
    {dbBlob, "Blob", false, false, dtBlob, stNormal},
    {dbLongBlob, "LongBlob", false, false, dtBlob, stNone},
    {dbTinyText, "TinyText", false, false, dtMemo, stTiny},
    {dbMediumText, "MediumText", false, false, dtMemo, stMedium},
    {dbText, "Text", false, false, dtMemo, stNormal},
    {dbLongText, "LongText", false, false, dtMemo, stNone},
    {dbEnum, "Enum", false, false, dtAStr, stEnum},
    {dbSet, "Set", false, false, dtAStr, stSet},
    {dbJSON, "JSON", false, false, dtMemo, stNone},
};

TDBType WithSign(TDBType signedType, uint16_t flags) {
  return flags & ffUnsigned ? static_cast<TDBType>(static_cast<uint16_t>(signedType) + 1) : signedType;
}

TDBType LargeObjectType(uint32_t length, bool binary) {
  if (length < 0x100) return binary ? dbTinyBlob : dbTinyText;
  if (length <= 0xFFFF) return binary ? dbBlob : dbText;
  if (length <= 0xFFFFFF) return binary ? dbMediumBlob : dbMediumText;
  return binary ? dbLongBlob : dbLongText;
}

std::optional<TDataType> ExceptionalType(TDBType type, uint32_t length, const TTypeOptions& options) {
  constexpr uint32_t kMaxNumericDigits = 38, kInt32Bits = 31, kInt32Width = 11;
  if (type == dbDecimal && length > kMaxNumericDigits) return dtAStr;
  if (options.EnableBoolean && (type == dbTinyint || type == dbTinyintUnsigned) && length == 1) return dtBool;
  if (options.OptimizedBigInt && type == dbBit && length <= kInt32Bits) return dtInt32;
  if (options.OptimizedBigInt && (type == dbBigint || type == dbBigintUnsigned) && length <= kInt32Width)
    return dtInt32;
  if (options.BinaryAsString && (type == dbBinary || type == dbVarbinary)) return dtAStr;
  return std::nullopt;
}

}  // namespace

TDBType GetDBType(TMySqlFieldType type, uint32_t length, uint16_t flags, uint16_t charset) {
  const bool binary = flags & ffBinary && charset == kBinaryCharset;
  switch (type) {
    case mtDecimal:
    case mtNewDecimal:
      return dbDecimal;
    case mtTiny:
      return WithSign(dbTinyint, flags);
    case mtShort:
      return WithSign(dbSmallint, flags);
    case mtLong:
      return WithSign(dbInteger, flags);
    case mtLongLong:
      return WithSign(dbBigint, flags);
    case mtInt24:
      return WithSign(dbMediumint, flags);
    case mtFloat:
      return dbFloat;
    case mtDouble:
      return dbDouble;
    case mtNull:
      return dbVarchar;
    case mtTimestamp:
      return dbTimestamp;
    case mtDate:
    case mtNewDate:
      return dbDate;
    case mtTime:
      return dbTime;
    case mtDateTime:
      return dbDatetime;
    case mtYear:
      return dbYear;
    case mtVarchar:
    case mtVarString:
      return binary ? dbVarbinary : dbVarchar;
    case mtBit:
      return dbBit;
    case mtJson:
      return dbJSON;
    case mtEnum:
      return dbEnum;
    case mtSet:
      return dbSet;
    case mtTinyBlob:
      return LargeObjectType(0xFF, binary);
    case mtMediumBlob:
      return LargeObjectType(0xFFFFFF, binary);
    case mtLongBlob:
      return LargeObjectType(0xFFFFFFFF, binary);
    case mtBlob:
    case mtVector:
    case mtGeometry:
      return LargeObjectType(length, binary);
    case mtString:
      if (binary) return dbBinary;
      return flags & ffEnum ? dbEnum : flags & ffSet ? dbSet : dbChar;
  }
  return dbUnknown;
}

std::span<const TMyTypeInfo> MyTypeInfos() {
  return kDBTypes;
}

const TMyTypeInfo* FindTypeInfo(TDBType type) {
  const auto found = std::ranges::find(kDBTypes, type, &TMyTypeInfo::DBType);
  return found == std::end(kDBTypes) ? nullptr : found;
}

TDataType MySQLTypeToDataType(TDBType type, uint32_t length, bool useUnicode, const TTypeOptions& options) {
  const TMyTypeInfo* const info = FindTypeInfo(type);
  if (!info) throw kelvorn::Exception(kelvorn::Format("Unknown MySQL datatype (%d)", static_cast<int>(type)));
  const TDataType dataType = ExceptionalType(type, length, options).value_or(info->DataType);
  if (useUnicode && dataType == dtAStr) return dtWStr;
  if (useUnicode && dataType == dtMemo) return dtWideMemo;
  return dataType;
}

TSubDataType GetSubDataType(TDBType type, uint32_t length) {
  if (type == dbYear && length == 2) return stYear2;
  const TMyTypeInfo* const info = FindTypeInfo(type);
  return info ? info->SubDataType : stNone;
}

}  // namespace rynx
