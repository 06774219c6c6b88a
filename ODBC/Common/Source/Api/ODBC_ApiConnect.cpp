// SQLConnect, SQLDriverConnect, SQLDisconnect, SQLEndTran
#include "Api/ODBC_Call.h"
#include "Handles/ODBC_DataSource.h"
#include "Handles/ODBC_Environment.h"
#include "Values/ODBC_Text.h"

using namespace odbc;

namespace {

// Later sources win: the connection's attributes come first, then the keywords of the data source,
// then user and password from the call.
SQLRETURN Connect(SQLHDBC handle, TTextIn dataSource, TTextIn user, TTextIn password) {
  return Call<TODBCConnection>(handle, [&](TODBCConnection& connection) {
    TODBCSettings settings = connection.Attributes();
    ReadKeywords(ReadDataSource(dataSource.Read()), settings, connection.Diagnostics());
    // An empty user counts as not given, so "" keeps the name from the data source. The password
    // below is treated alike.
    if (const auto given = user.ReadOptional(); given && !given->empty()) settings.Username = *given;
    if (const auto given = password.ReadOptional(); given && !given->empty()) settings.Password = *given;
    connection.Connect(settings);
  });
}

// Lets the user complete the settings where the application wants that and something is missing. False when the user
// cancelled. Where no dialog can be shown, only SQL_DRIVER_PROMPT insists on one.
bool Complete(TODBCConnection& connection, SQLHWND window, SQLUSMALLINT completion, TODBCSettings& settings) {
  const bool mayAsk = completion == SQL_DRIVER_COMPLETE || completion == SQL_DRIVER_COMPLETE_REQUIRED;
  const bool isComplete = !settings.Username.empty() && !settings.Password.empty();
  // With SQL_DRIVER_COMPLETE a user without a password leads to the dialog, and both together skip
  // it. SQL_DRIVER_NOPROMPT goes on even when both are missing.
  if (completion != SQL_DRIVER_PROMPT && (!mayAsk || isComplete)) return true;
  std::optional<std::string> completed;
  try {
    completed = ShowLoginPrompt(window, WriteConnectionString(settings, connection.Attributes()));
  } catch (const EODBCError&) {
    if (completion == SQL_DRIVER_PROMPT) throw;
    // The settings are unchanged at this point, so the connection is tried with what the
    // application gave.
    return true;
  }
  if (!completed) return false;
  // It holds everything already: the keywords of a data source that it names must not come back.
  settings = connection.Attributes();
  // Read into fresh settings, so that a keyword which the user removed in the dialog does not live
  // on from before.
  ReadKeywords(rynx::ParseConnectionString(*completed), settings, connection.Diagnostics());
  return true;
}

SQLRETURN DriverConnect(SQLHDBC handle, SQLHWND window, TTextIn in, TTextOut out, SQLSMALLINT* outLength,
                        SQLUSMALLINT completion) {
  // The return type is spelled out because the lambda returns both SQL_NO_DATA, a plain int, and
  // the code from the diagnostics.
  return Call<TODBCConnection>(handle, [&](TODBCConnection& connection) -> SQLRETURN {
    TODBCSettings settings = connection.Attributes();
    ReadKeywords(ReadConnectionString(in.Read()), settings, connection.Diagnostics());
    if (!Complete(connection, window, completion, settings)) return SQL_NO_DATA;
    // Written after the dialog, so that the application gets what the user filled in, and before
    // connecting, so that an error here leaves no connection open. The text is therefore also
    // there when Connect fails.
    const TSQLState written = out.Write(WriteConnectionString(settings, connection.Attributes()), outLength);
    if (IsError(written)) throw EODBCError(written);
    // A state that is not an error goes to the diagnostics, and the connection is made all the
    // same.
    connection.Diagnostics().Check(written);
    connection.Connect(settings);
    return connection.Diagnostics().ReturnCode();
  });
}

// Only SQL_COMMIT commits; any other value rolls back.
void EndTransaction(TODBCConnection& connection, SQLSMALLINT completion) {
  if (completion == SQL_COMMIT)
    connection.Engine.Commit(connection.EndTransactionTimeout());
  else
    connection.Engine.Rollback(connection.EndTransactionTimeout());
}

}  // namespace

SQLRETURN SQL_API SQLConnectW(SQLHDBC handle, SQLWCHAR* dataSource, SQLSMALLINT dataSourceLength, SQLWCHAR* user,
                              SQLSMALLINT userLength, SQLWCHAR* password, SQLSMALLINT passwordLength) {
  return Connect(handle, {dataSource, dataSourceLength}, {user, userLength}, {password, passwordLength});
}
SQLRETURN SQL_API SQLConnect(SQLHDBC handle, SQLCHAR* dataSource, SQLSMALLINT dataSourceLength, SQLCHAR* user,
                             SQLSMALLINT userLength, SQLCHAR* password, SQLSMALLINT passwordLength) {
  return Connect(handle, {dataSource, dataSourceLength}, {user, userLength}, {password, passwordLength});
}

SQLRETURN SQL_API SQLDriverConnectW(SQLHDBC handle, SQLHWND window, SQLWCHAR* in, SQLSMALLINT inLength, SQLWCHAR* out,
                                    SQLSMALLINT capacity, SQLSMALLINT* outLength, SQLUSMALLINT completion) {
  return DriverConnect(handle, window, {in, inLength}, {out, capacity}, outLength, completion);
}
SQLRETURN SQL_API SQLDriverConnect(SQLHDBC handle, SQLHWND window, SQLCHAR* in, SQLSMALLINT inLength, SQLCHAR* out,
                                   SQLSMALLINT capacity, SQLSMALLINT* outLength, SQLUSMALLINT completion) {
  return DriverConnect(handle, window, {in, inLength}, {out, capacity}, outLength, completion);
}

SQLRETURN SQL_API SQLDisconnect(SQLHDBC handle) {
  return Call<TODBCConnection>(handle, [](TODBCConnection& connection) {
    // An open transaction is neither committed nor rolled back on the quiet: the application has
    // to end it with SQLEndTran before it can disconnect.
    if (connection.Engine.InTransaction()) throw EODBCError(ss25000);
    connection.Disconnect();
  });
}

SQLRETURN SQL_API SQLEndTran(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT completion) {
  if (type == SQL_HANDLE_DBC)
    return Call<TODBCConnection>(handle, ss25S01,
                                 [&](TODBCConnection& connection) { EndTransaction(connection, completion); });
  // The type tells what class the handle belongs to. For any other type Call is not used, so the
  // application gets the bare return code.
  if (type != SQL_HANDLE_ENV) return SQL_ERROR;
  return Call<TODBCEnvironment>(handle, ss25S01, [&](TODBCEnvironment& environment) {
    environment.Connections.ForEach([&](TODBCConnection& connection) {
      // A connection whose Enter gives nothing is passed over. Otherwise `inside` is held until
      // its transaction has ended.
      if (const auto inside = connection.Enter()) EndTransaction(connection, completion);
    });
  });
}
