/*
 * Checks that a connection string splits into ordered pairs of name and value, that written pairs
 * read back, and that a password can be scrambled and restored. The parser lets a value stand in
 * double quotes or braces to hide semicolons, and the tests pin down where such a mark quotes,
 * where it is an ordinary character and where it is an error.
 */
#include "SQL/ConnectionString.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

using namespace rynx;

namespace {

// The pairs as "name=value|name=value".
std::string Parsed(std::string_view text) {
  std::string out;
  for (const auto& [name, value] : ParseConnectionString(text)) out += (out.empty() ? "" : "|") + name + "=" + value;
  return out;
}

}  // namespace

TEST(ConnectionString, SplitsIntoPairs) {
  // Entries end at a semicolon and the first = parts name from value, so a=b=c gives a and b=c;
  // blanks around either are cut and empty entries dropped. Inside quotes the closing mark is
  // doubled to stand for itself: {a;b}}c} reads as a;b}c. In {x}y text follows the brace, so the
  // whole is taken literally.
  const struct {
    std::string_view text, pairs;
  } cases[] = {
      {"", ""},
      {" ;; ;", ""},
      {"a=1;;b=2;", "a=1|b=2"},
      {"a=b=c", "a=b=c"},
      {"Server;Port=3306", "Server=|Port=3306"},
      {" User ID = root ;x= two words ", "User ID=root|x=two words"},
      {"  =x;a=1", "=x|a=1"},

      {"PWD={a;b}}c};a=1", "PWD=a;b}c|a=1"},
      {"PWD= { a;b}}c } ;a=1", "PWD=a;b}c|a=1"},
      {"PWD={p;w\"d}}x};a=1", "PWD=p;w\"d}x|a=1"},
      {"PWD={}}};a=1", "PWD=}|a=1"},
      {"PWD={};a=1", "PWD=|a=1"},
      {"a=\"x;y\"\"z\";b=1", "a=x;y\"z|b=1"},
      {"a=\"\";b=1", "a=|b=1"},
      {"a={x}y;b=1", "a={x}y|b=1"},

      // Quotes, braces and comments inside a value are ordinary characters.
      {"PWD=a\"b;DATABASE=x", "PWD=a\"b|DATABASE=x"},
      {"PWD=a{b;DATABASE=x", "PWD=a{b|DATABASE=x"},
      {"PWD=a/*b;DATABASE=x", "PWD=a/*b|DATABASE=x"},
      // An opening quote that nothing closes is one, too, as long as nothing follows.
      {"b=1;a={x", "b=1|a={x"},
      {"a=\"", "a=\""},
  };
  for (const auto& c : cases) EXPECT_EQ(Parsed(c.text), c.pairs) << c.text;
}

TEST(ConnectionString, SwallowsNoKeywordBehindAQuoteThatNothingCloses) {
  for (const char* text : {"PWD={se;Use SSL=True", "PWD= \"se;Use SSL=True", "PWD={se}};Use SSL=True", "PWD={se;",
                           "PWD=\"se;Use SSL=True;Database=\"x\""}) {
    // Taking the rest as the value would swallow the next keyword, so the parser throws. The
    // message has to name PWD without repeating its value.
    const std::string message = MessageOf<EConnectionStringError>([&] { ParseConnectionString(text); });
    EXPECT_NE(message.find("\"PWD\""), message.npos) << text;
    EXPECT_EQ(message.find("se;"), message.npos) << message;
  }
}

TEST(ConnectionString, RefusesARepeatedNameWhereAsked) {
  EXPECT_EQ(ParseConnectionString("Port=1;;a=2;;", false).size(), 2u);
  // Names are compared without regard to case, so PORT repeats Port.
  EXPECT_THROW(ParseConnectionString("Port=1;a=2;PORT=3", false), EConnectionStringError);
}

TEST(ConnectionString, ReadsNumbersAsPeopleWriteThem) {
  int32_t number = 0;
  bool truth = false;
  ReadValue("+5", number);
  ReadValue("1.0", truth);
  EXPECT_EQ(number, 5);
  EXPECT_TRUE(truth);
  // One more than the largest int32_t.
  EXPECT_THROW(ReadValue("2147483648", number), kelvorn::Exception);
  EXPECT_THROW(ReadValue("yes", truth), kelvorn::Exception);
}

TEST(ConnectionString, WrittenValuesReadBack) {
  const TKeywordValues values = {
      {"plain", "two words"}, {"a", "x;y"},   {"b", "x=y"}, {"c", "say \"hi\""}, {"d", "{x}"},  {"e", "}}"},
      {"f", "\"\""},          {"g", "\"x\""}, {"h", "{"},   {"i", "a{b;}"},      {"last", "é😀"}};
  std::string text;
  for (const auto& [name, value] : values) AppendKeyword(text, name, value);
  EXPECT_TRUE(text.starts_with("plain=two words;a=\"x;y\";")) << text;

  const TKeywordValues read = ParseConnectionString(text);
  ASSERT_EQ(read.size(), values.size()) << text;
  for (size_t i = 0; i < values.size(); ++i) EXPECT_EQ(read[i].Value, values[i].Value) << text;
}

TEST(ScrambledPassword, IsReversibleAndPrintable) {
  for (const std::string& password : {std::string("secret"), std::string("a;b={}\"~"), std::string("é😀 "),
                                      std::string("\0\xff\x01", 3), std::string(500, 'x')}) {
    const std::string scrambled = ScramblePassword(password);
    EXPECT_EQ(UnscramblePassword(scrambled), password);
    EXPECT_EQ(scrambled.find(password), std::string::npos);
    // Without blanks, semicolons and equals signs the result can stand unquoted in a connection
    // string.
    for (const char c : scrambled) EXPECT_TRUE(c > ' ' && c <= '~' && c != ';' && c != '=') << scrambled;
  }
  EXPECT_EQ(ScramblePassword(""), "");

  // What only looks scrambled is a password in clear.
  for (const std::string password : {"", "~", "~~", "~0123456789abcdef~", "~not hexadecimal digits~", "secret"})
    EXPECT_EQ(UnscramblePassword(password), password);
}
