// Rows that a cursor must find again, and no others, where each server describes or compares them in its own way.
#include "Driver/Cursor.h"
#include "RynxMySQL/RecordSet.h"

namespace {

// In a new database. Its tables may hold dates that do not exist, but the session is back in the server's own mode.
struct TDatabaseClient : TClient {
  explicit TDatabaseClient(const std::string& tables) {
    // The assignment replaces the whole mode, so strict mode and the refusal of zero dates are off
    // as well while the tables are filled. The text of the tables must not end in a semicolon, as
    // one follows it.
    Run("DROP DATABASE IF EXISTS server_keyset; CREATE DATABASE server_keyset; USE server_keyset;"
        "SET sql_mode = 'ALLOW_INVALID_DATES';" +
        tables + "; SET sql_mode = DEFAULT");
  }
};

// The table s, which has the numbers n from 1 on.
std::string Numbers(int last) {
  // The head of a statement only: a SELECT from s must follow. Numbers(10) gives 1 to 10.
  return "WITH RECURSIVE s AS (SELECT 1 n UNION ALL SELECT n + 1 FROM s WHERE n < " + std::to_string(last) + ") ";
}

constexpr const char* kDays = "('2024-02-10'), ('0000-00-00'), ('2024-00-05'), ('2024-02-31'), ('2024-03-01')";

TEST(ServerKeyset, GivesTheRowsOfTheQuery) {
  // Order ids are n * 500 + c.id, from 501 to 5500 without a repeat, as c.id goes to 500.
  // Customers from 300 on have no note, so the outer join gives them NULL to sort by. In hinted, n
  // falls as id rises: a plan that used its index after all could give rows 3 and 2 instead of 1
  // and 2.
  const TDatabaseClient client(
      "CREATE TABLE customers (id INT PRIMARY KEY, name VARCHAR(9)); INSERT customers " + Numbers(500) +
      "SELECT n, n FROM s;"
      "CREATE TABLE orders (id INT PRIMARY KEY, customer INT, amount INT, KEY (customer)); INSERT orders " +
      Numbers(10) + "SELECT s.n * 500 + c.id, c.id, s.n FROM customers c, s;" +
      "CREATE VIEW notes AS SELECT id, id % 7 x FROM customers WHERE id < 300;"
      "CREATE TABLE prices (price DOUBLE(9,2) PRIMARY KEY); INSERT prices " +
      Numbers(900) + "SELECT n / 100 FROM s; CREATE TABLE days (day DATE PRIMARY KEY); INSERT days VALUES " + kDays +
      "; CREATE TABLE moments (moment DATETIME(3) PRIMARY KEY); INSERT moments VALUES " + kDays +
      "; CREATE TABLE hinted (id INT PRIMARY KEY, n INT, KEY n (n)); INSERT hinted VALUES (1, 3), (2, 2), (3, 1);"
      "CREATE FUNCTION own(n INT) RETURNS INT DETERMINISTIC RETURN n");
  const struct {
    const char* SQL;
    // Whether the cursor keeps the type asked for. If not, 01S02 reports another type, but the
    // rows must still be those of the query.
    bool IsCarried;
  } cases[] = {
      {"SELECT c.id, o.amount FROM orders o JOIN customers c ON c.id = o.customer WHERE o.id < 3000 LIMIT 20", false},
      {"SELECT c.id, v.x AS y FROM customers c LEFT JOIN notes v ON v.id = c.id ORDER BY v.x, c.id", true},
      {"SELECT * FROM prices", true},
      {"SELECT * FROM days", true},
      {"SELECT * FROM moments", true},
      {"SELECT /*+ NO_INDEX(t n) */ id, n FROM hinted t LIMIT 2", true},
      {"SELECT --/*!1*/, id FROM hinted", false},
      {"SELECT id, own(id) FROM hinted", false},
  };
  for (const auto& [sql, isCarried] : cases)
    for (const SQLULEN type : {SQL_CURSOR_KEYSET_DRIVEN, SQL_CURSOR_DYNAMIC}) {
      const TCursor cursor(client, type, 1, sql);
      SQLFreeStmt(cursor.Handle(), SQL_UNBIND);
      EXPECT_EQ(cursor.OpenWarning, isCarried ? "" : "01S02") << sql;
      EXPECT_EQ(cursor.Rows(), client.Ask(sql)) << sql;
    }
}

TEST(ServerChanges, FindEachOfTheirRows) {
  const struct {
    const char* Column;
    std::string Rows;
  } cases[] = {
      {"DOUBLE(9,2) PRIMARY KEY", Numbers(40) + "SELECT 1 + n / 100 FROM s"},
      {"DOUBLE(9,2)", Numbers(40) + "SELECT 1 + n / 100 FROM s"},
      {"DATE PRIMARY KEY", std::string("VALUES ") + kDays},
      {"DATE", std::string("VALUES ") + kDays},
      {"DATETIME(2)", std::string("VALUES ") + kDays},
      {"TIMESTAMP", "VALUES ('2024-02-10'), ('0000-00-00')"},
  };
  for (const auto& [column, rows] : cases) {
    const TDatabaseClient client(std::string("CREATE TABLE t (v ") + column + "); INSERT t " + rows);
    // The constants leave v as the only value by which a row of t can be found. A rowset of 40
    // holds the longest case, so the single SetPos below covers the table.
    TCursor cursor(client, SQL_CURSOR_STATIC, 40, "SELECT 1, '', v FROM t");
    cursor.Scroll(SQL_FETCH_FIRST);
    EXPECT_EQ(cursor.SetPos(0, SQL_DELETE), SQL_SUCCESS) << column;
    EXPECT_EQ(client.Ask("SELECT * FROM t"), TTextRows{}) << column;
  }
}

TEST(ServerChanges, AreRefusedForRowsThatTheTableDoesNotHold) {
  // MySQL lets IS NULL match '0000-00-00' in a NOT NULL date column. The outer join finds no n of
  // 1 or 2 and gives a NULL day, and a search for that key could hit the row of days that was
  // never joined.
  const TDatabaseClient client(
      "CREATE TABLE t (id INT PRIMARY KEY, name CHAR(1)); INSERT t VALUES (1, 'a'), (2, 'b');"
      "CREATE TABLE days (n INT, name CHAR(1), day DATE PRIMARY KEY); INSERT days VALUES (7, 'z', '0000-00-00')");
  std::vector<std::string> queries = {
      "SELECT id, name, COUNT(*) FROM t GROUP BY id, name WITH ROLLUP",
      "SELECT days.n, days.name, day FROM t LEFT JOIN days ON n = id",
  };
  if (client.IsMariaDB()) {
    // After the update the current rows are both 'c', so the query below sees just their past
    // versions. Their ids still exist in the table, yet they are other rows.
    client.Run("ALTER TABLE t ADD SYSTEM VERSIONING; UPDATE t SET name = 'c'");
    queries.push_back("SELECT * FROM t FOR SYSTEM_TIME ALL WHERE name < 'c'");
  }
  const TTextRows rows = client.Ask("SELECT * FROM t, days");
  for (const std::string& sql : queries) {
    TCursor cursor(client, SQL_CURSOR_STATIC, 9, sql);
    cursor.Scroll(SQL_FETCH_FIRST);
    EXPECT_EQ(FailureOf([&] { cursor.SetPos(0, SQL_DELETE); }), "01001") << sql;
    EXPECT_EQ(client.Ask("SELECT * FROM t, days"), rows) << sql;
  }
}

TEST(ServerChanges, TakeNoOtherRowForOneWhoseTimeTheServerHasSet) {
  const struct {
    const char *Type, *SQL;
    bool IsFound;
  } cases[] = {
      {"DATETIME ON UPDATE NOW()", "SELECT * FROM t ORDER BY n", false},
      {"DATETIME ON UPDATE NOW()", "SELECT * FROM v ORDER BY n", false},
      {"DATETIME ON UPDATE NOW()", "SELECT * FROM v ORDER BY n, RAND()", false},
      {"TIMESTAMP NULL ON UPDATE NOW()", "SELECT * FROM t ORDER BY n, RAND()", false},
      {"DATETIME", "SELECT * FROM t ORDER BY n", true},
      {"DATETIME", "SELECT * FROM t ORDER BY n, RAND()", true},
  };
  for (const auto& [type, sql, isFound] : cases) {
    SCOPED_TRACE(std::string(type) + ' ' + sql);
    const TDatabaseClient client(std::string("CREATE TABLE t (n INT, name CHAR(1), changed ") + type +
                                 "); CREATE VIEW v AS SELECT * FROM t;"
                                 "INSERT t VALUES (1, 'a', '2020-01-01'), (9, 'z', '2020-01-02')");
    client.Run(isFound ? "DO 0" : "UPDATE t SET changed = '2020-01-01'");
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, sql);
    cursor.Scroll(SQL_FETCH_LAST);
    // Makes the last row a twin of the first but for its time. Where the server sets that time
    // anew, the cursor still holds 2020-01-01, and (1, 'a', 2020-01-01) describes the first row.
    // The delete must fail rather than take that one.
    cursor.Put(1, 1, "a");
    ASSERT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
    EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), isFound ? "" : "01001");
    EXPECT_EQ(client.Ask("SELECT COUNT(*) FROM t WHERE changed = '2020-01-01'"), TTextRows{{"1"}});
  }
}

