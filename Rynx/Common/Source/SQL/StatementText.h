// What the driver has to know of a statement's text before it is sent.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "SQL/Lexer.h"

namespace rynx {

// qtCursor: returns rows without being a query, like SHOW. qtInsert: REPLACE, too.
enum class TParsedSQLType : uint8_t {
  qtUnknown,
  qtSelect,
  qtCursor,
  qtInsert,
  qtUpdate,
  qtDelete,
  qtSelectProc,
  qtSelectInto
};
using enum TParsedSQLType;

struct TStatementText {
  TParsedSQLType Type = qtUnknown;      // of the first statement
  size_t End = std::string_view::npos;  // of the first statement, where a ";" ends it
  bool HasSeveralStatements = false;
  bool HasReturning = false;    // its changes return rows
  std::vector<size_t> Markers;  // where the "?" of each parameter stands
  std::vector<size_t> Escapes;  // where each "{" and "[" stands: what ODBC adds to the server's language
};

// The parser stands at the start of the text, here and below.
TStatementText ScanStatement(TSQLParser parser);

// The Type alone. Only here a query that reads no table is qtSelectProc, and one that keeps its rows qtSelectInto.
TParsedSQLType ParseSQLType(TSQLParser parser);

// The row of values, brackets included, that an INSERT can repeat to insert many rows at once: its only row, with all
// markers in it. What follows it, such as ON DUPLICATE KEY UPDATE, then holds for each of them.
std::optional<std::string_view> FindValuesRow(TSQLParser parser, const TStatementText& scanned);

}  // namespace rynx
