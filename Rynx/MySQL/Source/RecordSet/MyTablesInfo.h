// The tables that a result comes from.
#pragma once

#include <optional>

#include "Columns/MyFieldDesc.h"
#include "Data/Record.h"
#include "Engine/MyDialect.h"
#include "SQL/Lexer.h"

namespace rynx {

// Names are held out of their quotes.
struct TMyTableInfo {
  std::string TableName;
  std::string TableAlias = {};  // empty when the query gives it none
  std::string Database = {};    // empty when neither the query nor a column tells it
  bool IsView = false;          // no column of the result is reported under its name
  std::vector<size_t> Fields = {};

  // The field that the server sets to the time of each change, and the latest of its values that was read.
  std::optional<size_t> TimestampField = {};
  std::string MaxTimestamp = {};
  void NoteTimestamp(std::span<const TWireValue> row);

  // Quoted, for statements: with the database, and as the query's own clauses call it.
  std::string GetTableNameFull() const;
  std::string Qualifier() const;
};
using TZnTableInfo = TMyTableInfo;

struct TZnTablesInfo {
  std::vector<TMyTableInfo> Items;
  bool CaseSensitive = false;
  bool IsJoin = false;  // the query reads several tables or subqueries

  // Raises an error outside the list.
  const TMyTableInfo& GetItem(int64_t index) const;
  std::optional<size_t> IndexByName(std::string_view name) const;
  std::optional<size_t> IndexByAlias(std::string_view alias) const;
  const TMyTableInfo* FindByName(std::string_view name) const;
  // Unless the check is strict, a table without an alias fits any.
  const TMyTableInfo* FindByNameAndAlias(std::string_view name, std::string_view alias,
                                         bool strictCheckTableAlias) const;
  // For a name as a statement has it, perhaps with its database; or else for an alias.
  std::optional<size_t> GetSQLObjectIndex(std::string_view text) const;
  // The table that this field comes from; null for an expression.
  const TMyTableInfo* TableOf(size_t field) const;

 private:
  bool IsSame(std::string_view a, std::string_view b) const;
};

// Adds the tables in the FROM clause of the query that the list does not have yet, from the text alone.
void ParseTablesInfo(const TSQLParser& query, TZnTablesInfo& tables);

// Whether it has HANDLER statements and no others.
bool IsHandlerText(TSQLParser text);

// The tables of a result with their fields, in the order of their first ones. The server reports subqueries as if
// they were tables, so only those are listed that FROM names and WITH does not define. `database` was the current one
// when the query ran. Without it the server's word is taken, which for a view is the database of the table behind it.
// With `useHandler`, a HANDLER statement has the table that it reads.
TZnTablesInfo DetectTablesFromSQL(const TSQLParser& query, const TMySQLFieldDescs& fields,
                                  std::string_view database = {}, bool useHandler = false);

}  // namespace rynx
