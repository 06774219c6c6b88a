// Reads and changes the clauses of the outer SELECT of a text. All else stays as it is written, and so does a text
// without one. The parser stands at the start of the text; if it passes over comments, additions go before those that
// end a clause, else behind them. A word behind the macro text is never taken for a keyword.
#pragma once

#include <optional>
#include <string>

#include "SQL/QueryText.h"

namespace rynx {

// What stands behind the keyword with that code; empty without the clause.
std::string_view GetSQLClause(const TSQLParser& query, int code, std::string_view macro = {});
inline std::string_view GetSQLFrom(const TSQLParser& query, std::string_view macro = {}) {
  return GetSQLClause(query, lxFROM, macro);
}
inline std::string_view GetSQLWhere(const TSQLParser& query, std::string_view macro = {}) {
  return GetSQLClause(query, lxWHERE, macro);
}

// A query in two parts, so that Before + condition + After is the query with one more condition. An OR in that needs
// brackets.
struct TSplitQuery {
  std::string Before;
  std::string After;
};
std::optional<TSplitQuery> FindWherePosition(const TSQLParser& query, std::string_view macro = {});

// A blank condition changes nothing.
std::string AddSQLWhere(const TSQLParser& query, std::string_view condition, std::string_view macro = {});
std::string SetSQLWhere(const TSQLParser& query, std::string_view condition, std::string_view macro = {});

// The fields have commas or semicolons between them. Without any, the clause goes.
std::string SetSQLOrderBy(TSQLParser query, std::string_view fields);

// The same query without rows, for its columns alone.
std::string SetLimit0(TSQLParser query);

}  // namespace rynx
