// A server that goes away.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Kills a session from outside and checks what its client notices. Each test must have lost its
// connection by the end, because the fixture's destructor expects it dead, then disconnects and
// connects again on the same handle. IsDead asks the driver through the standard connection
// attribute.
bool IsDead(const TClient& client) {
  SQLUINTEGER dead = SQL_CD_FALSE;
  SQLGetConnectAttr(client.Handle(), SQL_ATTR_CONNECTION_DEAD, &dead, 0, nullptr);
  return dead == SQL_CD_TRUE;
}

struct ALostConnection : testing::Test {
  ~ALostConnection() override {
    EXPECT_TRUE(IsDead(Client));
    EXPECT_EQ(SQLDisconnect(Client.Handle()), SQL_SUCCESS);
    Client.Connect();
    EXPECT_FALSE(IsDead(Client));
    EXPECT_EQ(Client.Ask("SELECT 1"), (TTextRows{{"1"}}));
  }

  // For this connection it is as if the server had died.
  void Kill() {
    TClient().Run("KILL " + id_);
    // KILL may return before the session is gone, so this waits until it is no longer listed.
    while (TClient().SeesSession(id_)) {
    }
  }

  TClient Client;

 private:
  // Declared after Client, which has to be connected before it can be asked for its id.
  const std::string id_ = Client.Ask("SELECT CONNECTION_ID()")[0][0];
};

TEST_F(ALostConnection, IsNoticedBetweenStatements) {
  EXPECT_FALSE(IsDead(Client));
  Kill();
  EXPECT_TRUE(IsDead(Client));
}

TEST_F(ALostConnection, EndsAResult) {
  const TStatement statement(Client);
  statement.Execute("SELECT REPEAT('x', 1000) FROM seq_1_to_1000000000");
  EXPECT_TRUE(statement.Fetch());
  Kill();
  EXPECT_EQ(FailureOf([&] {
              while (statement.Fetch()) {
              }
            }),
            "HY000");
  // The broken result still counts as an open cursor, so the statement cannot run again yet.
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT 1"); }), "24000");
}

TEST_F(ALostConnection, TakesItsTransactionAlong) {
  Client.Run("CREATE OR REPLACE TABLE lost (a INT) ENGINE=InnoDB");
  Client.SetAutoCommit(false);
  Client.Run("INSERT INTO lost VALUES (1)");
  Kill();
  EXPECT_EQ(FailureOf([&] { Client.Run("INSERT INTO lost VALUES (2)"); }), "HY000");
  // Committing must go on failing until a rollback accepts that the work is lost. Only then does
  // Commit succeed again.
  for (int attempt = 0; attempt < 3; ++attempt) EXPECT_EQ(FailureOf([&] { Client.Commit(); }), "25S01");
  Client.Rollback();
  Client.Commit();
  EXPECT_EQ(TClient().Ask("SELECT * FROM lost"), TTextRows());
  TClient().Run("DROP TABLE lost");
}

}  // namespace
