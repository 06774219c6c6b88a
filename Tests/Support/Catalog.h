// Calls of the catalog functions, and their results in a form that tests can write down.
#pragma once

#include "Support/Client.h"

// The two arguments for a name, which may be a null pointer.
#define NAME(text) reinterpret_cast<SQLCHAR*>(const_cast<char*>(static_cast<const char*>(text))), SQL_NTS

// These columns of the rows, counted from 1, as in "a|1 b|NULL"; all of them when none is named.
inline std::string Show(const TTextRows& rows, std::vector<size_t> columns = {}) {
  for (size_t i = 1, count = columns.empty() && !rows.empty() ? rows[0].size() : 0; i <= count; ++i)
    columns.push_back(i);
  std::string text;
  for (const TTextRow& row : rows) {
    if (&row != rows.data()) text += ' ';
    for (const size_t& column : columns) text += (&column == columns.data() ? "" : "|") + row.at(column - 1);
  }
  return text;
}

// Each function throws what its call reports. Schemas are null pointers.
struct TCatalog : TStatement {
  using TStatement::TStatement;
  using TName = const char*;

  TTextRows RowsOf(SQLRETURN code) const {
    Check(code);
    const TTextRows rows = Rows();
    SQLFreeStmt(Handle(), SQL_CLOSE);
    return rows;
  }

  TTextRows Tables(TName catalog, TName table = nullptr, TName types = nullptr, TName schema = nullptr) const {
    return RowsOf(SQLTables(Handle(), NAME(catalog), NAME(schema), NAME(table), NAME(types)));
  }
  TTextRows Columns(TName catalog, TName table, TName column = nullptr, TName schema = nullptr) const {
    return RowsOf(SQLColumns(Handle(), NAME(catalog), NAME(schema), NAME(table), NAME(column)));
  }
  TTextRows SpecialColumns(SQLUSMALLINT type, TName catalog, TName table,
                           SQLUSMALLINT nullable = SQL_NULLABLE) const {
    return RowsOf(
        SQLSpecialColumns(Handle(), type, NAME(catalog), nullptr, 0, NAME(table), SQL_SCOPE_CURROW, nullable));
  }
  TTextRows PrimaryKeys(TName catalog, TName table) const {
    return RowsOf(SQLPrimaryKeys(Handle(), NAME(catalog), nullptr, 0, NAME(table)));
  }
  TTextRows ForeignKeys(TName pkCatalog, TName pkTable, TName fkCatalog, TName fkTable) const {
    return RowsOf(SQLForeignKeys(Handle(), NAME(pkCatalog), nullptr, 0, NAME(pkTable), NAME(fkCatalog), nullptr, 0,
                                 NAME(fkTable)));
  }
  TTextRows Statistics(TName catalog, TName table, SQLUSMALLINT unique = SQL_INDEX_ALL) const {
    return RowsOf(SQLStatistics(Handle(), NAME(catalog), nullptr, 0, NAME(table), unique, SQL_QUICK));
  }
  TTextRows TablePrivileges(TName catalog, TName table) const {
    return RowsOf(SQLTablePrivileges(Handle(), NAME(catalog), nullptr, 0, NAME(table)));
  }
  TTextRows ColumnPrivileges(TName catalog, TName table, TName column = nullptr) const {
    return RowsOf(SQLColumnPrivileges(Handle(), NAME(catalog), nullptr, 0, NAME(table), NAME(column)));
  }
  TTextRows Procedures(TName catalog, TName procedure = nullptr) const {
    return RowsOf(SQLProcedures(Handle(), NAME(catalog), nullptr, 0, NAME(procedure)));
  }
  TTextRows ProcedureColumns(TName catalog, TName procedure, TName column = nullptr) const {
    return RowsOf(SQLProcedureColumns(Handle(), NAME(catalog), nullptr, 0, NAME(procedure), NAME(column)));
  }
};
