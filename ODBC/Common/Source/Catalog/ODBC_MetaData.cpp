#include "Catalog/ODBC_MetaData.h"

#include <algorithm>

#include "Base/Text.h"
#include "Engine/MyDialect.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_TypeInfo.h"

namespace odbc {
namespace {

// The functions whose table or procedure is a pattern. The others are about one table.
bool Searches(TMetaDataKind kind) {
  return kind == mkTables || kind == mkTablePrivileges || kind == mkColumns || kind == mkProcedures ||
         kind == mkProcedureColumns;
}

// Without a catalog and a current database these find nothing, or fail. The others look into the server's own.
bool NeedsDatabase(TMetaDataKind kind) {
  return kind == mkTables || kind == mkColumnPrivileges || kind == mkForeignKeys;
}

// A table's name may begin with a blank. The other functions find such a table only by its name in quotes.
bool KeepsLeadingBlanks(TMetaDataKind kind) {
  return kind == mkTables || kind == mkPrimaryKeys;
}

std::string NameOf(const std::optional<std::string>& argument, std::string_view otherwise = {},
                   bool keepsLeadingBlanks = false) {
  if (!argument) return std::string(otherwise);
  const std::string_view text =
      keepsLeadingBlanks ? kelvorn::RightTrimmedString<char>(*argument) : kelvorn::Trim(*argument);
  return text.empty() ? std::string(otherwise) : rynx::UnquoteName(text);
}

// The server's names have no characters of four bytes, and it takes the question for one as an error.
bool CanBeName(std::string_view text) {
  return kelvorn::Utf16Units(text) == kelvorn::CountCharacters(text) && text.find('\0') == text.npos;
}

bool FitsVirtualName(std::string_view name) {
  return name.empty() || name == "%" || kelvorn::EqualsNoCase(name, kVirtualName);
}

}  // namespace

bool TODBCMetaData::Supports(TMetaDataKind kind) const {
  const TODBCCapabilities& server = connection_.Capabilities;
  if (kind == mkSchemas) return server.IsSchemaSupported || server.IsVirtualSchemaRequired;
  if (kind == mkProcedures || kind == mkProcedureColumns) return server.IsProceduresSupported;
  return true;
}

std::optional<TODBCMetaData::TNames> TODBCMetaData::Prepare(TMetaDataKind kind,
                                                            const TCatalogArguments& arguments) const {
  if (!Supports(kind)) return std::nullopt;
  const TODBCCapabilities& server = connection_.Capabilities;
  if (!connection_.Settings().EmptyStringsAsNullInMetadata) {
    // Of the two tables of a foreign key one may be left empty, and its catalog with it.
    const bool isLeftOut = kind == mkForeignKeys && arguments.Name == "";
    if (arguments.Catalog == "" && (server.IsCatalogSupported || Searches(kind)) && !isLeftOut) return std::nullopt;
    if (arguments.Schema == "" && (server.IsSchemaSupported || Searches(kind))) return std::nullopt;
    if ((arguments.Name == "" && !isLeftOut) || arguments.Column == "") return std::nullopt;
  }

  TNames names{NameOf(arguments.Catalog), NameOf(arguments.Name, Searches(kind) ? "%" : "", KeepsLeadingBlanks(kind)),
               NameOf(arguments.Column, "%")};
  if (!CanBeName(names.Catalog) || !CanBeName(names.Name) || !CanBeName(names.Column)) return std::nullopt;
  if (server.IsVirtualSchemaRequired && !FitsVirtualName(NameOf(arguments.Schema))) return std::nullopt;
  if (server.IsVirtualCatalogRequired && !names.Catalog.empty()) {
    if (!FitsVirtualName(names.Catalog)) return std::nullopt;
    names.Catalog = kVirtualName;
  }
  if (names.Catalog.empty() && !NeedsDatabase(kind)) names.Catalog = connection_.CurrentCatalog();
  return names;
}

TCatalogResult TODBCMetaData::Build(TMetaDataKind kind, const TCatalogArguments& arguments, const TGetRows& getRows) {
  const std::optional<TNames> names = Prepare(kind, arguments);
  TCatalogRows rows = names ? getRows(*names) : TCatalogRows();
  if (kind != mkSpecialColumns) FillVirtualNames(rows, 0, arguments);
  return {kind, std::move(rows)};
}

void TODBCMetaData::FillVirtualNames(TCatalogRows& rows, size_t column, const TCatalogArguments& arguments) const {
  const auto fill = [&](size_t index, const std::optional<std::string>& argument) {
    // Management Studio wants to see no name that it has not asked for.
    if (NameOf(argument).empty() && connection_.IsClient(caMicrosoftSMS)) return;
    for (TCatalogRow& row : rows) row.at(index) = kVirtualName;
  };
  if (connection_.Capabilities.IsVirtualCatalogRequired) fill(column, arguments.Catalog);
  if (connection_.Capabilities.IsVirtualSchemaRequired) fill(column + 1, arguments.Schema);
}

TCatalogRows TODBCMetaData::ForTables(const std::string& pattern,
                                      const std::function<TCatalogRows(const TFilter&)>& getRows) const {
  const TPattern parsed(pattern);
  if (parsed.HasWildcards || query_.MetadataID) return getRows({"TABLE_NAME", pattern, coLike});
  TCatalogRows rows = getRows({"TABLE_NAME", parsed.Name, coEqual});
  if (!rows.empty()) return rows;
  return getRows({"TABLE_NAME", parsed.Name, coAnyCase});
}

std::string TODBCMetaData::CatalogOrDatabase(const TNames& names) const {
  return names.Catalog.empty() ? connection_.Engine.Database() : names.Catalog;
}

TCatalogResult TODBCMetaData::SQLGetTypeInfo(SQLSMALLINT dataType) {
  return {mkTypeInfo, TypeInfoRows(dataType, connection_.Behavior())};
}

void SortRows(TCatalogRows& rows, std::initializer_list<size_t> columns) {
  std::sort(rows.begin(), rows.end(), [columns](const TCatalogRow& a, const TCatalogRow& b) {
    for (const size_t column : columns)
      if (a.at(column) != b.at(column)) return a[column] < b[column];
    return a < b;
  });
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
}

}  // namespace odbc
