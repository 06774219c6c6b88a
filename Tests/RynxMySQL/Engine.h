// Connections for the tests of the engine.
#pragma once

#include "Connect.h"
#include "Engine/MyCommand.h"
#include "Support/MessageOf.h"

// For the test server's own user, or for one without a password.
inline rynx::TMySQLSettings ServerSettings(const std::string& user = TestServer().User) {
  const TTestServer& server = TestServer();
  rynx::TMySQLSettings settings;
  settings.Server = server.Host;
  settings.Port = server.Port;
  settings.Username = user;
  if (user == server.User) settings.Password = server.Password;
  return settings;
}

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
