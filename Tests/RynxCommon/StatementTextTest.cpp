#include "SQL/StatementText.h"

#include <gtest/gtest.h>

using namespace rynx;

TEST(StatementText, KnowsTheTypeByTheFirstWord) {
  const struct {
    std::string_view sql;
    TParsedSQLType type;
  } cases[] = {
      {"", qtUnknown},
      {" /* x */ select 1", qtSelect},
      {"((SELECT 1) UNION SELECT 2)", qtSelect},
      {"SHOW TABLES", qtCursor},
      {"EXPLAIN DELETE FROM t", qtCursor},
      {"insert into t values (1)", qtInsert},
      {"REPLACE t SET a=1", qtInsert},
      {"DELETE FROM t", qtDelete},
      {"CREATE TABLE x AS SELECT 1", qtUnknown},
      {"WITH a AS (SELECT 1), b(c) AS (SELECT 2) SELECT * FROM a", qtSelect},
      {"WITH a AS (SELECT 1) UPDATE t SET x=(SELECT 1)", qtUpdate},
      {"`select` 1", qtUnknown},
      {"SELECTED", qtUnknown},
      {"UPDATE t SET a=1; SELECT 1", qtUpdate},
  };
  for (const auto& c : cases) EXPECT_EQ(ScanStatement(TSQLParser(c.sql)).Type, c.type) << c.sql;
}

TEST(StatementText, FindsMarkersAndEscapes) {
  const struct {
    std::string_view sql;
    std::vector<size_t> markers, escapes;
    bool several;
  } cases[] = {
      {"SELECT ?;", {7}, {}, false},
      {"a=?+1,?x ??", {2, 6, 9, 10}, {}, false},
      {"'?' \"?\" `?` /*?*/ #?\n--?\n -- ?\n?", {23, 31}, {}, false},
      {"{fn UCASE('{')} [a b] `[`", {}, {0, 16}, false},
      {"SELECT 1; -- done", {}, {}, false},
      {"SELECT ';'; SELECT ?", {19}, {}, true},
  };
  for (const auto& c : cases) {
    const TStatementText scanned = ScanStatement(TSQLParser(c.sql));
    EXPECT_EQ(scanned.Markers, c.markers) << c.sql;
    EXPECT_EQ(scanned.Escapes, c.escapes) << c.sql;
    EXPECT_EQ(scanned.HasSeveralStatements, c.several) << c.sql;
  }
}

TEST(StatementText, FindsTheRowThatAnInsertCanRepeat) {
  const struct {
    std::string_view sql, row;
  } cases[] = {
      {"INSERT INTO t (a, b) VALUES (?, ?)", "(?, ?)"},
      {"INSERT t VALUES (UPPER(?), NOW(), ')') ;", "(UPPER(?), NOW(), ')')"},
      {"REPLACE INTO t VALUE(?)", "(?)"},
      {"INSERT INTO t VALUES (?), (?)", ""},
      {"INSERT INTO t VALUES (?) ON DUPLICATE KEY UPDATE a=1", ""},
      {"INSERT INTO t VALUES (?) /*! ON DUPLICATE KEY UPDATE a=1 */", ""},
      {"INSERT INTO t VALUES (?); SELECT 1", ""},
      {"INSERT INTO t VALUES (1)", ""},
      {"INSERT INTO t VALUES (?", ""},
      {"INSERT INTO t SELECT ?", ""},
      {"INSERT INTO t SET a=?", ""},
      {"INSERT INTO value (a) VALUES (?)", ""},
      {"UPDATE t SET a=?", ""},
  };
  for (const auto& c : cases) {
    const TSQLParser parser(c.sql);
    EXPECT_EQ(FindValuesRow(parser, ScanStatement(parser)).value_or(""), c.row) << c.sql;
  }
}

TEST(StatementText, TakesAnotherCondition) {
  const struct {
    std::string_view sql, expected;
  } cases[] = {
      {"SELECT * FROM t", "SELECT * FROM t WHERE b=2"},
      {"SELECT * FROM t ORDER BY x;", "SELECT * FROM t WHERE b=2 ORDER BY x;"},
      {"SELECT * FROM t WHERE`a`=1 OR c LIMIT 1", "SELECT * FROM t WHERE (`a`=1 OR c) AND b=2 LIMIT 1"},
      {"SELECT * FROM t WHERE a=1 -- note\n;", "SELECT * FROM t WHERE ( a=1) AND b=2 -- note\n;"},
      {"WITH c AS (SELECT 1 FROM d WHERE e) SELECT (SELECT 1 FROM f) FROM c",
       "WITH c AS (SELECT 1 FROM d WHERE e) SELECT (SELECT 1 FROM f) FROM c WHERE b=2"},
      {"SELECT 1", ""},
      {"UPDATE t SET a=1", ""},
  };
  for (const auto& c : cases) {
    const auto split = SplitAtWhere(TSQLParser(c.sql));
    EXPECT_EQ(split ? split->Before + "b=2" + split->After : "", c.expected) << c.sql;
  }
}

TEST(StatementText, FindsTheTablesOfAQuery) {
  const struct {
    std::string_view sql, tables;
  } cases[] = {
      {"SELECT * FROM t1 a JOIN t2 ON a.x = t2.x, (SELECT 1 FROM d) d WHERE 1=1 GROUP BY e, f", "t1 a|t2 |"},
      {"SELECT a FROM `my db` . `t,1` AS `x y` LEFT JOIN (t2, t3 c) USING (a, b) NATURAL JOIN t4 ORDER BY e, f",
       "`my db` . `t,1` `x y`|t2 |t3 c|t4 |"},
      {"SELECT a FROM t USE INDEX (i), u LIMIT 1, 2", "t |u |"},
      {"SELECT * FROM JSON_TABLE('[]', '$' COLUMNS (a INT PATH '$')) j, t", "t |"},
      {"SELECT (SELECT x FROM y) FROM t UNION SELECT a FROM u, v", "t |"},
      {"SELECT 1", ""},
      {"SELECT 1 FROM", ""},
  };
  for (const auto& c : cases) {
    std::string tables;
    for (const auto& [name, alias] : FindTables(TSQLParser(c.sql)))
      tables.append(name).append(" ").append(alias).append("|");
    EXPECT_EQ(tables, c.tables) << c.sql;
  }
}
