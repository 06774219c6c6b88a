/*
 * Checks how SQL text is cut into tokens, how the parsers seek through them and how they report
 * their place. Two helpers run a parser to its end and flatten the tokens into one string, which
 * the tests compare with a written-out expectation. They take the parser by value, so a test can
 * run the same parser again from where it stands, with other switches. The later tests feed the
 * same text through a stream and expect the tokens and positions of the text in memory.
 */
#include "SQL/Lexer.h"

#include <gtest/gtest.h>

#include <sstream>

#include "Base/Errors.h"
#include "SQL/ParserStream.h"

using namespace rynx;

namespace {

std::string Tokens(TSQLParser parser) {
  // The letter at the index of the token's Kind stands in front of its text, so the order of the
  // letters must follow the order of the kinds. A word gives "wselect", a quoted text "s'a'", a
  // number "n1.5".
  constexpr char kKinds[] = "ewnysqbc";
  std::string out;
  while (parser.GetNext()) {
    if (!out.empty()) out += ' ';
    out += kKinds[static_cast<int>(parser.Token().Kind)];
    out += parser.Token().Text;
  }
  return out;
}

// Each token as its code and its lexeme.
std::string Codes(TParser parser) {
  // Code 0 ends the loop, so it must stay reserved for the end of the text. Negative codes are
  // classes of tokens, such as -103 for a name that is no keyword, and their lexeme tells them
  // apart.
  std::string out;
  while (const int code = parser.GetNextToken()) out += std::to_string(code) + ':' + parser.Lexem() + '|';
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
      {"a<>?+1.5", "wa y< y> y? y+ n1.5"},
      {"2order db.1st a#b", "w2order wdb y. w1st wa"},

      {"'it\\'s' 'a''b' \"x\\\"y\" x", "s'it\\'s' s'a''b' s\"x\\\"y\" wx"},
      {"'' '''' '\\\\' x", "s'' s'''' s'\\\\' wx"},
      {"`a``b` `c\\` `?`", "q`a``b` q`c\\` q`?`"},
      {"a 'not closed ; -- x", "wa s'not closed ; -- x"},
      {"'ends in a backslash\\", "s'ends in a backslash\\"},

      {"a # it's\nb", "wa wb"},
      {"a -- it's\nb --\nc --\td\ne --", "wa wb wc we"},
      {"a # b\r? \nc", "wa wc"},
      {"a--b", "wa y- y- wb"},
      {"a/* it's ? */b /*/ c */ d /* not closed", "wa wb wd"},
      {"'-- no' /* 'x */ y", "s'-- no' wy"},
  };
  for (const auto& c : cases) EXPECT_EQ(Tokens(TSQLParser(c.sql)), c.tokens) << c.sql;
  // With false a backslash is an ordinary character: 'C:\' closes at the quote right behind it,
  // while a doubled quote still stays inside the text.
  EXPECT_EQ(Tokens(TSQLParser("'C:\\' ? '''\\'", false)), "s'C:\\' y? s'''\\'");
}

TEST(Lexer, SkipsBrackets) {
  TSQLParser parser("(SELECT 1) SELECT (a, f(b)), c FROM x) y");
  EXPECT_TRUE(parser.ToLexem({"SELECT"}));
  EXPECT_EQ(parser.Token().Position, 11u);
  // The comma inside (a, f(b)) is passed over and the one behind the bracket is found. Had the
  // inner one counted, the second search would stop at the outer comma instead of FROM.
  EXPECT_TRUE(parser.ToLexem({",", "FROM"}));
  EXPECT_TRUE(parser.ToLexem({",", "from"}));
  EXPECT_EQ(parser.Token().Text, "FROM");
  // The search ends at a closing bracket that was not opened on its way, so y behind it stays out
  // of reach. PreviousEnd is then 37, the end of x.
  EXPECT_FALSE(parser.ToLexem({"y"}));
  EXPECT_EQ(parser.Token().Text, ")");
  EXPECT_EQ(parser.PreviousEnd(), 37u);
}

