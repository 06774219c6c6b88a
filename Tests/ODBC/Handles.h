// Handles of the driver's own, without a driver manager between.
#pragma once

#include <gtest/gtest.h>

#include "Handles/ODBC_Environment.h"
#include "Support/Arguments.h"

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

}  // namespace odbc
