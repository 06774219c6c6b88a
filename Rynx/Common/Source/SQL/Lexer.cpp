/*
 * Holds the tables that set the general parser for standard SQL and for MySQL, and answers
 * questions about clauses, joins and select modifiers by the codes in them. A rule set gives the
 * characters their classes, lists symbols and keywords with their codes, and decides what begins a
 * comment. The common words come from one list, so their codes are the same under either rule set.
 */
#include "SQL/Lexer.h"

namespace rynx {
namespace {

// FindLexem bisects these lists, so they must be sorted, and returns 0 for not found, so no code
// may be 0. The codes 8 and 9 of the brackets are repeated in Parser.cpp, where nesting is
// counted.
constexpr auto SQLSymbolLexems = SortLexems({{"(", 8},
                                             {")", 9},
                                             {"*", 10},
                                             {",", 12},
                                             {".", 14},
                                             {"/", 15},
                                             {":", 16},
                                             {";", 17},
                                             {"=", 19},
                                             {"?", 21},
                                             {"@", 22}});

constexpr TLexem kSQLKeywords[] = {
    {"ALL", 100},       {"AND", 101},     {"AS", 102},        {"BEGIN", 103},       {"BY", 104},
    {"CASE", 105},      {"COMMIT", 106},  {"DELETE", 108},    {"DESC", 109},        {"DISTINCT", 110},
    {"ELSE", 111},      {"END", 112},     {"EXECUTE", 113},   {"FETCH", 114},       {"FOR", lxFOR},
    {"FROM", lxFROM},   {"FULL", 117},    {"GROUP", lxGROUP}, {"HAVING", lxHAVING}, {"INNER", 120},
    {"INSERT", 121},    {"INTO", 123},    {"IS", 124},        {"JOIN", 125},        {"LEFT", 126},
    {"LIMIT", lxLIMIT}, {"LOCK", lxLOCK}, {"MINUS", lxMINUS}, {"NOT", 130},         {"OFFSET", 131},
    {"ON", 132},        {"OR", 134},      {"ORDER", lxORDER}, {"OUTER", 137},       {"RELEASE", 142},
    {"RETURNING", 143}, {"RIGHT", 144},   {"ROLLBACK", 145},  {"SAVEPOINT", 146},   {"SELECT", 147},
    {"SET", 148},       {"THEN", 149},    {"TO", 150},        {"TRANSACTION", 151}, {"UNION", lxUNION},
    {"UPDATE", 153},    {"WHEN", 154},    {"WHERE", lxWHERE}, {"WITH", 156},        {"VALUES", 157},
    {"CONFLICT", 161},
};
// Merged with the common list into one, so a code used there must not be used here again; these
// start at 1000, the common ones end at 161.
constexpr TLexem kMySQLKeywords[] = {
    {"ALTER", 1000},      {"CHARSET", 1001},          {"COLUMNS", 1002},       {"CREATE", 1003},  {"CROSS", 1004},
    {"DELIMITER", 1005},  {"DESCRIBE", 1006},         {"DISTINCTROW", 1007},   {"ENGINES", 1008}, {"EXPLAIN", 1009},
    {"FORCE", 1010},      {"FUNCTION", 1011},         {"HANDLER", 1012},       {"IGNORE", 1013},  {"NATURAL", 1014},
    {"PRIVILEGES", 1015}, {"PROCEDURE", lxPROCEDURE}, {"PROCESSLIST", 1017},   {"REPLACE", 1018}, {"SHOW", 1019},
    {"SLAVE", 1020},      {"STATUS", 1021},           {"STRAIGHT_JOIN", 1022}, {"TRIGGER", 1023}, {"USE", 1024},
    {"LOOP", 1025},       {"REPEAT", 1026},           {"WHILE", 1027},         {"USING", 1028},
};
constexpr auto SQLKeywordLexems = SortLexems(kSQLKeywords);
constexpr auto MySQLKeywordLexems = SortLexems(kSQLKeywords, kMySQLKeywords);

// 122 is kept for the dialects that have INTERSECT as a keyword.
constexpr int SQLClauses[] = {lxWHERE, lxGROUP, lxHAVING, lxUNION, 122, lxMINUS, lxORDER};
// The position in the list is the rank of the clause, so the order must not be changed freely.
constexpr int MySQLClauses[] = {lxWHERE, lxGROUP, lxHAVING, lxORDER, lxLIMIT, lxPROCEDURE, lxFOR, lxLOCK};

// Two minus signs with anything but a blank behind them are just that.
bool IsMySQLComment(std::string_view text) {
  // The text must not be empty. In 5--3 a digit follows, so both signs are symbols; a "--" that
  // ends the text is a comment.
  return text[0] == '#' || (text.starts_with("--") && (text.size() == 2 || static_cast<uint8_t>(text[2]) <= ' '));
}

// A code that the common list lacks has an empty text and so matches nothing. The comparison minds
// the letter case, so the keywords must be given in capitals, as in the table.
bool IsCodeOf(int code, std::initializer_list<std::string_view> keywords) {
  return std::ranges::find(keywords, TLexemList(SQLKeywordLexems).TextOf(code)) != keywords.end();
}

}  // namespace

// "#" and "$" count as letters here, so #tmp and a$b are single words.
constexpr TSQLRules kStandardSQLRules = {
    {
        .Characters = TCharacters()
                          .With("#$", chAlpha)
                          .With("'", chStringQuote)
                          .With("\"", chIdentQuote)
                          .With("-", chCommentMark),
        .SymbolLexems = SQLSymbolLexems,
        .KeywordLexems = SQLKeywordLexems,
        .IsInlineComment = [](std::string_view text) { return text.starts_with("--"); },
    },
    SQLClauses,
};

// Characters otherwise refused become blanks, so the scanner does not throw for them. "#" and "-"
// are just candidates for a comment, and IsMySQLComment decides. As names may start with digits,
// 1a is one word.
constexpr TSQLRules kMySQLRules = {
    {
        .Characters = TCharacters()
                          .Replacing(chRefused, chBlank)
                          .With("$", chAlpha)
                          .With("'\"", chStringQuote)
                          .With("`", chIdentQuote)
                          .With("#-", chCommentMark),
        .SymbolLexems = SQLSymbolLexems,
        .KeywordLexems = MySQLKeywordLexems,
        .IsInlineComment = IsMySQLComment,
        .InlineCommentEnds = "\n",
        .DoubledQuotes = "'\"`",
        .NamesMayStartWithDigits = true,
    },
    MySQLClauses,
};

int TSQLParser::CompareClauseLexems(int code1, int code2) const {
  // The cast holds because both constructors take a TSQLRules.
  const TClauseList clauses = static_cast<const TSQLRules&>(Rules()).Clauses;
  const auto first = std::ranges::find(clauses, code1), second = std::ranges::find(clauses, code2);
  // In the MySQL list lxWHERE is at 0 and lxLIMIT at 4, which gives -1; lxUNION is not in it and
  // gives -2.
  if (first == clauses.end() || second == clauses.end()) return -2;
  return (first > second) - (first < second);
}

bool TSQLParser::IsJoinLexem(int code) {
  return IsCodeOf(code, {"FULL", "INNER", "JOIN", "LEFT", "OUTER", "RIGHT"});
}

bool TSQLParser::IsSelectModifier(int code) {
  return IsCodeOf(code, {"ALL", "DISTINCT"});
}

}  // namespace rynx
