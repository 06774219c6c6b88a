// Results that the driver makes itself. They are read as those of the server are.
#include "Handles/ODBC_Connection.h"

namespace odbc {
namespace {

// Every text becomes VARCHAR here, even one of length 1.
rynx::TMySQLFieldDesc Describe(const TCatalogColumn& column) {
  rynx::TMySQLFieldDesc field;
  field.Name = field.ActualName = column.Name;
  field.DataType = column.DataType;
  field.DBType = column.DataType == rynx::dtAStr    ? rynx::dbVarchar
                 : column.DataType == rynx::dtInt16 ? rynx::dbSmallint
                                                    : rynx::dbInteger;
  field.Length = column.Length;
  field.ReadOnly = true;
  return field;
}

}  // namespace

void TODBCStatement::OpenRows(std::span<const TCatalogColumn> columns, std::vector<TCatalogRow> rows) {
  rynx::TMySQLFieldDescs fields;
  for (const TCatalogColumn& column : columns) fields.push_back(Describe(column));
  // The store takes its fields from the descriptions now, because the last line moves these away.
  rynx::TMemData data({fields.begin(), fields.end()});
  // The values go in by position, so each row must follow the order of the columns.
  for (const TCatalogRow& row : rows)
    data.AppendRecord(rynx::TRecord(std::vector<rynx::TWireValue>(row.begin(), row.end())));
  OpenRows(std::move(fields), std::move(data));
}

}  // namespace odbc
