// The engine's own account of what the server holds.
#include <gtest/gtest.h>

#include "Engine.h"
#include "Schema/MyMetaData.h"

using namespace rynx;

namespace {

// As in "1|one 2|NULL".
std::string Show(TMemData data) {
  std::string text;
  while (data.GetNextRecord()) {
    const std::vector<TWireValue> values = data.GetRecord(data.CurrentItem())->Values();
    EXPECT_EQ(values.size(), data.Fields().size());
    text += (text.empty() ? "" : " ") + kelvorn::Join(values, "|", [](const TWireValue& value) {
              return value.IsNull() ? "NULL" : value.Text();
            });
  }
  return text;
}

struct MetaData : testing::Test {
  static void SetUpTestSuite() {
    TTestConnection connection;
    for (const char* sql : {
             "CREATE OR REPLACE DATABASE meta",
             "CREATE TABLE meta.`t'1` (a INT, b VARCHAR(9) DEFAULT 'x', c DATETIME(3), d LONGTEXT, PRIMARY KEY (a), "
             "  UNIQUE u (b), KEY k (b, c DESC))",
             "CREATE VIEW meta.V AS SELECT 1",
             "CREATE PROCEDURE meta.p(a INT, INOUT `b,` VARCHAR(20) /* ) */, OUT c DECIMAL(10, 2), e ENUM('(', ',')) "
             "DO (1)",
             "CREATE FUNCTION meta.f(returns YEAR) RETURNS INT UNSIGNED RETURN (1)",
             "SET sql_mode = ORACLE",
             "CREATE PROCEDURE meta.o(\"a\" IN OUT INT) AS BEGIN NULL; END",
             "CREATE PROCEDURE meta.bare AS BEGIN DO (1); END",
         })
      connection.ExecuteSQL(sql);
  }
  void SetUp() override { connection.SetDatabase("meta"); }

