/*
 * Feeds SQL texts through TSQLParser to two predicates and checks both answers. Each list of
 * accepted texts has a counterpart that looks much like it but must be refused.
 */
#include <gtest/gtest.h>

#include "Engine/MyStatementRules.h"

using namespace rynx;

TEST(StatementRules, TellASelectThatChangesNothing) {
  for (const char* sql :
       {"select count(*), 'into; f(' from t where a in (1, (2)) -- update", "(SELECT 1) UNION (SELECT 2);",
        "WITH w AS (SELECT 1) SELECT * FROM w",
        "SELECT ST_AsText(p), NTILE(2) OVER (), STD(a) FROM t WHERE JSON_LENGTH(d) > TIMEDIFF(a, b)"})
    EXPECT_TRUE(IsPlainSelect(TSQLParser(sql))) << sql;
  // A call with a database in front, a quoted function name, an unknown function and a versioned
  // comment all count as possible changes.
  for (const char* sql : {"DELETE FROM t RETURNING a", "CALL p", "SELECT 1; DO 1", "SELECT f(a) FROM t",
                          "SELECT db.count(a)", "SELECT `abs`(1)", "SELECT 1 /*! , f() */", "SELECT @n := a FROM t",
                          "SELECT a FROM t FOR UPDATE", "WITH w AS (SELECT 1) DELETE FROM t"})
    EXPECT_FALSE(IsPlainSelect(TSQLParser(sql))) << sql;
}

// To know how to write one costs a round trip.
TEST(StatementRules, TellAPathThatIsAParameter) {
  for (const char* sql : {"SELECT d->? FROM t", "SELECT d ->> ? FROM t"})
    EXPECT_TRUE(MayRefuseExpressions(TSQLParser(sql), false)) << sql;
  // Here the arrow stands before a literal path or inside a string, or is only a minus and a
  // greater sign apart.
  for (const char* sql : {"SELECT a FROM t WHERE d->>'$.a' = ?", "SELECT 'd->', ?", "SELECT a - ? > 1 FROM t"})
    EXPECT_FALSE(MayRefuseExpressions(TSQLParser(sql), false)) << sql;
}
