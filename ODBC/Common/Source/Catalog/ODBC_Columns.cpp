// SQLColumns and SQLSpecialColumns.
#include <algorithm>

#include "Catalog/ODBC_ColumnTypes.h"
#include "Catalog/ODBC_MetaData.h"

namespace odbc {

TCatalogResult TODBCMetaData::SQLColumns(const TCatalogArguments& arguments) {
  return Build(mkColumns, arguments, [&](const TNames& names) {
    // Both queries have to put the whole text of the type where DATA_TYPE belongs, since the
    // conversion reads it there.
    TCatalogRows rows = IsOldServer() ? GetOldColumns(names) : GetColumns(names);
    ConvertColumnRows(rows, mkColumns, connection_, version_.Major);
    return rows;
  });
}

TCatalogRows TODBCMetaData::GetColumns(const TNames& names) {
  return ForTables(names.Name, [&](const TFilter& table) {
    // Gives 18 values in the order of the layout; each NULL after the table's name holds a place
    // that the conversion fills. IS_NULLABLE = 'YES' yields 1 or 0, the values of SQL_NULLABLE and
    // SQL_NO_NULLS. The binary cast in the order keeps apart the columns of tables whose names
    // differ only in case.
    return query_.Ask(
        "SELECT TABLE_SCHEMA, NULL, TABLE_NAME, COLUMN_NAME, " + TypeColumnsSQL("COLUMN_TYPE", version_) +
        ", NULL, IS_NULLABLE = 'YES', COLUMN_COMMENT, COLUMN_DEFAULT, NULL, NULL, NULL, ORDINAL_POSITION, "
        "IS_NULLABLE FROM INFORMATION_SCHEMA.COLUMNS" +
        query_.Where({{"TABLE_SCHEMA", names.Catalog}, table, {"COLUMN_NAME", names.Column, coLike}}) +
        " ORDER BY 1, 3, CAST(TABLE_NAME AS BINARY), ORDINAL_POSITION");
  });
}

TCatalogResult TODBCMetaData::SQLSpecialColumns(SQLUSMALLINT identifierType, const TCatalogArguments& arguments,
                                                SQLUSMALLINT nullable) {
  return Build(mkSpecialColumns, arguments, [&](const TNames& names) {
    TCatalogRows rows = IsOldServer() ? GetOldSpecialColumns(names, identifierType)
                                      : GetSpecialColumns(names, identifierType, nullable);
    ConvertColumnRows(rows, mkSpecialColumns, connection_, version_.Major);
    // Has to follow the conversion, which lengthens the 7 values of the newer query to 8. Before
    // that, the last value would be DECIMAL_DIGITS and not PSEUDO_COLUMN. The first one, the kind
    // of the key, has done its work and gives way to the scope.
    for (TCatalogRow& row : rows) {
      row.front() =
          identifierType == SQL_BEST_ROWID ? std::optional(std::to_string(SQL_SCOPE_SESSION)) : std::nullopt;
      row.back() = std::to_string(SQL_PC_NOT_PSEUDO);
    }
    return rows;
  });
}

// The first value of a row is the kind of its key.
TCatalogRows TODBCMetaData::GetSpecialColumns(const TNames& names, SQLUSMALLINT identifierType,
                                              SQLUSMALLINT nullable) {
  std::string where = query_.Where({{"TABLE_SCHEMA", names.Catalog}, {"TABLE_NAME", names.Name}});
  if (nullable == SQL_NO_NULLS) rynx::AddCondition(where, "IS_NULLABLE = 'NO'");
  // Either the columns of primary and unique keys, or those that the server renews at each update.
  // Before 5.1.23 the latter are recognised by their type and default instead of EXTRA.
  rynx::AddCondition(where, identifierType == SQL_BEST_ROWID ? "COLUMN_KEY IN ('PRI', 'UNI')"
                            : version_.IsAtLeast(5, 1, 23)
                                ? "UPPER(EXTRA) LIKE '%ON UPDATE%'"
                                : "DATA_TYPE = 'timestamp' AND COLUMN_DEFAULT = 'CURRENT_TIMESTAMP'");
  TCatalogRows rows = query_.Ask("SELECT COLUMN_KEY, COLUMN_NAME, " + TypeColumnsSQL("COLUMN_TYPE", version_) +
                                 " FROM INFORMATION_SCHEMA.COLUMNS" + where + " ORDER BY ORDINAL_POSITION");
  // A primary key alone identifies the row: of id with PRI and mail with UNI, only id stays.
  // Without one, the columns of unique keys are all kept.
  const auto isPrimary = [](const TCatalogRow& row) { return row.at(0) == "PRI"; };
  if (identifierType == SQL_BEST_ROWID && std::ranges::any_of(rows, isPrimary))
    std::erase_if(rows, std::not_fn(isPrimary));
  return rows;
}

}  // namespace odbc