TEST(Lexer, FollowsItsSwitches) {
  const struct {
    std::string_view text;
    bool TParser::*flipped;
    std::string_view before, after;
  } cases[] = {
      {"a \r\n b", &TParser::OmitBlank, "-103:a|-103:b|", "-103:a|-107: \r\n |-103:b|"},
      {"/*/ a */b//c\rd", &TParser::OmitComment, "-108:/*/ a */|-103:b|-108://c|-103:d|", "-103:b|-103:d|"},
      {"x--//y", &TParser::OmitInlineComment, "-103:x|13:-|13:-|-108://y|", "-103:x|13:-|13:-|15:/|15:/|-103:y|"},
      {"'a'", &TParser::OmitStringQuote, "-106:a|", "7:'|-103:a|7:'|"},
      {"not note", &TParser::OmitKeywords, "30:NOT|-103:note|", "-103:not|-103:note|"},
      {"Or a$1", &TParser::Uppered, "31:OR|-103:a$1|", "31:Or|-103:a$1|"},
      {"'a''b' \"c", &TParser::QuotedString, "-106:a|-106:b|-106:c|", "-106:'a'|-106:'b'|-106:\"c|"},
      {"'a\\'b'", &TParser::BackslashEscapes, "-106:a\\|-103:b|-106:|", "-106:a\\'b|"},
      {"q'[]'a]'", &TParser::AlternativeQuoting, "-103:q|-106:[]|-103:a|25:]|-106:|", "-106:|-103:a|25:]|-106:|"},
      {"Q'!a'!' q'", &TParser::AlternativeQuoting, "-103:Q|-106:!a|1:!|-106: q|", "-106:a'|-106:|"},
      {"$1 $t$ $$ $t$ $", &TParser::DollarQuoting, "4:$|-105:1|4:$|-103:t$|4:$|4:$|4:$|-103:t$|4:$|",
       "4:$|-105:1|-106: $$ |4:$|"},
      {"$$a", &TParser::DollarQuoting, "4:$|4:$|-103:a|", "-106:a|"},
  };
  for (const auto& c : cases) {
    TParser parser(c.text);
    // Codes works on a copy, so the parser still stands at the start when the one switch is
    // flipped and the text is read again. A new case must therefore differ from the defaults in a
    // single switch.
    EXPECT_EQ(Codes(parser), c.before);
    parser.*c.flipped = !(parser.*c.flipped);
    EXPECT_EQ(Codes(parser), c.after);
  }
  TParser parser("1.5e3 1. 2,5{a}");
  EXPECT_EQ(Codes(parser), "-105:1.5|-103:e3|-105:1|14:.|-105:2|12:,|-105:5|-102:{|-103:a|-102:}|");
  // The separator and the comment marks may change on a living parser. Now 2,5 is one number while
  // 1.5 falls into three tokens, and {a} is a comment with code -108 instead of a name between two
  // symbols.
  parser.DecSeparator = ',';
  parser.CommentBegin = "{";
  parser.CommentEnd = "}";
  EXPECT_EQ(Codes(parser), "-105:1|14:.|-105:5|-103:e3|-105:1|14:.|-105:2,5|-108:{a}|");
}

TEST(Lexer, FollowsItsRules) {
  static constexpr auto kSymbols = SortLexems({{"<", 1}, {"<=>", 2}, {"=", 3}, {"<>", 4}});
  static constexpr TParserRules kRules{.SymbolLexems = kSymbols, .DoubledQuotes = "'"};
  // The longest symbol wins, and a part of one does not: <= is only the start of <=>, so it falls
  // back to < and =. As > is not in the table, it gets the general code -102.
  EXPECT_EQ(Codes(TParser("<=><=<>'a''b'> <", kRules)), "2:<=>|1:<|3:=|4:<>|-106:a''b|-102:>|1:<|");
  EXPECT_EQ(TParser("", kRules).GetSymbolByCode(4), "<>");

  const std::string_view sql = "select show <> \"order\" #t x--y";
  // The rules decide on the same text: "order" in double quotes is a name for the standard rules
  // and a string for TMyParser, and #t is a name for the first but starts a comment for the
  // second.
  EXPECT_EQ(Codes(TSQLParser(sql, kStandardSQLRules)),
            "147:SELECT|-103:show|-102:<|-102:>|-103:\"order\"|-103:#t|-103:x|");
  EXPECT_EQ(Codes(TMyParser(sql)), "147:SELECT|1019:SHOW|-102:<|-102:>|-106:order|");

  // The sign gives the order of the clauses in a statement: LIMIT stands behind ORDER, WHERE
  // before it.
  EXPECT_EQ(TMyParser("").CompareClauseLexems(lxLIMIT, lxORDER), 1);
  EXPECT_EQ(TMyParser("").CompareClauseLexems(lxWHERE, lxORDER), -1);
  EXPECT_FALSE(TSQLParser("", kStandardSQLRules).IsClauseLexem(lxLIMIT));
  EXPECT_TRUE(TSQLParser::IsJoinLexem(126));
  EXPECT_FALSE(TSQLParser::IsSelectModifier(lxIdentifier));
}

TEST(Lexer, RefusesControlCharacters) {
  TParser parser("a \x01");
  parser.GetNext();
  try {
    parser.GetNext();
    ADD_FAILURE();
  } catch (const kelvorn::Exception& error) {
    EXPECT_EQ(error.Message(), "Parser: The unknown symbol $0001  '\x01'");
  }
  // The refused character is not consumed, so the position still points at it.
  EXPECT_EQ(parser.CurrPos(), 2);
}

