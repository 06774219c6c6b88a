// Changes through each type of cursor, and what becomes of them when their transaction ends.
#include <thread>

#include "Driver/Cursor.h"

namespace {

constexpr const char* kRows = "INSERT INTO cursor_rows VALUES (1, 'n1'), (2, 'n2'), (3, 'n3')";

// Another client than the one that has the cursor may change its table.
class ServerCursor : public testing::TestWithParam<SQLULEN> {
 protected:
  // The other client commits each statement by itself here, so the rows are there for the cursor's
  // client at once.
  ServerCursor() {
    other.Run("DROP TABLE IF EXISTS cursor_rows");
    other.Run("CREATE TABLE cursor_rows (id INT PRIMARY KEY, name VARCHAR(8)) ENGINE = InnoDB");
    other.Run(kRows);
  }
  // The rollback comes first: a transaction still open on the table would keep DROP TABLE waiting.
  ~ServerCursor() override {
    client.Rollback();
    other.Run("DROP TABLE cursor_rows");
  }
  // Asks through the other client, which sees only what has been committed.
  std::string Table() const {
    return other.Ask("SELECT GROUP_CONCAT(CONCAT_WS(' ', id, name) ORDER BY id) FROM cursor_rows")[0][0];
  }

  TClient other, client;
  const std::string sql = "SELECT id, name FROM cursor_rows ORDER BY id";
};
INSTANTIATE_TEST_SUITE_P(Scrollable, ServerCursor, testing::ValuesIn(kScrollable));

TEST_P(ServerCursor, UpdatesDeletesAndAdds) {
  TCursor cursor(client, GetParam(), 3, sql);
  ASSERT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 2, 3}));
  cursor.Put(1, 1, "é");
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
  EXPECT_EQ(cursor.SetPos(2, SQL_DELETE), SQL_SUCCESS);
  // The values in row 3 of the buffers become a new row; the row fetched there stays as "3 n3".
  cursor.Put(3, 4, "new");
  EXPECT_EQ(cursor.SetPos(3, SQL_ADD), SQL_SUCCESS);
  EXPECT_EQ(Table(), "1 é,3 n3,4 new");
}

TEST_P(ServerCursor, TakesNoRowOfOthersForOneThatWasRolledBack) {
  // Each case runs a statement after the change and then commits or rolls back. IsKept tells
  // whether the change survives: ALTER TABLE commits implicitly, so the rollback behind it comes
  // too late.
  const struct {
    const char* Then;
    bool Commits;
    bool IsKept;
  } cases[] = {{"DO 0", false, false},
               {"ROLLBACK TO before_it", true, false},
               {"DO 0", true, true},
               {"ALTER TABLE cursor_rows COMMENT 'commits'", false, true}};
  client.SetAutoCommit(false);
  for (const auto& [then, commits, isKept] : cases) {
    for (const SQLUSMALLINT operation : {SQL_ADD, SQL_UPDATE}) {
      SCOPED_TRACE(std::string(then) + (commits ? " COMMIT " : " ROLLBACK ") + std::to_string(operation));
      TCursor cursor(client, GetParam(), 1, sql);
      cursor.Scroll(SQL_FETCH_LAST);
      client.Run("SAVEPOINT before_it");
      // Either adds a row 4 or turns the fetched row 3 into it.
      cursor.Put(1, 4, "mine");
      cursor.SetPos(1, operation);
      client.Run(then);
      commits ? client.Commit() : client.Rollback();
      // Another's row takes the same key, so the key alone cannot tell whose row it is.
      if (!isKept) other.Run("INSERT INTO cursor_rows VALUES (4, 'theirs')");
      cursor.Scroll(SQL_FETCH_LAST);
      client.Rollback();
      // A row of one's own can be deleted. For the other's, the cursor must report 01001, a
      // conflict, and leave it in place.
      EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), isKept ? "" : "01001");
      client.Commit();
      EXPECT_EQ(other.Ask("SELECT name FROM cursor_rows WHERE id = 4"), isKept ? TTextRows{} : TTextRows{{"theirs"}});
      other.Run("DELETE FROM cursor_rows");
      other.Run(kRows);
    }
  }
}

TEST_P(ServerCursor, KeepsWhatItHasWrittenWhenNoneOfItWasRolledBack) {
  client.SetAutoCommit(false);
  // The first savepoint is set after the change, so going back to it undoes nothing. The others
  // commit, ANALYZE TABLE implicitly.
  for (const char* then : {"SAVEPOINT a; ROLLBACK TO a", "DO 0; COMMIT", "ANALYZE TABLE cursor_rows"}) {
    TCursor cursor(client, GetParam(), 1, sql);
    cursor.Scroll(SQL_FETCH_FIRST);
    cursor.Put(1, 1, "mine");
    cursor.SetPos(1, SQL_UPDATE);
    client.Run(then);
    cursor.Scroll(SQL_FETCH_FIRST);
    EXPECT_STREQ(cursor.Name[0], "mine") << then;
    client.Rollback();
    cursor.Scroll(SQL_FETCH_FIRST);
    // The rollback undoes the change only in the first case, so the expected name is asked of the
    // server: "n1" there, "mine" after the two commits.
    EXPECT_EQ(cursor.Name[0], client.Ask("SELECT name FROM cursor_rows WHERE id = 1")[0][0]) << then;
    // Restores the name for the next round, as two of the cases have committed theirs.
    other.Run("UPDATE cursor_rows SET name = 'n1' WHERE id = 1");
  }
}

TEST_P(ServerCursor, CallsNoRowUpdatedThatADeadlockHasTakenBack) {
  // Adds 27 rows, 111 to 333, behind the first three, so that the other transaction has far more
  // changes than the cursor's.
  other.Run(
      "INSERT INTO cursor_rows SELECT a.id * 100 + b.id * 10 + c.id, '' FROM cursor_rows a, cursor_rows b, "
      "cursor_rows c");
  client.SetAutoCommit(false);
  other.SetAutoCommit(false);
  TCursor cursor(client, GetParam(), 3, sql);
  cursor.Scroll(SQL_FETCH_FIRST);
  client.Commit();
  for (int row = 1; row <= 3; ++row) cursor.Put(row, row, "mine");

  // Sets up the deadlock: this client locks row 1, the other one all the rest. The thread then
  // waits for row 1, while the cursor's update gets through row 1 and waits for row 2.
  client.Run("SELECT * FROM cursor_rows WHERE id = 1 FOR UPDATE");
  other.Run("UPDATE cursor_rows SET name = 'theirs' WHERE id > 1");  // so much that the server takes back ours
  std::thread waiting([&] { other.Run("UPDATE cursor_rows SET name = 'theirs' WHERE id = 1"); });
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(0, SQL_UPDATE); }), "40001");
  // The other client belongs to the thread until here and must not be used before.
  waiting.join();
  // Row 1 had been updated when the deadlock struck, but the rollback took that back too, so it
  // must not be reported as a success.
  EXPECT_EQ(cursor.Statuses(3), TStatuses(3, SQL_ROW_ERROR));
  // Frees the rows, so that the same buffers can be written again.
  other.Rollback();
  EXPECT_EQ(cursor.SetPos(0, SQL_UPDATE), SQL_SUCCESS) << "again";
  client.Commit();
  // The first 20 characters are exactly the three changed rows.
  EXPECT_EQ(Table().substr(0, 20), "1 mine,2 mine,3 mine");
  other.Rollback();
  other.SetAutoCommit(true);
}

}  // namespace
