#include "Engine/MyTypeMap.h"

#include "Base/Errors.h"

namespace rynx {
namespace {

constexpr uint16_t kBinaryCharset = 63;

TDBType WithSign(TDBType signedType, uint16_t flags) {
  return flags & ffUnsigned ? static_cast<TDBType>(static_cast<uint16_t>(signedType) + 1) : signedType;
}

TDBType LargeObjectType(uint32_t length, bool binary) {
  if (length < 0x100) return binary ? dbTinyBlob : dbTinyText;
  if (length <= 0xFFFF) return binary ? dbBlob : dbText;
  if (length <= 0xFFFFFF) return binary ? dbMediumBlob : dbMediumText;
  return binary ? dbLongBlob : dbLongText;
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
    case mtGeometry:
      return LargeObjectType(length, binary);
    case mtString:
      if (binary) return dbBinary;
      return flags & ffEnum ? dbEnum : flags & ffSet ? dbSet : dbChar;
  }
  return dbUnknown;
}

TDataType MySQLTypeToDataType(TDBType type, uint32_t length, const TMyMapRules& rules) {
  constexpr uint32_t kMaxNumericDigits = 38;
  const bool wide = rules.StringTypes == stmDefault ? rules.UseUnicode : rules.StringTypes == stmUnicode;
  switch (type) {
    case dbBit:
    case dbBigint:
      return dtInt64;
    case dbTinyint:
      return dtInt8;
    case dbTinyintUnsigned:
      return rules.WidenUnsigned ? dtInt16 : dtUInt8;
    case dbSmallint:
      return dtInt16;
    case dbSmallintUnsigned:
      return rules.WidenUnsigned ? dtInt32 : dtUInt16;
    case dbMediumint:
    case dbMediumintUnsigned:
    case dbInteger:
      return dtInt32;
    case dbIntegerUnsigned:
      return rules.WidenUnsigned ? dtInt64 : dtUInt32;
    case dbBigintUnsigned:
      return rules.WidenUnsigned ? dtInt64 : dtUInt64;
    case dbFloat:
      return dtSingle;
    case dbDouble:
      return dtFloat;
    case dbDecimal:
      return length <= kMaxNumericDigits ? dtDecimal : rules.UseUnicode ? dtWStr : dtAStr;
    case dbDate:
      return dtODBCDate;
    case dbTime:
      return dtODBCTime;
    case dbTimestamp:
      if (rules.TimeStampAsVarChar) return dtAStr;
      return dtSQLTimeStamp;
    case dbDatetime:
      return dtSQLTimeStamp;
    case dbYear:
      return rules.WidenUnsigned ? dtInt16 : dtUInt16;
    case dbChar:
    case dbVarchar:
      return wide ? dtWStr : dtAStr;
    case dbEnum:
    case dbSet:
      return rules.UseUnicode ? dtWStr : dtAStr;
    case dbBinary:
      return dtBytes;
    case dbVarbinary:
      return dtVarBytes;
    case dbTinyBlob:
    case dbBlob:
    case dbMediumBlob:
    case dbLongBlob:
      return dtBlob;
    case dbTinyText:
    case dbText:
    case dbMediumText:
    case dbLongText:
      return wide ? dtWideMemo : dtMemo;
    case dbJSON:
      return rules.UseUnicode ? dtWideMemo : dtMemo;
    case dbUnknown:
      break;
  }
  throw kelvorn::Exception(kelvorn::Format("Unknown MySQL datatype (%d)", static_cast<int>(type)));
}

TSubDataType GetSubDataType(TDBType type, uint32_t length) {
  switch (type) {
    case dbChar:
    case dbBinary:
      return stFixed;
    case dbInteger:
      return stInteger;
    case dbBigint:
      return stBigint;
    case dbTinyintUnsigned:
      return stTinyintUnsigned;
    case dbSmallintUnsigned:
      return stSmallintUnsigned;
    case dbIntegerUnsigned:
      return stIntegerUnsigned;
    case dbBigintUnsigned:
      return stBigintUnsigned;
    case dbFloat:
      return stFloat;
    case dbDouble:
      return stDouble;
    case dbDatetime:
      return stDatetime;
    case dbTimestamp:
      return stTimestamp;
    case dbMediumint:
      return stMediumint;
    case dbMediumintUnsigned:
      return stMediumintUnsigned;
    case dbYear:
      return length == 2 ? stYear2 : stYear4;
    case dbEnum:
      return stEnum;
    case dbSet:
      return stSet;
    case dbTinyBlob:
    case dbTinyText:
      return stTiny;
    case dbBlob:
    case dbText:
      return stNormal;
    case dbMediumBlob:
    case dbMediumText:
      return stMedium;
    default:
      return stNone;
  }
}

}  // namespace rynx
