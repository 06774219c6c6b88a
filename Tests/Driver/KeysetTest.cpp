// Keyset-driven and dynamic cursors: they keep keys, and read rows when their turn comes.
#include "Cursor.h"

namespace {

// Exercises cursors that keep the keys of their rows and fetch the contents with further SELECTs,
// often several rows in a run. The tests open a TCursor, change the table or the session behind
// its back, and then scroll to see which rows, statuses or errors come out. Counters of the server
// show how much was read. Temporary tables and session settings belong to a connection, so the
// cursor and the changes share one client. Queries that cannot be read by key must turn into
// static cursors.
constexpr SQLULEN kByKeys[] = {SQL_CURSOR_KEYSET_DRIVEN, SQL_CURSOR_DYNAMIC};

// SHOW is not counted as a SELECT, so measuring does not change the number. The session's counter
// leaves out other connections; its value stands in the second column.
int SelectsOf(const TClient& client) {
  return std::stoi(client.Ask("SHOW SESSION STATUS LIKE 'Com_select'")[0][1]);
}

TEST(Keyset, GivesTheRowsOfTheQueryOrBecomesStatic) {
  const TTableClient client(60);
  client.Run("ALTER TABLE t ADD KEY (name)");
  client.Run(
      "CREATE TEMPORARY TABLE child (id INT PRIMARY KEY, parent INT) SELECT seq id, seq % 3 + 1 parent FROM "
      "seq_1_to_40");
  client.Run("CREATE TEMPORARY TABLE loose SELECT * FROM t");
  // The key has five columns with awkward contents: code holds byte 255, a quote or a zero byte,
  // and a backslash, while name holds a quote, a backslash and ü. What makes the key unique is
  // flags, seq * 9, which reaches 360 and fits into nine bits.
  client.Run(
      "CREATE TEMPORARY TABLE odd (day DATE, code VARBINARY(4), flags BIT(9), price DECIMAL(30,2), name VARCHAR(9), "
      "n INT, "
      "PRIMARY KEY (day, code, flags, price, name)) SELECT DATE '2024-01-01' + INTERVAL seq % 7 DAY day, "
      "CHAR(255, seq % 2 * 39, 92) code, seq * 9 flags, 1e25 + seq price, 'it''s \\\\ ü' name, seq n FROM "
      "seq_1_to_40");
  // This aggregate reduces many rows to one, but its name is none of the built-in ones, so the
  // query's text alone does not give it away.
  client.Run(
      "CREATE OR REPLACE AGGREGATE FUNCTION own_count(x INT) RETURNS INT BEGIN DECLARE n INT DEFAULT 0;"
      "DECLARE CONTINUE HANDLER FOR NOT FOUND RETURN n; LOOP FETCH GROUP NEXT ROW; SET n = n + 1; END LOOP; END");
  // Just the ids are selected, so the other columns take their defaults. The 260 needs all nine
  // bits of its column.
  client.Run(
      "CREATE TEMPORARY TABLE kinds (id INT PRIMARY KEY, e ENUM('a','b') DEFAULT 'b', s SET('a') DEFAULT 'a', "
      "b BIT(9) DEFAULT 260, t TINYTEXT DEFAULT 't', y YEAR DEFAULT 2024, m MEDIUMINT DEFAULT 1, c CHAR(3) DEFAULT "
      "'c', "
      "j JSON DEFAULT '1', v VARCHAR(9000) DEFAULT 'v', w TIMESTAMP(2) DEFAULT NOW()) SELECT seq id FROM seq_1_to_3");
  // The UPDATE leaves the old version in the table's history, so FOR SYSTEM_TIME ALL gives two
  // rows with id 1 and the key no longer names a single row.
  client.Run(
      "CREATE OR REPLACE TABLE keyset_versions (id INT PRIMARY KEY, n INT) WITH SYSTEM VERSIONING;"
      "INSERT keyset_versions VALUES (1, 1); UPDATE keyset_versions SET n = 2");
  // Queries marked false must open as static cursors. For example, loose has no key because CREATE
  // TABLE ... SELECT copies none, and SELECT n, day leaves out four of the five key columns of
  // odd.
  const struct {
    const char* SQL;
    bool IsCarried;
  } cases[] = {
      {"SELECT * FROM t", true},
      {"SELECT id, name FROM t WHERE id < 9 OR id > 20 ORDER BY name DESC LIMIT 30", true},
      {"SELECT x.id AS k, UPPER(name), id + 1 FROM t x ORDER BY note; ", true},
      {"SELECT c.id, t.name FROM child c JOIN t ON t.id = c.parent ORDER BY t.name, c.id", true},
      {"SELECT n, odd.* FROM odd", true},
      {"SELECT k.*, t.note FROM kinds k JOIN t USING (id) ORDER BY CONCAT(t.name, k.c)", true},
      {"SELECT SQL_BUFFER_RESULT * FROM kinds", true},
      {"SELECT 1, engine FROM information_schema.engines", false},
      {"SELECT t.id, c.id FROM t JOIN child c ON t.id = c.parent ORDER BY c.id", false},
      {"SELECT * FROM loose", false},
      {"SELECT n, day FROM odd", false},
      {"SELECT * FROM t ORDER BY id LIMIT 5, 10", false},
      {"SELECT id, name FROM t ORDER BY 2", false},
      {"SELECT id, -id AS name FROM t ORDER BY name", false},
      {"SELECT id, name, -id AS name FROM t ORDER BY name", false},
      {"SELECT * FROM t WHERE id = LAST_INSERT_ID()", false},
      {"SELECT * FROM keyset_versions FOR SYSTEM_TIME ALL", false},
      {"SELECT MIN(id), MAX(name) FROM t", false},
      {"SELECT id, own_count(id) FROM t", false},
      {"SELECT id, name FROM t UNION SELECT id, parent FROM child", false},
      {"SELECT id, ROW_NUMBER() OVER (ORDER BY id DESC) FROM t", false},
      {"SELECT * FROM (SELECT id + 1 AS id, name FROM t) t", false},
      {"SELECT 1, 2", false},
      {"SHOW VARIABLES LIKE 'wait_timeout'", false},
  };
  for (const SQLULEN type : kByKeys) {
    for (const auto& [sql, isCarried] : cases) {
      SCOPED_TRACE(sql);
      const TCursor cursor(client, type, 1, sql);
      // TCursor has bound the first column as a number, which fails for a result such as that of
      // SHOW VARIABLES. Unbinding lets Rows read all columns by itself.
      SQLFreeStmt(cursor.Handle(), SQL_UNBIND);
      // 01S02 reports that an option was changed, and the attribute then names the type in use.
      // The rows and their order must equal those of a plain query in either case.
      EXPECT_EQ(cursor.OpenWarning, isCarried ? "" : "01S02");
      EXPECT_EQ(cursor.Get(SQL_ATTR_CURSOR_TYPE), isCarried ? type : SQL_CURSOR_STATIC);
      EXPECT_EQ(cursor.Rows(), client.Ask(sql));
    }
  }
}

TEST(Keyset, LeavesItsTypeAloneWhereThereIsNoResult) {
  const TTableClient client(3);
  const TCursor cursor(client, SQL_CURSOR_KEYSET_DRIVEN, 1, "UPDATE t SET name = 'a'");
  EXPECT_EQ(cursor.OpenWarning, "");
  // A query that the server rejects must fail with the same state as without a cursor, and must
  // not switch the type to static on the way.
  EXPECT_EQ(FailureOf([&] { cursor.Execute("SELECT nothing FROM t"); }),
            FailureOf([&] { client.Run("SELECT nothing FROM t"); }));
  EXPECT_EQ(cursor.Get(SQL_ATTR_CURSOR_TYPE), SQL_CURSOR_KEYSET_DRIVEN);
}

TEST(Keyset, HoldsOnToTheValuesThatItWasExecutedWith) {
  const TTableClient client(9);
  // The empty text keeps the constructor from executing, so that the parameter can be bound first.
  TCursor cursor(client, SQL_CURSOR_KEYSET_DRIVEN, 5, "");
  SQLINTEGER least = 7;
  SQLBindParameter(cursor.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 0, 0, &least, 0, nullptr);
  cursor.Prepare("SELECT * FROM t WHERE id >= ?");
  EXPECT_EQ(cursor.Execute(), SQL_SUCCESS);
  // The rows are read after this change, yet they must still be those for 7. The 9 takes effect
  // with the next execution.
  least = 9;
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{7, 8, 9}));
  SQLCloseCursor(cursor.Handle());
  cursor.Execute();
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), TIds{9});
}

