// Statements about a whole table or result. Names of tables are taken as an application writes them.
#pragma once

#include <string>

#include "SQL/Lexer.h"

namespace rynx {

struct TTableSQLOptions {
  int64_t Limit = -1;  // -1: none
  int64_t Offset = 0;
  // Reads with HANDLER statements: in the order of an index, which may be followed by the value to begin at, and with
  // a condition.
  bool UseHandler = false;
  std::string HandlerIndex = {};
  std::string FilterSQL = {};
  bool TakesSeveralStatements = true;  // the server does: the handler is opened and closed in the same text
};
std::string GenerateTableSQL(std::string_view table, std::string_view orderFields,
                             const TTableSQLOptions& options = {});

// Counts the rows that the query gives. Empty when it reads no table.
std::string GenerateRecCountSQL(const TSQLParser& query);

std::string GenerateEmptyTableSQL(std::string_view table);
std::string GenerateSelectValues(std::string_view valuesList);

}  // namespace rynx
