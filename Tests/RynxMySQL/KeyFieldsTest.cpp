// The tables of a result, and the fields that find its rows in them.
#include <gtest/gtest.h>

#include "KeyedResult.h"
#include "RecordSet/MyColumnsInfo.h"

using namespace rynx;

namespace {

// Runs queries on a live server and checks which table each would update, which fields form a
// whole key of it and which carry its data. The fixture makes a new database whose tables differ
// in their keys, and its tests read the answer from a TKeyedResult. Table k is temporary, so the
// queries must run in the fixture's own session. The tests that do not use the fixture need no
// server, since they parse query text alone.
struct KeyFields : testing::Test, TTestDatabase {
  KeyFields() : TTestDatabase("key_fields") {
    Sql("CREATE TEMPORARY TABLE k (id INT AUTO_INCREMENT PRIMARY KEY, code INT NOT NULL UNIQUE, maybe INT UNIQUE);"
        "CREATE TABLE two (a INT AUTO_INCREMENT, b INT, c INT, PRIMARY KEY (a, b));"
        "CREATE TABLE loose (n INT AUTO_INCREMENT, x INT, KEY (n));"
        "CREATE TABLE db (n INT PRIMARY KEY);"
        "CREATE VIEW v AS SELECT a, b AS other FROM two");
  }
};

}  // namespace

// A key counts when every column of it is selected and none can be NULL. So maybe alone finds no
// row, a without b is no key of two, and code steps in where id is missing. The keys come in the
// order of the key, a,b, even when the query selects c, b, a.
TEST_F(KeyFields, CountOnlyWhenTheyAreWhole) {
  const struct {
    // The second group puts a subquery, a WITH query or a UNION in the way of a real table. A name
    // taken by a WITH query offers no table to update, but key_fields.two, written in full, still
    // means the real one.
    std::string_view sql, table, keys, data;
  } cases[] = {
      {"SELECT code, id AS n, id + 1 AS e, NULL FROM k", "k", "n", "code,n"},
      {"SELECT maybe, code FROM `key_fields`.`k` x", "k", "code", "maybe,code"},
      {"SELECT maybe FROM k", "k", "", "maybe"},
      {"SELECT c, b, a FROM two", "two", "a,b", "c,b,a"},
      {"SELECT a, c FROM two", "two", "", "a,c"},
      {"SELECT * FROM loose", "loose", "", "n,x"},
      {"SELECT other AS o FROM v", "v", "", "o"},
      {"SELECT y.a, x.b FROM two x, two y", "two", "", "a"},
      {"SELECT n, Host FROM mysql.db, key_fields.db", "db", "n", "n"},
      {"SELECT 1, k.id, two.a FROM two JOIN k", "k", "id", "id"},

      {"SELECT * FROM (SELECT b a, a b FROM two) two", "", "", ""},
      {"WITH two AS (SELECT n a, x b FROM loose) SELECT * FROM two", "", "", ""},
      {"WITH RECURSIVE c AS (SELECT 1), two AS (SELECT n a FROM loose) SELECT * FROM two x", "", "", ""},
      {"WITH two AS (SELECT 1) SELECT a, b FROM key_fields.two", "two", "a,b", "a,b"},
      {"SELECT two.* FROM two t, (SELECT n a, x b FROM loose) two", "two", "", ""},
      {"SELECT TWO.* FROM two, (SELECT n a, x b FROM loose) TWO", "two", "", ""},
      {"SELECT a, b FROM two UNION SELECT n, x FROM loose", "two", "", ""},
      {"SELECT 1", "", "", ""},
  };
  for (const auto& c : cases) {
    const TKeyedResult result(*this, c.sql);
    const TMyTableInfo* table = result.Keys.GetUpdatingTableInfo();
    EXPECT_EQ(table ? table->TableName : "", c.table) << c.sql;
    EXPECT_EQ(result.Names(result.Keys.Keys), c.keys) << c.sql;
    EXPECT_EQ(result.Names(result.Keys.Data), c.data) << c.sql;
  }
  EXPECT_EQ(TKeyedResult(*this, "SELECT other AS o FROM v").Fields[0].ActualName, "other");
  for (const char* sql : {"SELECT v.*, other AS o FROM v", "SELECT v.*, other AS o, v.* FROM v"})
    EXPECT_EQ(TKeyedResult(*this, sql).Fields[2].ActualName, "other") << sql;
}

TEST_F(KeyFields, KnowTheIdentity) {
  TKeyAndDataFields keys = TKeyedResult(*this, "SELECT code, id, id FROM k").Keys;
  EXPECT_EQ(keys.Identity, 1u);
  EXPECT_FALSE(keys.IdentityIsPartOfComplexPK);
  EXPECT_TRUE(TKeyedResult(*this, "SELECT * FROM two").Keys.IdentityIsPartOfComplexPK);
  // The first field, c, makes two the table to update. Its identity a is not selected, and the id
  // of k does not stand in for it.
  EXPECT_FALSE(TKeyedResult(*this, "SELECT c, id FROM two, k").Keys.Identity);
}

