/*
 * Checks what can be learnt from an SQL text without running it. ScanStatement walks over a
 * TSQLParser and reports the type, the offsets of parameter markers and escapes, and whether more
 * than one statement follows. FindValuesRow takes the same parser together with that result, and
 * cuts out the row of an INSERT or REPLACE that may be repeated for further sets of parameters.
 */
#include "SQL/StatementText.h"

#include <gtest/gtest.h>

using namespace rynx;

// Comments and opening parentheses before the first word are passed over. After WITH, the word
// behind the list of common table expressions decides, so the SELECT inside them does not count. A
// quoted `select` is a name, and a longer word such as SELECTED is no match.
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

// Offsets count from 0. In the third case the marker at 23 counts because "--" opens a comment
// only when a blank follows, whereas the one after "-- " is skipped. Quoted braces and brackets
// are no escapes, and a semicolon with nothing but a comment behind it starts no second statement.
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

// The row must contain a marker, be closed and be the only one. An update clause may follow, but
// not with a marker of its own, since that would need a value for each row while the clause stands
// only once.
TEST(StatementText, FindsTheRowThatAnInsertCanRepeat) {
  // A time function with a precision, such as NOW(6), is accepted in the row of a plain INSERT,
  // but not with REPLACE, IGNORE or an update clause. NOW() without digits passes there too, and
  // so does NOW(6) inside the update clause itself.
  const struct {
    std::string_view sql, row;
  } cases[] = {
      {"INSERT INTO t (a, b) VALUES (?, ?)", "(?, ?)"},
      {"INSERT t VALUES (UPPER(?), NOW(), ')') ;", "(UPPER(?), NOW(), ')')"},
      {"REPLACE INTO t VALUE(?)", "(?)"},
      {"INSERT INTO t VALUES (?), (?)", ""},
      {"INSERT INTO t VALUES (?) ON DUPLICATE KEY UPDATE a=1", "(?)"},
      {"INSERT INTO t VALUES (?) AS new ON DUPLICATE KEY UPDATE a=new.a; -- done", "(?)"},
      {"INSERT INTO t VALUES (?) ON DUPLICATE KEY UPDATE a=?", ""},
      {"INSERT INTO t VALUES (?) ON DUPLICATE KEY UPDATE a=(SELECT 1)", ""},
      {"INSERT INTO t VALUES (?) ON DUPLICATE KEY UPDATE a=LAST_INSERT_ID(a)", ""},
      {"INSERT INTO t VALUES (?, NOW(6))", "(?, NOW(6))"},
      {"REPLACE t VALUES (?, NOW())", "(?, NOW())"},
      {"REPLACE t VALUES (?, NOW(6))", ""},
      {"INSERT IGNORE t VALUES (?, LOCALTIMESTAMP ( 3 ))", ""},
      {"INSERT INTO t VALUES (?, CURRENT_TIMESTAMP(6)) ON DUPLICATE KEY UPDATE a=1", ""},
      {"INSERT INTO t VALUES (?) ON DUPLICATE KEY UPDATE a=NOW(6)", "(?)"},
      {"INSERT INTO t VALUES (?) RETURNING a", ""},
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
