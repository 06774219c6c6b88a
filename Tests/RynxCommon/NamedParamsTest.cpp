#include "SQL/NamedParams.h"

#include <gtest/gtest.h>

#include "Base/Text.h"
#include "SQL/StatementText.h"

using namespace rynx;

TEST(NamedParams, BecomeMarkers) {
  const struct {
    std::string_view sql, text, names;
  } cases[] = {
      {"SELECT :a,:@v+:1st, :2 , :select /* :c */ ':d'", "SELECT ?,?+?, ? , ? /* :c */ ':d'", "a @v 1st 2 select"},
      {"f(:`a``b`, ?+?, :, :)?x;", "f(?, ?+?, ?, ?)?x;", "a`b p1 p2 p3 p4 p5"},
      {"SET @a:=:b, c = :", "SET @a:=?, c = ?", "b p1"},
      {"one:BEGIN two: LOOP SELECT :loop", "one:BEGIN two: LOOP SELECT ?", "loop"},
  };
  for (const auto& c : cases) {
    const TNamedSQL sql = ParseSQL(TSQLParser(c.sql));
    EXPECT_EQ(sql.Text, c.text);
    EXPECT_EQ(kelvorn::Join(sql.Names, " ", std::identity()), c.names);
  }
}

TEST(NamedParams, AreRenamed) {
  EXPECT_EQ(ParseSQL(TSQLParser("SELECT :a, ?, :`b c` # :d"), "@"), "SELECT @a, @p1, @`b c` # :d");
}

TEST(NamedParams, QueriesAreToldApart) {
  const std::pair<std::string_view, TParsedSQLType> cases[] = {
      {"SELECT (SELECT a FROM t)", qtSelectProc},
      {"SELECT a INTO @a FROM t", qtSelectInto},
      {"SELECT a FROM t INTO OUTFILE 'f'", qtSelectInto},
      {"SELECT t.into FROM t; INSERT INTO t SELECT 1", qtSelect},
      {"(SELECT a FROM t)", qtSelect},
      {"INSERT INTO t SELECT 1", qtInsert},
  };
  for (const auto& [sql, type] : cases) EXPECT_EQ(ParseSQLType(TSQLParser(sql)), type) << sql;
}
