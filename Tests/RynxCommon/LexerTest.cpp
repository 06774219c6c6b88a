#include "SQL/Lexer.h"

#include <gtest/gtest.h>

using namespace rynx;

namespace {

std::string Tokens(TSQLParser parser) {
  constexpr char kKinds[] = "ewsqy";
  std::string out;
  while (parser.GetNext()) {
    if (!out.empty()) out += ' ';
    out += kKinds[static_cast<int>(parser.Token().Kind)];
    out += parser.Token().Text;
  }
  return out;
}

}  // namespace

TEST(Lexer, CutsLikeTheServer) {
  const struct {
    std::string_view sql, tokens;
  } cases[] = {
      {"", ""},
      {" \t\r\n\f\v ", ""},
      {"select a1,b$ FROM größe", "wselect wa1 y, wb$ wFROM wgröße"},
      {"a<>?+1.5", "wa y< y> y? y+ w1 y. w5"},

      {"'it\\'s' 'a''b' \"x\\\"y\" x", "s'it\\'s' s'a''b' s\"x\\\"y\" wx"},
      {"'' '''' '\\\\' x", "s'' s'''' s'\\\\' wx"},
      {"`a``b` `c\\` `?`", "q`a``b` q`c\\` q`?`"},
      {"a 'not closed ; -- x", "wa s'not closed ; -- x"},
      {"'ends in a backslash\\", "s'ends in a backslash\\"},

      {"a # it's\nb", "wa wb"},
      {"a -- it's\nb --\nc --\td\ne --", "wa wb wc we"},
      {"a--b", "wa y- y- wb"},
      {"a/* it's ? */b /*/ c */ d /* not closed", "wa wb wd"},
      {"'-- no' /* 'x */ y", "s'-- no' wy"},
  };
  for (const auto& c : cases) EXPECT_EQ(Tokens(TSQLParser(c.sql)), c.tokens) << c.sql;
  EXPECT_EQ(Tokens(TSQLParser("'C:\\' ? '''\\'", false)), "s'C:\\' y? s'''\\'");
}

TEST(Lexer, SkipsBrackets) {
  TSQLParser parser("(SELECT 1) SELECT (a, f(b)), c FROM x) y");
  EXPECT_TRUE(parser.ToLexem({"SELECT"}));
  EXPECT_EQ(parser.Token().Position, 11u);
  EXPECT_TRUE(parser.ToLexem({",", "FROM"}));
  EXPECT_TRUE(parser.ToLexem({",", "from"}));
  EXPECT_EQ(parser.Token().Text, "FROM");
  EXPECT_FALSE(parser.ToLexem({"y"}));
  EXPECT_EQ(parser.Token().Text, ")");
  EXPECT_EQ(parser.PreviousEnd(), 37u);
}