TEST(ServerChanges, HitNoNeighbourOfARowWhoseKeyIsKnownInPart) {
  // The server writes a FLOAT with six significant digits, so both keys may read as 16777200 and
  // only n and name tell the rows apart.
  const TDatabaseClient client(
      "CREATE TABLE t (n INT, name CHAR(1), k FLOAT PRIMARY KEY); INSERT t VALUES (1, 'a', 16777216), (2, 'b', "
      "16777218)");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t ORDER BY n");
  cursor.Scroll(SQL_FETCH_LAST);
  cursor.Put(1, 3, "c");
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
  EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS);
  EXPECT_EQ(client.Ask("SELECT n FROM t"), TTextRows{{"1"}});
}

TEST(ServerChanges, FindARowByTheValueThatTheServerHasRounded) {
  const struct {
    const char* Type;
    SQLSMALLINT Buffer;
    std::string Key;
  } cases[] = {
      {"DOUBLE(9,2)", SQL_C_DOUBLE, Raw(1.005)}, {"DOUBLE(9,2)", SQL_C_CHAR, "1.005"},
      {"FLOAT(9,2)", SQL_C_DOUBLE, Raw(1.005)},  {"FLOAT(9,2)", SQL_C_CHAR, "1.005"},
      {"TIME", SQL_C_CHAR, "00:00:02.345"},      {"TIME(2)", SQL_C_CHAR, "00:00:02.345"},
  };
  for (const auto& [type, buffer, key] : cases) {
    SCOPED_TRACE(type + std::to_string(buffer));
    const TDatabaseClient client(std::string("CREATE TABLE t (n INT, name CHAR(1), k ") + type +
                                 " PRIMARY KEY); INSERT t VALUES (1, 'a', 1.01), (2, 'b', 50)");
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t ORDER BY n");
    char value[20] = {};
    cursor.Check(SQLBindCol(cursor.Handle(), 3, buffer, value, sizeof value, nullptr));
    cursor.Scroll(SQL_FETCH_LAST);
    // Written after the fetch, which has filled the buffer with the old key. copy adds no
    // terminator, so the end of a text rests on the zeros already there.
    key.copy(value, sizeof value);
    // The column keeps fewer decimals than the buffer holds: 1.005 is stored with two. The delete
    // has to look for the stored value, or it finds no row.
    EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
    EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS);
    EXPECT_EQ(client.Ask("SELECT n FROM t"), TTextRows{{"1"}});
  }
}

