// SQLFetch, SQLFetchScroll, SQLExtendedFetch, SQLGetData, SQLMoreResults, SQLCloseCursor, SQLFreeStmt, cursor names
#include "Api/ODBC_Call.h"
#include "Handles/ODBC_Connection.h"
#include "Statement/ODBC_Bookmarks.h"

using namespace odbc;

namespace {

// Shared by SQLFetch and SQLFetchScroll. The state is checked before Cursor() is used, so a
// statement that waits for data or has no cursor is turned away first.
SQLRETURN FetchScroll(SQLHSTMT handle, SQLSMALLINT orientation, SQLLEN offset) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    statement.CheckState(kAwaitingData, kNoCursor);
    return statement.Cursor().Fetch(orientation, offset);
  });
}

SQLRETURN NoCursorNames(SQLHSTMT handle) {
  // Throwing inside Call, instead of returning SQL_ERROR directly, gives the refusal a statement
  // to be recorded on: IM001, function not supported by the driver.
  return Call<TODBCStatement>(handle, [](TODBCStatement&) { throw EODBCError(ssIM001); });
}

}  // namespace

SQLRETURN SQL_API SQLFetch(SQLHSTMT handle) {
  // SQL_FETCH_NEXT takes no offset, so the 0 has no effect.
  return FetchScroll(handle, SQL_FETCH_NEXT, 0);
}

SQLRETURN SQL_API SQLFetchScroll(SQLHSTMT handle, SQLSMALLINT orientation, SQLLEN offset) {
  return FetchScroll(handle, orientation, offset);
}

SQLRETURN SQL_API SQLExtendedFetch(SQLHSTMT handle, SQLUSMALLINT orientation, SQLLEN offset, SQLULEN* fetched,
                                   SQLUSMALLINT* statuses) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    statement.CheckState(kAwaitingData, kNoCursor);
    // The row count and the row statuses go to the arguments of this call, which the other two
    // fetch functions do not have.
    return statement.Cursor().ExtendedFetch(static_cast<SQLSMALLINT>(orientation), offset, fetched, statuses);
  });
}

SQLRETURN SQL_API SQLGetData(SQLHSTMT handle, SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER buffer,
                             SQLLEN capacity, SQLLEN* length) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // ssFetching and ssParamDataAvailable are missing from both sets on purpose: they are the two
    // sources of values told apart below.
    statement.CheckState(TStates(ssInactive, ssNeedParamData, ssNeedColumnData),
                         TStates(ssSqlParsed, ssExecuted, ssFetched));
    const bool isOutput = statement.State() == ssParamDataAvailable;
    // Column 0 is the bookmark, which output parameters do not have and which must be switched on
    // for a cursor. Other numbers are held against the IRD: with 3 records, column 3 passes and
    // column 4 gives 07009.
    if (column == 0 ? isOutput || statement.UseBookmarks == ubOff : column > statement.IRD().Count())
      throw EODBCError(ss07009);
    if (!buffer) throw EODBCError(ssHY009);
    // Zero passes, so an application can ask for the length before it provides room.
    if (capacity < 0) throw EODBCError(ssHY090);
    if (column == 0) {
      // The bookmark bypasses Rowset, so its result goes through Check and the return code is then
      // taken from the diagnostics.
      statement.Diagnostics().Check(WriteBookmark(statement.Cursor().CurrentItem(), cType, capacity, buffer, length));
      return statement.Diagnostics().ReturnCode();
    }
    // Output parameters and the current row come in the same form, so a single GetData serves
    // both.
    const rynx::TRowValues values = isOutput ? statement.Execution().Outputs()
                                             : statement.RecordSet().GetRecord(statement.Cursor().CurrentItem());
    return statement.Rowset().GetData(values, column, cType, buffer, capacity, length);
  });
}

SQLRETURN SQL_API SQLMoreResults(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement& statement) { return statement.Execution().MoreResults(); });
}

SQLRETURN SQL_API SQLCloseCursor(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement& statement) {
    // Relies on the order of the state values: those below ssFetching count as having no open
    // cursor. A state added to the enumeration must respect this.
    if (statement.State() < ssFetching) throw EODBCError(ss24000);
    statement.Close();
  });
}

SQLRETURN SQL_API SQLFreeStmt(SQLHSTMT handle, SQLUSMALLINT option) {
  // Dropping destroys the statement, so it goes through Free, as in SQLFreeHandle, and not through
  // Call, which would be working on the very object that disappears.
  if (option == SQL_DROP)
    return Free<TODBCStatement>(handle, [](TODBCStatement* statement) { statement->Connection().Free(statement); });
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    switch (option) {
      case SQL_CLOSE:
        // Unlike SQLCloseCursor, this does not ask for an open cursor, so closing twice raises no
        // 24000 here.
        return statement.Close();
      case SQL_UNBIND:
        // Column bindings live in the application row descriptor, so they are dropped there; the
        // cursor and the text stay.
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
