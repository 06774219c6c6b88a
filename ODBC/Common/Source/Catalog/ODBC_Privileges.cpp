// SQLTablePrivileges and SQLColumnPrivileges.
//
// The server lists what was granted for a table or a column, not what a user may do with it by grants for a database
// or for everything. So a table or column without a grant to the current user is taken to allow that user all.
#include <set>

#include "Catalog/ODBC_MetaData.h"
#include "Engine/MyDialect.h"

namespace odbc {
namespace {

// Of 'name'@'host' and of name@host.
std::string UserOf(const std::string& account) {
  const std::string name = account.substr(0, account.rfind('@'));
  return name.starts_with('\'') ? rynx::UnquoteName(name) : name;
}

}  // namespace

TCatalogResult TODBCMetaData::SQLTablePrivileges(const TCatalogArguments& arguments) {
  return Build(mkTablePrivileges, arguments, [&](const TNames& names) {
    TCatalogRows rows =
        IsOldServer()
            ? GetOldTablePrivileges(names)
            : ForTables(names.Name, [&](const TFilter& table) { return GetPrivileges(names, table, false); });
    SortRows(rows, {0, 2, 5, 4});
    return rows;
  });
}

TCatalogResult TODBCMetaData::SQLColumnPrivileges(const TCatalogArguments& arguments) {
  return Build(mkColumnPrivileges, arguments, [&](const TNames& names) {
    TCatalogRows rows = GetPrivileges(names, {"TABLE_NAME", names.Name}, true);
    SortRows(rows, {0, 2, 3, 6, 5});
    return rows;
  });
}

TCatalogRows TODBCMetaData::GetPrivileges(const TNames& names, const TFilter& table, bool ofColumns) {
  const std::string select =
      ofColumns ? "SELECT TABLE_SCHEMA, NULL, TABLE_NAME, COLUMN_NAME, " : "SELECT TABLE_SCHEMA, NULL, TABLE_NAME, ";
  const size_t nameCount = ofColumns ? 4 : 3;
  const std::string where =
      query_.Where({{"TABLE_SCHEMA", CatalogOrDatabase(names)}, table, {"COLUMN_NAME", names.Column, coLike}});

  // The server does not say who has granted.
  TCatalogRows rows = query_.Ask(select + "'root', GRANTEE, PRIVILEGE_TYPE, IS_GRANTABLE FROM INFORMATION_SCHEMA." +
                                 (ofColumns ? "COLUMN_PRIVILEGES" : "TABLE_PRIVILEGES") + where);
  std::set<TCatalogRow> granted;  // what, by whom, to whom
  for (TCatalogRow& row : rows) {
    row.at(nameCount + 1) = UserOf(row.Text(nameCount + 1));
    granted.emplace(row.begin(), row.begin() + nameCount + 2);
  }

  for (TCatalogRow& object : query_.Ask(select + "'root', CURRENT_USER() FROM INFORMATION_SCHEMA." +
                                        (ofColumns ? "COLUMNS" : "TABLES") + where)) {
    object.at(nameCount + 1) = UserOf(object.Text(nameCount + 1));
    if (granted.contains(object)) continue;
    for (const char* privilege : {"DELETE", "INSERT", "REFERENCES", "SELECT", "UPDATE"}) {
      TCatalogRow& row = rows.emplace_back(object);
      row.insert(row.end(), {privilege, "NO"});
    }
  }
  return rows;
}

}  // namespace odbc
