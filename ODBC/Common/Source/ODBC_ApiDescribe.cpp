// SQLNumResultCols, SQLDescribeCol, SQLColAttribute, SQLDescribeParam
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// The count behind the pointer is not written, so a caller has to go by the return code.
SQLRETURN SQL_API SQLNumResultCols(SQLHSTMT handle, SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

// The name buffer and the output pointers stay untouched, in this function and in its 8-bit twin.
SQLRETURN SQL_API SQLDescribeColW(SQLHSTMT handle, SQLUSMALLINT, SQLWCHAR*, SQLSMALLINT, SQLSMALLINT*, SQLSMALLINT*,
                                  SQLULEN*, SQLSMALLINT*, SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLDescribeCol(SQLHSTMT handle, SQLUSMALLINT, SQLCHAR*, SQLSMALLINT, SQLSMALLINT*, SQLSMALLINT*,
                                 SQLULEN*, SQLSMALLINT*, SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

// ODBC returns a column's attribute as text through the buffer or as a number through the last
// pointer. That number is an SQLLEN, 8 bytes wide on this platform.
SQLRETURN SQL_API SQLColAttributeW(SQLHSTMT handle, SQLUSMALLINT, SQLUSMALLINT, SQLPOINTER, SQLSMALLINT, SQLSMALLINT*,
                                   SQLLEN*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLColAttribute(SQLHSTMT handle, SQLUSMALLINT, SQLUSMALLINT, SQLPOINTER, SQLSMALLINT, SQLSMALLINT*,
                                  SQLLEN*) {
  return NotYet<TODBCStatement>(handle);
}

// Takes a statement handle like the column functions above; the parameter's number is not read.
SQLRETURN SQL_API SQLDescribeParam(SQLHSTMT handle, SQLUSMALLINT, SQLSMALLINT*, SQLULEN*, SQLSMALLINT*,
                                   SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}