TEST(Lexer, KnowsWhereItIs) {
  TParser parser("a  b\r\n'\r'\n\n c  ");
  const auto place = [&parser] {
    return std::vector{parser.PrevPrevPos(), parser.PrevPos(),  parser.CurrPos(), parser.PrevLine(),
                       parser.PrevCol(),     parser.CurrLine(), parser.CurrCol()};
  };
  ASSERT_TRUE(parser.ToLexem("B"));
  EXPECT_EQ(place(), (std::vector<int64_t>{0, 1, 4, 0, 1, 0, 4}));
  ASSERT_TRUE(parser.ToLexem("c"));
  EXPECT_EQ(place(), (std::vector<int64_t>{4, 9, 13, 2, 1, 4, 2}));
  parser.Back();
  // Only one step can be taken back: after the second call c is read again, not the string before
  // it.
  parser.Back();
  EXPECT_EQ(Codes(parser), "-103:c|");
  EXPECT_FALSE(parser.ToLexem("a"));
  EXPECT_EQ(parser.Lexem(), "  ");
  EXPECT_EQ(parser.GetNextToken(), lxEnd);
  EXPECT_EQ(parser.Lexem(), "");
}

TEST(Lexer, SeeksCodes) {
  TSQLParser parser("(SELECT 1) SELECT (a, b), c) FROM");
  EXPECT_EQ(parser.ToLexem(147, false), 147);
  EXPECT_EQ(parser.CurrPos(), 7);
  parser.ToBegin();
  EXPECT_EQ(parser.ToLexem(147, true), 147);
  EXPECT_EQ(parser.ToLexem({12, lxFROM}, true), 12);
  EXPECT_EQ(parser.CurrPos(), 25);
  // Searching on a copy leaves the parser itself at 25 for the next search.
  EXPECT_EQ(TSQLParser(parser).ToLexem({lxFROM}, false), lxEnd);
  EXPECT_EQ(parser.ToLexem({lxFROM}, true), 9);
  parser.SetText("SELECT 'sel'");
  EXPECT_FALSE(parser.ToLexem("SEL"));
}

TEST(Lexer, ReadsAStreamLikeItsText) {
  using kelvorn::Encoding;
  // Over the runs the ends of the blocks fall inside each of these tokens and characters.
  const std::string piece = "größe😀 1.5/* c */'s'\r\n";
  for (size_t shift = 0; shift < piece.size(); ++shift) {
    for (const Encoding tried : {Encoding::UTF8, Encoding::Unicode, Encoding::BigEndianUnicode}) {
      // Byte 65536 of the UTF-8 text falls piece.size() - shift bytes into the first piece, so the
      // shifts move it from the end of the piece down to its second byte.
      const std::string text = std::string(65536 - piece.size() + shift, ' ') + piece + piece + "end";
      const kelvorn::TBytes bytes = tried.GetBytes(text);
      // The stream may read only the given count of bytes. Beyond it the text would go on behind
      // "end" and spoil the last token.
      std::istringstream input(std::string(bytes.begin(), bytes.end()) + "not to be read");
      TParserStream stream(input, tried, bytes.size());
      TParser streamed(stream), whole(text);
      while (whole.GetNext()) {
        ASSERT_EQ(streamed.GetNextToken(), whole.Code());
        ASSERT_EQ(streamed.Lexem(), whole.Lexem());
        ASSERT_EQ(streamed.PrevPrevPos(), whole.PrevPrevPos());
        ASSERT_EQ(streamed.CurrPos(), whole.CurrPos());
      }
      EXPECT_FALSE(streamed.GetNext());
      EXPECT_EQ(streamed.CurrLine(), 2);
      EXPECT_EQ(streamed.CurrCol(), 3);
    }
  }
}

TEST(Lexer, KeepsTheShiftOfAnEncodingFromBlockToBlock) {
  std::string text = "'";
  while (text.size() < 150'000) text += "日本語";
  text += "'";
  for (const uint32_t codePage : {50220, 65000}) {
    const kelvorn::CodePageEncoding encoding(codePage);
    std::istringstream input(std::string(kelvorn::AsText(encoding.GetBytes(text))));
    TParserStream stream(input, encoding);
    TParser parser(stream);
    ASSERT_TRUE(parser.GetNext());
    EXPECT_TRUE(parser.Token().Text == text) << codePage;
  }
}

TEST(Lexer, DoesNotTakeAFailedStreamForItsEnd) {
  std::istringstream input("a b");
  // A failed stream gives no characters, just like an empty one. The parser must throw here, or a
  // read error would pass for a short statement.
  input.setstate(std::ios::badbit);
  TParserStream stream(input);
  EXPECT_THROW(TParser(stream).GetNext(), kelvorn::EKvError);
}
