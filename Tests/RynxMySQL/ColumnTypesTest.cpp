// Which types the columns of a result get.
#include <gtest/gtest.h>

#include "Engine/MyFieldDesc.h"

using namespace rynx;

namespace {

constexpr uint16_t kBinary = 63;
constexpr uint16_t kUtf8 = 45;

struct TColumn {
  TMySqlFieldType MyType;
  uint32_t Bytes;
  uint16_t Charset = kBinary;
  uint16_t Flags = 0;
  uint8_t Scale = 0;
  const char* Table = "t";
};

TMySQLFieldDesc Describe(const TColumn& column, const TFieldContext& context) {
  TMySqlFieldInfo info;
  info.Name = "c";
  info.Table = column.Table;
  info.MyType = column.MyType;
  info.Length = column.Bytes;
  info.CharsetNr = column.Charset;
  info.Flags = column.Flags;
  info.Scale = column.Scale;
  return DescribeFields({info}, context)[0];
}

}  // namespace

TEST(ColumnTypes, FollowTheServersDescription) {
  const struct {
    TColumn Column;
    TDBType DBType;
    TDataType DataType, UnicodeDataType;
    uint32_t Length;
    uint16_t Scale;
  } cases[] = {
      {{mtTiny, 1}, dbTinyint, dtInt8, dtInt8, 1, 0},
      {{mtTiny, 3, kBinary, ffUnsigned}, dbTinyintUnsigned, dtUInt8, dtUInt8, 3, 0},
      {{mtInt24, 8, kBinary, ffUnsigned}, dbMediumintUnsigned, dtInt32, dtInt32, 8, 0},
      {{mtLongLong, 20, kBinary, ffUnsigned}, dbBigintUnsigned, dtUInt64, dtUInt64, 20, 0},
      {{mtNewDecimal, 40, kBinary, 0, 4}, dbDecimal, dtDecimal, dtDecimal, 38, 4},
      {{mtNewDecimal, 40, kBinary, 0, 0}, dbDecimal, dtAStr, dtWStr, 39, 0},
      {{mtNewDecimal, 39, kBinary, ffUnsigned, 2}, dbDecimal, dtDecimal, dtDecimal, 38, 2},
      {{mtDateTime, 23, kBinary, ffBinary, 3}, dbDatetime, dtSQLTimeStamp, dtSQLTimeStamp, 23, 3},
      {{mtVarString, 400, kUtf8}, dbVarchar, dtAStr, dtWStr, 100, 0},
      {{mtVarString, 400, kUtf8, ffBinary}, dbVarchar, dtAStr, dtWStr, 100, 0},
      {{mtVarString, 10, kBinary, ffBinary}, dbVarbinary, dtVarBytes, dtVarBytes, 10, 0},
      {{mtString, 40, kUtf8, ffEnum}, dbEnum, dtAStr, dtWStr, 10, 0},
      {{mtString, 10, kBinary, ffBinary}, dbBinary, dtBytes, dtBytes, 10, 0},
      {{mtBlob, 65535, kBinary, ffBinary}, dbBlob, dtBlob, dtBlob, 65535, 0},
      {{mtBlob, 262140, kUtf8}, dbText, dtMemo, dtWideMemo, 65535, 0},
      {{mtBlob, 0xFFFFFFFF, kUtf8}, dbLongText, dtMemo, dtWideMemo, 0x3FFFFFFF, 0},
      {{mtNull, 0}, dbVarchar, dtAStr, dtWStr, 65530, 0},
      // The longest texts and byte strings of expressions may be any length.
      {{mtVarString, 65535, kUtf8, 0, 0, ""}, dbVarchar, dtMemo, dtWideMemo, 16383, 0},
      {{mtVarString, 65535, kBinary, ffBinary, 0, ""}, dbVarbinary, dtBlob, dtBlob, 65535, 0},
      {{mtVarString, 65535, kBinary, ffBinary}, dbVarbinary, dtVarBytes, dtVarBytes, 65535, 0},
  };
  const TMyMapRules none;
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const TMySQLFieldDesc field = Describe(c.Column, {none});
    EXPECT_EQ(field.DBType, c.DBType);
    EXPECT_EQ(field.DataType, c.DataType);
    EXPECT_EQ(field.Length, c.Length);
    EXPECT_EQ(field.Scale, c.Scale);
    EXPECT_EQ(Describe(c.Column, {none, true}).DataType, c.UnicodeDataType);
  }
  EXPECT_THROW(Describe({TMySqlFieldType(242), 0}, {none}), kelvorn::Exception);
}

TEST(ColumnTypes, FollowRulesFirst) {
  TMyMapRules rules;
  rules.AddRule({dbVarchar, dtAStr});
  const TFieldContext context{rules, true};
  EXPECT_EQ(Describe({mtVarString, 400, kUtf8}, context).DataType, dtAStr);
  EXPECT_EQ(Describe({mtVarString, 65535, kUtf8, 0, 0, ""}, context).DataType, dtAStr);
  EXPECT_EQ(Describe({mtString, 400, kUtf8}, context).DataType, dtWStr);
}
