/*
 * Puts questions about databases, tables and indexes to the server and keeps the answers as rows
 * of optional texts. The other queries go through Ask, which runs a text on the borrowed command,
 * gathers the rows and closes the command, so that the next statement finds it free. The helpers
 * for names and conditions write pieces of SQL that callers join to their own, and ToMemData gives
 * finished rows the columns of a metadata table.
 */
#include "Schema/MyCatalogQuery.h"

#include <algorithm>

#include "Base/Bytes.h"
#include "Base/Format.h"
#include "Base/Text.h"
#include "Columns/MyRowReader.h"
#include "Engine/MyDialect.h"

namespace rynx {

int64_t TCatalogRow::Number(size_t column) const {
  return at(column) ? ReadInteger(*at(column)) : 0;
}

TMemData ToMemData(std::span<const TCatalogColumn> columns, TCatalogRows rows) {
  TFieldDescs fields;
  for (const TCatalogColumn& column : columns) {
    TFieldDesc& field = fields.emplace_back();
    field.Name = field.ActualName = column.Name;
    field.DataType = column.DataType;
    field.Length = column.Length;
  }
  TMemData data(std::move(fields));
  for (TCatalogRow& source : rows) {
    TCatalogRow row = std::move(source);
    // Gives the record one value for each field: GetTables makes rows of 3 for its 4 columns on
    // old servers, and the fourth becomes NULL here.
    row.resize(columns.size());
    data.AppendRecord(std::vector<TWireValue>(row.begin(), row.end()));
  }
  return data;
}

// A condition with an OR at its top needs brackets of its own, because the next one is joined to
// it by AND.
void AddCondition(std::string& where, std::string_view condition) {
  where.append(where.empty() ? " WHERE " : " AND ").append(condition);
}

TCatalogRows TMyCatalogQuery::Ask(std::string_view sql, std::span<const int32_t> tolerated) {
  TCatalogRows rows;
  // Queries have names in literals. Without a limit of their own they would have sql_select_limit.
  const bool isShow = sql.starts_with("SHOW");
  try {
    command_.Execute(std::string(sql) + (isShow ? "" : " LIMIT " + std::to_string(UINT64_MAX)), isShow);
    // The rows of several statements in one text end up in one list, in the order of the
    // statements. AskIndexes counts on that.
    do
      while (command_.HasResult() && command_.Fetch()) {
        TCatalogRow& row = rows.emplace_back();
        row.reserve(command_.Row().size());
        for (const TWireValue& value : command_.Row())
          row.push_back(value.IsNull() ? std::nullopt : std::optional<std::string>(value.Text()));
      }
    while (command_.NextResult());
  } catch (const EMySqlException& e) {
    // Closed before the error goes on to the caller. For a tolerated number the rows read so far
    // are returned.
    command_.Close();
    if (std::ranges::find(tolerated, e.ErrorCode()) == tolerated.end()) throw;
  }
  command_.Close();
  return rows;
}

TCatalogRows TMyCatalogQuery::AskDatabases() {
  return Ask(HasInformationSchema() ? "SELECT SCHEMA_NAME FROM INFORMATION_SCHEMA.SCHEMATA" : "SHOW DATABASES");
}

TCatalogRows TMyCatalogQuery::AskIndexes(std::string_view database, std::string_view table,
                                         std::span<const int32_t> tolerated) {
  constexpr int32_t kUnknownCharacterSet = 1115;  // the names are refused
  const std::string show = "SHOW INDEX FROM " + QuoteName(table) + FromDatabase(database);
  if (!HasInformationSchema()) return Ask(show, tolerated);

  std::vector<int32_t> expected(tolerated.begin(), tolerated.end());
  expected.push_back(kUnknownCharacterSet);
  // The second statement reports the limit that held for the first, as the last row of the list.
  // It needs its LIMIT 1, since a session limit of 0 would otherwise suppress this row too.
  TCatalogRows rows = Ask(show + "; SELECT @@sql_select_limit LIMIT 1", expected);
  if (!rows.empty()) {
    const auto limit = static_cast<uint64_t>(rows.back().Number(0));
    rows.pop_back();
    // With a limit of 3, two rows are the whole answer, but three may be a cut one, and
    // information_schema is asked instead.
    if (rows.size() < limit) return rows;
  }
  // The columns follow TShowIndex, so callers read both answers alike. The comparison with PRIMARY
  // gives 0 for the primary key, which puts it first, before the unique indexes and then the
  // others.
  return Ask(
      "SELECT TABLE_NAME, NON_UNIQUE, INDEX_NAME, SEQ_IN_INDEX, COLUMN_NAME, COLLATION, CARDINALITY FROM "
      "INFORMATION_SCHEMA.STATISTICS WHERE " +
      IsNamed("TABLE_SCHEMA", database) + " AND " + IsNamed("TABLE_NAME", table) +
      " ORDER BY INDEX_NAME <> 'PRIMARY', NON_UNIQUE, INDEX_NAME, SEQ_IN_INDEX");
}

bool TMyCatalogQuery::HasInformationSchema() const {
  return command_.GetConnection().Version().Major >= 5;
}

std::string TMyCatalogQuery::Literal(std::string_view text) const {
  std::string sql;
  command_.Literals().Append(sql, TTextValue{text});
  return sql;
}

std::string TMyCatalogQuery::NameLiteral(std::string_view name) const {
  const TMySQLConnection& connection = command_.GetConnection();
  const bool isRaw = connection.UsedCharset() == kRawCharset;  // the name is in the application's own set
  // For its views MySQL 8 writes a condition down with backslashes before apostrophes and backslashes, and then reads
  // it by the session's sql_mode, which may let the text end there.
  if (name.find_first_of("'\\") != name.npos && connection.Version().IsMySQL8()) {
    // Hexadecimal digits leave nothing to escape: a'b becomes x'612762'. For the raw set the CAST
    // first gives the bytes the connection's character set, so that CONVERT knows what it converts
    // from.
    const std::string bytes = "x'" + kelvorn::BytesToHex(kelvorn::AsBytes(name)) + "'";
    return "CONVERT(" + (isRaw ? "CAST(" + bytes + " AS CHAR)" : bytes) + " USING utf8)";
  }
  // The oldest servers know no character sets.
  if (isRaw || kelvorn::CountCharacters(name) == name.size()) return Literal(name);
  std::string sql;
  command_.Literals().AppendName(sql, name);
  return sql;
}

std::string TMyCatalogQuery::IsNamed(std::string_view column, std::string_view name) const {
  constexpr std::string_view kInformationSchema = "information_schema";  // found in any case
  // Without this, INFORMATION_SCHEMA in capitals would fail the comparison of bytes below when
  // lower_case_table_names is 0.
  if (kelvorn::EqualsNoCase(name, kInformationSchema)) name = kInformationSchema;
  // By the first part the server finds a table without looking at the others.
  return kelvorn::Format("%s = %s AND (@@lower_case_table_names OR CAST(%s AS BINARY) = CONVERT(%s USING utf8))",
                         column, NameLiteral(name), column, NameLiteral(name));
}

std::string FromDatabase(std::string_view database) {
  return database.empty() ? "" : " FROM " + QuoteName(database);
}

std::string ShowColumnsSQL(std::string_view database, std::string_view table) {
  return "SHOW COLUMNS FROM " + QuoteName(table) + FromDatabase(database);
}

bool IsNullable(const TCatalogRow& column) {
  return column.at(scNull) == "Y" || column.at(scNull) == "YES";
}

}  // namespace rynx
