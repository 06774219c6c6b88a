// SQLGetStmtAttr, SQLSetStmtAttr
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// The value buffer and the length pointer are not written, in either width.
SQLRETURN SQL_API SQLGetStmtAttrW(SQLHSTMT handle, SQLINTEGER, SQLPOINTER, SQLINTEGER, SQLINTEGER*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLGetStmtAttr(SQLHSTMT handle, SQLINTEGER, SQLPOINTER, SQLINTEGER, SQLINTEGER*) {
  return NotYet<TODBCStatement>(handle);
}

// As with the connection's attributes, the pointer argument may carry a plain number. It must not
// be followed before the attribute is known.
SQLRETURN SQL_API SQLSetStmtAttrW(SQLHSTMT handle, SQLINTEGER, SQLPOINTER, SQLINTEGER) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLSetStmtAttr(SQLHSTMT handle, SQLINTEGER, SQLPOINTER, SQLINTEGER) {
  return NotYet<TODBCStatement>(handle);
}
