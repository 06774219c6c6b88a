// SQLTablePrivileges and SQLColumnPrivileges.
//
// The server lists what was granted for a table or a column, not what a user may do with it by grants for a database
// or for everything. So a table or column without a grant to the current user is taken to allow that user all.
#include <map>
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

// Who has granted, by table and account. Only the grant tables say so, which most users may not read.
using TGrantors = std::map<std::pair<std::string, std::string>, std::string>;
TGrantors FindGrantors(TODBCCatalogQuery& query, const std::string& database) {
  constexpr int32_t kNotReadable[] = {1142, 1143, 1146};  // denied as a whole or in part, or no such table
  TGrantors grantors;
  for (const rynx::TCatalogRow& row :
       query.Ask("SELECT Table_name, CONCAT('''', User, '''@''', Host, ''''), Grantor FROM mysql.tables_priv" +
                     query.Where({{"Db", database}}),
                 kNotReadable))
    if (!row.Text(2).empty()) grantors[{row.Text(0), row.Text(1)}] = row.Text(2);
  return grantors;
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

  TCatalogRows rows = query_.Ask(select + "'root', GRANTEE, PRIVILEGE_TYPE, IS_GRANTABLE FROM INFORMATION_SCHEMA." +
                                 (ofColumns ? "COLUMN_PRIVILEGES" : "TABLE_PRIVILEGES") + where);
  const TGrantors grantors = rows.empty() ? TGrantors() : FindGrantors(query_, CatalogOrDatabase(names));
  std::set<TCatalogRow> granted;  // what, and to whom
  for (TCatalogRow& row : rows) {
    const auto grantor = grantors.find({row.Text(2), row.Text(nameCount + 1)});
    row.at(nameCount + 1) = UserOf(row.Text(nameCount + 1));
    granted.emplace(row.begin(), row.begin() + nameCount + 2);
    if (grantor != grantors.end()) row.at(nameCount) = grantor->second;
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
