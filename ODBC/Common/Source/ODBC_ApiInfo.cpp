// SQLGetInfo
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// Whether a value is text or a number depends on the kind of information asked for. That argument
// is not read, and nothing is written to the buffer.
SQLRETURN SQL_API SQLGetInfoW(SQLHDBC handle, SQLUSMALLINT, SQLPOINTER, SQLSMALLINT, SQLSMALLINT*) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLGetInfo(SQLHDBC handle, SQLUSMALLINT, SQLPOINTER, SQLSMALLINT, SQLSMALLINT*) {
  return NotYet<TODBCConnection>(handle);
}
