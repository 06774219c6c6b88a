// Logins with the plugins that a server has, over every way to it.
#include <gtest/gtest.h>

#include "Support/Client.h"
#include "Support/TestServer.h"

namespace {

// Each of the three known authentication plugins that is active gets fresh accounts, which log in
// without extras, over TLS, through the socket and with compression. The first login meets a
// server that has not yet seen the password, the second one that may remember it. A wrong password
// must fail with 08001 after each.
TEST(ServerLogin, TakesEachPluginColdAndWarm) {
  const TTestServer& server = TestServer();
  const std::string ways[] = {
      "",
      "Use SSL=True;SSL CA Cert=" + server.Certificates + "/ca.pem",
      "Server=" + server.Socket,
      "Compress=True",
  };
  const TClient admin;
  const TTextRows plugins = admin.Ask(
      "SELECT plugin_name FROM information_schema.plugins WHERE plugin_type = 'AUTHENTICATION' AND plugin_status = "
      "'ACTIVE' AND plugin_name IN ('caching_sha2_password', 'sha256_password', 'mysql_native_password')");
  ASSERT_FALSE(plugins.empty());
  for (const auto& plugin : plugins) {
    for (const std::string& way : ways) {
      SCOPED_TRACE(plugin[0] + " " + way);
      // A server that remembers logins does not know a new account's.
      admin.Run("DROP USER IF EXISTS server_login@'%'");
      admin.Run("CREATE USER server_login@'%' IDENTIFIED " +
                (plugin[0] == "mysql_native_password" ? "" : "WITH " + plugin[0] + " ") + "BY 'se;cret é'");
      admin.Run("GRANT SELECT ON test.* TO server_login@'%'");
      for (const char* temperature : {"cold", "warm"}) {
        SCOPED_TRACE(temperature);
        // The braces keep the password whole, as its semicolon would otherwise end the value in
        // the connection string.
        EXPECT_EQ(TClient("UID=server_login;PWD={se;cret é};" + way).Ask("SELECT SUBSTRING_INDEX(USER(), '@', 1)"),
                  (TTextRows{{"server_login"}}));
        EXPECT_EQ(FailureOf([&] { TClient("UID=server_login;PWD=wrong;" + way); }), "08001");
      }
    }
  }
  admin.Run("DROP USER server_login@'%'");
}

}  // namespace
