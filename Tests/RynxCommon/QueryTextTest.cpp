// Finding and changing the parts of a query.
#include <gtest/gtest.h>

#include "SQL/QueryEditing.h"

using namespace rynx;

namespace {

TSQLParser WithComments(std::string_view sql) {
  TSQLParser parser(sql);
  parser.OmitComment = false;
  return parser;
}

}  // namespace

TEST(QueryText, ReadsClauses) {
  const struct {
    std::string_view sql, from, where;
  } cases[] = {
      {"SELECT * FROM t WHERE a=1", "t", "a=1"},
      {"SELECT (SELECT x FROM y WHERE z) FROM`t`WHERE(a)ORDER BY b;", "`t`", "(a)"},
      {"SELECT t.from, @from FROM t WHERE t.order=@limit AND offset > window FOR UPDATE", "t",
       "t.order=@limit AND offset > window"},
      {"SELECT 1 FROM t FORCE INDEX FOR ORDER BY (i) WHERE a WINDOW w AS ()", "t FORCE INDEX FOR ORDER BY (i)", "a"},
      {"SELECT 1 FROM t FOR SYSTEM_TIME FROM a TO b", "t FOR SYSTEM_TIME FROM a TO b", ""},
      {"SELECT 1 FROM t &where LIMIT 1", "t &where", ""},
      {"SELECT 1 FROM t UNION SELECT 2 FROM u WHERE a", "t", ""},
      {"SELECT 1; SELECT 2 FROM t", "", ""},
      {"DELETE FROM t WHERE a", "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetSQLFrom(TSQLParser(c.sql), "&"), c.from) << c.sql;
    EXPECT_EQ(GetSQLWhere(TSQLParser(c.sql), "&"), c.where) << c.sql;
  }
  EXPECT_EQ(GetSQLClause(TSQLParser("SELECT 1 FROM t GROUP BY a, b HAVING c"), lxGROUP), "a, b");
}

TEST(QueryText, AddsAndSetsConditions) {
  const struct {
    std::string_view sql, added, set;
  } cases[] = {
      {"SELECT * FROM t ORDER BY x", "SELECT * FROM t\r\nWHERE b=2  ORDER BY x", {}},
      {"SELECT * FROM t WHERE ORDER BY x", "SELECT * FROM t WHERE b=2 ORDER BY x", {}},
      {"SELECT * FROM t WHERE a=1 ORDER BY x", "SELECT * FROM t WHERE (a=1) AND b=2  ORDER BY x",
       "SELECT * FROM t WHERE  b=2 ORDER BY x"},
      {"SELECT * FROM t WHERE`a`=1 OR c;", "SELECT * FROM t WHERE(`a`=1 OR c) AND b=2 ;",
       "SELECT * FROM t WHERE b=2;"},
      {"SELECT * FROM t WHERE a=1 -- note", "SELECT * FROM t WHERE (a=1 -- note\r\n) AND b=2 ",
       "SELECT * FROM t WHERE  b=2"},
      {"SELECT * FROM t WHERE # none", "SELECT * FROM t WHERE # none\r\n b=2", {}},
      {"WITH c AS (SELECT 1 FROM d WHERE e) SELECT 1 INTO @a FROM c",
       "WITH c AS (SELECT 1 FROM d WHERE e) SELECT 1 INTO @a FROM c\r\nWHERE b=2 ",
       {}},
      {"UPDATE t SET a=1", "UPDATE t SET a=1", {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(AddSQLWhere(WithComments(c.sql), "b=2"), c.added);
    EXPECT_EQ(SetSQLWhere(WithComments(c.sql), "b=2"), c.set.empty() ? c.added : c.set);
    EXPECT_EQ(SetSQLWhere(WithComments(c.sql), " "), c.sql);
  }
  EXPECT_EQ(AddSQLWhere(TSQLParser("SELECT 1 FROM t WHERE a -- note"), "b"),
            "SELECT 1 FROM t WHERE (a) AND b  -- note");
}

TEST(QueryText, SetsTheOrder) {
  const struct {
    std::string_view sql, fields, expected;
  } cases[] = {
      {"SELECT * FROM t ORDER BY x LIMIT 1", "y DESC", "SELECT * FROM t ORDER BY y DESC LIMIT 1"},
      {"SELECT * FROM t ORDER BY x LIMIT 1", "", "SELECT * FROM t LIMIT 1"},
      {"SELECT * FROM t -- note", "a;b", "SELECT * FROM t ORDER BY a,b -- note"},
      {"SELECT *\r\nFROM t FOR UPDATE;", "a", "SELECT *\r\nFROM t\r\n  ORDER BY a FOR UPDATE;"},
      {"SELECT * FROM t ORDER BY CASE WHEN a THEN 1 END, b IS NULL;", "c", "SELECT * FROM t ORDER BY c;"},
      {"(SELECT 1 ORDER BY a) UNION SELECT 2 UNION SELECT 3", "c",
       "(SELECT 1 ORDER BY a) UNION SELECT 2 UNION SELECT 3 ORDER BY c"},
      {"SHOW TABLES", "a", "SHOW TABLES"},
  };
  for (const auto& c : cases) EXPECT_EQ(SetSQLOrderBy(TSQLParser(c.sql), c.fields), c.expected);
}

TEST(QueryText, TakesNoNameForARequestForOtherRows) {
  const struct {
    std::string_view sql;
    bool hasOthers;
  } cases[] = {
      {"SELECT a FROM t GROUP BY a WITH ROLLUP", true},
      {"SELECT a FROM t GROUP BY ROLLUP (a)", true},
      {"SELECT a FROM t GROUP BY a, t.rollup", false},
      {"SELECT a FROM t FOR /* all */ SYSTEM_TIME ALL", true},
      {"SELECT a FROM system_time JOIN u ON u.a = system_time.system_time", false},
  };
  for (const auto& c : cases) EXPECT_EQ(ShowsOtherRows(TQueryClauses(TSQLParser(c.sql))), c.hasOthers) << c.sql;
}

TEST(QueryText, FindsTheTablesOfAQuery) {
  const std::string deep = "SELECT 1 FROM " + std::string(60000, '(') + "t";
  const struct {
    std::string_view sql, tables;
  } cases[] = {
      {"SELECT * FROM t1 a JOIN t2 ON a.x = t2.x, (SELECT 1 FROM d) d WHERE 1=1 GROUP BY e, f", "t1 a|t2 | d|"},
      {"SELECT a FROM `my db` . `t,1` AS `x y` LEFT JOIN (t2, t3 c) USING (a, b) NATURAL JOIN t4 ORDER BY e, f",
       "`my db` . `t,1` `x y`|t2 |t3 c|t4 |"},
      {"SELECT a FROM t USE INDEX FOR JOIN (i), u PARTITION (p, q) v LIMIT 1, 2", "t |u v|"},
      {"SELECT a FROM db.order JOIN u ON u.join = f(a, b), v", "db.order |u |v |"},
      {"SELECT a FROM { OJ t LEFT JOIN u ON a }", "t |u |"},
      {"SELECT * FROM JSON_TABLE('[]', '$' COLUMNS (a INT PATH '$')) j, t", " j|t |"},
      {"SELECT (SELECT x FROM y) FROM t UNION SELECT a FROM u, v", "t |"},
      {"SELECT * FROM ((SELECT 1, 2) UNION SELECT a, k FROM x) k", " k|"},
      {deep, "t |"},
      {"SELECT 1", ""},
      {"SELECT 1 FROM", ""},
  };
  for (const auto& c : cases) {
    std::string tables;
    for (const auto& [name, alias] : FindTables(TSQLParser(c.sql)))
      tables.append(name).append(" ").append(alias).append("|");
    EXPECT_EQ(tables, c.tables) << c.sql.substr(0, 100);
  }
}
