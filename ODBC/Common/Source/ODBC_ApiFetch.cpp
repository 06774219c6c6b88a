// SQLFetch, SQLFetchScroll, SQLExtendedFetch, SQLGetData, SQLMoreResults, SQLCloseCursor, SQLFreeStmt, cursor names
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// Takes the same way as SQLFetchScroll below, whose orientation and offset are not read.
SQLRETURN SQL_API SQLFetch(SQLHSTMT handle) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLFetchScroll(SQLHSTMT handle, SQLSMALLINT, SQLLEN) {
  return NotYet<TODBCStatement>(handle);
}

// This older form gets the row count and the status array as arguments, where SQLFetchScroll finds
// them in statement attributes. Neither is written here.
SQLRETURN SQL_API SQLExtendedFetch(SQLHSTMT handle, SQLUSMALLINT, SQLLEN, SQLULEN*, SQLUSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

// The buffer and the length stay as the caller left them.
SQLRETURN SQL_API SQLGetData(SQLHSTMT handle, SQLUSMALLINT, SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLMoreResults(SQLHSTMT handle) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLCloseCursor(SQLHSTMT handle) {
  return NotYet<TODBCStatement>(handle);
}

// The option is not read, so closing the cursor, unbinding columns and resetting parameters all
// take the same way.
SQLRETURN SQL_API SQLFreeStmt(SQLHSTMT handle, SQLUSMALLINT) {
  return NotYet<TODBCStatement>(handle);
}

// The name buffer and its length are not written, here or in the 8-bit twin.
SQLRETURN SQL_API SQLGetCursorNameW(SQLHSTMT handle, SQLWCHAR*, SQLSMALLINT, SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLGetCursorName(SQLHSTMT handle, SQLCHAR*, SQLSMALLINT, SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLSetCursorNameW(SQLHSTMT handle, SQLWCHAR*, SQLSMALLINT) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLSetCursorName(SQLHSTMT handle, SQLCHAR*, SQLSMALLINT) {
  return NotYet<TODBCStatement>(handle);
}
