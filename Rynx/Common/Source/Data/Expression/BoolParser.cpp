#include "Data/Expression/BoolParser.h"

namespace rynx {
namespace {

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
  const std::string_view rest = Text().substr(Token().EndPosition());
  const size_t end = rest.find(']');
  SetText(end == rest.npos ? "" : rest.substr(end + 1));
  return {rest.substr(0, end), end != rest.npos};
}

std::string TBoolParser::StringValue() const {
  const std::string written = Lexem();
  std::string value;
  for (size_t i = 0; i < written.size(); i += written.compare(i, 2, "''") == 0 ? 2 : 1) value += written[i];
  return value;
}

}  // namespace rynx
