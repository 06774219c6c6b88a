#include "Columns/MyMapRules.h"

#include <gtest/gtest.h>

using namespace rynx;

TEST(MapRules, FirstThatFitsDecides) {
  TMyMapRules rules;
  rules.AddRule({dbDecimal, dtInt64, {1, 9}, {0, 0}});
  rules.AddRule({dbDecimal, dtFloat, {10, 20}});
  rules.AddRule({dbDecimal, dtAStr});
  rules.AddRule({dbTime, dtInt32});  // nothing leads there
  rules.AddRule({dbTime, dtDate});
  rules.AddRule({dbUnknown, dtWStr, {}, {}, "Name"});
  rules.AddRule({dbVarchar, dtVarBytes, {}, {}, "raw"});
  rules.AddRule({dbBinary, dtWStr, {16, 16}, {}, "id"});

  const struct {
    const char* FieldName;
    TDBType DBType;
    uint32_t Length, Scale;
    TDataType DataType;
  } cases[] = {
      {"price", dbDecimal, 9, 0, dtInt32},
      {"price", dbDecimal, 9, 2, dtAStr},
      {"price", dbDecimal, 10, 2, dtFloat},
      {"price", dbDecimal, 20, 0, dtFloat},
      {"price", dbDecimal, 21, 0, dtAStr},
      {"price", dbInteger, 9, 0, dtUnknown},
      {"at", dbTime, 8, 0, dtUnknown},
      // Names go before types.
      {"NAME", dbVarchar, 8, 0, dtWStr},
      {"name", dbInteger, 8, 0, dtUnknown},
      {"raw", dbVarchar, 8, 0, dtVarBytes},
      {"raw", dbText, 8, 0, dtUnknown},
      {"other", dbVarchar, 8, 0, dtVarBytes},
      {"id", dbBinary, 16, 0, dtWStr},
      {"id", dbBinary, 15, 0, dtUnknown},
      {"", dbEnum, 8, 0, dtUnknown},
  };
  for (const auto& c : cases)
    EXPECT_EQ(rules.Detect(c.FieldName, c.DBType, c.Length, c.Scale), c.DataType)
        << c.FieldName << ' ' << FindTypeInfo(c.DBType)->Name << ' ' << c.Length << ' ' << c.Scale;
}

TEST(MapRules, HoldValuesInATypeThatHasRoomForThem) {
  const struct {
    TDBType DBType;
    uint32_t Length;
    TDataType Wanted, Held;
  } cases[] = {
      {dbBit, 8, dtInt32, dtUInt16},
      {dbBit, 33, dtInt32, dtInt64},
      {dbTinyintUnsigned, 3, dtInt16, dtInt16},
      {dbTinyintUnsigned, 3, dtInt32, dtUInt8},
      {dbSmallintUnsigned, 5, dtInt32, dtInt32},
      {dbIntegerUnsigned, 10, dtInt64, dtInt64},
      {dbBigint, 5, dtInt32, dtInt64},  // BIGINT(5) has values of 19 digits like any other
      {dbBigintUnsigned, 5, dtInt64, dtInt64},
      {dbTime, 8, dtDate, dtDateTime},
      {dbChar, 8, dtBytes, dtVarBytes},
      {dbChar, 8, dtOtherWStr, dtWStr},
      {dbVarchar, 8, dtOtherWStr, dtUnknown},
      {dbJSON, 8, dtWStr, dtWideMemo},
      {dbInteger, 8, dtAStr, dtUnknown},
  };
  for (const auto& c : cases) {
    TMyMapRules rules;
    rules.AddRule({c.DBType, c.Wanted});
    EXPECT_EQ(rules.Detect("", c.DBType, c.Length, 0), c.Held) << FindTypeInfo(c.DBType)->Name << ' ' << c.Length;
  }
}

TEST(MapRules, MustSuitTheirServerType) {
  const struct {
    TMapRule Rule;
    const char* Message;
  } cases[] = {
      {{dbUnknown, dtAStr}, "Database type is not defined"},
      {{TDBType(235), dtAStr}, "Unsupported database type: 235"},
      {{dbInteger, dtAStr, {0, 10}}, "Length can't be specified for the \"Integer\" database type"},
      {{dbVarchar, dtAStr, {0, 10}, {2}}, "Scale can't be specified for the \"Varchar\" database type"},
  };
  for (const auto& c : cases) {
    TMyMapRules rules;
    try {
      rules.AddRule(c.Rule);
      ADD_FAILURE() << c.Message;
    } catch (const EInvalidDBTypeMapping& error) {
      EXPECT_EQ(error.Message(), c.Message);
    }
    EXPECT_EQ(rules.Detect("", c.Rule.DBType, 5, 2), dtUnknown);
    rules.IgnoreInvalidRules = true;
    EXPECT_EQ(rules.AddRule(c.Rule), nullptr);
    EXPECT_TRUE(rules.Items().empty());
  }
}

