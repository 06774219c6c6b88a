// SQLSetPos, SQLBulkOperations
#include "Api/ODBC_Call.h"
#include "Handles/ODBC_Connection.h"
#include "Statement/ODBC_Positioned.h"

using namespace odbc;

// Rows are never locked.
SQLRETURN SQL_API SQLSetPos(SQLHSTMT handle, SQLSETPOSIROW row, SQLUSMALLINT operation, SQLUSMALLINT) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // Tested first, so that a call out of sequence gets HY010 and not the cursor error below.
    if (statement.State() == ssInactive || kAwaitingData.Has(statement.State())) throw EODBCError(ssHY010);
    // Positioned work needs a current rowset, which ssFetching stands for; the remaining states
    // give 24000.
    if (statement.State() != ssFetching) throw EODBCError(ss24000);
    return statement.Positioned().SetPos(row, operation);
  });
}

SQLRETURN SQL_API SQLBulkOperations(SQLHSTMT handle, SQLSMALLINT operation) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // The same condition as for the fetch functions, less strict than the one in SQLSetPos.
    statement.CheckState(kAwaitingData, kNoCursor);
    return statement.Positioned().BulkOperations(operation);
  });
}
