// Connections for the tests of the protocol, and answers as text.
#pragma once

#include <string>

#include "Protocol/MySqlApi.h"
#include "Support/ScriptedServer.h"
#include "Support/TestServer.h"

inline rynx::TMySqlOptions ServerOptions() {
  const TTestServer& server = TestServer();
  rynx::TMySqlOptions options;
  options.Host = server.Host;
  options.Port = server.Port;
  options.User = server.User;
  options.Password = server.Password;
  options.Database = "test";
  options.Interrupt = [](uint32_t threadId) {
    rynx::TMySQLAPIDirect side;
    side.Connect(ServerOptions());
    return side.KillQuery(threadId);
  };
  return options;
}

inline rynx::TMySqlOptions OptionsFor(const TScriptedServer& server) {
  rynx::TMySqlOptions options;
  options.Host = "127.0.0.1";
  options.Port = server.Port();
  options.User = "user";
  options.Password = "secret";
  options.ConnectTimeout = 60;
  return options;
}

struct TConnection : rynx::TMySQLAPIDirect {
  explicit TConnection(const rynx::TMySqlOptions& options = ServerOptions()) { Connect(options); }
};

// The rows that are left, as in "1|one 2|NULL".
inline std::string Rows(rynx::TMySqlAnswer& answer) {
  std::string text;
  while (answer.Fetch()) {
    if (!text.empty()) text += ' ';
    for (const rynx::TWireValue& value : answer.Row()) {
      if (&value != answer.Row().data()) text += '|';
      text += value.IsNull() ? "NULL" : value.Text();
    }
  }
  return text;
}

inline std::string RowsOf(rynx::TMySQLAPI& connection, std::string_view sql) {
  return Rows(*connection.Query(sql, 30));
}

// The number of the error that this ends with; 0 for none.
template <class TStep>
int ErrorOf(TStep step) {
  try {
    step();
    return 0;
  } catch (const rynx::EMySqlException& error) {
    return error.ErrorCode();
  }
}

// Whether this ends because its time has passed.
template <class TStep>
bool TimesOut(TStep step) {
  try {
    step();
    return false;
  } catch (const rynx::EMySqlException& error) {
    return error.IsTimeout();
  }
}
