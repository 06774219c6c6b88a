#include "Statement/ODBC_Cursor.h"

#include "Handles/ODBC_Connection.h"

namespace odbc {

SQLRETURN TODBCCursor::Fetch() {
  if (!statement_.Rowset().PlanColumns()) return SQL_ERROR;
  return Fetch(statement_.ARD().ArraySize, statement_.IRD().RowsProcessedPtr, statement_.IRD().ArrayStatusPtr);
}

SQLRETURN TODBCCursor::ExtendedFetch(SQLULEN* fetched, SQLUSMALLINT* statuses) {
  if (!statement_.Rowset().PlanColumns()) return SQL_ERROR;
  const SQLRETURN result = Fetch(statement_.ARD().RowsetSize, fetched, statuses);
  if (statuses) std::replace(statuses, statuses + rowsFetched_, SQL_ROW_SUCCESS_WITH_INFO, SQL_ROW_SUCCESS);
  if (!statement_.Diagnostics().HasError()) return result;
  // Errors in rows never fail the call.
  statement_.Diagnostics().Add(ss01S01);
  return SQL_SUCCESS_WITH_INFO;
}

SQLRETURN TODBCCursor::Fetch(SQLULEN rowCount, SQLULEN* fetched, SQLUSMALLINT* statuses) {
  rowCount = std::max<SQLULEN>(1, rowCount);  // a rowset without rows would look like the end of the result
  TODBCRowset& rowset = statement_.Rowset();
  SQLULEN rowsInError = 0;
  rowset.LeaveRow();
  rowsFetched_ = 0;

  for (; rowsFetched_ < rowCount; ++rowsFetched_) {
    if ((statement_.MaxRows && rowsRead_ >= statement_.MaxRows) || !statement_.Command().Fetch()) break;
    ++rowsRead_;
    if (rowsFetched_ == 0) KeepRow(rowCount > 1);
    const SQLUSMALLINT status =
        statement_.RetrieveData ? rowset.ConvertRow(statement_.Command().Row(), rowsFetched_) : SQL_ROW_SUCCESS;
    if (status == SQL_ROW_ERROR) ++rowsInError;
    if (statuses) statuses[rowsFetched_] = status;
  }
  if (statuses) std::fill(statuses + rowsFetched_, statuses + rowCount, SQL_ROW_NOROW);
  if (fetched) *fetched = rowsFetched_;

  if (rowsFetched_ == 0) {
    statement_.SetState(ssFetched);
    return SQL_NO_DATA;
  }
  if (rowsInError == rowsFetched_) return SQL_ERROR;
  return rowsInError ? SQL_SUCCESS_WITH_INFO : statement_.Diagnostics().ReturnCode();
}

// SQLGetData reads the first row of the rowset, which the next rows would push out of the way.
void TODBCCursor::KeepRow(bool withBytes) {
  const auto row = statement_.Command().Row();
  if (withBytes) {
    keptRow_ = rynx::TRecord(row);
    currentRow_ = keptRow_.Values();
  } else {
    currentRow_.assign(row.begin(), row.end());
  }
}

SQLULEN TODBCCursor::GetPosition() const {
  if (rowsFetched_ == 0) throw EODBCError(ss24000);
  return 1;
}

}  // namespace odbc
