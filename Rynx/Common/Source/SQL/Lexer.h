// The lexer as it is set for SQL.
#pragma once

#include "SQL/Parser.h"

namespace rynx {

// The keywords that begin the clauses of a query.
inline constexpr int lxFOR = 115, lxFROM = 116, lxGROUP = 118, lxHAVING = 119, lxLIMIT = 127, lxLOCK = 128,
                     lxMINUS = 129, lxORDER = 135, lxUNION = 152, lxWHERE = 155, lxPROCEDURE = 1016;

using TClauseList = std::span<const int>;

struct TSQLRules : TParserRules {
  TClauseList Clauses;  // those behind FROM, in the order in which a query has them
};

// Double quotes make a name, and any "--" a comment.
extern const TSQLRules kStandardSQLRules;
// Those of the MySQL server. It is left to say what is wrong with a text: no character is refused.
extern const TSQLRules kMySQLRules;

// Passes over blanks and comments.
class TSQLParser : public TParser {
 public:
  // Under the server's mode NO_BACKSLASH_ESCAPES a backslash in a string is a character like others.
  explicit TSQLParser(std::string_view sql, bool backslashEscapes = true) : TSQLParser(sql, kMySQLRules) {
    BackslashEscapes = backslashEscapes;
  }
  TSQLParser(std::string_view sql, const TSQLRules& rules) : TParser(sql, rules) { OmitComment = true; }

  bool IsClauseLexem(int code) const { return CompareClauseLexems(code, code) == 0; }
  // -1, 0 or 1 as the first clause comes before the second, is the same or comes after it; -2 unless both are
  // clauses.
  int CompareClauseLexems(int code1, int code2) const;

  static bool IsJoinLexem(int code);
  static bool IsSelectModifier(int code);
  static bool IsMacroAllowed(int code) { return code != lxString; }
  static bool IsNumericMacroNameAllowed() { return false; }
  // Words in a select list that look like columns and are none.
  static bool IsFunctionOrConst(std::string_view name) { return kelvorn::EqualsNoCase(name, "NULL"); }
  static bool IsQuasiColumn(std::string_view) { return false; }
};

using TMyParser = TSQLParser;

}  // namespace rynx
