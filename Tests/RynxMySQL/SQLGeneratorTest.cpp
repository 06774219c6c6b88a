// Generated statements, judged by what the server does with them.
#include <gtest/gtest.h>

#include "Engine/MyBatch.h"
#include "KeyedResult.h"
#include "RecordSet/MyTableSQL.h"

using namespace rynx;

namespace {

using TValues = std::vector<std::optional<TParamValue>>;

// Generates statements from a query's result and runs them, so that the server's answer and the
// table's contents decide whether they are right. Apply joins the steps: GenerateSQL writes the
// text for one row, ParamValues supplies matching values, and a batch sends both. A TKeyedResult
// holds the rows and keys as they were when it was read, so tests can change the table afterwards
// and see how stale data is treated.
struct SQLGenerator : testing::Test, TTestDatabase {
  SQLGenerator() : TTestDatabase("sql_generator") {
    Sql("CREATE TABLE t (id INT AUTO_INCREMENT PRIMARY KEY, `order` CHAR(9) DEFAULT 'usual', n INT);"
        "INSERT t VALUES (1, 'a', 1), (2, 'b', 1), (3, 'c', NULL)");
  }

  // Answers the rows that the statement gives, or how many it has found to change.
  std::string Apply(_TStatementType kind, const TKeyedResult& result, size_t row, const TValues& values = {},
                    const TGeneratorOptions& options = {}) {
    // The same row and values must go to GenerateSQL and to ParamValues below, or the parameters
    // would not fit the text.
    const TGeneratedSQL generated = GenerateSQL(kind, result.Source, result.Rows[row], values, options);
    TMyBatch batch(Command);
    batch.SetSQL(TSQLParser(generated.Text), ScanStatement(TSQLParser(generated.Text)));
    batch.Start(1, prepares);
    batch.Add(ParamValues(generated, result.Fields, result.Rows[row], values));
    batch.Send();
    if (!Command.HasResult()) return std::to_string(Command.RowsAffected());
    std::string rows;
    // A blank ends each row, so one row reads "1|1 " and an empty result reads "". A NULL adds no
    // text.
    while (Command.Fetch())
      rows += kelvorn::Join(Command.Row(), "|", [](TWireValue value) { return value.Text(); }) + ' ';
    return rows;
  }

  // Chooses between a prepared statement and one with its values written into the text.
  bool prepares = false;
};

}  // namespace

TEST_F(SQLGenerator, WritesWhatIsSuppliedAndNoMore) {
  const TKeyedResult result(*this, "SELECT id, `order` AS o, n, n + 1 FROM t x ORDER BY id");
  const TParamValue seven = int64_t{7};
  // With another database selected, the statements work only if they name the table's own
  // database.
  Sql("USE mysql");
  // An empty optional leaves its column alone, while an empty TParamValue writes NULL. So id
  // becomes 7, `order` keeps 'a', n becomes NULL, and the 7 for the expression n + 1 is dropped.
  EXPECT_EQ(Apply(_stUpdate, result, 0, {seven, {}, TParamValue(), seven}), "1");
  EXPECT_EQ(Apply(_stDelete, result, 1), "1");
  EXPECT_EQ(Apply(_stInsert, result, 0, {{}, {}, seven, seven}), "1");
  // With nothing supplied, a row of defaults is still inserted; it is the one with id 9 below.
  EXPECT_EQ(Apply(_stInsert, result, 0), "1");
  EXPECT_EQ(Sql("SELECT * FROM sql_generator.t"), "3|c|NULL 7|a|NULL 8|usual|7 9|usual|NULL");

  // The single value belongs to an expression, so no column is left to set and the text is empty.
  EXPECT_EQ(GenerateSQL(_stUpdate, result.Source, result.Rows[0], TValues{{}, {}, {}, seven}).Text, "");
  EXPECT_EQ(GenerateSQL(_stDelete, TKeyedResult(*this, "SELECT 1").Source, {}, {}).Text, "");
  EXPECT_EQ(MessageOf([&] { GenerateSQL(_stCustom, result.Source, {}, {}); }), "Bad statement type");
}

TEST_F(SQLGenerator, NamesItsParameters) {
  const TKeyedResult result(*this, "SELECT id, n AS `my n` FROM t");
  const TValues values = {{}, TParamValue()};
  // Parameters for old key values carry Old_, and a name with a blank is quoted after the colon
  // too.
  EXPECT_EQ(
      GenerateSQL(_stUpdate, result.Source, result.Rows[0], values, {.SubstituteParamName = false, .Index = 3}).Text,
      "UPDATE `sql_generator`.`t`\r\nSET\r\n  `n` = :`P_3_my n`\r\nWHERE\r\n  `id` = :P_3_Old_id");
  EXPECT_EQ(GenerateSQL(_stRefresh, result.Source, {}, {}, {.DesignMode = true}).Text,
            "SELECT `id`, `n` FROM `sql_generator`.`t`\r\nWHERE\r\n  `id` = ?");
}

