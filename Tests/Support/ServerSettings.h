#pragma once

#include "Engine/MyConnectionString.h"
#include "Support/TestServer.h"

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
