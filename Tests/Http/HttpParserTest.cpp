#include "Http/HttpParser.h"

#include <gtest/gtest.h>

#include "Http/HttpDate.h"

using namespace rynx;
using TParser = TKvHttpParser;

TEST(HttpParser, SplitsUrls) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://host:8080/dir/tunnel.php", "http:|||host|:8080|/dir/|tunnel.php|||"},
      {"https://me:a:b@host/dir/sub;v=1?q=/x.y#f?", "https:|me|a:b|host||/dir/sub||;v=1|?q=/x.y|#f?"},
      {"https://me:top@SECRET@host/@", "https:|me|top@SECRET|host||/@||||"},
      {"//me@host?q", "|me||host||/|||?q|"},
      {"host:81", "|||host|:81|/||||"},
      {"host/v1.0/list", "|||host||/v1.0/|list|||"},
      {"/only/path", "|||||/only/path||||"},
      {"http://[::1]:81/", "http:|||[::1]|:81|/||||"},
      {"", "|||||/||||"},
  };
  for (const auto& [text, parts] : cases) {
    const TUrl u = TParser::ParseURL(text);
    EXPECT_EQ(kelvorn::Format("%s|%s|%s|%s|%s|%s|%s|%s|%s|%s", u.Scheme, u.User, u.Password, u.NetworkLocation,
                              u.Port, u.Path, u.Resource, u.Parameters, u.Query, u.Fragment),
              parts);
  }
  EXPECT_EQ(TParser::ParseURL("http://[::1]").HostName(), "::1");
  EXPECT_EQ(TParser::ParseURL("WSS://host").PortNo(), 443);
  EXPECT_EQ(TParser::ParseURL("other://host").PortNo(), 80);
  EXPECT_THROW(TParser::ParseURL("http://host:eighty").PortNo(), kelvorn::EConvertError);
  EXPECT_EQ(TParser::ParseURL("host/a b.c;d?e f").Target(), "/a+b.c;d?e+f");
}

TEST(HttpParser, ResolvesLocations) {
  const TUrl base = TParser::ParseURL("https://me:secret@host:8080/dir/page.php?old");
  const std::pair<const char*, const char*> cases[] = {
      {"http://other/x", "http://other/x"},
      {"//other/x", "https://other/x"},
      {"/x?back=http://host", "https://host:8080/x?back=http://host"},
      {"next.php", "https://host:8080/dir/next.php"},
      {"?new", "https://host:8080/dir/page.php?new"},
  };
  for (const auto& [location, url] : cases) EXPECT_EQ(base.Resolve(location), url);
}

TEST(HttpParser, SplitsWordsAndLists) {
  EXPECT_EQ(TParser::NthWord("a,,c", ',', 3), "c");
  EXPECT_EQ(TParser::NthWord("a,,c", ',', 2), "");
  EXPECT_EQ(TParser::NthWord("a,,c", ',', 4), "");
  EXPECT_EQ(TParser::WordsCount("", ','), 0u);
  EXPECT_EQ(TParser::WordsCount(",", ','), 2u);
  EXPECT_EQ(TParser::ParseTokens(" a ,,b,", ','), (std::vector<std::string>{"a", "", "b"}));
  EXPECT_TRUE(TParser::ContainsItem("chunked", "gzip, Chunked"));
  EXPECT_FALSE(TParser::ContainsItem("chunk", "gzip, chunked"));
  const auto [key, value] = TParser::ParseKeyValue("Date : 08:49 ");
  EXPECT_EQ(key, "Date ");
  EXPECT_EQ(value, "08:49");
}

TEST(HttpParser, EditsAnItemOfAList) {
  const struct {
    const char *Header, *Item, *NewItem, *Result;
  } cases[] = {
      {"a, b", "A", "x", "x, b"},    {"a, b", "a", "", " b"},    {"a,b,c", "b", "x", "a, x,c"},
      {"a,b,c", "b", "", "a,c"},     {"a, b", "b", "x", "a, x"}, {"a, b", "b", "", "a"},
      {"a", "a", "x", "x"},          {"a", "a", "", ""},         {"a, b", "c", "", "a, b"},
      {"a, b", "c", "x", "a, b, x"}, {"", "c", "x", "x"},
  };
  for (const auto& c : cases) EXPECT_EQ(TParser::AppendOrReplaceHeaderItem(c.Header, c.Item, c.NewItem), c.Result);
}

TEST(HttpParser, ReadsParameters) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(realm="a, b=c", qop=auth)", "(realm|a, b=c)(qop|auth)"},
      {R"( { "a": 1 , b =2,alone,=nameless } )", "(a|1 )(b |2)(alone|)"},
      {"a=b=c", "(a=b|c)"},
      {R"(a="open, b=2)", "(a|open, b=2)"},
  };
  const auto textOf = [](const auto& item) { return "(" + item.Key + "|" + item.Value + ")"; };
  for (const auto& [text, pairs] : cases) EXPECT_EQ(kelvorn::Join(TParser::ParseJSONArray(text), "", textOf), pairs);
}

TEST(HttpParser, EncodesForForms) {
  EXPECT_EQ(UrlEncode("a b*-._~?&\r\n€😀"), "a+b*-._%7E%3F%26%0D%0A%E2%82%AC%F0%9F%98%80");
  EXPECT_EQ(UrlEncode("€Ŀ", kelvorn::Encoding::BigEndianUnicode), "%20%AC&#319;");
}

TEST(HttpDate, ReadsTheFormsInUse) {
  const char* const sunday = "Sun, 06 Nov 1994 08:49:37 GMT";
  EXPECT_EQ(DateTimeToHttpDate(THttpDate(std::chrono::seconds(784111777))), sunday);
  const std::pair<const char*, const char*> cases[] = {
      {sunday, sunday},
      {"Sunday, 06-Nov-94 08:49:37 GMT", sunday},
      {"Sun Nov  6 08:49:37 1994", sunday},
      {" sun,6 NBRE 1994 8.49.37", sunday},
      {"1 août 49 12:05 AM", "Sun, 01 Aug 2049 00:05:00 GMT"},
      {"Dez 31 101 1:05PM", "Mon, 31 Dec 2001 13:05:00 GMT"},
      {"2 Jan 1890 06:00", "Thu, 02 Jan 1890 06:00:00 GMT"},
      {"29 Feb 2000", "Tue, 29 Feb 2000 00:00:00 GMT"},
  };
  for (const auto& [text, written] : cases) EXPECT_EQ(DateTimeToHttpDate(HttpDateToDateTime(text)), written) << text;
  for (const char* text : {"", "Sun", "0", "29 Feb 1900", "262 Nov 1994", "6 Now 1994", "6 Nov", "6 Nov 1994 24:00"})
    EXPECT_FALSE(TryParseHttpDate(text)) << text;
}
