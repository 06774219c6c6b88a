// One connection is one session of the server, whatever its statements do at the same time.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Runs several statements on one connection and checks that they share a single server session:
// its variables, its transaction and its read-only state. Open results of this size are left half
// read while other statements run, so the driver has to free the connection without losing rows.
// Separate clients look at the tables from outside to tell what has been committed.
constexpr char kManyRows[] = "SELECT seq, REPEAT('x', 200) FROM seq_1_to_50000";

TEST(Session, StatementsTakeTurns) {
  const TClient client;
  const TStatement first(client);
  const TStatement second(client);
  first.Execute(kManyRows);
  ASSERT_TRUE(first.Fetch());
  // Each finds the wire taken by the other's rows.
  second.Execute(kManyRows);
  ASSERT_TRUE(second.Fetch());
  client.Run("SET @seen = 7");
  // A user variable lives in one session, so reading 7 back shows that no second one was opened to
  // get round the unread rows.
  EXPECT_EQ(client.Ask("SELECT @seen, CONNECTION_ID() = CONNECTION_ID()"), (TTextRows{{"7", "1"}}));
  // One of the 50,000 rows has already been fetched.
  EXPECT_EQ(first.Rows().size(), 49'999u);
  const TTextRows rest = second.Rows();
  ASSERT_EQ(rest.size(), 49'999u);
  EXPECT_EQ(rest.back(), (TTextRow{"50000", std::string(200, 'x')}));
}

TEST(Session, CommitsWithAnOpenCursor) {
  TClient client;
  client.Run("CREATE OR REPLACE TABLE session_commit (a INT) ENGINE=InnoDB");
  client.SetAutoCommit(false);
  const TStatement cursor(client);
  cursor.Execute(kManyRows);
  ASSERT_TRUE(cursor.Fetch());
  client.Run("INSERT INTO session_commit VALUES (1), (2)");
  EXPECT_EQ(client.Ask("SELECT COUNT(*), LAST_INSERT_ID() FROM session_commit"), (TTextRows{{"2", "0"}}));
  // The other session sees none of the rows until the commit below, although the cursor was open
  // before they were inserted.
  EXPECT_EQ(TClient().Ask("SELECT COUNT(*) FROM session_commit"), (TTextRows{{"0"}}));
  client.Commit();
  EXPECT_EQ(TClient().Ask("SELECT COUNT(*) FROM session_commit"), (TTextRows{{"2"}}));

  client.Run("DELETE FROM session_commit");
  client.Rollback();
  EXPECT_EQ(client.Ask("SELECT COUNT(*) FROM session_commit"), (TTextRows{{"2"}}));
  client.Commit();
  client.SetAutoCommit(true);
  client.Run("DROP TABLE session_commit");
}

TEST(Session, StaysInManualCommitWhenAStatementEndsTheTransaction) {
  TClient client;
  client.SetAutoCommit(false);
  client.Run("CREATE OR REPLACE TABLE session_manual (a INT) ENGINE=InnoDB");  // which commits
  client.Run("INSERT INTO session_manual VALUES (1)");
  client.Rollback();
  // The table is empty only if CREATE TABLE, which ended the transaction, did not bring back
  // automatic commits.
  EXPECT_EQ(client.Ask("SELECT * FROM session_manual"), TTextRows());
  client.SetAutoCommit(true);
  client.Run("INSERT INTO session_manual VALUES (2)");
  EXPECT_EQ(TClient().Ask("SELECT * FROM session_manual"), (TTextRows{{"2"}}));
  client.Run("DROP TABLE session_manual");
}

TEST(Session, RefusesToDisconnectInATransaction) {
  TClient client;
  client.SetAutoCommit(false);
  // Even a statement that touches no table opens a transaction here, so disconnecting is refused
  // until the rollback.
  client.Run("SET @a = 1");
  EXPECT_EQ(SQLDisconnect(client.Handle()), SQL_ERROR);
  client.Rollback();
}

TEST(Session, ReadsOnlyWhenAskedTo) {
  const TClient client("ReadOnly=True");
  EXPECT_EQ(FailureOf([&] { client.Run("CREATE TABLE session_readonly (a INT)"); }), "HY000");
  EXPECT_EQ(client.Ask("SELECT 1"), (TTextRows{{"1"}}));
}

TEST(Session, StaysReadOnlyWhateverItsStatementsSay) {
  const TClient admin;
  admin.Run("CREATE OR REPLACE TABLE session_kept (a INT) ENGINE=InnoDB");
  for (const bool autoCommit : {true, false}) {
    TClient client("ReadOnly=True");
    client.SetAutoCommit(autoCommit);
    for (const std::string trick :
         {"SET SESSION TRANSACTION READ WRITE", "SET TRANSACTION READ WRITE", "START TRANSACTION READ WRITE"}) {
      // Whether the trick itself is refused does not matter, only that the write after it fails.
      // It is repeated before each write because SET TRANSACTION without SESSION holds for the
      // next transaction alone.
      FailureOf([&] { client.Run(trick); });
      EXPECT_EQ(FailureOf([&] { client.Run("INSERT INTO session_kept VALUES (1)"); }), "HY000") << trick;
      FailureOf([&] { client.Run(trick); });
      const TStatement prepared(client);
      prepared.Prepare("INSERT INTO session_kept VALUES (2)");
      EXPECT_EQ(FailureOf([&] { prepared.Execute(); }), "HY000") << trick;
      FailureOf([&] { client.Run(trick); });
      EXPECT_EQ(FailureOf([&] { client.Run("DROP TABLE session_kept"); }), "HY000") << trick;
    }
    // Here the trick and the write arrive in a single text, with no call between them.
    EXPECT_EQ(
        FailureOf([&] { client.Run("SET SESSION TRANSACTION READ WRITE; INSERT INTO session_kept VALUES (3)"); }),
        "HY000");
    EXPECT_EQ(client.Ask("DO 1; SELECT COUNT(*) FROM session_kept"), TTextRows{{"0"}});
    admin.Run("SET STATEMENT lock_wait_timeout = 1 FOR TRUNCATE session_kept");  // no transaction is left over

    SQLSetConnectAttr(client.Handle(), SQL_ATTR_ACCESS_MODE, reinterpret_cast<SQLPOINTER>(SQL_MODE_READ_WRITE), 0);
    client.Run("INSERT INTO session_kept VALUES (4)");
    client.Rollback();
    // With automatic commits the row 4 was final before the rollback, otherwise the rollback
    // removed it. Deleting with RETURNING counts what is left and also empties the table for the
    // next round.
    EXPECT_EQ(admin.Ask("DELETE FROM session_kept RETURNING a").size(), autoCommit ? 1u : 0u);
  }
  admin.Run("DROP TABLE session_kept");
}

}  // namespace
