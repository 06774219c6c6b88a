/*
 * Works out from a statement's tokens its type, its end, its markers and whether its row of values
 * can be repeated. Each function takes the parser by value, so the caller's parser stays at the
 * start for the next one. FindValuesRow needs the result of ScanStatement for the same text,
 * because it compares marker positions with its own.
 */
#include "SQL/StatementText.h"

#include <algorithm>

#include "Base/Text.h"
#include "SQL/QueryText.h"

namespace rynx {
namespace {

TParsedSQLType DetectType(TSQLParser parser) {
  static constexpr struct {
    std::string_view Word;
    TParsedSQLType Type;
  } kTypes[] = {
      {"SELECT", qtSelect},   {"INSERT", qtInsert},  {"UPDATE", qtUpdate},
      {"DELETE", qtDelete},   {"REPLACE", qtInsert}, {"SHOW", qtCursor},
      {"DESCRIBE", qtCursor}, {"DESC", qtCursor},    {"EXPLAIN", qtCursor},
  };
  // GetNext comes first because the parser stands before the first token. Opening brackets are
  // passed over, so (SELECT 1) counts as qtSelect.
  do parser.GetNext();
  while (parser.Token().Is("("));
  if (parser.Token().Is("WITH")) parser.ToLexem({"SELECT", "INSERT", "UPDATE", "DELETE", "REPLACE"});
  for (const auto& [word, type] : kTypes)
    if (parser.Token().Is(word)) return type;
  return qtUnknown;
}

// As in NOW(6).
bool ReadsFractionsOfSeconds(TSQLParser parser) {
  // NOW() has a bracket where the number would be, so the search goes on.
  while (parser.GetNext())
    if (IsKeyword(parser, {"NOW", "SYSDATE", "LOCALTIME", "LOCALTIMESTAMP", "CURRENT_TIME", "CURRENT_TIMESTAMP",
                           "CURTIME", "UTC_TIME", "UTC_TIMESTAMP"}) &&
        parser.GetNext() && parser.Token().Is("(") && parser.GetNext() && parser.Token().Kind == tkNumber)
      return true;
  return false;
}

}  // namespace

TStatementText ScanStatement(TSQLParser parser) {
  TStatementText scanned;
  scanned.Type = DetectType(parser);
  while (parser.GetNext()) {
    const TSQLToken& token = parser.Token();
    const char symbol = token.Kind == tkSymbol ? token.Text[0] : '\0';
    if (symbol == ';') {
      // The smallest position wins, so later semicolons leave End alone. SELECT 1;; gives End 8
      // and is still one statement, as only another kind of token behind End makes several.
      scanned.End = std::min(scanned.End, token.Position);
      continue;
    }
    scanned.HasSeveralStatements |= scanned.End != std::string_view::npos;
    scanned.HasReturning |= token.Is("RETURNING");
    if (symbol == '?') scanned.Markers.push_back(token.Position);
    if (symbol == '{' || symbol == '[') scanned.Escapes.push_back(token.Position);
  }
  return scanned;
}

TParsedSQLType ParseSQLType(TSQLParser parser) {
  const TParsedSQLType type = DetectType(parser);
  if (type != qtSelect) return type;
  const TQueryClauses query(parser);
  if (query.Has({"INTO"})) return qtSelectInto;
  // SELECT 1 becomes qtSelectProc, but SELECT 1 UNION SELECT 2 stays qtSelect, as does a text
  // without an outer SELECT.
  return query.All().empty() || query.IsCompound() || query.Has({"FROM"}) ? qtSelect : qtSelectProc;
}

std::optional<std::string_view> FindValuesRow(TSQLParser parser, const TStatementText& scanned) {
  // Kept at the start, because the last check searches the whole statement after parser has moved
  // on.
  TSQLParser whole = parser;
  if (scanned.Type != qtInsert || scanned.Markers.empty()) return std::nullopt;
  if (scanned.HasSeveralStatements || scanned.HasReturning) return std::nullopt;
  if (!parser.ToLexem({"VALUES", "VALUE"}) || !parser.GetNext() || !parser.Token().Is("(")) return std::nullopt;
  const size_t start = parser.Token().Position;
  // What the row before has stored may be asked for.
  for (TSQLParser rest = parser; rest.GetNext();)
    if (rest.Token().Is("SELECT") || rest.Token().Is("LAST_INSERT_ID")) return std::nullopt;
  if (!parser.ToLexem({")"})) return std::nullopt;
  const size_t end = parser.Token().EndPosition();
  // Markers are in the order of the text, so the first and last speak for all. In INSERT INTO t
  // VALUES (?, 1) start is 21, the marker 22 and end 27.
  if (scanned.Markers.front() < start || scanned.Markers.back() > end) return std::nullopt;
  // A comma here begins a second row, which rules the statement out.
  if (parser.GetNext() && !parser.Token().Is("ON") && !parser.Token().Is("AS") && !parser.Token().Is(";"))
    return std::nullopt;
  // Comments that the server may run.
  const std::string_view rest = parser.Text().substr(end);
  if (rest.find("/*!") != rest.npos || rest.find("/*M!") != rest.npos) return std::nullopt;
  const std::string_view row = parser.Text().substr(start, end - start);
  // A statement has one time for all its rows. Where that makes them duplicates, these pass over them without a word.
  parser.SetText(row);
  if (ReadsFractionsOfSeconds(parser) && whole.ToLexem({"REPLACE", "IGNORE", "ON"})) return std::nullopt;
  return row;
}

}  // namespace rynx
