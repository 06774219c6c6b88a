// Handles of the driver's own, without a driver manager between, and arguments for its functions.
#pragma once

#include <gtest/gtest.h>

#include "Handles/ODBC_Environment.h"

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

inline SQLCHAR* Text(std::string_view text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.data()));
}

}  // namespace odbc
