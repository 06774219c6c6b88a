// SQLGetConnectAttr, SQLSetConnectAttr
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// Neither the value buffer nor the length behind the last pointer is written.
SQLRETURN SQL_API SQLGetConnectAttrW(SQLHDBC handle, SQLINTEGER, SQLPOINTER, SQLINTEGER, SQLINTEGER*) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLGetConnectAttr(SQLHDBC handle, SQLINTEGER, SQLPOINTER, SQLINTEGER, SQLINTEGER*) {
  return NotYet<TODBCConnection>(handle);
}

// Depending on the attribute, ODBC passes a number or an address in the pointer argument. It is
// not looked at here, so neither case needs telling apart.
SQLRETURN SQL_API SQLSetConnectAttrW(SQLHDBC handle, SQLINTEGER, SQLPOINTER, SQLINTEGER) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLSetConnectAttr(SQLHDBC handle, SQLINTEGER, SQLPOINTER, SQLINTEGER) {
  return NotYet<TODBCConnection>(handle);
}
