/*
 * Sets up TParser with the symbols and keywords of filter expressions and adds two ways to read a
 * token. ReadBracketedName steps around the lexer, since a name in brackets may hold blanks,
 * quotes or keywords, and then lets the lexer go on behind the bracket.
 */
#include "Data/Expression/BoolParser.h"

#include "Base/Text.h"

namespace rynx {
namespace {

// SortLexems puts the entries in order at compile time, so a new one may stand anywhere in the
// list.
constexpr auto BoolSymbolLexems = SortLexems({{"=", blEqual},
                                              {">", blMore},
                                              {"<", blLess},
                                              {">=", blMoreEqual},
                                              {"<=", blLessEqual},
                                              {"<>", blNoEqual},
                                              {"(", blOpen},
                                              {")", blClose},
                                              {"-", blMinus},
                                              {"+", blPlus},
                                              {"*", blMul},
                                              {"/", blDiv},
                                              {"[", blOpenName},
                                              {"]", blCloseName}});

constexpr auto BoolKeywordLexems =
    SortLexems({{"AND", blAND},         {"FALSE", blFALSE},       {"IS", blIS},
                {"LIKE", blLIKE},       {"NOT", blNOT},           {"NULL", blNULL},
                {"OR", blOR},           {"TRUE", blTRUE},         {"IN", blIN},
                {"LOWER", blLOWER},     {"UPPER", blUPPER},       {"BETWEEN", blBETWEEN},
                {"YEAR", blYEAR},       {"MONTH", blMONTH},       {"DAY", blDAY},
                {"HOUR", blHOUR},       {"MINUTE", blMINUTE},     {"SECOND", blSECOND},
                {"GETDATE", blGETDATE}, {"DATE", blDATE},         {"TIME", blTIME},
                {"TRIM", blTRIM},       {"TRIMLEFT", blTRIMLEFT}, {"TRIMRIGHT", blTRIMRIGHT}});

constexpr TParserRules kBoolRules{
    .SymbolLexems = BoolSymbolLexems, .KeywordLexems = BoolKeywordLexems, .DoubledQuotes = "'"};

}  // namespace

TBoolParser::TBoolParser(std::string_view text) : TParser(text, kBoolRules) {}

TBoolParser::TBracketedName TBoolParser::ReadBracketedName() {
  // Must be taken before SetText, as the position of the token counts in the old text. For "[Unit
  // Price] > 5" the name is Unit Price, and the lexer goes on with " > 5".
  const std::string_view rest = Text().substr(Token().EndPosition());
  const size_t end = rest.find(']');
  // Without a "]" nothing is left to read, and the name is the whole rest.
  SetText(end == rest.npos ? "" : rest.substr(end + 1));
  return {rest.substr(0, end), end != rest.npos};
}

std::string TBoolParser::StringValue() const {
  return kelvorn::Replace(Lexem(), "''", "'");
}

}  // namespace rynx
