// Where the application stands in a result, and how it moves on.
#pragma once

#include <span>
#include <vector>

#include "Data/Record.h"
#include "Handles/ODBC_Platform.h"

namespace odbc {

class TODBCStatement;

class TODBCCursor {
 public:
  explicit TODBCCursor(TODBCStatement& statement) : statement_(statement) {}

  // Fills one rowset.
  SQLRETURN Fetch();
  // The same as ODBC 2.x knows it: with a rowset size and status values of its own.
  SQLRETURN ExtendedFetch(SQLULEN* fetched, SQLUSMALLINT* statuses);
  void Close() { rowsRead_ = rowsFetched_ = 0; }

  // Empty when there is none.
  std::span<const rynx::TWireValue> CurrentRow() const {
    return rowsFetched_ ? currentRow_ : std::span<const rynx::TWireValue>();
  }
  // The current row's number in the rowset, counted from 1.
  SQLULEN GetPosition() const;
  // Rows of the result that were fetched so far.
  SQLLEN RowCount() const { return static_cast<SQLLEN>(rowsRead_); }

 private:
  SQLRETURN Fetch(SQLULEN rowCount, SQLULEN* fetched, SQLUSMALLINT* statuses);
  void KeepRow(bool withBytes);

  TODBCStatement& statement_;
  // The row that SQLGetData reads, and its bytes where the rowset has more rows.
  std::vector<rynx::TWireValue> currentRow_;
  rynx::TRecord keptRow_;
  SQLULEN rowsRead_ = 0;     // of the result
  SQLULEN rowsFetched_ = 0;  // in the current rowset
};

}  // namespace odbc