TEST(Keyset, ReadsEachRunOnceInEitherDirection) {
  const TTableClient client(100);
  for (const SQLULEN type : kByKeys) {
    for (const int orientation : {SQL_FETCH_NEXT, SQL_FETCH_PRIOR}) {
      TCursor cursor(client, type, 1);
      // Row 101 of 100 places the cursor behind the last row, so that the first step back gives
      // row 100. This happens before the counter is read and so is not measured.
      if (orientation == SQL_FETCH_PRIOR) cursor.Scroll(SQL_FETCH_ABSOLUTE, 101);
      const int before = SelectsOf(client);
      int rows = 0;
      while (!cursor.Scroll(orientation).empty()) ++rows;
      EXPECT_EQ(rows, 100);
      // A hundred fetches of one row cost four SELECTs, which is 25 rows a run on average,
      // whichever way the cursor moves.
      EXPECT_EQ(SelectsOf(client) - before, 4);
    }
  }
}

TEST(Keyset, ReadsTogetherWhatBookmarksName) {
  // The rowset must not exceed kMostRows. The table has 20 * 40 = 800 rows, and the rows asked for
  // lie 40 apart.
  constexpr int kRows = 20, kStep = 40;
  const TTableClient client(kRows * kStep);
  for (const SQLULEN type : kByKeys) {
    TCursor cursor(client, type, kRows);
    cursor.Scroll(SQL_FETCH_FIRST);
    // Bookmarks are row numbers counted from 1, and here they equal the ids: 1, 41 and so on up to
    // 761. One SELECT has to bring all twenty although they are not neighbours.
    for (int row = 0; row < kRows; ++row) cursor.Bookmark[row] = row * kStep + 1;
    const int before = SelectsOf(client);
    EXPECT_EQ(cursor.Bulk(SQL_FETCH_BY_BOOKMARK), SQL_SUCCESS);
    EXPECT_EQ(SelectsOf(client) - before, 1);
    EXPECT_EQ(cursor.Id[kRows - 1], (kRows - 1) * kStep + 1);
  }
}