TEST(ServerChanges, FollowAColumnThatTheServerComputes) {
  for (const char* key : {"", "PRIMARY KEY"}) {
    if (*key && TClient().IsMariaDB()) continue;  // which has no such key
    const TDatabaseClient client(std::string("CREATE TABLE t (n INT, name CHAR(1), k INT AS (n * 10) STORED ") + key +
                                 "); INSERT t (n, name) VALUES (1, 'a'), (2, 'b')");
    TCursor cursor(client, SQL_CURSOR_STATIC, 2, "SELECT * FROM t ORDER BY n");
    cursor.Scroll(SQL_FETCH_FIRST);
    // n = 3 makes the first row's k 30, and n = 1 below gives the second row k = 10, which was the
    // first one's. The delete must use the new 30, or it would take the other row.
    cursor.Put(1, 3, "a");
    EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
    cursor.Put(2, 1, "b");
    EXPECT_EQ(cursor.SetPos(2, SQL_UPDATE), SQL_SUCCESS);
    EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS);
    EXPECT_EQ(client.Ask("SELECT * FROM t"), (TTextRows{{"1", "b", "10"}})) << key;
  }
}

struct ServerHandler : TRecordSetTest {
  ServerHandler() : TRecordSetTest("server_handler") {
    // Both tables have the ids 1 to 5, so a delete that goes to the wrong one can also report one
    // row. Only the counts at the end show it.
    Sql("CREATE TABLE t (id INT PRIMARY KEY); INSERT t VALUES (1), (2), (3), (4), (5);"
        "CREATE TABLE other (id INT PRIMARY KEY); INSERT other SELECT * FROM t");
    records.Options.Keys.UseHandler = records.Options.FetchAll = true;
  }
  bool DeletesTheRowOf(std::string sql) {
    records.OpenQuery(std::move(sql), context);
    rynx::TItem item = 1;
    return records.Apply(rynx::_stDelete, item, {}) == 1;
  }
};

TEST_F(ServerHandler, ChangesTheTableThatWasOpened) {
  for (const char* sql :
       {"HANDLER t OPEN; HANDLER t READ `PRIMARY` = (1); HANDLER t CLOSE",
        "HANDLER other OPEN; HANDLER `server_handler` . t OPEN AS `h`; HANDLER h READ `PRIMARY` = (2);"
        "HANDLER other CLOSE; HANDLER h CLOSE",
        "HANDLER t OPEN other; HANDLER other READ `PRIMARY` = (3); HANDLER other CLOSE"})
    EXPECT_TRUE(DeletesTheRowOf(sql)) << sql;
  // This alias comes from an earlier statement, so the query itself names a real table that is not
  // the one opened. Row 4 of t is expected to go only on MariaDB, and the check after it therefore
  // stops at 3.
  Sql("HANDLER t OPEN AS other");
  EXPECT_EQ(DeletesTheRowOf("HANDLER other READ `PRIMARY` = (4)"), Connection.Version().IsMariaDB);
  EXPECT_EQ(Sql("SELECT id FROM t WHERE id < 4"), "");
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM other"), "5");
}

}  // namespace
