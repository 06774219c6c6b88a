// How sessions and statements end before their time.
#include <gtest/gtest.h>

#include <thread>

#include "Protocol/MySqlApi.h"
#include "Support/Client.h"
#include "Support/TestServer.h"
#include "Support/Waiting.h"

using namespace rynx;

namespace {

struct ServerSession : testing::Test {
  void Connect(TMySQLAPIDirect& session, bool compress = false) const {
    const TTestServer& server = TestServer();
    TMySqlOptions options;
    options.Host = server.Host;
    options.Port = server.Port;
    options.User = server.User;
    options.Password = server.Password;
    options.Compress = compress;
    options.SSL.Enabled = options.SSL.TrustServerCertificate = true;  // MySQL wants it for the password
    session.Connect(options);
  }
  bool Lives(const TMySQLAPIDirect& session) const {
    const std::string id = std::to_string(session.ThreadId());
    return !Watcher.Ask("SELECT 1 FROM information_schema.processlist WHERE id = " + id).empty();
  }

  const TClient Watcher;
};

TEST_F(ServerSession, IsKilled) {
  TMySQLAPIDirect session, killer;
  Connect(session);
  Connect(killer);
  killer.Kill(session.ThreadId());
  EXPECT_TRUE(Await([&] { return !Lives(session); }));
}

TEST_F(ServerSession, IsLostWhenItHasBeenIdleForTooLong) {
  const bool isMariaDB = Watcher.Ask("SELECT VERSION()")[0][0].find("MariaDB") != std::string::npos;
  for (const bool compress : {false, true}) {
    TMySQLAPIDirect session;
    Connect(session, compress);
    session.Query("SET wait_timeout = 1", 0);
    EXPECT_TRUE(Await([&] { return !Lives(session); }));
    try {
      session.Query("SELECT 1", 0);
      ADD_FAILURE() << compress;
    } catch (const EMySqlException& error) {
      EXPECT_EQ(error.ErrorCode(), 2013) << compress;
      // MariaDB goes without a word.
      EXPECT_TRUE(isMariaDB || error.Message().find("wait_timeout") != std::string::npos) << error.Message();
    }
  }
}

TEST_F(ServerSession, GoesOnAfterACancel) {
  const TClient client;
  const std::string whetherItRuns = WhetherItRuns(client.Ask("SELECT CONNECTION_ID()")[0][0], "SELECT SLEEP");
  const TStatement statement(client);
  const std::jthread canceller([&] {
    EXPECT_TRUE(Await([&] { return !Watcher.Ask(whetherItRuns).empty(); }));
    EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
  });
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT SLEEP(100)"); }), "HY008");
  statement.Execute("SELECT SLEEP(0.5)");
  EXPECT_EQ(statement.Rows(), TTextRows{{"0"}});
}

}  // namespace
