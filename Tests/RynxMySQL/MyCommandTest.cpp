// A command with a text and parameters of its own, and values as literals.
#include <gtest/gtest.h>

#include "Data/Blobs/CompressedBlob.h"
#include "Data/Encryption.h"
#include "Engine.h"
#include "Engine/MyDialect.h"
#include "Engine/MyLoader.h"
#include "Schema/MyRoutines.h"
#include "SQL/ParamList.h"
#include "SQL/QueryEditing.h"

using namespace rynx;

namespace {

struct MyCommand : testing::Test, TTestDatabase {
  MyCommand() : TTestDatabase("my_command") { Sql("CREATE TABLE t (id INT PRIMARY KEY, v BLOB)"); }

  TNamedParam& Param(std::string_view name) { return Command.Params().ParamByName(name); }
  std::string First(size_t column = 0) {
    return Command.Fetch() ? std::string(Command.Row()[column].Text()) : "none";
  }
};

TEST_F(MyCommand, TakesValuesByName) {
  Command.SetSQL("SELECT CONCAT(:a, ':b', ?)");
  Param("A").SetValue("\\' OR 1 -- ");
  Param("p1").SetValue(7);
  for (const bool isPrepared : {false, true}) {
    if (isPrepared) Command.Prepare();
    Command.Execute();
    EXPECT_EQ(First(), "\\' OR 1 -- :b7");
  }
  Command.SetProp(propScanParams, false);
  Command.SetSQL("SELECT :x, :y, :z");
  EXPECT_EQ(MessageOf([&] { Command.Execute(); }), "Incorrect parameter count. Expected: 3; Actual: 2");
  Command.SetProp(propScanParams, true);
  EXPECT_EQ(Command.Params().IndexByName("z"), 2u);
  EXPECT_THROW(Param("none"), kelvorn::ArgumentException);
  EXPECT_EQ(MessageOf([&] { Command.ExecuteBatch(1, 0); }),
            "The SQL statement is not allowable for a bulk operation");
  Command.SetProp(propDisableParamScan, true);
  Command.SetSQL("SELECT :x");
  EXPECT_EQ(ErrorOf([&] { Command.Prepare(); }), 1064);
}

TEST_F(MyCommand, RunsAPartOfItsArrays) {
  Command.SetSQL("INSERT INTO t VALUES (:id, :v)");
  Param("id").SetValue(std::vector<Variant>{1, 2, 3, 4});
  Param("v").SetValue(std::vector<Variant>{"a", "b", TNull(), "d"});
  EXPECT_EQ(MessageOf([&] { Command.ExecuteBatch(4, 1); }), "Invalid batch parameters count");
  Command.ExecuteBatch(3, 1);
  EXPECT_EQ(Command.GetProp(propRowsAffected).ToInt64(), 3);
  EXPECT_EQ(Sql("SELECT * FROM t"), "2|b 3|NULL 4|d");

  Command.SetSQL("UPDATE t SET id = :new WHERE id = :old");
  Param("old").SetValue(std::vector<Variant>{2, 3, 4});
  Param("new").SetValue(std::vector<Variant>{12, 12, 14});
  Command.SetProp(propBatchIters, 3);
  EXPECT_EQ(ErrorOf([&] { Command.Execute(); }), 1062);
  EXPECT_EQ(Command.GetProp(propParamsProcessed).ToInt64(), 1);
  EXPECT_EQ(Sql("SELECT id FROM t"), "3 4 12");
}

TEST_F(MyCommand, SendsNothingLaterOfABatchWithABadValue) {
  Command.SetSQL("INSERT INTO t (id) VALUES (:id)");
  Param("id").SetValue(std::vector<Variant>{1, std::numeric_limits<double>::infinity(), 3});
  EXPECT_THROW(Command.ExecuteBatch(3, 0), kelvorn::EConvertError);
  Command.ExecuteBatch(1, 2);
  EXPECT_EQ(Sql("SELECT id FROM t"), "3");
}

TEST_F(MyCommand, AFailedBatchKeepsNothingPrepared) {
  const auto count = [this](const std::string& what) {
    return Connection.SingleValue("SHOW SESSION STATUS LIKE 'Com_stmt_" + what + "'", 1);
  };
  Command.SetSQL("INSERT INTO t (id) VALUES (:id)");
  Param("id").SetValue(std::vector<Variant>{1, 1});
  EXPECT_EQ(ErrorOf([&] { Command.ExecuteBatch(2, 0); }), 1062);
  EXPECT_EQ(count("prepare"), "1");
  EXPECT_EQ(count("close"), "1");
}

TEST_F(MyCommand, CutsALongBatchIntoEqualChunksWhereItCan) {
  const auto count = [this](const std::string& what) {
    return std::stoi(*Connection.SingleValue("SHOW SESSION STATUS LIKE 'Com_stmt_" + what + "'", 1));
  };
  Sql("CREATE TABLE log (a INT)");
  // A prepared statement has room for 3276 such rows.
  std::string sum = "?";
  for (int i = 1; i < 20; ++i) sum += "+?";
  Command.SetSQL("INSERT INTO log VALUES (" + sum + ')');
  for (TNamedParam& param : Command.Params()) param.SetArraySize(5000);
  for (const auto& [sets, texts] : {std::pair(5000, 1), {4999, 2}}) {
    const int prepared = count("prepare"), executed = count("execute");
    Command.ExecuteBatch(sets, 0);
    EXPECT_EQ(Command.RowsAffected(), sets);
    EXPECT_EQ(count("prepare") - prepared, texts);
    EXPECT_EQ(count("execute") - executed, 2);
  }
}

TEST_F(MyCommand, CountsTheRowsThatABatchReturns) {
  Command.SetSQL("INSERT INTO t (id) VALUES (:id) RETURNING id");
  Param("id").SetValue(std::vector<Variant>{1, 2, 3, 4, 3});
  Command.ExecuteBatch(3, 0);
  EXPECT_EQ(Command.RowsAffected(), 3);
  EXPECT_FALSE(Command.HasResult());
  EXPECT_EQ(ErrorOf([&] { Command.ExecuteBatch(2, 3); }), 1062);
  EXPECT_EQ(Command.ParamsProcessed(), 1u);

  Param("id").SetValue(5);
  Command.Execute();
  EXPECT_EQ(First(), "5");
}

TEST_F(MyCommand, RepeatsAnInsertWithoutParameters) {
  Sql("CREATE TABLE log (a INT)");
  Command.SetSQL("INSERT INTO log VALUES (7)");
  Command.ExecuteBatch(3, 0);
  EXPECT_EQ(Command.RowsAffected(), 3);
  EXPECT_EQ(Sql("SELECT * FROM log"), "7 7 7");
}

TEST_F(MyCommand, EncryptsWhatAParameterHoldsWhenItIsSent) {
  TZnEncryptor encryptor;
  encryptor.SetPassword("key");
  Command.SetSQL("REPLACE INTO t VALUES (1, :v)");
  TNamedParam& param = Param("v");
  param.SetEncryptor(&encryptor);
  param.SetDataType(dtBlob);
  param.CheckObject();
  param.GetItemObject(0)->SetAsString("secret");

  param.SetNull(true);
  Command.Execute();
  EXPECT_EQ(Sql("SELECT v FROM t"), "NULL");
  param.SetNull(false);
  Command.Execute();
  const std::string stored = Sql("SELECT v FROM t");
  EXPECT_EQ(stored.find("secret"), stored.npos);
  EXPECT_EQ(encryptor.DecryptValue(stored, dtBlob).Value, "secret");

  param.SetDataType(dtInt32);
  param.SetValue(1);
  EXPECT_TRUE(MessageOf([&] { Command.Execute(); }).starts_with("Data type can't be encrypted"));
}

TEST_F(MyCommand, GivesAProcedureItsTwoWayValuesFirst) {
  Sql("CREATE PROCEDURE p(a INT, INOUT b INT, OUT c INT) SET c = a - b");
  CreateProcCall(Command, "p", {});
  Param("a").SetValue(10);
  Param("b").SetValue(3);
  Command.Prepare();
  EXPECT_FALSE(Command.GetPrepared());
  Command.Execute();
  EXPECT_EQ(Command.GetProp(propIsSelectParams).ToBool(), true);
  EXPECT_EQ(First(1), "7");
}

TEST_F(MyCommand, RefusesNamesThatTheSessionMayReadOtherwise) {
  const std::string name = QuoteName("中`; DROP TABLE t; #");
  Sql("CREATE TABLE `涓璥` (a INT); SET NAMES gbk");  // what GBK makes of the name up to its backquote
  TMySQLLoader loader(Connection);
  loader.TableName = name;
  const std::function<void()> uses[] = {
      [&] { Connection.ExecuteSQL("SAVEPOINT " + name); },
      [&] { loader.CreateColumns(); },
      [&] { GetRoutineInfo(Command, name, {}); },
  };
  for (const auto& use : uses) EXPECT_EQ(ErrorOf(use), 1115) << &use - uses;
  EXPECT_EQ(Sql("SHOW TABLES LIKE 't'"), "t");
  Sql("SET NAMES utf8mb4");
  Connection.ExecuteSQL("SAVEPOINT " + name);
}

// Whoever reads a text takes it as it is.
TEST_F(MyCommand, CompressesLargeObjectsForTheServerButNoTexts) {
  Command.SetProp(propCompressBlob, ToVariant(cbServer));
  Command.SetSQL("REPLACE INTO t VALUES (1, :v)");
  Param("v").SetDataType(dtBlob);
  Param("v").CheckObject();
  for (const size_t size : {40, 600}) {
    Param("v").GetItemObject(0)->SetAsString(std::string(size, '\\'));
    Command.Execute();
    const std::string stored = Sql("SELECT v FROM t");
    EXPECT_EQ(stored.size() < size, size > 50);
    TCompressedBlob read;
    read.SetStored(kelvorn::AsBytes(stored));
    EXPECT_EQ(read.AsString(), std::string(size, '\\'));
  }
  Param("v").SetDataType(dtMemo);
  Command.Execute();
  EXPECT_EQ(Sql("SELECT v FROM t"), std::string(600, '\\'));
  Param("v").SetItemNull(0);
  Command.Execute();
  EXPECT_EQ(Sql("SELECT v FROM t"), "NULL");
}

TEST(NamedParam, AnArrayIsEmptiedByAChangeOfItsShape) {
  TNamedParam param;
  EXPECT_TRUE(param.GetNull());
  EXPECT_EQ(MessageOf([&] { param.GetItemValue(1); }), "Array index out of range");
  param.SetValue(std::vector<Variant>{0, "", 2});
  param.SetArraySize(3);
  param.SetSize(0);
  EXPECT_FALSE(param.GetItemNull(0) || param.GetItemNull(1));
  param.SetDataType(dtInt32);
  EXPECT_TRUE(param.GetItemNull(2));
}

TEST(NamedParam, AssignTakesTheDescriptionAndClearLeavesOneValue) {
  TNamedParam source, param;
  source.Name = "a";
  source.Scale = 2;
  source.SetDataType(dtMemo);
  source.SetArraySize(3);
  param.Assign(source);
  EXPECT_EQ(std::tuple(param.Name, param.GetDataType(), param.Scale, param.GetArraySize()),
            std::tuple("a", dtMemo, 0, 1u));
  source.Clear();
  EXPECT_EQ(source.GetArraySize(), 1u);
  EXPECT_TRUE(IsAllowedArrayType(dtWideMemo) && !IsAllowedArrayType(dtVariant));

  param.CheckObject();
  TBlob* const blob = param.GetItemObject(0);
  blob->SetAsString("text");
  param.Assign(source);
  EXPECT_TRUE(param.GetNull());
  source.SetValue("other");
  param.Assign(source);
  EXPECT_FALSE(param.GetNull());
  EXPECT_EQ(blob->AsString(), "text");
  param.Clear();
  EXPECT_EQ(param.GetItemObject(0), blob);
  EXPECT_TRUE(param.GetNull());
}

TEST(MyLiterals, WritesVariantsByTheirTypes) {
  const struct {
    TDataType Type;
    Variant Value;
    const char* Literal;
    bool BooleanAsBit = false;
  } kCases[] = {
      {dtBool, true, "1"},
      {dtBool, true, "b'1'", true},
      {dtBool, 0, "b'0'", true},
      {dtBool, TNull(), "NULL", true},
      {dtBool, "True", "1"},
      {dtInt32, "1 OR 1", "'1 OR 1'"},
      {dtWStr, 7, "'7'"},
      {dtVarBytes, 7, "'7'"},
      {dtMemo, TCurrency{15000}, "'1.5'"},
      {dtODBCDate, TODBCDate{100, 1, 1}, "'0000-00-00 00:00:00'"},
      {dtTime, TDateTime{-3723.5 / 86400}, "'-1:02:03.500'"},
      {dtTime, TDateTime{1.5}, "'36:00:00'"},
      {dtTime, TDateTime{-657434}, "'0000-00-00 00:00:00'"},
      {dtBCD, TCurrency{15000}, "1.5"},
  };
  for (const auto& c : kCases) {
    std::string sql;
    TMyLiterals{.BooleanAsBit = c.BooleanAsBit}.AppendValueToSQL(sql, c.Type, c.Value);
    EXPECT_EQ(sql, c.Literal);
  }
}

TEST(Limit0, TakesTheRowsFromAQuery) {
  const std::pair<const char*, const char*> kCases[] = {
      {"SELECT 1 -- one", "SELECT 1 LIMIT 0 -- one"},
      {"SELECT * FROM t FOR UPDATE", "SELECT * FROM t LIMIT 0 FOR UPDATE"},
      {"SELECT (SELECT 1 LIMIT 1) FROM t LIMIT 5, 10;", "SELECT (SELECT 1 LIMIT 1) FROM t LIMIT 0;"},
      {"SET @a = 1", "SET @a = 1"},
  };
  for (const auto& [sql, expected] : kCases) EXPECT_EQ(SetLimit0(TSQLParser(sql)), expected);
}

}  // namespace
