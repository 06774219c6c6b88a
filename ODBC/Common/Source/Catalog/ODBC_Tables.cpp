// SQLTables, and its lists of catalogs, schemas and table types.
#include "Catalog/ODBC_MetaData.h"
#include "Handles/ODBC_Connection.h"

namespace odbc {
namespace {

constexpr std::string_view kTableTypes = "SYSTEM VIEW, TABLE, VIEW";

}  // namespace

TCatalogResult TODBCMetaData::SQLCatalogs() {
  TCatalogRows rows;
  if (connection_.Capabilities.IsVirtualCatalogRequired)
    rows.push_back({kVirtualName});
  else if (connection_.Capabilities.IsCatalogSupported)
    rows = query_.AskDatabases();
  SortRows(rows, {0});
  return {mkTables, std::move(rows)};
}

TCatalogResult TODBCMetaData::SQLSchemas() {
  TCatalogRows rows;
  if (connection_.Capabilities.IsVirtualSchemaRequired) rows.push_back({std::nullopt, connection_.CurrentSchema()});
  FillVirtualNames(rows, 0, {.Catalog = "%"});
  return {mkSchemas, std::move(rows)};
}

TCatalogResult TODBCMetaData::SQLTableTypes() {
  TCatalogRows rows;
  for (const std::string& type : ParseQuotedList(kTableTypes)) rows.push_back({{}, {}, {}, type});
  return {mkTables, std::move(rows)};
}

TCatalogResult TODBCMetaData::SQLTables(const TCatalogArguments& arguments, const std::optional<std::string>& types) {
  if (types == "" && !connection_.Settings().EmptyStringsAsNullInMetadata) return {mkTables, {}};
  const std::vector<std::string> wanted = ParseQuotedList(types.value_or(""));
  const std::string_view list = wanted.empty() || wanted[0] == "%" ? kTableTypes : *types;
  return Build(mkTables, arguments, [&](const TNames& names) {
    // Without a database information_schema would only have no rows; SHOW has the server say what is missing. A
    // plain name is just not found: some applications ask for one to learn whether the connection lives.
    const bool isShown = IsOldServer() || (CatalogOrDatabase(names).empty() && TPattern(names.Name).HasWildcards);
    return isShown ? GetOldTables(names, list) : GetTables(names, list);
  });
}

TCatalogRows TODBCMetaData::GetTables(const TNames& names, std::string_view types) {
  const std::string type = "IF(TABLE_TYPE IN ('VIEW', 'SYSTEM VIEW'), TABLE_TYPE, 'TABLE')";
  const std::string catalog = CatalogOrDatabase(names);
  std::string where = query_.Where(
      {{"TABLE_SCHEMA", catalog, names.Catalog.empty() ? coEqual : coLike}, {"TABLE_NAME", names.Name, coLike}});
  rynx::AddCondition(where, "TABLE_TYPE <> 'SEQUENCE'");
  rynx::AddCondition(where, "CAST(" + type + " AS BINARY) IN (" + query_.ParseAndQuoteStr(types) + ")");

  TCatalogRows rows = query_.Ask("SELECT TABLE_SCHEMA, NULL, TABLE_NAME, " + type +
                                 ", TABLE_COMMENT FROM INFORMATION_SCHEMA.TABLES" + where);
  // The tables and views of one catalog come mixed.
  if (TPattern(names.Catalog).HasWildcards)
    SortRows(rows, {3, 0, 2});
  else
    SortRows(rows, {0, 2});
  return rows;
}

}  // namespace odbc
