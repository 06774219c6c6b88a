// SQLBindCol, SQLBindParameter
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// The other parameters have no names because none is read; no buffer address is kept here.
SQLRETURN SQL_API SQLBindCol(SQLHSTMT handle, SQLUSMALLINT, SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
  return NotYet<TODBCStatement>(handle);
}

// As with SQLBindCol, the handle alone is passed on.
SQLRETURN SQL_API SQLBindParameter(SQLHSTMT handle, SQLUSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLULEN,
                                   SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
  return NotYet<TODBCStatement>(handle);
}
