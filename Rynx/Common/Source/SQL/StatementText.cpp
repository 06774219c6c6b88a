#include "SQL/StatementText.h"

#include <algorithm>

#include "Base/Text.h"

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
  do parser.GetNext();
  while (parser.Token().Is("("));
  if (parser.Token().Is("WITH")) parser.ToLexem({"SELECT", "INSERT", "UPDATE", "DELETE", "REPLACE"});
  for (const auto& [word, type] : kTypes)
    if (parser.Token().Is(word)) return type;
  return qtUnknown;
}

// Moves to the FROM of the query itself, past common table expressions.
bool ToFrom(TSQLParser& parser) {
  return parser.ToLexem({"WITH", "SELECT"}) && (parser.Token().Is("SELECT") || parser.ToLexem({"SELECT"})) &&
         parser.ToLexem({"FROM"});
}

// Moves to whatever follows the tables of a query, or its condition.
bool ToClause(TSQLParser& parser) {
  return parser.ToLexem({"WHERE", "GROUP", "HAVING", "WINDOW", "ORDER", "LIMIT", "PROCEDURE", "INTO", "FOR", "LOCK",
                         "UNION", "EXCEPT", "INTERSECT", ";"});
}

bool IsName(const TSQLToken& token) {
  return token.Kind != tkEnd && token.Kind != tkSymbol;
}

bool IsAlias(const TSQLToken& token) {
  static constexpr std::string_view kOthers[] = {"JOIN",    "INNER",         "CROSS",    "LEFT",  "RIGHT",
                                                 "NATURAL", "STRAIGHT_JOIN", "ON",       "USING", "USE",
                                                 "FORCE",   "IGNORE",        "PARTITION"};
  return IsName(token) && std::none_of(std::begin(kOthers), std::end(kOthers),
                                       [&token](std::string_view word) { return token.Is(word); });
}

// Reads a name and its alias. A function that stands for a table is none.
void ReadTable(TSQLParser& parser, std::vector<TTableReference>& tables) {
  const size_t start = parser.Token().Position;
  TSQLParser ahead = parser;
  while (ahead.GetNext() && ahead.Token().Is(".")) {
    ahead.GetNext();
    parser = ahead;
  }
  if (!IsName(parser.Token()) || ahead.Token().Is("(")) return;
  TTableReference& table = tables.emplace_back();
  table.Name = parser.Text().substr(start, parser.Token().EndPosition() - start);
  if (ahead.Token().Is("AS")) ahead.GetNext();
  if (IsAlias(ahead.Token())) table.Alias = ahead.Token().Text;
}

// Reads a list of tables up to the end of the text or of the brackets around it.
void ReadTables(TSQLParser& parser, std::vector<TTableReference>& tables) {
  do {
    parser.GetNext();
    TSQLParser inside = parser;
    inside.GetNext();
    if (!parser.Token().Is("("))
      ReadTable(parser, tables);
    else if (inside.Token().Is("SELECT") || inside.Token().Is("WITH"))
      parser.ToLexem({")"});
    else
      ReadTables(parser, tables);
  } while (parser.ToLexem({",", "JOIN", "STRAIGHT_JOIN"}));
}

}  // namespace

TStatementText ScanStatement(TSQLParser parser) {
  TStatementText scanned;
  scanned.Type = DetectType(parser);
  for (bool ended = false; parser.GetNext();) {
    const TSQLToken& token = parser.Token();
    const char symbol = token.Kind == tkSymbol ? token.Text[0] : '\0';
    if (symbol == ';') {
      ended = true;
      continue;
    }
    scanned.HasSeveralStatements |= ended;
    scanned.HasReturning |= token.Is("RETURNING");
    if (symbol == '?') scanned.Markers.push_back(token.Position);
    if (symbol == '{' || symbol == '[') scanned.Escapes.push_back(token.Position);
  }
  return scanned;
}

std::optional<std::string_view> FindValuesRow(TSQLParser parser, const TStatementText& scanned) {
  if (scanned.Type != qtInsert || scanned.Markers.empty()) return std::nullopt;
  if (!parser.ToLexem({"VALUES", "VALUE"}) || !parser.GetNext() || !parser.Token().Is("(")) return std::nullopt;
  const size_t start = parser.Token().Position;
  TSQLParser row = parser;
  if (!parser.ToLexem({")"})) return std::nullopt;
  const size_t end = parser.Token().EndPosition();
  // A query may ask for what the row before has stored.
  row.EndAt(end);
  while (row.GetNext())
    if (row.Token().Is("SELECT")) return std::nullopt;
  if (scanned.Markers.front() < start || scanned.Markers.back() > end) return std::nullopt;
  while (parser.GetNext())
    if (!parser.Token().Is(";")) return std::nullopt;
  // Comments that the server may run.
  const std::string_view rest = parser.Text().substr(end);
  if (rest.find("/*!") != rest.npos || rest.find("/*M!") != rest.npos) return std::nullopt;
  return parser.Text().substr(start, end - start);
}

std::optional<TSplitQuery> SplitAtWhere(TSQLParser parser) {
  if (!ToFrom(parser)) return std::nullopt;
  const bool hasCondition = ToClause(parser) && parser.Token().Is("WHERE");
  const size_t start = parser.Token().EndPosition();
  if (hasCondition) ToClause(parser);

  const size_t end = parser.PreviousEnd();
  const std::string sql(parser.Text());
  return TSplitQuery{hasCondition ? sql.substr(0, start) + " (" + sql.substr(start, end - start) + ") AND "
                                  : sql.substr(0, end) + " WHERE ",
                     sql.substr(end)};
}

std::vector<TTableReference> FindTables(TSQLParser parser) {
  std::vector<TTableReference> tables;
  if (!ToFrom(parser)) return tables;
  TSQLParser clause = parser;
  ToClause(clause);
  parser.EndAt(clause.Token().Position);
  ReadTables(parser, tables);
  return tables;
}

}  // namespace rynx