TEST_F(SQLGenerator, FindsExactlyItsRowWithoutAKey) {
  // Each neighbour is close enough to be mistaken for the value in a loose comparison. As doubles,
  // 9007199254740993 and 9007199254740992 are the same number, and 'Müller' equals 'müller ' where
  // case and trailing blanks do not count.
  const struct {
    std::string type, value, neighbour;
  } cases[] = {
      {"BIGINT", "9007199254740993", "9007199254740992"},
      {"BIGINT UNSIGNED ZEROFILL", "18446744073709551615", "18446744073709551614"},
      {"DECIMAL(40,20)", "-1.00000000000000000001", "-1"},
      {"DOUBLE", "0.1e0 + 0.2e0", "0.3"},
      {"DOUBLE(5,2)", "1.1", "1.11"},
      {"BIT(64)", "0xFF00000000000027", "0xFF00000000000026"},
      {"VARBINARY(9)", "0xFF275C00", "0xFF275C"},
      {"VARCHAR(9) CHARACTER SET latin1", "'ä''\\\\'", "''"},
      {"VARCHAR(9) CHARACTER SET latin1", "'Müller'", "'müller '"},
      {"CHAR(9) CHARACTER SET utf16", "'Müller'", "'Muller'"},
      {"ENUM('2', '1')", "'1'", "'2'"},
      {"YEAR", "0", "2000"},
      {"TIME(6)", "'-100:00:00.000001'", "'-100:00:00'"},
      {"DATETIME", "'0000-00-00'", "NULL"},
      {"TIMESTAMP NULL", "NULL", "'0000-00-00'"},
      {"UUID", "UUID()", "UUID()"},
      {"FLOAT PRIMARY KEY", "0.1", "0.2"},
  };
  for (const auto& c : cases) {
    Sql("CREATE OR REPLACE TEMPORARY TABLE u (v " + c.type + ", f FLOAT DEFAULT 0.1, b BLOB DEFAULT 'b');" +
        "INSERT u (v) VALUES (" + c.value + "), (" + c.neighbour + ")");
    const TKeyedResult result(*this, "SELECT * FROM u");
    for (const size_t row : {0, 1})
      for (const bool prepared : {false, true}) {
        prepares = prepared;
        // "1" means that just the wanted row matched. The second round still passes the old b,
        // 'b', although the first has written 'new', so b cannot be part of the condition.
        EXPECT_EQ(Apply(_stUpdate, result, row, {{}, {}, TTextValue{"new"}}), "1") << c.type << row << prepared;
      }
    EXPECT_EQ(Sql("SELECT b FROM u"), "new new") << c.type;
  }
  // Here u is the table of the last case, and its key v is not selected. The FLOAT and the BLOB
  // that remain do not serve to find a row.
  const TKeyedResult result(*this, "SELECT f, b FROM u");
  EXPECT_EQ(MessageOf([&] { Apply(_stDelete, result, 0); }), "Key fields not found");
}

TEST_F(SQLGenerator, NoticesTheChangesOfOthers) {
  // Read before the column is added, so this result knows no timestamp.
  const TKeyedResult plain(*this, "SELECT * FROM t");
  Sql("ALTER TABLE t ADD changed TIMESTAMP DEFAULT '2020-01-01' ON UPDATE NOW();"
      "UPDATE t SET changed = '2021-01-01' WHERE id = 2");
  TKeyedResult stamped(*this, "SELECT id, changed FROM t WHERE id < 3 OR n IS NULL");
  // Notes the timestamps that were read; the latest is 2021-01-01, of row 2.
  for (const auto& row : stamped.Rows) stamped.Keys.Tables.Items[0].NoteTimestamp(row);
  Sql("UPDATE t SET n = 5, changed = '2022-01-01' WHERE id = 1");

  // Rows as new as the latest one noted count as well, so row 2 comes along with the changed row
  // 1. Row 3, from 2020, stays out.
  EXPECT_EQ(Apply(_stRefreshQuick, stamped, 0), "1|2022-01-01 00:00:00 2|2021-01-01 00:00:00 ");
  EXPECT_EQ(MessageOf([&] { Apply(_stRefreshQuick, plain, 0); }), "Timestamp field required");
  // Without a timestamp the old values are compared: n was 1 and is now 5, so nothing is deleted.
  EXPECT_EQ(Apply(_stDelete, plain, 0, {}, {.CheckRowVersion = true}), "0");
  EXPECT_EQ(Apply(_stDelete, stamped, 0, {}, {.CheckRowVersion = true}), "0");
  EXPECT_EQ(Apply(_stDelete, stamped, 1, {}, {.CheckRowVersion = true}), "1");
  // The old n is NULL here, so the comparison must let NULL match NULL.
  EXPECT_EQ(Apply(_stDelete, plain, 2, {}, {.CheckRowVersion = true}), "1");
  EXPECT_EQ(Apply(_stRefreshCheckDeleted, stamped, 0), "1 ");
}