TEST_F(KeyFields, FollowTheirSettings) {
  const char* join = "SELECT id, code, a, b FROM k, two t";
  const auto found = [this](std::string_view sql, const TKeySettings& settings) {
    const TKeyedResult result(*this, sql, settings);
    return result.Keys.GetUpdatingTableInfo()->GetTableNameFull() + ' ' + result.Names(result.Keys.Keys) + ' ' +
           result.Names(result.Keys.Data);
  };
  for (const char* name : {"TWO", "`t`", "key_fields.two"})
    EXPECT_EQ(found(join, {.UpdatingTable = name}), "`key_fields`.`two` a,b a,b");
  // The keys follow the order of the setting, not of the fields. Blanks, quotes, case and the
  // empty name after the last semicolon do not matter.
  EXPECT_EQ(found(join, {.KeyFields = " `code` ; ID;"}), "`key_fields`.`k` code,id id,code");
  // The table is still k, that of the first field, but the key of two is added to its keys and all
  // fields become data.
  EXPECT_EQ(found(join, {.ForceUseAllFields = true}), "`key_fields`.`k` id,a,b id,code,a,b");
  EXPECT_EQ(found("SELECT 1 id, 2 maybe", {.UpdatingTable = "k"}), "`k` id id,maybe");
  EXPECT_EQ(MessageOf([&] { found(join, {.UpdatingTable = "mysql.two"}); }),
            "Wrong UpdatingTable value - table mysql.two is unknown");
  EXPECT_EQ(MessageOf([&] { found(join, {.KeyFields = "id;`none`"}); }), "Field none not found");

  TKeyedResult result(*this, join);
  EXPECT_EQ(DetectKeyGeneratorField(result.Fields, "a; id"), 2u);
  EXPECT_FALSE(DetectKeyGeneratorField(result.Fields, "none; id"));
  // id is NOT NULL as well, but the server can number it by itself, so no value is required. Field
  // 3 is b, NOT NULL as part of a primary key.
  EXPECT_TRUE(!result.Fields[0].Required && result.Fields[1].Required && result.Fields[3].Required);
  // With true, a field of another table becomes read-only. With false it can be written, but no
  // value is required for it.
  SetFieldsReadOnly(result.Fields, result.Keys, true);
  EXPECT_TRUE(!result.Fields[1].ReadOnly && result.Fields[3].ReadOnly);
  SetFieldsReadOnly(result.Fields, result.Keys, false);
  EXPECT_TRUE(result.Fields[1].Required && !result.Fields[3].Required && !result.Fields[3].ReadOnly);
}

TEST(TablesInfo, ListsEachTableOnce) {
  TZnTablesInfo tables;
  ParseTablesInfo(TSQLParser("SELECT * FROM `Orders` a JOIN t ON a.x = t.x, (SELECT 1) d, orders A, db.t"), tables);
  // Orders a and orders A are one table, and the subquery d is none, which leaves Orders, t and
  // db.t.
  ASSERT_EQ(tables.Items.size(), 3u);
  EXPECT_EQ(tables.GetItem(2).GetTableNameFull(), "`db`.`t`");
  EXPECT_EQ(MessageOf([&] { tables.GetItem(-1); }), "List index out of bounds (-1)");
  EXPECT_EQ(tables.FindByName("ORDERS"), &tables.Items[0]);
  EXPECT_EQ(tables.FindByNameAndAlias("t", "a", false), &tables.Items[1]);
  EXPECT_EQ(tables.FindByNameAndAlias("t", "a", true), nullptr);
  tables.CaseSensitive = true;
  EXPECT_FALSE(tables.IndexByName("ORDERS") || tables.IndexByAlias("A"));
}

TEST(ColumnsInfo, ReadsTheSelectList) {
  const TZnColumnsInfo columns =
      ParseColumnsInfo(TSQLParser("WITH c AS (SELECT z) SELECT DISTINCT a, db.`t`.`b c` AS 'x', t.*, f(a, b) y, a "
                                  "DIV b, NULL, CASE WHEN a THEN b END FROM t"));
  // Each column is printed as table, name, expression and alias. The comma inside f(a, b)
  // separates no columns, and the SELECT inside WITH is passed over.
  EXPECT_EQ(kelvorn::Join(columns, " ",
                          [](const auto& c) { return c.Table + '|' + c.Name + '|' + c.Expr + '|' + c.Alias; }),
            "|a|| db.t|b c||x t|*|| ||f(a, b)|y ||a DIV b| ||NULL| ||CASE WHEN a THEN b END|");
}

TEST(ColumnsInfo, TellsWhereFieldsComeFrom) {
  const auto origins = [](const TExtFieldsOptions& options) {
    const TSQLParser query("SELECT u.a AS x, b, a+1, v.* FROM t, db.other u, v");
    TZnTablesInfo tables;
    ParseTablesInfo(query, tables);
    TMySQLFieldDescs fields;
    for (const char* name : {"x", "b", "a+1", "c"}) {
      fields.emplace_back().Name = name;
      fields.back().ActualName = name;
    }
    GetExtFieldsInfo(query, tables, fields, options);
    std::string text;
    for (size_t i = 0; i < fields.size(); ++i)
      text += (tables.TableOf(i) ? tables.TableOf(i)->TableName : fields[i].DefaultExpr) + '.' +
              fields[i].ActualName + ' ';
    return text;
  };
  // An unqualified b goes to t, the first table, and c to v, whose star covers it. With
  // ExtendedFieldsInfo both stay without a table, until the callback gives b the table number 2,
  // which is v.
  EXPECT_EQ(origins({}), "other.a t.b A+1.a+1 v.c ");
  EXPECT_EQ(origins({.ExtendedFieldsInfo = true}), "other.a .b .a+1 .c ");
  EXPECT_EQ(origins({true, false, [](const auto&, auto& columns) { columns[1].TableIndex = 2; }}),
            "other.a v.b .a+1 .c ");
}