TEST(Keyset, ReadsNoLongRowsAhead) {
  const TTableClient client(100);
  client.Run("UPDATE t SET note = REPEAT('x', 60000)");
  TCursor cursor(client, SQL_CURSOR_DYNAMIC, 1);
  cursor.Scroll(SQL_FETCH_FIRST);
  const auto bytesSent = [&client] { return std::stoll(client.Ask("SHOW SESSION STATUS LIKE 'Bytes_sent'")[0][1]); };
  const long long before = bytesSent();
  cursor.Scroll(SQL_FETCH_ABSOLUTE, 50);
  // The limit equals five notes of 60000 bytes, so jumping to row 50 must not bring a long run of
  // neighbours along.
  EXPECT_LT(bytesSent() - before, 300000);
}

TEST(Keyset, SeesChangesOfRowsUntilItHasReadThemAndADynamicOneAfterThat) {
  for (const SQLULEN type : kByKeys) {
    // Each type gets a table of its own, because the UPDATE below would spoil the names for the
    // next round.
    const TTableClient client(100);
    TCursor cursor(client, type, 1);
    cursor.Scroll(SQL_FETCH_FIRST);
    client.Run("UPDATE t SET name = 'later'");
    // Row 60 had not been read before the change, so both types show the new name. Row 1 had been,
    // and only the dynamic cursor reads it again.
    cursor.Scroll(SQL_FETCH_ABSOLUTE, 60);
    EXPECT_STREQ(cursor.Name[0], "later");
    cursor.Scroll(SQL_FETCH_FIRST);
    EXPECT_STREQ(cursor.Name[0], type == SQL_CURSOR_DYNAMIC ? "later" : "n1");
  }
}

TEST(Keyset, ShowsVanishedRowsAsDeleted) {
  const TTableClient client(5);
  TCursor cursor(client, SQL_CURSOR_KEYSET_DRIVEN, 3);
  // The keys were collected when the cursor opened, so row 2 keeps its place as a hole. Scroll has
  // set the numbers to 0 beforehand, which is what remains for a deleted row.
  client.Run("DELETE FROM t WHERE id = 2");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 0, 3}));
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{SQL_ROW_SUCCESS, SQL_ROW_DELETED, SQL_ROW_SUCCESS}));
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(2, SQL_POSITION); }), "HY109");
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(2, SQL_UPDATE); }), "HY109");
  EXPECT_EQ(FailureOf([&] { cursor.ScrollTo(cursor.Bookmark[1]); }), "HY111");
  // The refused calls have not moved the rowset, and the hole counts as a row, so the next rowset
  // starts at the fourth place.
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), (TIds{4, 5}));
}

TEST(Dynamic, ClosesUpOverVanishedRows) {
  const TTableClient client(100);
  TCursor cursor(client, SQL_CURSOR_DYNAMIC, 3);
  cursor.Scroll(SQL_FETCH_ABSOLUTE, 2);
  // The rowset holds 2, 3 and 4, so the second bookmark belongs to the row with id 3.
  const uint64_t third = cursor.Bookmark[1];
  client.Run("DELETE FROM t WHERE id = 3 OR id BETWEEN 30 AND 99");
  // What is left is 1, 2, 4 to 29 and 100. A dynamic cursor fills its rowset across the gaps
  // instead of showing holes, and does so backwards as well.
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_LAST), (TIds{28, 29, 100}));
  EXPECT_EQ(FailureOf([&] { cursor.ScrollTo(third); }), "HY111");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_PRIOR), (TIds{25, 26, 27}));
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 2, 4}));
}

