#include "Schema/MyCatalogQuery.h"

#include <algorithm>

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
    row.resize(columns.size());
    data.AppendRecord(std::vector<TWireValue>(row.begin(), row.end()));
  }
  return data;
}

void AddCondition(std::string& where, std::string_view condition) {
  where.append(where.empty() ? " WHERE " : " AND ").append(condition);
}

TCatalogRows TMyCatalogQuery::Ask(std::string_view sql, std::span<const int32_t> tolerated) {
  TCatalogRows rows;
  try {
    command_.Execute(sql);
    while (command_.HasResult() && command_.Fetch()) {
      TCatalogRow& row = rows.emplace_back();
      row.reserve(command_.Row().size());
      for (const TWireValue& value : command_.Row())
        row.push_back(value.IsNull() ? std::nullopt : std::optional<std::string>(value.Text()));
    }
  } catch (const EMySqlException& e) {
    command_.Close();
    if (std::ranges::find(tolerated, e.ErrorCode()) == tolerated.end()) throw;
  }
  command_.Close();
  return rows;
}

std::string TMyCatalogQuery::Literal(std::string_view text) const {
  std::string sql;
  command_.Literals().Append(sql, TTextValue{text});
  return sql;
}

std::string TMyCatalogQuery::NameLiteral(std::string_view name) const {
  // The oldest servers know no character sets.
  if (kelvorn::CountCharacters(name) == name.size()) return Literal(name);
  std::string sql;
  command_.Literals().AppendName(sql, name);
  return sql;
}

std::string FromDatabase(std::string_view database) {
  return database.empty() ? "" : " FROM " + QuoteName(database);
}

std::string ShowColumnsSQL(std::string_view database, std::string_view table) {
  return "SHOW COLUMNS FROM " + QuoteName(table) + FromDatabase(database);
}

std::string ShowIndexSQL(std::string_view database, std::string_view table) {
  return "SHOW INDEX FROM " + QuoteName(table) + FromDatabase(database);
}

bool IsNullable(const TCatalogRow& column) {
  return column.at(scNull) == "Y" || column.at(scNull) == "YES";
}

}  // namespace rynx
