// Reading by keys gives what the query gives, or is refused.
#include "RecordSet/MySmartFetchSQL.h"

#include <gtest/gtest.h>

#include "KeyedResult.h"

using namespace rynx;

namespace {

// Compares reading by keys with running the query itself. ReadByKeys first fetches the keys in the
// query's order, then reads the data for one key at a time, and the joined rows must equal what
// Sql gives for the original text. Queries for which the two could differ must be refused with
// ESmartFetchError. The table two has a key of two columns whose values contain a quote, a
// backslash and numbers that a double cannot tell apart.
struct SmartFetchSQL : testing::Test, TTestDatabase {
  // The index on the name holds the keys as well, in another order.
  SmartFetchSQL() : TTestDatabase("smart_fetch_sql") {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, name CHAR(9), n INT, KEY (name));"
        "INSERT t VALUES (1, 'c', 3), (2, 'b', NULL), (3, 'a', 1);"
        "CREATE TABLE two (a CHAR(9), b BIGINT, id INT, PRIMARY KEY (a, b));"
        "INSERT two VALUES ('it''s', 9007199254740993, 3), ('it''s', 9007199254740992, 2), ('\\\\', 0, 1)");
  }

  // The keys first, then each row on its own.
  std::string ReadByKeys(std::string_view sql, const TKeySettings& settings = {}) {
    // Runs the query to learn its fields and keys; its rows are not used for the answer.
    const TKeyedResult result(*this, sql, settings);
    const TDataByKeySQL byKey = PrepareSmartFetchDataByKeySQL(result.Source);
    const TKeyedResult keys(*this, GenerateSmartFetchKeyOnlySQL(result.Source));
    return kelvorn::Join(keys.Rows, " ", [&](const auto& key) {
      // A row as wide as the query's, with just the key columns filled, because the generator
      // looks the keys up by their position in the query.
      std::vector<TWireValue> row(result.Fields.size());
      for (size_t i = 0; i < result.Keys.Keys.size(); ++i) row[result.Keys.Keys[i]] = key[i];
      return Sql(GenerateSmartFetchDataByKeySQL(byKey, std::array{TRowValues(row)}, Command.Literals()));
    });
  }
};

}  // namespace

TEST_F(SmartFetchSQL, GivesTheRowsOfTheQueryInItsOrder) {
  for (const char* sql : {
           "SELECT * FROM t",
           "SELECT id, n + 1 more FROM t LIMIT 2",
           "SELECT ALL SQL_NO_CACHE name, id AS k FROM t x WHERE id = 1 OR n = 1 ORDER BY x.n, IF(n, 1, 2) DESC; -- "
           "end",
           "SELECT*FROM two ORDER BY id DESC FOR UPDATE",
           "SELECT t.*, two.b FROM t JOIN two ON two.id = t.n ORDER BY name",
           "SELECT id, (SELECT b FROM two WHERE two.id = t.id) FROM t WHERE id < (SELECT MAX(id) FROM two) # end",
           "WITH c AS (SELECT id FROM two GROUP BY id) SELECT t.* FROM t, c WHERE c.id = t.n",
       })
    EXPECT_EQ(ReadByKeys(sql), Sql(sql)) << sql;
  // This query lacks the primary key, so n is named as the key. One n is NULL, and that row must
  // be found too.
  EXPECT_EQ(ReadByKeys("SELECT n, name FROM t", {.KeyFields = "n"}), Sql("SELECT n, name FROM t"));
}

TEST_F(SmartFetchSQL, ReadsRunsAndPrefetchedFields) {
  const TKeyedResult result(*this, "SELECT id, a, b FROM two ORDER BY id");
  // The key columns a and b come first, whatever order the prefetched fields are given in.
  EXPECT_TRUE(Sql(GenerateSmartFetchKeyOnlySQL(result.Source, std::array<size_t, 2>{2, 0})).starts_with("\\|0|1|"));
  const TDataByKeySQL byKey = PrepareSmartFetchDataByKeySQL(result.Source);
  const TRowValues run[] = {result.Rows[2], result.Rows[0]};
  // The run asks for id 3 before id 1, but the rows come back the other way round, so their order
  // is not that of the run. Row 2, whose b differs by 1, must stay out.
  EXPECT_EQ(Sql(GenerateSmartFetchDataByKeySQL(byKey, run, Command.Literals())), "1|\\|0 3|it's|9007199254740993");
  // An empty run has no key to look for and is refused.
  EXPECT_THROW(GenerateSmartFetchDataByKeySQL(byKey, {}, Command.Literals()), ESmartFetchError);
}

TEST_F(SmartFetchSQL, RefusesWhatAKeysetCannotCarry) {
  // An equality test does not reliably find a FLOAT key, and the aggregate function looks like a
  // plain call in the text.
  Sql("CREATE TABLE f (id FLOAT PRIMARY KEY);"
      "CREATE AGGREGATE FUNCTION own(x INT) RETURNS INT BEGIN DECLARE CONTINUE HANDLER FOR NOT FOUND RETURN 0;"
      "LOOP FETCH GROUP NEXT ROW; END LOOP; END");
  // Each text breaks the match between keys and rows in some way: the key is missing or may be
  // NULL, rows are skipped or merged, the order depends on a position or an alias, or a value
  // changes from one run to the next, as with RAND() and @n.
  for (const char* sql : {
           "SHOW TABLES",
           "SELECT name FROM t",
           "SELECT a FROM two",
           "SELECT id FROM f",
           "SELECT * FROM t LIMIT 1, 2",
           "SELECT * FROM t LIMIT 2 OFFSET 1",
           "SELECT * FROM t OFFSET 1 ROWS",
           "SELECT name, id FROM t ORDER BY 1",
           "SELECT n, name, id FROM t ORDER BY n IS NULL, (2) DESC",
           "SELECT id, -n AS n FROM t ORDER BY n",
           "SELECT id, n AS name FROM t ORDER BY `name`",
           "SELECT t.id AS k, two.id FROM t JOIN two ON two.id = t.n ORDER BY id",
           "SELECT id, MAX(name) FROM t",
           "SELECT id, own(n) FROM t",
           "SELECT two.* FROM t LEFT JOIN two ON two.id = t.n",
           "SELECT DISTINCT t.id, a FROM t, two",
           "SELECT id FROM t GROUP BY id",
           "SELECT id, n AS m FROM t HAVING m > 1",
           "SELECT id FROM t UNION ALL SELECT id FROM t",
           "SELECT id, ROW_NUMBER() OVER () FROM t",
           "SELECT id, @n := n FROM t",
           "SELECT id FROM t WHERE RAND() < 0.5",
           "SELECT id FROM t /*! LIMIT 1, 2 */",
       }) {
    // The query itself runs first, so the refusal comes from the generator and not from the
    // server.
    const TKeyedResult result(*this, sql);
    EXPECT_THROW(GenerateSmartFetchKeyOnlySQL(result.Source), ESmartFetchError) << sql;
  }
  TKeyedResult result(*this, "SELECT id FROM t");
  // The keys are still those of a good query; just the text is replaced, to show that a second
  // statement behind the SELECT is refused.
  result.Source.Query = TSQLParser("SELECT id FROM t; DELETE FROM t");
  EXPECT_EQ(MessageOf([&] { PrepareSmartFetchDataByKeySQL(result.Source); }), "Only SELECT statement is allowed");
}
