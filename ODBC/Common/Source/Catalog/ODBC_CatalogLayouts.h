// The columns that ODBC prescribes for the results of the catalog functions.
#pragma once

#include "Schema/MyCatalogQuery.h"

namespace odbc {

using rynx::TCatalogRow;
using rynx::TCatalogRows;

enum class TMetaDataKind : uint8_t {
  mkSchemas,
  mkTables,
  mkTablePrivileges,
  mkColumnPrivileges,
  mkColumns,
  mkPrimaryKeys,
  mkForeignKeys,
  mkSpecialColumns,
  mkStatistics,
  mkProcedures,
  mkProcedureColumns,
  mkTypeInfo,
};
using enum TMetaDataKind;

std::span<const rynx::TCatalogColumn> LayoutOf(TMetaDataKind kind);

// What a statement opens in place of an answer of the server.
struct TCatalogResult {
  TCatalogResult(TMetaDataKind kind, TCatalogRows rows);

  rynx::TMemData Rows;
  rynx::TMySQLFieldDescs Fields;
};

}  // namespace odbc
