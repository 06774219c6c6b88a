// How sessions and statements end before their time.
#include <gtest/gtest.h>

#include <thread>

#include "RynxMySQL/Connect.h"
#include "Support/Client.h"
#include "Support/Waiting.h"

using namespace rynx;

namespace {

TMySqlOptions SecureOptions(bool compress = false) {
  TMySqlOptions options = ServerOptions();
  options.Compress = compress;
  options.SSL.Enabled = options.SSL.TrustServerCertificate = true;  // MySQL wants it for the password
  return options;
}

struct ServerSession : testing::Test {
  // Asks over the watcher's own connection, so the answer does not depend on whether the session
  // still works.
  bool Lives(const TMySQLAPIDirect& session) const { return Watcher.SeesSession(std::to_string(session.ThreadId())); }

  const TClient Watcher;
};

TEST_F(ServerSession, IsKilled) {
  TConnection session(SecureOptions()), killer(SecureOptions());
  killer.Kill(session.ThreadId());
  EXPECT_TRUE(Await([&] { return !Lives(session); }));
}

TEST_F(ServerSession, IsLostWhenItHasBeenIdleForTooLong) {
  for (const bool compress : {false, true}) {
    TConnection session(SecureOptions(compress));
    // The wait below must see the session gone before the next query, which would otherwise arrive
    // within the idle second and succeed.
    session.Query("SET wait_timeout = 1", 0);
    EXPECT_TRUE(Await([&] { return !Lives(session); }));
    try {
      session.Query("SELECT 1", 0);
      ADD_FAILURE() << compress;
    } catch (const EMySqlException& error) {
      EXPECT_EQ(error.ErrorCode(), 2013) << compress;
      // MariaDB goes without a word.
      EXPECT_TRUE(Watcher.IsMariaDB() || error.Message().find("wait_timeout") != std::string::npos)
          << error.Message();
    }
  }
}

TEST_F(ServerSession, GoesOnAfterACancel) {
  const TClient client;
  const std::string id = client.Ask("SELECT CONNECTION_ID()")[0][0];
  const TStatement statement(client);
  // The cancel waits until the server shows the sleep, as earlier there would be nothing to
  // interrupt. Declared after the statement, the thread is joined before the statement is
  // destroyed.
  const std::jthread canceller([&] {
    EXPECT_TRUE(Await([&] { return Watcher.SeesSession(id, "SELECT SLEEP"); }));
    EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
  });
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT SLEEP(100)"); }), "HY008");
  // SLEEP gives 0 after its full time and 1 when interrupted, so 0 shows that the cancel does not
  // reach the next statement.
  statement.Execute("SELECT SLEEP(0.5)");
  EXPECT_EQ(statement.Rows(), TTextRows{{"0"}});
}

}  // namespace
