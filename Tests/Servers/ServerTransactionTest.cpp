// What the application has been told of a transaction holds for its rows.
#include <gtest/gtest.h>

#include <future>

#include "Support/Client.h"
#include "Support/Waiting.h"

namespace {

struct ServerTransaction : testing::Test {
  ServerTransaction() {
    for (const std::string name : {"transaction_a", "transaction_b"}) {
      Other.Run("DROP TABLE IF EXISTS " + name);
      Other.Run("CREATE TABLE " + name + " (id INT PRIMARY KEY) ENGINE = InnoDB");
    }
  }
  // Asked over the second connection, which sees only what the client has committed.
  std::string Stored() const { return Other.Ask("SELECT GROUP_CONCAT(id ORDER BY id) FROM transaction_b")[0][0]; }

  const TClient Other;
  TClient Client;
};

// The server finds the deadlock while it prepares a statement. Sent again, as text, that one would succeed.
TEST_F(ServerTransaction, IsNotCommittedWithoutWhatADeadlockTookBack) {
  Client.SetAutoCommit(false);
  const std::string id = Other.Ask("SELECT CONNECTION_ID()")[0][0];
  for (const bool isCursor : {false, true}) {
    SCOPED_TRACE(isCursor);
    Client.Run("INSERT INTO transaction_b VALUES (1)");
    // The rename needs both tables exclusively. It gets transaction_a and then waits for
    // transaction_b, which the client's open insert holds. The names end up where they began, so
    // the next round finds the same tables.
    auto locking = std::async(std::launch::async, [&] {
      Other.Run(
          "RENAME TABLE transaction_a TO transaction_x, transaction_b TO transaction_y, "
          "transaction_x TO transaction_a, transaction_y TO transaction_b");
    });
    // The other connection is busy with the rename, so a third one has to look.
    const TClient watcher;
    EXPECT_TRUE(Await([&] { return watcher.SeesSession(id, "Waiting for table metadata lock"); }));
    const TStatement statement(Client);
    SQLINTEGER number = 2;
    SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0, &number, 0, nullptr);
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_CURSOR_TYPE, reinterpret_cast<SQLPOINTER>(SQL_CURSOR_KEYSET_DRIVEN),
                   0);
    statement.Prepare(isCursor ? "SELECT id FROM transaction_a" : "INSERT INTO transaction_a VALUES (?)");
    // Using transaction_a closes the circle: the client waits for the rename and the rename for
    // the client. The server then rolls back the client's transaction, row 1 included, so the
    // statement has to fail rather than be repeated in a new transaction.
    EXPECT_EQ(FailureOf([&] { statement.Execute(); }), "HY000");
    locking.get();
    Client.Rollback();
  }
}

// With autocommit on, too.
TEST_F(ServerTransaction, EndsWhenTheApplicationHasBegunItItself) {
  for (const std::string begin : {"BEGIN", "DO 0; START TRANSACTION"}) {
    SCOPED_TRACE(begin);
    Client.Run(begin);
    Client.Run("INSERT INTO transaction_b VALUES (1)");
    Client.Rollback();
    Client.Run(begin + "; INSERT INTO transaction_b VALUES (2)");
    Client.Commit();
    EXPECT_EQ(Stored(), "2");

    Client.Run(begin);
    Client.Run("INSERT INTO transaction_b VALUES (3)");
    Client.SetAutoCommit(false);
    // The duplicate key fails its own statement only. The first row 3 stays in the transaction,
    // and turning autocommit on commits it, which gives "2,3".
    EXPECT_EQ(FailureOf([&] { Client.Run("INSERT INTO transaction_b VALUES (3)"); }), "HY000");
    Client.SetAutoCommit(true);
    EXPECT_EQ(Stored(), "2,3");
    Client.Run("DELETE FROM transaction_b");
  }
}

}  // namespace
