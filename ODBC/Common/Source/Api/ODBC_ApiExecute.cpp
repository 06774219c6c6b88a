// SQLPrepare, SQLExecute, SQLExecDirect, SQLNativeSql, SQLParamData, SQLPutData, SQLNumParams, SQLRowCount, SQLCancel
#include "Api/ODBC_Call.h"
#include "Handles/ODBC_Connection.h"
#include "Statement/ODBC_Positioned.h"
#include "Values/ODBC_Text.h"

using namespace odbc;

namespace {

// Stands for an empty group in CheckState, whose two sets name the states in which a call is
// refused.
constexpr TStates kNone;
// A new text must not replace the one whose cursor is still open, so these states refuse SetSQL.
constexpr TStates kCursorOpen(ssFetching, ssNeedColumnData, ssFetched);

// First step of both SQLPrepare and SQLExecDirect. The state is checked before the text is read,
// so a refused call leaves the statement's SQL as it was. Read stands outside the try block, so
// its failures are not turned into 42000.
void SetSQL(TODBCStatement& statement, TTextIn text) {
  statement.CheckState(kNone, kCursorOpen);
  std::string sql = text.Read();
  try {
    statement.SetSQL(std::move(sql));
  } catch (const EODBCError&) {
    // An EODBCError already carries its own SQLSTATE; caught first, it cannot be replaced by the
    // 42000 of the next handler.
    throw;
  } catch (const std::exception&) {
    throw EODBCError(ss42000);
  }
}

// Stops once the text is set; running it is left to SQLExecute.
SQLRETURN Prepare(SQLHSTMT handle, TTextIn text) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) { SetSQL(statement, text); });
}

SQLRETURN ExecDirect(SQLHSTMT handle, TTextIn text) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // If the text is refused, the exception leaves the lambda and nothing is executed.
    SetSQL(statement, text);
    return statement.Execution().Execute(false);
  });
}

// Escape clauses are translated where a statement runs; the application gets its text back.
SQLRETURN NativeSql(SQLHDBC handle, TTextIn in, TTextOut out, SQLINTEGER* length) {
  // The connection serves for its diagnostics alone here: the text goes straight from input to
  // output, with no call to the server.
  return Call<TODBCConnection>(
      handle, [&](TODBCConnection& connection) { connection.Diagnostics().Check(out.Write(in.Read(), length)); });
}

}  // namespace

SQLRETURN SQL_API SQLPrepareW(SQLHSTMT handle, SQLWCHAR* text, SQLINTEGER length) {
  return Prepare(handle, {text, length});
}
SQLRETURN SQL_API SQLPrepare(SQLHSTMT handle, SQLCHAR* text, SQLINTEGER length) {
  return Prepare(handle, {text, length});
}

SQLRETURN SQL_API SQLExecDirectW(SQLHSTMT handle, SQLWCHAR* text, SQLINTEGER length) {
  return ExecDirect(handle, {text, length});
}
SQLRETURN SQL_API SQLExecDirect(SQLHSTMT handle, SQLCHAR* text, SQLINTEGER length) {
  return ExecDirect(handle, {text, length});
}

SQLRETURN SQL_API SQLExecute(SQLHSTMT handle) {
  return Call<TODBCStatement>(handle, [](TODBCStatement& statement) {
    // ssSqlParsed and ssExecuted are in neither set, so a prepared statement can run again without
    // another SQLPrepare, provided that its cursor was closed.
    statement.CheckState(TStates(ssInactive, ssNeedParamData, ssParamDataAvailable, ssNeedColumnData),
                         TStates(ssFetching, ssFetched));
    return statement.Execution().Execute(true);
  });
}

SQLRETURN SQL_API SQLNativeSqlW(SQLHDBC handle, SQLWCHAR* in, SQLINTEGER inLength, SQLWCHAR* out, SQLINTEGER capacity,
                                SQLINTEGER* length) {
  return NativeSql(handle, {in, inLength}, {out, capacity}, length);
}
SQLRETURN SQL_API SQLNativeSql(SQLHDBC handle, SQLCHAR* in, SQLINTEGER inLength, SQLCHAR* out, SQLINTEGER capacity,
                               SQLINTEGER* length) {
  return NativeSql(handle, {in, inLength}, {out, capacity}, length);
}

SQLRETURN SQL_API SQLParamData(SQLHSTMT handle, SQLPOINTER* token) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // Without an exchange of data in progress there is no next value to name, hence the sequence
    // error HY010.
    if (!kAwaitingData.Has(statement.State())) throw EODBCError(ssHY010);
    // Two exchanges share this function. The state tells them apart: ssNeedColumnData belongs to
    // column values of a positioned operation, the others to parameters of an execution.
    if (statement.State() == ssNeedColumnData) return statement.Positioned().ParamData(token);
    return statement.Execution().ParamData(token);
  });
}

SQLRETURN SQL_API SQLPutData(SQLHSTMT handle, SQLPOINTER data, SQLLEN length) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    if (statement.State() == ssNeedColumnData) return statement.Positioned().PutData(data, length);
    // ssParamDataAvailable ends here as well: in that state values flow to the application,
    // through SQLGetData.
    if (statement.State() != ssNeedParamData) throw EODBCError(ssHY010);
    statement.Execution().PutData(data, length);
  });
}

SQLRETURN SQL_API SQLNumParams(SQLHSTMT handle, SQLSMALLINT* count) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // The count needs a text and no execution, so ssInactive is the one state refused.
    statement.CheckState(TStates(ssInactive), kNone);
    Answer(count, statement.ParameterCount());
  });
}

SQLRETURN SQL_API SQLRowCount(SQLHSTMT handle, SQLLEN* count) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // A statement that is merely prepared has no count yet and gets HY010.
    if (!TStates(ssExecuted, ssFetching, ssFetched).Has(statement.State())) throw EODBCError(ssHY010);
    Answer(count, statement.RowCount);
  });
}

// Stands outside the frame of Call: another thread may be inside the statement and own its records.
SQLRETURN SQL_API SQLCancel(SQLHSTMT handle) {
  const TCancelling cancelling(handle, SQL_HANDLE_STMT);
  auto* const statement = static_cast<TODBCStatement*>(cancelling.Object());
  // Without an object there is nothing to hold a diagnostic record, so the return code is the
  // whole answer.
  if (!statement) return SQL_INVALID_HANDLE;
  try {
    // Work running in another thread is interrupted, while a statement with nobody inside is reset
    // from its waiting state by CancelIdle. In a place that is neither of the two, nothing is done
    // and the call still succeeds.
    if (cancelling.Place() == TPresence::cpBesideWork) statement->Break();
    if (cancelling.Place() == TPresence::cpAlone) statement->CancelIdle();
    return SQL_SUCCESS;
  } catch (const std::exception&) {
    // Exceptions must not cross the C interface. The failure is told by the code alone, without a
    // record.
    return SQL_ERROR;
  }
}
