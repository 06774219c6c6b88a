// Connections for the tests of the engine.
#pragma once

#include "Connect.h"
#include "Engine/MyCommand.h"
#include "Support/MessageOf.h"
#include "Support/ServerSettings.h"

struct TTestConnection : rynx::TMySQLConnection {
  explicit TTestConnection(const rynx::TMySQLSettings& settings = ServerSettings()) { Connect(settings); }
};

// Works in a new, empty database.
struct TTestDatabase {
  explicit TTestDatabase(const std::string& name) {
    Sql("DROP DATABASE IF EXISTS " + name + "; CREATE DATABASE " + name + "; USE " + name);
  }

  // Answers the rows of the last result that has columns, as in "1|one 2|NULL".
  std::string Sql(std::string_view sql) {
    std::string rows;
    const auto answer = Connection.Query(sql, 30);
    do
      if (!answer->Fields().empty()) rows = Rows(*answer);
    while (answer->NextResult());
    return rows;
  }

  TTestConnection Connection;
  rynx::TMySQLCommand Command{Connection};
};