TEST(Dynamic, KeepsItsRowsetAndTheRowsThatItHasChanged) {
  const TTableClient client(100);
  TCursor cursor(client, SQL_CURSOR_DYNAMIC, 4, "SELECT * FROM t WHERE name LIKE 'n%' ORDER BY id");
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Put(1, 1, "other");
  // The new name no longer matches LIKE 'n%', but the key was kept, so the row is still there when
  // the cursor comes back to it.
  cursor.SetPos(1, SQL_UPDATE);
  cursor.Scroll(SQL_FETCH_ABSOLUTE, 24);  // over two runs
  client.Run("DELETE FROM t WHERE id = 24");
  // The row has been deleted in the meantime, and its note is not bound, so the text must come
  // from what the cursor kept of its rowset.
  EXPECT_EQ(cursor.Text(3), "x24");
  cursor.Scroll(SQL_FETCH_LAST);
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 2, 3, 4}));
  EXPECT_STREQ(cursor.Name[0], "other");
}

TEST(Keyset, LosesNoRowsToALimitThatTheSessionGetsLater) {
  const TTableClient client(4);
  for (const char* sql : {"SELECT * FROM t", "SELECT * FROM t WHERE id > 0 -- all", "SELECT * FROM t LIMIT 9",
                          "SELECT * FROM t ORDER BY id FOR UPDATE;", "SELECT * FROM t LOCK IN SHARE MODE",
                          "SELECT * FROM t FETCH FIRST 9 ROWS ONLY"}) {
    TCursor cursor(client, SQL_CURSOR_DYNAMIC, 5, sql);
    // The server cuts a SELECT that has no LIMIT of its own to this many rows. The cursor opened
    // before, so its later reads by key must not be shortened to two of the four.
    client.Run("SET sql_select_limit = 2");
    EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 2, 3, 4})) << sql;
    // Without this reset the next cursor would be opened under the limit and collect too few keys.
    client.Run("SET sql_select_limit = DEFAULT");
  }
}

TEST(Keyset, ReadsNoNamesakesFromAnotherDatabase) {
  const TTableClient client(2);
  const std::string own = client.Ask("SELECT DATABASE()")[0][0];
  // Both databases get a table called wanted, with id 1 in the first and 2 in keyset_other, so a
  // lookup in the wrong one would give another result without any error.
  client.Run(
      "CREATE DATABASE IF NOT EXISTS keyset_other; CREATE TEMPORARY TABLE wanted SELECT 1 id;"
      "CREATE TEMPORARY TABLE keyset_other.wanted SELECT 2 id");
  TCursor qualified(client, SQL_CURSOR_KEYSET_DRIVEN, 2, "SELECT * FROM " + own + ".t");
  TCursor nested(client, SQL_CURSOR_KEYSET_DRIVEN, 2,
                 "SELECT * FROM " + own + ".t WHERE id IN (SELECT id FROM wanted)");
  client.Run("USE keyset_other");
  EXPECT_EQ(qualified.Scroll(SQL_FETCH_FIRST), (TIds{1, 2}));
  // The inner table has no database name, so it would now mean the one in keyset_other. The cursor
  // has to fail here, and works again once the database is switched back; the fully qualified
  // query is not affected.
  EXPECT_EQ(FailureOf([&] { nested.Scroll(SQL_FETCH_FIRST); }), "HY000");
  client.Run("USE " + own);
  EXPECT_EQ(nested.Scroll(SQL_FETCH_FIRST), TIds{1});
}

TEST(Keyset, FindsKeysThatAreNoTextsToTheServer) {
  const TClient client("Character Set=binary");
  for (const char* type : {"UUID", "INET6"}) {
    // The literal has 32 hex digits, so 16 bytes, which make a value of either type. OR REPLACE is
    // needed because both rounds use the same session.
    client.Run(std::string("CREATE OR REPLACE TEMPORARY TABLE t (id INT, name CHAR(1), k ") + type +
               " PRIMARY KEY); INSERT t VALUES (1, 'a', x'20010db8000000000000000000000001')");
    TCursor cursor(client, SQL_CURSOR_KEYSET_DRIVEN, 1);
    EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), TIds{1}) << type;
    // Deleting by position must find the row through its key again, so this tests the key in a
    // statement that changes data too.
    EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS) << type;
  }
}

TEST(Keyset, FailsWhenItsTableHasOtherColumnsNow) {
  const TTableClient client(5);
  TCursor cursor(client, SQL_CURSOR_KEYSET_DRIVEN, 1);
  client.Run("ALTER TABLE t DROP name");
  // The query now gives two columns instead of three, and note would land in the buffer for name.
  // The cursor must report an error instead of handing over shifted values.
  EXPECT_EQ(FailureOf([&] { cursor.Scroll(SQL_FETCH_FIRST); }), "HY000");
}

}  // namespace
