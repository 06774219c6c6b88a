// SQLFetch, SQLFetchScroll, SQLExtendedFetch, SQLGetData, SQLMoreResults, SQLCloseCursor, SQLFreeStmt, cursor names
#include "Api/ODBC_Call.h"
#include "Handles/ODBC_Connection.h"

using namespace odbc;

namespace {

constexpr TStates kNoCursor(ssInactive, ssSqlParsed, ssPrepared, ssBoundParams, ssExecuted);

// All cursors go forward only.
void CheckFetch(const TODBCStatement& statement, SQLSMALLINT orientation) {
  statement.CheckState(kAwaitingData, kNoCursor);
  if (orientation != SQL_FETCH_NEXT) throw EODBCError(ssHY106);
}

SQLRETURN NoCursorNames(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement&) { throw EODBCError(ssIM001); });
}

}  // namespace

SQLRETURN SQL_API SQLFetch(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement& statement) {
    CheckFetch(statement, SQL_FETCH_NEXT);
    return statement.Cursor().Fetch();
  });
}

SQLRETURN SQL_API SQLFetchScroll(SQLHSTMT handle, SQLSMALLINT orientation, SQLLEN) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    CheckFetch(statement, orientation);
    return statement.Cursor().Fetch();
  });
}

SQLRETURN SQL_API SQLExtendedFetch(SQLHSTMT handle, SQLUSMALLINT orientation, SQLLEN, SQLULEN* fetched,
                                   SQLUSMALLINT* statuses) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    CheckFetch(statement, static_cast<SQLSMALLINT>(orientation));
    return statement.Cursor().ExtendedFetch(fetched, statuses);
  });
}

SQLRETURN SQL_API SQLGetData(SQLHSTMT handle, SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER buffer,
                             SQLLEN capacity, SQLLEN* length) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    statement.CheckState(TStates(ssInactive, ssNeedParamData, ssNeedColumnData),
                         TStates(ssSqlParsed, ssPrepared, ssBoundParams, ssExecuted, ssBoundColumns, ssFetched));
    const auto values =
        statement.State() == ssParamDataAvailable ? statement.Execution().Outputs() : statement.Cursor().CurrentRow();
    return statement.Rowset().GetData(values, column, cType, buffer, capacity, length);
  });
}

SQLRETURN SQL_API SQLMoreResults(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement& statement) { return statement.Execution().MoreResults(); });
}

SQLRETURN SQL_API SQLCloseCursor(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement& statement) {
    if (statement.State() < ssFetching) throw EODBCError(ss24000);
    statement.Close();
  });
}

SQLRETURN SQL_API SQLFreeStmt(SQLHSTMT handle, SQLUSMALLINT option) {
  if (option == SQL_DROP)
    return Free<TODBCStatement>(
        handle, [](TODBCStatement* statement) { statement->Connection().Statements.Free(statement); });
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    switch (option) {
      case SQL_CLOSE:
        return statement.Close();
      case SQL_UNBIND:
        return statement.ARD().UnbindAll();
      case SQL_RESET_PARAMS:
        return statement.ResetParameters();
      default:
        throw EODBCError(ssHY092);
    }
  });
}

SQLRETURN SQL_API SQLGetCursorNameW(SQLHSTMT handle, SQLWCHAR*, SQLSMALLINT, SQLSMALLINT*) {
  return NoCursorNames(handle);
}
SQLRETURN SQL_API SQLGetCursorName(SQLHSTMT handle, SQLCHAR*, SQLSMALLINT, SQLSMALLINT*) {
  return NoCursorNames(handle);
}
SQLRETURN SQL_API SQLSetCursorNameW(SQLHSTMT handle, SQLWCHAR*, SQLSMALLINT) {
  return NoCursorNames(handle);
}
SQLRETURN SQL_API SQLSetCursorName(SQLHSTMT handle, SQLCHAR*, SQLSMALLINT) {
  return NoCursorNames(handle);
}
