// SQLGetConnectAttr, SQLSetConnectAttr
#include "Api/ODBC_Call.h"
#include "Base/Bytes.h"
#include "Handles/ODBC_Environment.h"
#include "Values/ODBC_Text.h"

using namespace odbc;
using kelvorn::Store;

namespace {

// Attributes outside the standard that driver managers and clients set.
constexpr SQLINTEGER kApplicationName = 30002;
constexpr SQLINTEGER kIgnored = 1204;

SQLRETURN GetConnectAttr(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, TTextOut text, SQLINTEGER* length) {
  return Call<TODBCConnection>(handle, [&](TODBCConnection& connection) {
    if (attribute == SQL_ATTR_CURRENT_CATALOG)
      return connection.Diagnostics().Check(text.Write(connection.CurrentCatalog(), length));
    if (attribute == kApplicationName) return connection.Diagnostics().Check(text.Write("", length));

    if (!value) throw EODBCError(ssHY009);
    const auto answer = [&](SQLUINTEGER number) { Store<SQLUINTEGER>(value, number); };
    switch (attribute) {
      case SQL_ATTR_QUERY_TIMEOUT:
        return Store<SQLULEN>(value, connection.QueryTimeout());
      case SQL_ATTR_MAX_ROWS:
      case SQL_ATTR_ASYNC_ENABLE:
        return Store<SQLULEN>(value, 0);
      case SQL_ATTR_ACCESS_MODE:
        return answer(connection.IsReadOnly() ? SQL_MODE_READ_ONLY : SQL_MODE_READ_WRITE);
      case SQL_ATTR_AUTOCOMMIT:
        return answer(connection.Engine.AutoCommit() ? SQL_AUTOCOMMIT_ON : SQL_AUTOCOMMIT_OFF);
      case SQL_ATTR_LOGIN_TIMEOUT:
      case SQL_ATTR_CONNECTION_TIMEOUT:
        return answer(connection.Timeout());
      case SQL_ATTR_TXN_ISOLATION:
        return answer(connection.TransactionIsolation());
      case SQL_ATTR_CONNECTION_DEAD:
        return answer(connection.Engine.IsAlive() ? SQL_CD_FALSE : SQL_CD_TRUE);
      case SQL_ATTR_AUTO_IPD:
        return answer(SQL_FALSE);
      case SQL_ATTR_METADATA_ID:
        return answer(connection.MetadataID ? SQL_TRUE : SQL_FALSE);
      default:
        throw EODBCError(ssHYC00);
    }
  });
}

SQLRETURN SetConnectAttr(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, TTextIn text) {
  return Call<TODBCConnection>(handle, [&](TODBCConnection& connection) -> SQLRETURN {
    const auto number = static_cast<SQLUINTEGER>(reinterpret_cast<uintptr_t>(value));
    switch (attribute) {
      case SQL_ATTR_QUERY_TIMEOUT:
        connection.SetQueryTimeout(number);
        break;
      case SQL_ATTR_ACCESS_MODE:
        connection.SetReadOnly(number == SQL_MODE_READ_ONLY);
        break;
      case SQL_ATTR_AUTOCOMMIT:
        connection.Engine.SetAutoCommit(number == SQL_AUTOCOMMIT_ON, connection.EndTransactionTimeout());
        break;
      case SQL_ATTR_LOGIN_TIMEOUT:
      case SQL_ATTR_CONNECTION_TIMEOUT:
        connection.SetTimeout(number);
        break;
      case SQL_ATTR_TXN_ISOLATION:
        if (connection.Engine.InTransaction()) throw EODBCError(ssHY011);
        connection.SetTransactionIsolation(number);
        break;
      case SQL_ATTR_CURRENT_CATALOG:
        connection.SetCurrentCatalog(text.Read());
        break;
      case SQL_ATTR_METADATA_ID:
        connection.MetadataID = number == SQL_TRUE;
        break;
      case kApplicationName:
        connection.DetectMicrosoftJet(text.Read());
        break;
      case SQL_ATTR_ANSI_APP:
        // An error without a record tells the driver manager that 8-bit applications get the same behaviour.
        return number == SQL_AA_TRUE ? SQL_ERROR : SQL_SUCCESS;
      case SQL_ATTR_MAX_ROWS:
      case SQL_ATTR_QUIET_MODE:
      case kIgnored:
        break;
      default:
        throw EODBCError(ssHYC00);
    }
    return connection.Diagnostics().ReturnCode();
  });
}

}  // namespace

SQLRETURN SQL_API SQLGetConnectAttrW(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER capacity,
                                     SQLINTEGER* length) {
  return GetConnectAttr(handle, attribute, value, {static_cast<SQLWCHAR*>(value), capacity, luBytes}, length);
}
SQLRETURN SQL_API SQLGetConnectAttr(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER capacity,
                                    SQLINTEGER* length) {
  return GetConnectAttr(handle, attribute, value, {static_cast<SQLCHAR*>(value), capacity, luBytes}, length);
}

SQLRETURN SQL_API SQLSetConnectAttrW(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
  return SetConnectAttr(handle, attribute, value, {static_cast<SQLWCHAR*>(value), length, luBytes});
}
SQLRETURN SQL_API SQLSetConnectAttr(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER length) {
  return SetConnectAttr(handle, attribute, value, {static_cast<SQLCHAR*>(value), length, luBytes});
}
