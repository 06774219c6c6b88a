// The environment handle: the root of a tree of handles, and the ODBC version that the application speaks.
#pragma once

#include "Handles/ODBC_Connection.h"

namespace odbc {

class TODBCEnvironment : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_ENV;

  TODBCEnvironment() : TODBCObject(kHandleType, nullptr) {}
  ~TODBCEnvironment() override { Connections.FreeAll(); }

  // SQL_ATTR_ODBC_VERSION as the application set it, 0 until then. The driver manager reads it back, so an invalid
  // value stays as it is.
  int Version = 0;
  // What one connection has found out holds for all of them, present and later.
  TClientApplications Clients;

  TChildren<TODBCConnection> Connections;
};

}  // namespace odbc