TEST_F(SQLGenerator, ReadsARowAgain) {
  const TKeyedResult result(
      *this,
      "WITH c AS (SELECT * FROM t) SELECT c.`order`, x.n, x.id AS k FROM t x, c WHERE c.id = x.id + 1 ORDER BY k");
  // Just the columns of x, the table that has the key, are read again; c.`order` is left out.
  EXPECT_EQ(Apply(_stRefresh, result, 1), "1|2 ");
  // The name of a refreshed column carries its position in the query: the second one here is k, at
  // 2.
  EXPECT_EQ(DecodeFieldIndex(Command.Fields()[1].Name), 2);
  EXPECT_EQ(DecodeFieldIndex("_"), -1);
  // The new value of the key is used to find the row, so row 3 is read, whose n is NULL.
  EXPECT_EQ(Apply(_stRefresh, result, 1, {{}, {}, int64_t{3}}), "|3 ");
  EXPECT_EQ(Apply(_stRefresh, result, 1, {}, {.FullRefresh = true}), "c|1|2 ");
  EXPECT_EQ(Apply(_stRefreshCheckDeleted, result, 0), "1 2 ");
  EXPECT_EQ(Apply(_stRecCount, result, 0), "2 ");

  TTestConnection other;
  // NOWAIT turns a lock held elsewhere into an error at once instead of a long wait.
  const auto canShare = [&other] {
    return !ErrorOf(
        [&] { other.SingleValue("SELECT 1 FROM sql_generator.t WHERE id = 1 LOCK IN SHARE MODE NOWAIT"); });
  };
  // Locks last until the transaction ends, so without it they would be gone before canShare looks.
  Sql("BEGIN");
  // With ilrDelayed the row is read but not yet locked, so the other connection can still share
  // it.
  EXPECT_EQ(Apply(_stLock, result, 0, {}, {.LockRecordType = ilrDelayed}), "1|1 ");
  EXPECT_TRUE(canShare());
  Apply(_stLock, result, 0);
  EXPECT_FALSE(canShare());
}

TEST_F(SQLGenerator, CountsTheRowsOfAnyQuery) {
  // The texts are ones where a plain COUNT(*) would go wrong. For example, n holds 1, 1 and NULL,
  // so DISTINCT n gives two rows, but COUNT(DISTINCT n) would answer 1 because it skips NULL.
  for (const char* sql :
       {"SELECT id, id FROM t ORDER BY 2 -- end", "SELECT DISTINCT n FROM t;", "SELECT DISTINCT * FROM t",
        "SELECT n FROM t GROUP BY n ORDER BY n", "SELECT MAX(n) FROM t", "SELECT id FROM t LIMIT 1, 5",
        "SELECT n FROM t ORDER BY n DESC FETCH FIRST 1 ROW WITH TIES", "(SELECT 7) UNION SELECT n FROM t",
        "WITH c AS (SELECT n FROM t) SELECT DISTINCT n FROM c"})
    EXPECT_EQ(Sql(GenerateRecCountSQL(TSQLParser(sql))), std::to_string(TKeyedResult(*this, sql).Rows.size())) << sql;
  EXPECT_EQ(GenerateRecCountSQL(TSQLParser("SELECT 1")), "");
  EXPECT_EQ(MessageOf([] { GenerateRecCountSQL(TSQLParser("")); }), "No SQL statement provided");
}

TEST_F(SQLGenerator, ReadsAndEmptiesTables) {
  // A reserved word as the table's name makes quoting necessary, although the name is passed
  // without quotes.
  Sql("RENAME TABLE t TO `key`");
  const char* name = "sql_generator.key";
  // MySQL knows no OFFSET without a LIMIT, so the text must supply one itself.
  EXPECT_EQ(Sql(GenerateTableSQL(name, "id DESC", {.Offset = 2})), "1|a|1");
  EXPECT_EQ(Sql(GenerateTableSQL("key", " ", {.Limit = 1})), "1|a|1");
  // The offset counts rows that pass the filter: of rows 1 and 2 the first is skipped.
  EXPECT_EQ(Sql(GenerateTableSQL(name, "", {.Offset = 1, .UseHandler = true, .FilterSQL = "n = 1"})), "2|b|1");
  EXPECT_EQ(Sql(GenerateTableSQL(name, "", {.Limit = 1, .UseHandler = true, .HandlerIndex = "`PRIMARY`"})), "1|a|1");
  // The index may bring a condition along, here keys above 2.
  EXPECT_EQ(Sql(GenerateTableSQL(name, "", {.UseHandler = true, .HandlerIndex = "`PRIMARY` > (2)"})), "3|c|NULL");
  Sql(GenerateEmptyTableSQL(name));
  EXPECT_EQ(Sql(GenerateSelectValues("COUNT(*) FROM `key`")), "0");
}