TEST(MapRules, AreFoundByNameOrByType) {
  TMyMapRules rules;
  rules.AddRule({.DataType = dtAStr, .FieldName = "été", .FieldLength = 10});
  rules.AddRule({dbDecimal, dtFloat, {1, 9}, {}, "price"});
  const TMapRule *const byName = &rules.Items()[0], *const byBoth = &rules.Items()[1];
  EXPECT_EQ(rules.DetectFieldNameMapRule("ÉTÉ", dbDate, 10, 0), byName);
  EXPECT_EQ(rules.DetectFieldNameMapRule("price", dbDecimal, 9, 2), byBoth);
  EXPECT_EQ(rules.DetectFieldNameMapRule("price", dbDecimal, 10, 2), nullptr);
  EXPECT_EQ(rules.DetectFieldNameMapRule("cost", dbDecimal, 9, 2), nullptr);
  EXPECT_EQ(rules.DetectDBTypeMapRule(dbDecimal, TRange::kUnknown, 2), byBoth);
  EXPECT_EQ(rules.DetectDBTypeMapRule(dbUnknown, 9, 2), nullptr);
  rules.SetItem(0, {dbDecimal, dtAStr});
  EXPECT_EQ(rules.DetectDBTypeMapRule(dbDecimal, 9, 2), byName);
}

TEST(MapRules, TakeTheServersFormatUnlessTheyHaveOne) {
  TMyMapRules rules;
  EXPECT_EQ(rules.AddRule({dbVarchar, dtDate})->Format, "YYYY-MM-DD");
  EXPECT_EQ(rules.AddRule({dbVarchar, dtTime})->Format, "HH:NN:SS");
  EXPECT_EQ(rules.AddRule({dbVarchar, dtSQLTimeStampOffset})->Format, "YYYY-MM-DD HH:NN:SS");
  EXPECT_EQ(rules.AddRule({dbVarchar, dtInt32})->Format, "");
  EXPECT_EQ(rules.AddRule({.DBType = dbVarchar, .DataType = dtDate, .Format = "D.M.YY"})->Format, "D.M.YY");
}

TEST(ServerTypes, AreFoundByName) {
  const TDBTypeInfos& types = DBTypeInfos();
  EXPECT_EQ(types.FindTypeInfo(" decimal ")->DBType, dbDecimal);
  EXPECT_EQ(types.FindTypeInfo("TINYINT UNSIGNED", TMyConverterManager::GetDBProvider())->DBType, dbTinyintUnsigned);
  EXPECT_EQ(types.FindTypeInfo("Decimal", 300), nullptr);
  EXPECT_EQ(types.FindTypeInfo("Money"), nullptr);
}

TEST(ServerTypes, ComeAndGo) {
  TDBTypeInfos& types = DBTypeInfos();
  const TDBTypeInfos before = types;
  const auto money = TDBType(301);
  TMyMapRules rules;
  types.Add(money, " Décimal ", true, false);
  types.Add(money, "Second", true, true);
  ASSERT_EQ(types.GetCount(), 35u);
  EXPECT_EQ(types.FindTypeInfo("DÉCIMAL", 300), &types.GetTypeInfo(34));
  EXPECT_NO_THROW(rules.AddRule({money, dtFloat, {1, 9}}));
  EXPECT_THROW(rules.AddRule({money, dtFloat, {}, {2, 2}}), EInvalidDBTypeMapping);

  types.Delete(0);
  EXPECT_EQ(types.GetTypeInfo(0).DBType, dbTinyint);
  EXPECT_THROW(rules.AddRule({dbBit, dtBool}), EInvalidDBTypeMapping);
  EXPECT_THROW(types.Delete(34), kelvorn::EArgumentOutOfRangeException);

  // Columns keep their types whatever rules may name.
  types.Clear();
  EXPECT_THROW(rules.AddRule({dbInteger, dtAStr}), EInvalidDBTypeMapping);
  EXPECT_EQ(MySQLTypeToDataType(dbInteger, 11, false), dtInt32);
  types = before;
}
