// Handles for tests of functions that need no server.
#pragma once

#include <gtest/gtest.h>

#include "ODBC_Environment.h"

namespace odbc {

struct THandles : testing::Test {
  THandles()
      : Connection(*Environment.Connections.Create(Environment)),
        Statement(*Connection.Statements.Create(Connection)) {
    Environment.Version = SQL_OV_ODBC3;
  }

  TODBCEnvironment Environment;
  TODBCConnection& Connection;
  TODBCStatement& Statement;

  // The condition that the last call on the handle reported.
  static TSQLState StateOf(TODBCObject& object) { return object.Diagnostics().MostSevere(); }
};

// A number where ODBC expects a pointer.
inline SQLPOINTER Number(SQLLEN value) {
  return reinterpret_cast<SQLPOINTER>(value);
}

}  // namespace odbc
