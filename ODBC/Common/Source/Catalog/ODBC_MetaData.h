// The catalog functions: from the application's arguments to the rows of the result.
//
// A database of the server is a catalog, and there are no schemas. ODBC_MetaData.cpp prepares the arguments; the
// queries stand in a file for each subject, and those for servers without information_schema in ODBC_OldServers.cpp.
#pragma once

#include <functional>

#include "Catalog/ODBC_CatalogFilter.h"
#include "Catalog/ODBC_CatalogLayouts.h"
#include "Handles/ODBC_Platform.h"

namespace odbc {

class TODBCConnection;

// As the application gave them: nothing for a null pointer, and for what the function does not take.
struct TCatalogArguments {
  std::optional<std::string> Catalog = {};
  std::optional<std::string> Schema = {};
  std::optional<std::string> Name = {};  // of a table or a procedure
  std::optional<std::string> Column = {};
};

// Lives for one call. A name that no object has gives a result without rows; errors of the server pass through.
class TODBCMetaData {
 public:
  // The queries run on the command, and are those for a server of that version.
  TODBCMetaData(TODBCConnection& connection, rynx::TMySQLCommand& command, bool metadataId,
                const rynx::TMySQLVersion& version)
      : connection_(connection), query_(command, metadataId), version_(version) {}

  bool Supports(TMetaDataKind kind) const;

  TCatalogResult SQLGetTypeInfo(SQLSMALLINT dataType);
  TCatalogResult SQLCatalogs();
  TCatalogResult SQLSchemas();
  TCatalogResult SQLTableTypes();
  TCatalogResult SQLTables(const TCatalogArguments& arguments, const std::optional<std::string>& types);
  TCatalogResult SQLColumns(const TCatalogArguments& arguments);
  TCatalogResult SQLSpecialColumns(SQLUSMALLINT identifierType, const TCatalogArguments& arguments,
                                   SQLUSMALLINT nullable);
  TCatalogResult SQLPrimaryKeys(const TCatalogArguments& arguments);
  TCatalogResult SQLForeignKeys(const TCatalogArguments& primary, const TCatalogArguments& foreign);
  TCatalogResult SQLStatistics(const TCatalogArguments& arguments, SQLUSMALLINT unique);
  TCatalogResult SQLTablePrivileges(const TCatalogArguments& arguments);
  TCatalogResult SQLColumnPrivileges(const TCatalogArguments& arguments);
  TCatalogResult SQLProcedures(const TCatalogArguments& arguments);
  TCatalogResult SQLProcedureColumns(const TCatalogArguments& arguments);

 private:
  // Out of their quotes, with the function's defaults for what was left out.
  struct TNames {
    std::string Catalog, Name, Column;
  };
  using TGetRows = std::function<TCatalogRows(const TNames&)>;

  TCatalogResult Build(TMetaDataKind kind, const TCatalogArguments& arguments, const TGetRows& getRows);
  // Nothing where the arguments tell that there are no rows.
  std::optional<TNames> Prepare(TMetaDataKind kind, const TCatalogArguments& arguments) const;
  // Of the catalog in this column and the schema in the next.
  void FillVirtualNames(TCatalogRows& rows, size_t column, const TCatalogArguments& arguments) const;
  // The rows for the tables that fit the pattern. A plain name that none has is tried again in any letter case.
  TCatalogRows ForTables(const std::string& pattern,
                         const std::function<TCatalogRows(const TFilter&)>& getRows) const;
  std::string CatalogOrDatabase(const TNames& names) const;
  bool IsOldServer() const { return version_.Major < 5; }

  TCatalogRows GetTables(const TNames& names, std::string_view types);
  TCatalogRows GetColumns(const TNames& names);
  TCatalogRows GetSpecialColumns(const TNames& names, SQLUSMALLINT identifierType, SQLUSMALLINT nullable);
  TCatalogRows GetPrimaryKeys(const TNames& names);
  TCatalogRows GetForeignKeys(const TNames& primary, const TNames& foreign);
  TCatalogRows GetStatistics(const TNames& names, SQLUSMALLINT unique);
  TCatalogRows GetPrivileges(const TNames& names, const TFilter& table, bool ofColumns);
  TCatalogRows GetProcedures(const TNames& names);
  TCatalogRows GetProcedureColumns(const TNames& names);

  TCatalogRows GetOldTables(const TNames& names, std::string_view types);
  TCatalogRows GetOldColumns(const TNames& names);
  TCatalogRows GetOldSpecialColumns(const TNames& names, SQLUSMALLINT identifierType);
  TCatalogRows GetOldStatistics(const TNames& names);
  TCatalogRows GetOldTablePrivileges(const TNames& names);
  TCatalogRows GetOldProcedures(const TNames& names);

  TODBCConnection& connection_;
  TODBCCatalogQuery query_;
  rynx::TMySQLVersion version_;
};

using TODBCMySQLMetaData = TODBCMetaData;

// By the bytes of these columns; of equal rows one stays.
void SortRows(TCatalogRows& rows, std::initializer_list<size_t> columns);

}  // namespace odbc
