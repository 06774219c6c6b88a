// Results that are closed before their end: their statements stand, and their errors are told.
#include <gtest/gtest.h>

#include <future>

#include "Support/Client.h"

namespace {

struct AnUnreadResult : testing::Test {
  AnUnreadResult() { Other.Run("CREATE OR REPLACE TABLE unread (id INT PRIMARY KEY, pad TEXT) ENGINE=InnoDB"); }

  std::string Stored() const { return Other.Ask("SELECT COUNT(*) FROM unread")[0][0]; }

  TClient Other;
  TClient Client;
};

TEST_F(AnUnreadResult, KeepsWhatItsStatementDid) {
  Other.Run(
      "CREATE OR REPLACE FUNCTION unread_store(n INT) RETURNS INT BEGIN INSERT INTO unread VALUES (n, ''); RETURN n; "
      "END");
  for (const char* sql : {"INSERT INTO unread SELECT seq, '' FROM seq_1_to_1000 RETURNING REPEAT('x', 50000)",
                          "SELECT unread_store(seq), REPEAT('x', 50000) FROM seq_1_to_1000"}) {
    const TStatement statement(Client);
    statement.Execute(sql);
    statement.Check(SQLCloseCursor(statement.Handle()));
    EXPECT_EQ(Stored(), "1000") << sql;
    Other.Run("TRUNCATE unread");

    Client.Run(sql);  // whose handle is freed
    EXPECT_EQ(Stored(), "1000") << sql;
    Other.Run("TRUNCATE unread");
  }
}

TEST_F(AnUnreadResult, TellsItsErrorAtTheClose) {
  const TStatement statement(Client);
  for (const char* sql : {"INSERT INTO unread VALUES (1, ''), (2, ''), (1, '') RETURNING id",
                          "SELECT 1; INSERT INTO nosuch VALUES (1)"})
    for (const bool isSpooled : {false, true}) {
      statement.Execute(sql);
      ASSERT_TRUE(statement.Fetch());
      if (isSpooled) Client.Run("DO 1");
      EXPECT_EQ(FailureOf([&] { statement.Check(SQLFreeStmt(statement.Handle(), SQL_CLOSE)); }), "HY000") << sql;
      EXPECT_EQ(SQLFreeStmt(statement.Handle(), SQL_CLOSE), SQL_SUCCESS);
    }
}

TEST_F(AnUnreadResult, LeavesTheTransactionWhenOnlyItsStatementFails) {
  Client.SetAutoCommit(false);
  Client.Run("INSERT INTO unread VALUES (1, '')");
  Client.Run("SELECT 1; INSERT INTO unread VALUES (1, '')");
  Client.Run("SELECT seq, REPEAT('x', 1000) FROM seq_1_to_1000000000");  // which is interrupted
  Client.Commit();
  EXPECT_EQ(Stored(), "1");
}

// And whatever else commits, wherever that stands in its text.
TEST_F(AnUnreadResult, FailsTheCommitWhenItLostADeadlock) {
  Other.Run("INSERT INTO unread VALUES (1, ''), (2, '')");
  Other.Run("CREATE OR REPLACE PROCEDURE unread_commit() BEGIN REPLACE INTO unread VALUES (3, ''); COMMIT; END");
  Client.SetAutoCommit(false);
  Other.SetAutoCommit(false);
  for (const char* sql : {"START TRANSACTION", "REPLACE INTO unread VALUES (3, ''); COMMIT", "CALL unread_commit()",
                          "CREATE TABLE IF NOT EXISTS unread (id INT)"})
    for (const bool staysOpen : {false, true}) {
      SCOPED_TRACE(sql);
      Client.Run("UPDATE unread SET pad = 'lost' WHERE id = 1");
      Other.Run("UPDATE unread SET pad = 'heavier' WHERE id = 2");
      Other.Run("INSERT INTO unread SELECT seq, '' FROM seq_10_to_100");  // the smaller transaction loses
      auto cursor = std::make_unique<TStatement>(Client);
      cursor->Execute("SELECT 1; SELECT id FROM unread WHERE id = 2 FOR UPDATE");
      Other.Run("UPDATE unread SET pad = '' WHERE id = 1");
      Other.Rollback();
      if (!staysOpen) cursor.reset();
      for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_EQ(FailureOf([&] { Client.Run(sql); }), "HY000") << staysOpen;
        EXPECT_EQ(FailureOf([&] { Client.Commit(); }), "25S01") << staysOpen;
      }
      staysOpen ? Client.Run("ROLLBACK") : Client.Rollback();
      Client.Commit();
      EXPECT_EQ(Stored(), "2") << staysOpen;
    }
}

TEST_F(AnUnreadResult, LeavesNothingBehindARollback) {
  Client.Run("BEGIN");
  Client.Run("SELECT 1; BEGIN NOT ATOMIC ROLLBACK; SIGNAL SQLSTATE '40001'; END");
  EXPECT_EQ(FailureOf([&] { Client.Run("COMMIT"); }), "HY000");
  Client.Rollback();
  Client.Run("COMMIT");
}

}  // namespace
