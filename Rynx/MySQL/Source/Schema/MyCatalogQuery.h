// Questions about the objects of the server, and the rows that the driver makes of the answers.
#pragma once

#include "Data/MemData.h"
#include "Engine/MyCommand.h"

namespace rynx {

// Values as the server writes them; nothing is NULL.
struct TCatalogRow : std::vector<std::optional<std::string>> {
  using vector::vector;

  // NULL reads as an empty text, and as 0. Throws for a column that the server has not sent.
  std::string Text(size_t column) const { return at(column).value_or(""); }
  int64_t Number(size_t column) const;
};
using TCatalogRows = std::vector<TCatalogRow>;

// The length counts for texts, and only describes them: no value is cut to it.
struct TCatalogColumn {
  std::string_view Name;
  TDataType DataType;
  uint32_t Length = 0;
};

// Rows that are too short get NULLs; those that are too long lose what the columns have no place for.
TMemData ToMemData(std::span<const TCatalogColumn> columns, TCatalogRows rows);

// Makes a text that is empty, or is a WHERE clause with a blank before it, ask for one thing more.
void AddCondition(std::string& where, std::string_view condition);

// Runs its statements on the owner's command, so that the owner's time-out and cancel hold for them.
class TMyCatalogQuery {
 public:
  explicit TMyCatalogQuery(TMySQLCommand& command) : command_(command) {}

  // All rows of the answer, whatever sql_select_limit is; only SHOW goes by it, where it lists something. The text
  // has no LIMIT. A server's error with one of these numbers means that there are none.
  TCatalogRows Ask(std::string_view sql, std::span<const int32_t> tolerated = {});
  TCatalogRows AskDatabases();
  // Rows as SHOW INDEX gives them, with the values of TShowIndex up to the cardinality. It also knows temporary
  // tables, but cannot be asked for every name in every session, nor always tell all: then information_schema is
  // asked.
  TCatalogRows AskIndexes(std::string_view database, std::string_view table, std::span<const int32_t> tolerated = {});
  std::string Literal(std::string_view text) const;
  // To compare names with, whatever the connection's character set is. SHOW does not take it.
  std::string NameLiteral(std::string_view name) const;
  // A condition that holds for the databases or tables that the server finds by this name. By itself a column of
  // information_schema may take P for p, and é for e.
  std::string IsNamed(std::string_view column, std::string_view name) const;

 private:
  bool HasInformationSchema() const;

  TMySQLCommand& command_;
};

// What servers answer to a name that is no table or database of theirs.
inline constexpr int32_t kNoSuchObject[] = {
    1018,  // can't read the folder
    1049,  // unknown database
    1102,  // incorrect database name
    1103,  // incorrect table name
    1109,  // unknown table in information_schema
    1146,  // the table doesn't exist
};

// A statement that every server knows. Without a database it is for the current one.
std::string ShowColumnsSQL(std::string_view database, std::string_view table);
// The places of the values in its rows, and in those of SHOW INDEX.
enum TShowColumns { scField, scType, scNull, scKey, scDefault };
enum TShowIndex {
  siTable,
  siNonUnique,
  siKeyName,
  siSeqInIndex,
  siColumnName,
  siCollation,
  siCardinality,
  siIndexType = 10
};
// " FROM `database`", or nothing.
std::string FromDatabase(std::string_view database);
// Of a row of SHOW COLUMNS.
bool IsNullable(const TCatalogRow& column);

}  // namespace rynx
