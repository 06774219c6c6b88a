// SQLSetPos, SQLBulkOperations
#include "Api/ODBC_Call.h"
#include "Handles/ODBC_Connection.h"

using namespace odbc;

SQLRETURN SQL_API SQLSetPos(SQLHSTMT handle, SQLSETPOSIROW, SQLUSMALLINT, SQLUSMALLINT) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLBulkOperations(SQLHSTMT handle, SQLSMALLINT) {
  return NotYet<TODBCStatement>(handle);
}
