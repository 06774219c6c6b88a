// SQLGetDiagRec, SQLGetDiagField
// These two only read: they clear and add no records, and answer with return codes alone.
#include "Base/Bytes.h"
#include "Handles/ODBC_Environment.h"
#include "Values/ODBC_Text.h"

using namespace odbc;
using kelvorn::Store;

namespace {

TODBCConnection* ConnectionOf(TODBCObject& object) {
  if (object.HandleType() == SQL_HANDLE_ENV) return nullptr;
  return static_cast<TODBCConnection*>(object.HandleType() == SQL_HANDLE_DBC ? &object : object.Parent());
}

std::string_view StateCode(TODBCObject& object, TSQLState state) {
  const TODBCConnection* connection = ConnectionOf(object);
  return SQLStateCode(state, connection ? connection->Behavior() : static_cast<TODBCEnvironment&>(object).Version);
}

bool IsHandleType(SQLSMALLINT type) {
  return type >= SQL_HANDLE_ENV && type <= SQL_HANDLE_DESC;
}

SQLRETURN GetRecord(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, TTextOut code, SQLINTEGER* native,
                    TTextOut message, SQLSMALLINT* length) {
  if (!IsHandleType(type)) return SQL_ERROR;
  TODBCObject* object = TODBCObject::Find(handle, type);
  if (!object) return SQL_INVALID_HANDLE;
  const auto record = object->Diagnostics().Get(number);
  if (!record) return SQL_NO_DATA;
  code.Write<SQLLEN>(StateCode(*object, record->Code), nullptr);
  if (native) *native = 0;
  return ReturnCodeOf(message.Write(record->FullMessage(), length));
}

// Fields about the whole call rather than one record; only statements have them, but for the number of records.
SQLRETURN GetHeaderField(TODBCObject& object, SQLSMALLINT field, SQLPOINTER value, TTextOut text,
                         SQLSMALLINT* length) {
  if (!value && field != SQL_DIAG_DYNAMIC_FUNCTION) return SQL_ERROR;
  if (field == SQL_DIAG_NUMBER) {
    Store<SQLINTEGER>(value, static_cast<SQLINTEGER>(object.Diagnostics().Count()));
    return SQL_SUCCESS;
  }
  if (object.HandleType() != SQL_HANDLE_STMT) return SQL_ERROR;
  auto& statement = static_cast<TODBCStatement&>(object);
  switch (field) {
    case SQL_DIAG_ROW_COUNT:
      Store<SQLLEN>(value, statement.RowCount);
      return SQL_SUCCESS;
    case SQL_DIAG_CURSOR_ROW_COUNT: {
      const auto inside = statement.Enter();  // the rows belong to the thread that works with them
      if (!inside) return SQL_INVALID_HANDLE;
      Store<SQLLEN>(value, static_cast<SQLLEN>(statement.RecordSet().RecordCount()));
      return SQL_SUCCESS;
    }
    case SQL_DIAG_DYNAMIC_FUNCTION:
      return ReturnCodeOf(text.Write("", length));
    case SQL_DIAG_DYNAMIC_FUNCTION_CODE:
      Store<SQLINTEGER>(value, SQL_DIAG_UNKNOWN_STATEMENT);
      return SQL_SUCCESS;
    default:
      return SQL_ERROR;
  }
}

SQLRETURN GetField(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                   TTextOut text, SQLSMALLINT* length) {
  if (!IsHandleType(type)) return SQL_ERROR;
  TODBCObject* object = TODBCObject::Find(handle, type);
  if (!object) return SQL_INVALID_HANDLE;
  switch (field) {
    case SQL_DIAG_RETURNCODE:
      return SQL_ERROR;  // the driver manager's to answer
    case SQL_DIAG_NUMBER:
    case SQL_DIAG_ROW_COUNT:
    case SQL_DIAG_CURSOR_ROW_COUNT:
    case SQL_DIAG_DYNAMIC_FUNCTION:
    case SQL_DIAG_DYNAMIC_FUNCTION_CODE:
      return GetHeaderField(*object, field, value, text, length);
  }

  if (number < 1) return SQL_ERROR;
  const auto record = object->Diagnostics().Get(number);
  if (!record) return SQL_NO_DATA;
  TODBCConnection* connection = ConnectionOf(*object);
  switch (field) {
    case SQL_DIAG_SQLSTATE:
      return ReturnCodeOf(text.Write(StateCode(*object, record->Code), length));
    case SQL_DIAG_MESSAGE_TEXT:
      return ReturnCodeOf(text.Write(record->FullMessage(), length));
    case SQL_DIAG_CLASS_ORIGIN:
    case SQL_DIAG_SUBCLASS_ORIGIN:
      return ReturnCodeOf(text.Write("ODBC 3.0", length));
    case SQL_DIAG_CONNECTION_NAME:
      return ReturnCodeOf(text.Write(connection ? connection->Server() : "", length));
    case SQL_DIAG_SERVER_NAME:
      return ReturnCodeOf(text.Write(connection ? connection->DataSourceName() : "", length));
  }

  if (!value) return SQL_ERROR;
  switch (field) {
    case SQL_DIAG_NATIVE:
      Store<SQLINTEGER>(value, 0);
      return SQL_SUCCESS;
    case SQL_DIAG_ROW_NUMBER:
      Store<SQLLEN>(value, record->RowNo);
      return SQL_SUCCESS;
    case SQL_DIAG_COLUMN_NUMBER:
      Store<SQLINTEGER>(value, record->ColumnNo);
      return SQL_SUCCESS;
    default:
      return SQL_ERROR;
  }
}

constexpr SQLLEN kStateCapacity = SQL_SQLSTATE_SIZE + 1;

}  // namespace

SQLRETURN SQL_API SQLGetDiagRecW(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, SQLWCHAR* state,
                                 SQLINTEGER* native, SQLWCHAR* message, SQLSMALLINT capacity, SQLSMALLINT* length) {
  return GetRecord(type, handle, number, {state, kStateCapacity}, native, {message, capacity}, length);
}
SQLRETURN SQL_API SQLGetDiagRec(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, SQLCHAR* state,
                                SQLINTEGER* native, SQLCHAR* message, SQLSMALLINT capacity, SQLSMALLINT* length) {
  return GetRecord(type, handle, number, {state, kStateCapacity}, native, {message, capacity}, length);
}

SQLRETURN SQL_API SQLGetDiagFieldW(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, SQLSMALLINT field,
                                   SQLPOINTER value, SQLSMALLINT capacity, SQLSMALLINT* length) {
  return GetField(type, handle, number, field, value, {static_cast<SQLWCHAR*>(value), capacity, luBytes}, length);
}
SQLRETURN SQL_API SQLGetDiagField(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number, SQLSMALLINT field,
                                  SQLPOINTER value, SQLSMALLINT capacity, SQLSMALLINT* length) {
  return GetField(type, handle, number, field, value, {static_cast<SQLCHAR*>(value), capacity, luBytes}, length);
}
