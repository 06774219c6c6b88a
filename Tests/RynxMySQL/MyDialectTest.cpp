/*
 * Checks the functions that take names of database objects apart and put them together again.
 * Expected values are literals, so no server is needed. Quoting doubles a backtick inside the name
 * and unquoting undoes it; normalizing splits at the dots outside quotes and quotes just the parts
 * that need it.
 */
#include "Engine/MyDialect.h"

#include <gtest/gtest.h>

using namespace rynx;

TEST(MyDialect, QuotesNames) {
  for (const char* name : {"plain", "a`b", "`", "`a`", "'a'", "größe", ""}) {
    const std::string quoted = QuoteName(name);
    EXPECT_EQ(UnquoteName(quoted), name);
    EXPECT_EQ(NormalizeName(quoted), quoted);
  }
  EXPECT_EQ(QuoteName("a`b"), "`a``b`");
  EXPECT_EQ(UnquoteName("\"a\"\"b\""), "a\"b");
  EXPECT_EQ(UnquoteName("'x`y'"), "x`y");
  // A lone backtick has no closing partner, so it is a name and not a quotation.
  EXPECT_EQ(UnquoteName("`"), "`");
}

TEST(MyDialect, SplitsAndNormalizesNames) {
  const struct {
    std::string_view text, database, name, normalized;
  } cases[] = {
      {"tbl", "", "tbl", "tbl"},
      {"db.tbl", "db", "tbl", "db.tbl"},
      {"a.b.c", "b", "c", "a.b.c"},
      {"`a.b`.c", "a.b", "c", "`a.b`.c"},
      {"`a``.b` . 'c'", "a`.b", "c", "`a``.b`.`c`"},
      {"my table.größe", "my table", "größe", "`my table`.`größe`"},
      {"`order`", "", "order", "`order`"},
      {"1abc", "", "1abc", "`1abc`"},
      {"p(); DROP TABLE t -- ", "", "p(); DROP TABLE t --", "`p(); DROP TABLE t --`"},
      {"`a` UNION `b`", "", "a` UNION `b", "`a`` UNION ``b`"},
      {"", "", "", ""},
  };
  for (const auto& c : cases) {
    // Splitting keeps the last two parts, so a.b.c gives database b and name c, while normalizing
    // keeps all three.
    const TObjectName name = SplitObjectName(c.text);
    EXPECT_EQ(name.Database, c.database) << c.text;
    EXPECT_EQ(name.Name, c.name) << c.text;
    EXPECT_EQ(NormalizeName(c.text), c.normalized) << c.text;
  }
}

TEST(MyDialect, QuotesAsItIsAsked) {
  const char* name = "db.`t`.a b";
  EXPECT_EQ(NormalizeName(name, true, false), "`db`.`t`.`a b`");
  EXPECT_EQ(NormalizeName(name, false, true), "db.t.a b");
  EXPECT_EQ(NormalizeName(name, true, true), "db.t.`a b`");
  EXPECT_EQ(QuoteIfNeed("abc$1"), "abc$1");
  EXPECT_EQ(QuoteIfNeed("`a``b`"), "`a``b`");
  // Quote takes the text as one bare name, even where it begins and ends with backticks.
  EXPECT_EQ(Quote("`a`, `b`"), "`a``, ``b`");
}

TEST(MyDialect, ReadsAndWritesLists) {
  const std::vector<std::string> names = NamesToList(" a , ;`b c`; ", true);
  EXPECT_EQ(names, (std::vector<std::string>{"a", "b c"}));
  EXPECT_EQ(NamesFromList(names, true), "a,`b c`");
  EXPECT_EQ(NamesFromList(NamesToList("`a`;b c", false), false), "`a`,b c");
}
