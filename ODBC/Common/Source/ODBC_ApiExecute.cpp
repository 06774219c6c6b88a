// SQLPrepare, SQLExecute, SQLExecDirect, SQLNativeSql, SQLParamData, SQLPutData, SQLNumParams, SQLRowCount, SQLCancel
#include "ODBC_Call.h"
#include "ODBC_Connection.h"

using namespace odbc;

// The statement's text and its length are not read, here or in the 8-bit twin, so no conversion
// takes place.
SQLRETURN SQL_API SQLPrepareW(SQLHSTMT handle, SQLWCHAR*, SQLINTEGER) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLPrepare(SQLHSTMT handle, SQLCHAR*, SQLINTEGER) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLExecute(SQLHSTMT handle) {
  return NotYet<TODBCStatement>(handle);
}

// Does not go through SQLPrepareW and SQLExecute but makes the same call as they do.
SQLRETURN SQL_API SQLExecDirectW(SQLHSTMT handle, SQLWCHAR*, SQLINTEGER) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLExecDirect(SQLHSTMT handle, SQLCHAR*, SQLINTEGER) {
  return NotYet<TODBCStatement>(handle);
}

// Unlike the rest of this group, this pair takes a connection handle, hence the other template
// argument. A wrong type there would compile, since the handle is an untyped pointer.
SQLRETURN SQL_API SQLNativeSqlW(SQLHDBC handle, SQLWCHAR*, SQLINTEGER, SQLWCHAR*, SQLINTEGER, SQLINTEGER*) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLNativeSql(SQLHDBC handle, SQLCHAR*, SQLINTEGER, SQLCHAR*, SQLINTEGER, SQLINTEGER*) {
  return NotYet<TODBCConnection>(handle);
}

SQLRETURN SQL_API SQLParamData(SQLHSTMT handle, SQLPOINTER*) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLPutData(SQLHSTMT handle, SQLPOINTER, SQLLEN) {
  return NotYet<TODBCStatement>(handle);
}

SQLRETURN SQL_API SQLNumParams(SQLHSTMT handle, SQLSMALLINT*) {
  return NotYet<TODBCStatement>(handle);
}

// The count would be an SQLLEN, 8 bytes wide; it is not written here.
SQLRETURN SQL_API SQLRowCount(SQLHSTMT handle, SQLLEN*) {
  return NotYet<TODBCStatement>(handle);
}

// ODBC allows this call from another thread while the statement is running, which sets it apart
// from its neighbours.
SQLRETURN SQL_API SQLCancel(SQLHSTMT handle) {
  return NotYet<TODBCStatement>(handle);
}
