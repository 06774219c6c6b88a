// SQLConnect, SQLDriverConnect, SQLDisconnect, SQLEndTran
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// Text would come as UTF-16 here and as 8-bit characters in the function below. Neither reads it,
// so both make the same call.
SQLRETURN SQL_API SQLConnectW(SQLHDBC handle, SQLWCHAR*, SQLSMALLINT, SQLWCHAR*, SQLSMALLINT, SQLWCHAR*,
                              SQLSMALLINT) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLConnect(SQLHDBC handle, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT) {
  return NotYet<TODBCConnection>(handle);
}

// The window, the completion mode and the texts are not read, and the output buffer and its length
// stay as the caller left them.
SQLRETURN SQL_API SQLDriverConnectW(SQLHDBC handle, SQLHWND, SQLWCHAR*, SQLSMALLINT, SQLWCHAR*, SQLSMALLINT,
                                    SQLSMALLINT*, SQLUSMALLINT) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLDriverConnect(SQLHDBC handle, SQLHWND, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT,
                                   SQLSMALLINT*, SQLUSMALLINT) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLDisconnect(SQLHDBC handle) {
  return NotYet<TODBCConnection>(handle);
}

// The handle comes second here, after its type, and is passed on as a connection's.
SQLRETURN SQL_API SQLEndTran(SQLSMALLINT, SQLHANDLE handle, SQLSMALLINT) {
  return NotYet<TODBCConnection>(handle);
}