  TTestConnection connection;
  TMySQLMetaData provider{connection};
};

TEST_F(MetaData, DescribesItself) {
  EXPECT_EQ(Show(provider.GetMetaData("")),
            "Columns ConstraintColumns Constraints IndexColumns Indexes MetaDataKinds ProcedureParameters Procedures "
            "Restrictions Tables");
  EXPECT_EQ(provider.GetMetaData("Restrictions").RecordCount(), 35u);
  for (const char* filter : {"METADATA_NAME", "metainfo_name"})
    EXPECT_EQ(Show(provider.GetMetaData(" restrictions ", {{filter, " Tables"}})),
              "tables|TABLE_CATALOG tables|TABLE_SCHEMA tables|TABLE_NAME tables|TABLE_TYPE");
  EXPECT_EQ(Show(provider.GetMetaData("Restrictions", {{"METADATA_NAME", "databases"}})), "");
  EXPECT_EQ(MessageOf([&] { provider.GetMetaData("packages"); }), "Unsupported metadata kind");
  EXPECT_EQ(MessageOf([&] { provider.GetMetaData("Indexes"); }), "TABLE_NAME restriction must be set");
  EXPECT_EQ(MessageOf([&] { provider.GetMetaData("ProcedureParameters"); }),
            "PROCEDURE_NAME restriction must be set");
}

TEST_F(MetaData, AnswersEachKindOnEachServer) {
  const TMySQLVersion recent = connection.Version(), old = {4, 1, 22};
  const TRestrictions table = {{"TABLE_SCHEMA", "meta"}, {"TABLE_NAME", " `t'1` "}};
  const std::string parameters =
      "NULL|meta|p|a|1|IN|INT|NULL|NULL|NULL NULL|meta|p|b,|2|IN/OUT|VARCHAR|20|NULL|NULL "
      "NULL|meta|p|c|3|OUT|DECIMAL(10,2)|10|NULL|NULL NULL|meta|p|e|4|IN|ENUM|NULL|NULL|NULL";
  const std::string result = "NULL|meta|f|Result|0|OUT|INT|10|NULL|NULL NULL|meta|f|returns|1|IN|YEAR|NULL|NULL|NULL";
  const struct {
    TMySQLVersion version;
    const char* kind;
    TRestrictions restrictions;
    std::string rows;
  } cases[] = {
      {recent, "Tables", {{"SCOPE", "local"}, {"TABLE_SCHEMA", "mysql"}}, "|meta|t'1|BASE TABLE |meta|V|VIEW"},
      {recent, "Tables", {{"TABLE_SCHEMA", "meta"}, {"TABLE_TYPE", "table, system view"}}, "|meta|t'1|BASE TABLE"},
      {recent, "Tables", {{"TABLE_NAME", "\\' OR 1 -- "}}, ""},
      {old, "Tables", {}, "NULL|meta|V|NULL NULL|meta|t'1|NULL"},
      {recent, "Columns", table,
       "|meta|t'1|a|1|int|NULL|10|0|0|NULL |meta|t'1|b|2|varchar|9|NULL|NULL|1|'x' "
       "|meta|t'1|c|3|datetime|NULL|NULL|NULL|1|NULL |meta|t'1|d|4|longtext|2147483647|NULL|NULL|1|NULL"},
      {{5, 7, 0}, "Columns", {{"SCOPE", "LOCAL"}, {"COLUMN_NAME", "c"}}, "|meta|t'1|c|3|datetime|NULL|3|NULL|1|NULL"},
      {old, "Columns", {{"TABLE_NAME", "V"}}, "NULL|meta|V|1|1|int(1)|NULL|NULL|NULL|0|0"},
      {recent, "Indexes", table,
       "NULL|meta|t'1|NULL|meta|PRIMARY|1 NULL|meta|t'1|NULL|meta|u|1 NULL|meta|t'1|NULL|meta|k|0"},
      {old, "IndexColumns", table,
       "NULL|meta|t'1|NULL|meta|PRIMARY|a|1|ASC NULL|meta|t'1|NULL|meta|u|b|1|ASC NULL|meta|t'1|NULL|meta|k|b|1|ASC "
       "NULL|meta|t'1|NULL|meta|k|c|2|DESC"},
      {recent, "Constraints", {{"TABLE_SCHEMA", "meta"}, {"CONSTRAINT_TYPE", "unique"}}, "|meta|t'1|u|UNIQUE|||"},
      {recent, "ConstraintColumns", table, "|meta|t'1|PRIMARY|a|1 |meta|t'1|u|b|1"},
      {old, "Constraints", table, ""},
      {recent, "Procedures", {{"SCOPE", "LOCAL"}, {"PROCEDURE_TYPE", "function"}}, "|meta|f|FUNCTION"},
      {recent, "Procedures", {{"PROCEDURE_SCHEMA", "meta"}, {"PROCEDURE_NAME", "p"}}, "|meta|p|PROCEDURE"},
      {recent, "Procedures", {{"PROCEDURE_SCHEMA", "Meta"}}, ""},
      {old, "Procedures", {}, ""},
      {recent, "ProcedureParameters", {{"PROCEDURE_NAME", "p"}}, parameters},
      {{5, 0, 3}, "ProcedureParameters", {{"PROCEDURE_NAME", "p"}}, parameters},
      {recent, "ProcedureParameters", {{"PROCEDURE_NAME", "f"}}, result},
      {{5, 0, 3}, "ProcedureParameters", {{"PROCEDURE_NAME", "f"}}, result},
      {recent, "ProcedureParameters", {{"PROCEDURE_NAME", "o"}}, "NULL|meta|o|a|1|IN/OUT|INT|NULL|NULL|NULL"},
      {recent, "ProcedureParameters", {{"PROCEDURE_NAME", "bare"}}, ""},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Show(TMySQLMetaData(connection, c.version).GetMetaData(c.kind, c.restrictions)), c.rows)
        << "case " << &c - cases;
  EXPECT_NE(Show(provider.GetMetaData("Databases")).find(" meta "), std::string::npos);
}

TEST_F(MetaData, FindsARoutineInItsOwnDatabaseOrFails) {
  connection.SetDatabase("test");
  const TRestrictions function = {{"PROCEDURE_SCHEMA", "meta"}, {"PROCEDURE_NAME", "f"}};
  EXPECT_EQ(provider.GetMetaData("ProcedureParameters", function).RecordCount(), 2u);
  EXPECT_EQ(ErrorOf([&] { provider.GetMetaData("ProcedureParameters", {{"PROCEDURE_NAME", "meta.f"}}); }), 1305);

  connection.ExecuteSQL("CREATE OR REPLACE USER meta; GRANT EXECUTE ON meta.* TO meta");
  TTestConnection caller(ServerSettings("meta"));
  EXPECT_EQ(MessageOf([&] { TMySQLMetaData(caller).GetMetaData("ProcedureParameters", function); }),
            "The user has no right to see the definition of `meta`.`f`");
  connection.ExecuteSQL("DROP USER meta");
}

TEST_F(MetaData, FindsNamesThatTheCharacterSetLacksOnceItIsConnected) {
  connection.ExecuteSQL(
      "CREATE OR REPLACE DATABASE 元; CREATE TABLE 元.表 (a INT); CREATE PROCEDURE 元.程(b INT) DO 1");
  TMySQLConnection narrow;
  TMySQLMetaData early(narrow);
  EXPECT_THROW(early.GetMetaData("Procedures"), EMyError);
  narrow.Assign(connection);
  narrow.SetCharset("latin1");
  narrow.Connect();
  EXPECT_EQ(Show(early.GetMetaData("Tables", {{"TABLE_NAME", "表"}})), "|元|表|BASE TABLE");
  const TRestrictions routine = {{"PROCEDURE_SCHEMA", "元"}, {"PROCEDURE_NAME", "程"}};
  EXPECT_EQ(TMySQLMetaData(narrow, {5, 0, 3}).GetMetaData("ProcedureParameters", routine).RecordCount(), 1u);
}

TEST_F(MetaData, BuildsListsAndConditions) {
  EXPECT_EQ(TMySQLMetaData::ParseCommaList("b, a,,A"), (std::vector<std::string>{"A", "B"}));
  std::string where;
  provider.AddWhere(where, "A", "``");
  provider.AddWhere(where, "B", "it's");
  provider.AddWhere(where, "C", "", true);
  EXPECT_EQ(where, " WHERE B = 'it''s' AND C IS NULL");
}

}  // namespace
