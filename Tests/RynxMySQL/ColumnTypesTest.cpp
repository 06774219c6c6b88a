// Which types the columns of a result get.
#include <gtest/gtest.h>

#include "Columns/MyFieldDesc.h"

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
      {{mtVector, 8192, kBinary, ffBinary}, dbBlob, dtBlob, dtBlob, 8192, 0},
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
    const TMySQLFieldDesc field = Describe(c.Column, {.Rules = none, .Server = {5, 6, 0}});
    EXPECT_EQ(field.DBType, c.DBType);
    EXPECT_EQ(field.DataType, c.DataType);
    EXPECT_EQ(field.Length, c.Length);
    EXPECT_EQ(field.Scale, c.Scale);
    const bool isMoment = c.DBType == dbDatetime;
    EXPECT_EQ(Describe(c.Column, {.Rules = none, .Server = {5, 5, 60}}).Scale, isMoment ? 0 : c.Scale);
    EXPECT_EQ(Describe(c.Column, {none, true}).DataType, c.UnicodeDataType);
  }
  EXPECT_THROW(Describe({TMySqlFieldType(241), 0}, {none}), kelvorn::Exception);
}

TEST(ColumnTypes, FollowRulesFirst) {
  TMyMapRules rules;
  rules.AddRule({dbVarchar, dtAStr});
  const TFieldContext context{rules, true};
  EXPECT_EQ(Describe({mtVarString, 400, kUtf8}, context).DataType, dtAStr);
  EXPECT_EQ(Describe({mtVarString, 65535, kUtf8, 0, 0, ""}, context).DataType, dtAStr);
  EXPECT_EQ(Describe({mtString, 400, kUtf8}, context).DataType, dtWStr);
}

TEST(ColumnTypes, FollowTheOptions) {
  const TColumn binary40{mtString, 40, kBinary, ffBinary}, varchar256{mtVarString, 1024, kUtf8};
  const struct {
    TTypeOptions Options;
    TColumn Column;
    TDataType DataType;
    TSubDataType SubDataType;
    uint32_t Length;
  } cases[] = {
      {{.EnableBoolean = true}, {mtTiny, 1}, dtBool, stNone, 1},
      {{.EnableBoolean = true}, {mtTiny, 4}, dtInt8, stNone, 4},
      {{.OptimizedBigInt = true}, {mtLongLong, 11}, dtInt32, stBigint, 11},
      {{.OptimizedBigInt = true}, {mtLongLong, 12}, dtInt64, stBigint, 12},
      {{.OptimizedBigInt = true}, {mtBit, 31}, dtInt32, stNone, 31},
      {{.OptimizedBigInt = true}, {mtBit, 32}, dtInt64, stNone, 32},
      {{.BinaryAsString = true}, binary40, dtAStr, stFixed, 40},
      {{.FieldsAsString = true}, {mtDateTime, 19}, dtAStr, stNone, 19},
      {{.FieldsAsString = true}, {mtBlob, 65535, kBinary, ffBinary}, dtBlob, stNormal, 65535},
      {{.NumberFieldsAsString = true}, {mtLong, 3}, dtAStr, stInteger, 11},
      {{.NumberFieldsAsString = true}, {mtDouble, 22}, dtAStr, stDouble, 34},
      {{.NumberFieldsAsString = true}, {mtNewDecimal, 7, kBinary, 0, 2}, dtAStr, stNone, 7},
      {{.NumberFieldsAsString = true}, binary40, dtBytes, stFixed, 40},
      {{.LongStrings = false}, varchar256, dtMemo, stNone, 256},
      {{.LongStrings = false}, {mtVarString, 1020, kUtf8}, dtAStr, stNone, 255},
      {{.FlatBuffers = false}, varchar256, dtExtAStr, stNone, 256},
      {{.FlatBuffers = false}, {mtVarString, 124, kUtf8}, dtAStr, stNone, 31},
      {{.FlatBuffers = false}, {mtString, 0, kUtf8}, dtExtAStr, stFixed, 65530},
      {{.FlatBuffers = false}, binary40, dtExtVarBytes, stExtBinary, 40},
      {{.FlatBuffers = false}, {mtVarString, 40, kBinary, ffBinary}, dtExtVarBytes, stExtVarbinary, 40},
  };
  const TMyMapRules none;
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const TMySQLFieldDesc field = Describe(c.Column, {.Rules = none, .Types = c.Options});
    EXPECT_EQ(field.DataType, c.DataType);
    EXPECT_EQ(field.SubDataType, c.SubDataType);
    EXPECT_EQ(field.Length, c.Length);
  }
}

TEST(ColumnTypes, FollowRulesForNamesBeforeOwnRulesForTypes) {
  const TColumn time{mtTime, 10}, decimal{mtNewDecimal, 7, kBinary, 0, 2};
  TMyMapRules shared, own;
  const TFieldContext context{.Rules = shared, .OwnRules = &own};
  shared.AddRule({dbTime, dtDateTime});
  EXPECT_EQ(Describe(time, context).SubDataType, stTimeAsDateTime);
  shared.AddRule({dbDecimal, dtFloat});
  own.AddRule({dbDecimal, dtBCD});
  EXPECT_EQ(Describe(decimal, context).DataType, dtBCD);
  shared.AddRule({.DataType = dtAStr, .FieldName = "c"});
  EXPECT_EQ(Describe(decimal, context).DataType, dtAStr);
  own.AddRule({.DataType = dtFMTBCD, .FieldName = "c"});
  EXPECT_EQ(Describe(decimal, context).DataType, dtFMTBCD);
}

TEST(ColumnTypes, ServersShowLongerTextsThanTheyAnnounce) {
  const struct {
    TMySQLVersion Server;
    const char* Name;
    uint32_t Length;
  } kCases[] = {{{4, 0, 30}, "Create Table", 65535},
                {{4, 1, 22}, "Create Table", 10},
                {{5, 0, 96}, "Host", 60},
                {{5, 0, 51}, "Host", 10},
                {{5, 0, 96}, "Engine", 31},
                {{5, 1, 73}, "Privilege", 40},
                {{5, 1, 73}, "State", 30},
                {{5, 1, 73}, "Command", 30},
                {{4, 1, 22}, "Slave_IO_State", 80},
                {{4, 1, 22}, "Slave_IO_Running", 30},
                {{4, 1, 22}, "Type", 65534},
                {{8, 0, 96}, "State", 30},
                {{8, 0, 96}, "Privilege", 40},
                {{8, 0, 96}, "Status", 10},
                {{8, 0, 96}, "Host", 10}};
  const TMyMapRules none;
  for (const auto& c : kCases) {
    TMySqlFieldInfo info;
    info.Name = c.Name;
    info.MyType = mtVarString;
    info.Length = 10;
    EXPECT_EQ(DescribeFields({info}, {.Rules = none, .IsShowStatement = true, .Server = c.Server})[0].Length,
              c.Length)
        << c.Name;
  }
}
