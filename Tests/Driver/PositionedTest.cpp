// SQLSetPos and SQLBulkOperations.
#include "Cursor.h"

namespace {

constexpr SQLUSMALLINT kFine = SQL_ROW_SUCCESS, kError = SQL_ROW_ERROR, kUpdated = SQL_ROW_UPDATED,
                       kDeleted = SQL_ROW_DELETED, kAdded = SQL_ROW_ADDED;

// It tells how many rows the latest change by position has reached, rather than how many were
// fetched.
SQLLEN RowCountOf(const TStatement& statement) {
  SQLLEN count = 0;
  statement.Check(SQLRowCount(statement.Handle(), &count));
  return count;
}

// Each test runs once for each scrollable cursor type, with a new table of four rows and a rowset
// of three, so that one row lies outside the first rowset. The cursor is built from the client and
// has to be declared after it.
class Positioned : public testing::TestWithParam<SQLULEN> {
 protected:
  TTableClient client{4};
  TCursor cursor{client, GetParam(), 3};
};
INSTANTIATE_TEST_SUITE_P(Scrollable, Positioned, testing::ValuesIn(kScrollable));

TEST_P(Positioned, ChoosesTheRowOfGetData) {
  // The rowset starts at row 3 and holds only rows 3 and 4, although it has room for three.
  // Position 2 is thus row 4 of the result, and position 3 does not exist.
  cursor.Scroll(SQL_FETCH_ABSOLUTE, 3);
  cursor.SetPos(2, SQL_POSITION);
  EXPECT_EQ(cursor.Text(3), "x4");
  EXPECT_EQ(cursor.Get(SQL_ATTR_ROW_NUMBER), 4u);
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(3, SQL_POSITION); }), "HY107");
  // Cut to 16 bits this number would be 1, and a row would be deleted.
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(0x10001, SQL_DELETE); }), "HY107");
  // Zero stands for the whole rowset, which a position for SQLGetData cannot be.
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(0, SQL_POSITION); }), "HY109");
}

// Three ways to hold something back meet in one call: row 1 ignores its name column, row 2 is
// ignored as a whole, and row 3 has a NULL to write, which the table text leaves out.
TEST_P(Positioned, UpdatesWhatIsSuppliedAndNothingElse) {
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Put(1, 11, "no");
  cursor.NameLength[0] = SQL_COLUMN_IGNORE;
  cursor.Put(2, 12, "no");
  cursor.Operation[1] = SQL_ROW_IGNORE;
  cursor.NameLength[2] = SQL_NULL_DATA;
  EXPECT_EQ(cursor.SetPos(0, SQL_UPDATE), SQL_SUCCESS);
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kUpdated, kFine, kUpdated}));
  EXPECT_EQ(RowCountOf(cursor), 2);
  EXPECT_EQ(client.Table(), "2 n2 x2,3 x3,4 n4 x4,11 n1 x1");

  // Row 2 has to take part again, or the refresh would leave the 12 and "no" in its buffers.
  cursor.Operation[1] = SQL_ROW_PROCEED;
  // The change is made past the cursor. The refresh must bring back n2, the value that the cursor
  // holds, and not this one.
  client.Run("UPDATE t SET name = 'unseen' WHERE id = 2");
  cursor.SetPos(0, SQL_REFRESH);
  EXPECT_EQ(TIds(cursor.Id, cursor.Id + 3), (TIds{11, 2, 3}));
  EXPECT_STREQ(cursor.Name[0], "n1");
  EXPECT_STREQ(cursor.Name[1], "n2");
  EXPECT_EQ(cursor.Text(3), "x1");

  // The row was read with key 1 and now has 11, so the cursor must have taken over its own change
  // to find it. Row 2 keeps its foreign name, since only position 1 is written.
  cursor.Put(1, 11, "it's");
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS) << "found by its new key";
  EXPECT_EQ(client.Table(), "2 unseen x2,3 x3,4 n4 x4,11 it's x1");
}

TEST(PositionedValues, KeepAllDigitsOfTheLongestDecimals) {
  // 35 and 30 digits fill the 65 that a DECIMAL can have.
  const std::string whole(35, '1'), fraction(30, '2'), nines(65, '9');
  // Signs, leading zeros, blanks and a decimal comma are accepted, and a zero behind the last
  // decimal costs nothing. 34 digits with 31 decimals are also 65 but exceed the scale of 30,
  // hence 22003. Text behind the number gives 22018 and never becomes part of the statement.
  const struct {
    const char* type;
    std::string value;
    std::string stored;  // or the SQLSTATE
  } cases[] = {
      {"DECIMAL(65,0)", nines, nines},
      {"DECIMAL(65,0)", " -00" + nines + ".0 ", '-' + nines},
      {"DECIMAL(65,30)", whole + '.' + fraction, whole + '.' + fraction},
      {"DECIMAL(65,30)", '+' + whole + ',' + fraction + '0', whole + '.' + fraction},
      {"DECIMAL(65,0)", nines + '9', "22003"},
      {"DECIMAL(65,30)", whole.substr(1) + '.' + fraction + '2', "22003"},
      {"DECIMAL(65,0)", nines + " OR 1", "22018"},
  };
  const TClient client;
  for (const auto& c : cases) {
    client.Run(std::string("CREATE OR REPLACE TEMPORARY TABLE t (id INT PRIMARY KEY, name ") + c.type +
               ") SELECT 1 id, 0 name");
    TCursor cursor(client, SQL_CURSOR_STATIC, 1);
    // The longest value, 65 digits with blanks, sign, zeros and ".0", has 72 characters and fits.
    char text[80];
    SQLLEN length;
    cursor.Check(SQLBindCol(cursor.Handle(), 2, SQL_C_CHAR, text, sizeof text, &length));
    cursor.Scroll(SQL_FETCH_FIRST);
    // No zero is written behind the text, so the length alone says where it ends. It has to be set
    // after the fetch, which stores the old length there.
    length = static_cast<SQLLEN>(c.value.copy(text, sizeof text));
    const std::string failure = FailureOf([&] { cursor.SetPos(1, SQL_UPDATE); });
    EXPECT_EQ(failure.empty() ? client.Ask("SELECT name FROM t")[0][0] : failure, c.stored) << c.value;
  }
}

// A failing row neither stops the others nor undoes them: the first is too long, the third takes
// the key of row 4, and the second is written.
TEST_P(Positioned, FailsRowByRow) {
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Put(1, 1, "too long!");
  cursor.Put(2, 2, "fits");
  cursor.Put(3, 4, "key");
  EXPECT_EQ(cursor.SetPos(0, SQL_UPDATE), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kError, kUpdated, kError}));
  EXPECT_EQ(client.Table(), "1 n1 x1,2 fits x2,3 n3 x3,4 n4 x4");
  // For a single row the same failure is an error and no longer a success with information.
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_UPDATE); }), "22001");
  // With row 2 left out both remaining rows fail, and a call without any success must fail as a
  // whole.
  cursor.Operation[1] = SQL_ROW_IGNORE;
  EXPECT_NE(FailureOf([&] { cursor.SetPos(0, SQL_UPDATE); }), "") << "every row has failed";
  // The refused key 4 must not have stayed in the cursor's own copy of row 3.
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 2, 3}));
}

TEST_P(Positioned, DeletesAndMovesOnFromThere) {
  cursor.Scroll(SQL_FETCH_FIRST);
  // The bookmark is kept from before the deletion to show that it leads nowhere afterwards.
  const uint64_t first = cursor.Bookmark[0];
  cursor.SetPos(1, SQL_DELETE);
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), "HY109");
  EXPECT_EQ(FailureOf([&] { cursor.Text(3); }), "HY109");
  // A refresh passes over the deleted row without failing and reports its state.
  EXPECT_EQ(cursor.SetPos(0, SQL_REFRESH), SQL_SUCCESS);
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kDeleted, kFine, kFine}));
  EXPECT_EQ(FailureOf([&] { cursor.ScrollTo(first); }), "HY111");
  // The step counts from the place that the deleted row had, so row 2 comes next and is not
  // skipped.
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_RELATIVE, 1), (TIds{2, 3, 4}));

  cursor.Set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  cursor.Scroll(SQL_FETCH_FIRST);
  // The size is raised without another fetch. The deletion must go by the two rows that were
  // fetched, 2 and 3, or it would take row 4 as well.
  cursor.Set(SQL_ATTR_ROW_ARRAY_SIZE, 3);
  EXPECT_EQ(cursor.SetPos(0, SQL_DELETE), SQL_SUCCESS) << "the two rows that were fetched";
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), TIds{4});
  EXPECT_EQ(client.Table(), "4 n4 x4");
}

// Row 1 leaves its key to the server, row 2 repeats an existing key and fails, and row 3 brings
// its own. The failure in the middle must not disturb the places of the others.
TEST_P(Positioned, AddsRowsThatCanBeChangedAtOnce) {
  cursor.Put(1, 0, "auto");
  cursor.IdLength[0] = SQL_COLUMN_IGNORE;
  cursor.Put(2, 1, "twice");
  cursor.Put(3, 20, "own");
  EXPECT_EQ(cursor.Bulk(SQL_ADD), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kAdded, kError, kAdded}));
  // The counter of fetched rows tells after an addition how many rows came in.
  EXPECT_EQ(cursor.Fetched, 2u);
  // The server has chosen this key, so the test has to ask for it.
  const SQLINTEGER given = std::stoi(client.Ask("SELECT id FROM t WHERE name = 'auto' AND note = 'new'").at(0)[0]);
  // Adding has written a bookmark for the new row. The added rows follow one another at the end of
  // the cursor, and the failed one takes no place between them.
  EXPECT_EQ(cursor.ScrollTo(cursor.Bookmark[0]), (TIds{given, 20}));
  cursor.SetPos(1, SQL_DELETE);
  cursor.Put(3, 30, "last");
  // For an addition the number names a row of the buffers, so 3 is valid although the rowset now
  // holds two rows.
  cursor.SetPos(3, SQL_ADD);
  EXPECT_EQ(client.Table(), "1 n1 x1,2 n2 x2,3 n3 x3,4 n4 x4,20 own new,30 last new");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_LAST), (TIds{4, 20, 30}));
}

// The note is left to the server when the row is added, so the application has never supplied it.
// Writing the row back after a fetch must not replace the default "new" by something else.
TEST_P(Positioned, KeepsTheDefaultsOfAnAddedRowThatIsWrittenBack) {
  cursor.Set(SQL_ATTR_ROW_ARRAY_SIZE, 1);
  char note[8];
  SQLLEN noteLength;
  SQLBindCol(cursor.Handle(), 3, SQL_C_CHAR, note, sizeof note, &noteLength);
  // The two passes reach the added row by scrolling and by its bookmark, with the keys 5 and 6.
  for (const bool byBookmark : {false, true}) {
    cursor.Put(1, 5 + byBookmark, "added");
    // This has to be set again in each pass, because the fetch at the end of the previous one may
    // write a length here.
    noteLength = SQL_COLUMN_IGNORE;
    cursor.Bulk(SQL_ADD);
    client.Run("UPDATE t SET name = 'other' WHERE name = 'added'");  // its key alone finds it
    byBookmark ? void(cursor.Bulk(SQL_FETCH_BY_BOOKMARK)) : void(cursor.Scroll(SQL_FETCH_LAST));
    cursor.Put(1, cursor.Id[0], "changed");
    EXPECT_EQ(cursor.Bulk(SQL_UPDATE_BY_BOOKMARK), SQL_SUCCESS);
  }
  EXPECT_EQ(client.Table(), "1 n1 x1,2 n2 x2,3 n3 x3,4 n4 x4,5 changed new,6 changed new");
}

TEST_P(Positioned, WorksByBookmarks) {
  cursor.Scroll(SQL_FETCH_LAST);
  // The last rowset holds rows 2, 3 and 4, so these are its first and third places.
  const uint64_t second = cursor.Bookmark[0], fourth = cursor.Bookmark[2];
  const auto mark = [&](std::initializer_list<uint64_t> bookmarks) { std::ranges::copy(bookmarks, cursor.Bookmark); };
  // The rows are asked for in reverse order, with a bookmark between them that no row has. Each
  // result must land in the place of its bookmark.
  mark({fourth, 99, second});
  EXPECT_EQ(cursor.Bulk(SQL_FETCH_BY_BOOKMARK), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(cursor.State(), "HY111");
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kFine, kError, kFine}));
  // Row 4 in the first place and row 2 in the third give 4 * 10 + 2 = 42.
  EXPECT_EQ(cursor.Id[0] * 10 + cursor.Id[2], 42);

  // A NULL bookmark takes its row out of the operation, which is reported as no row and not as an
  // error.
  cursor.BookmarkLength[1] = SQL_NULL_DATA;
  cursor.Put(1, 4, "four");
  cursor.Bulk(SQL_UPDATE_BY_BOOKMARK);
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kUpdated, SQL_ROW_NOROW, kUpdated}));
  // The same row is named twice. The first deletion succeeds and the second finds it gone.
  mark({second, 0, second});
  cursor.Bulk(SQL_DELETE_BY_BOOKMARK);
  EXPECT_EQ(cursor.Statuses(3), (TStatuses{kDeleted, SQL_ROW_NOROW, kError}));
  EXPECT_EQ(client.Table(), "1 n1 x1,3 n3 x3,4 four x4");

  // Without a bound bookmark column there is nothing that could name the rows.
  SQLBindCol(cursor.Handle(), 0, SQL_C_VARBOOKMARK, nullptr, 0, nullptr);
  EXPECT_EQ(FailureOf([&] { cursor.Bulk(SQL_DELETE_BY_BOOKMARK); }), "HY092");
}

// Row 1 is bound and rows 2 and 3 get their names piece by piece. Row 1 must not be written until
// all pieces are there, which the cancelled first pass proves by an unchanged table.
TEST_P(Positioned, SendsNothingBeforeAllValuesArePut) {
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Put(1, 1, "bound");
  cursor.NameLength[2] = SQL_LEN_DATA_AT_EXEC(4);
  SQLPOINTER token = nullptr;
  const auto put = [&](std::string piece) { cursor.Check(SQLPutData(cursor.Handle(), piece.data(), SQL_NTS)); };
  for (const bool isCancelled : {true, false}) {
    // The loop body overwrites this length, so each pass must ask for data at execution anew. That
    // of row 3 keeps its value.
    cursor.NameLength[1] = SQL_DATA_AT_EXEC;
    ASSERT_EQ(cursor.SetPos(0, SQL_UPDATE), SQL_NEED_DATA);
    ASSERT_EQ(SQLParamData(cursor.Handle(), &token), SQL_NEED_DATA);
    // The token is the address of the very buffer whose row lacks its value, which is how the
    // application tells the rows apart.
    EXPECT_EQ(token, cursor.Name[1]);
    cursor.NameLength[1] = 2;  // now that of a piece, and that of the old value
    // Pieces for one value are joined in order, here to "two".
    put("tw");
    put("o");
    ASSERT_EQ(SQLParamData(cursor.Handle(), &token), SQL_NEED_DATA);
    EXPECT_EQ(token, cursor.Name[2]);
    put("3");
    // Either the whole operation is given up, or this last call sends it, as no further value is
    // missing.
    EXPECT_EQ(isCancelled ? SQLCancel(cursor.Handle()) : SQLParamData(cursor.Handle(), &token), SQL_SUCCESS);
    EXPECT_EQ(client.Table(), isCancelled ? "1 n1 x1,2 n2 x2,3 n3 x3,4 n4 x4" : "1 bound x1,2 two x2,3 3 x3,4 n4 x4");
  }
  // Neither the cancelled nor the finished operation has moved the cursor.
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), TIds{4});
}

// The cursor has to survive the commit between fetch and deletion, and the deletion must not
// commit anything itself, or the rollback could not bring the rows back.
TEST_P(Positioned, BelongsToTheTransactionOfTheApplication) {
  client.SetAutoCommit(false);
  cursor.Scroll(SQL_FETCH_FIRST);
  client.Commit();
  cursor.SetPos(0, SQL_DELETE);
  client.Rollback();
  EXPECT_EQ(client.Table(), "1 n1 x1,2 n2 x2,3 n3 x3,4 n4 x4");
}

TEST(Changes, NeverWritesBackAValueThatWasCutWhenItWasFetched) {
  const TTableClient client(2);
  // Both notes are longer than what the cursor's buffer takes: 12 characters and 4 * 999 = 3996.
  client.Run("UPDATE t SET note = IF(id = 1, 'twelve bytes', REPEAT('long', 999))");
  const std::string before = client.Table();
  TCursor cursor(client, SQL_CURSOR_STATIC, 2, "SELECT id, note FROM t");
  cursor.Scroll(SQL_FETCH_FIRST);
  // Nothing has been changed in the buffers, so this succeeds and must not store the cut texts.
  EXPECT_EQ(cursor.SetPos(0, SQL_UPDATE), SQL_SUCCESS);
  cursor.Name[0][0] = cursor.Name[1][0] = 'T';  // which changes only its start
  // Now the buffers differ from what was fetched, but the rest of the values is unknown to the
  // application. An error is the only outcome that loses nothing.
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(0, SQL_UPDATE); }), "22001");
  EXPECT_EQ(client.Table(), before);
}

// A parameter may well be longer than the 2000 characters that programs are told, but a column is not.
TEST(Changes, LetNoServerCutATextThatIsTooLongForItsColumn) {
  const TClient client;
  // With an empty sql_mode the server would shorten the text and merely warn. The error must
  // therefore come from a check against the column's 2000 characters before the text is stored.
  client.Run(
      "SET sql_mode = ''; CREATE TEMPORARY TABLE t (id INT PRIMARY KEY, v VARCHAR(2000)); INSERT t VALUES (1, '')");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id, v FROM t");
  char text[2002];
  cursor.Check(SQLBindCol(cursor.Handle(), 2, SQL_C_CHAR, text, sizeof text, nullptr));
  cursor.Scroll(SQL_FETCH_FIRST);
  std::string(2001, 'x').copy(text, sizeof text);
  // No length is bound, so the zero marks the end, behind 2001 characters.
  text[2001] = '\0';
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_UPDATE); }), "22001");
}

// A buffer can hold less than the column: a time structure has no sign, and a double reads
// 999999999999999999.99 as 10^18, which has one digit too many for DECIMAL(20,2). As long as the
// application leaves such a buffer alone its value must not be written back, but a real change
// must be.
TEST(Changes, LeaveAColumnAloneWhoseBufferHoldsLessThanItsValue) {
  const SQL_TIME_STRUCT one = {1, 0, 0}, two = {2, 0, 0};
  const struct {
    const char *Type, *Value;
    SQLSMALLINT CType;
    SQLLEN Size;
    std::string Written;  // by the application
    const char* Stored;
  } cases[] = {
      {"FLOAT", "1234567", SQL_C_DOUBLE, 0, Raw(2.5), "2.5"},
      {"FLOAT", "1234567", SQL_C_CHAR, 20, "1.25", "1.25"},
      {"TIME", "'-01:00:00'", SQL_C_TYPE_TIME, 0, Raw(two), "'02:00:00'"},
      {"TIME(3)", "'02:00:00.125'", SQL_C_TYPE_TIME, 0, Raw(one), "'01:00:00'"},
      {"DOUBLE", "0.12345678901234568", SQL_C_CHAR, 40, "0.5", "0.5"},
      {"DECIMAL(20,2)", "123456789012345678.91", SQL_C_DOUBLE, 0, Raw(1.25), "1.25"},
      {"DECIMAL(20,2)", "999999999999999999.99", SQL_C_DOUBLE, 0, Raw(0.0), "0"},
      {"VARCHAR(20)", "'cut at the fetch'", SQL_C_CHAR, 8, "set", "'set'"},
      {"VARCHAR(20)", "'gekürzt ü'", SQL_C_CHAR, 5, "ü", "'ü'"},
      {"VARCHAR(20)", "'cut at the fetch'", SQL_C_WCHAR, 9, Wide(u"set"), "'set'"},
      {"VARBINARY(8)", "'ab'", SQL_C_BINARY, 4, "cdef", "'cdef'"},
      {"TEXT CHARACTER SET latin1", "'äö'", SQL_C_BINARY, 4, "cdef", "'cdef'"},
  };
  const TClient client;
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.Type) + ' ' + c.Value + ' ' + std::to_string(c.CType));
    client.Run(std::string("CREATE OR REPLACE TEMPORARY TABLE v (id INT PRIMARY KEY, v ") + c.Type +
               "); INSERT v VALUES (1, " + c.Value + ")");
    // The server does the comparison, so nothing that the driver loses on reading can hide a
    // damaged value.
    const auto holds = [&](const std::string& id, const char* value) {
      return client.Ask("SELECT id FROM v WHERE id = " + id + " AND v = " + value).size() == 1;
    };
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id, v FROM v");
    char buffer[40];
    cursor.Check(SQLBindCol(cursor.Handle(), 2, c.CType, buffer, c.Size, nullptr));
    cursor.Scroll(SQL_FETCH_FIRST);
    // The changed key forces a real update while the buffer of v stays as fetched. The value must
    // come through it unharmed.
    cursor.Id[0] = 2;
    EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
    EXPECT_TRUE(holds("2", c.Value));
    // Texts are bound without a length, so the rest of a longer old one must go first to leave a
    // zero behind the new one. Types of fixed size have 0 here and are overwritten whole.
    std::memset(buffer, 0, c.Size);
    c.Written.copy(buffer, sizeof buffer);
    EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
    EXPECT_TRUE(holds("2", c.Stored));
  }
}

// After the rollback the table holds 1.5 again while the buffer still says 2.5. The second update
// must not be skipped as if 2.5 were already stored, and without a key the row must still be found
// by its old value.
TEST(Changes, WriteAValueAgainThatWasRolledBack) {
  for (const char* key : {"PRIMARY KEY", ""}) {
    TClient client;
    client.Run(std::string("CREATE TEMPORARY TABLE t (id INT ") + key + ", v FLOAT); INSERT t VALUES (1, 1.5)");
    client.SetAutoCommit(false);
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id, v FROM t");
    cursor.Scroll(SQL_FETCH_FIRST);
    // The value is put once, so the second pass finds the same buffer as the first.
    cursor.Put(1, 1, "2.5");
    for (const bool isKept : {false, true}) {
      cursor.SetPos(1, SQL_UPDATE);
      isKept ? client.Commit() : client.Rollback();
      EXPECT_EQ(client.Ask("SELECT v FROM t"), (TTextRows{{isKept ? "2.5" : "1.5"}})) << key;
    }
  }
}

// The cursor has moved the row from key 1 to 2, but the rollback has brought back 1. An update
// that looks for 2 finds no row and has to say so.
TEST(Changes, FailForARowWhoseNewKeyWasRolledBack) {
  TClient client;
  client.Run("CREATE TEMPORARY TABLE t (id INT PRIMARY KEY, v FLOAT); INSERT t VALUES (1, 1.5)");
  client.SetAutoCommit(false);
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id, v FROM t");
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Put(1, 2, "2.5");
  cursor.SetPos(1, SQL_UPDATE);
  client.Rollback();
  // The key is left out, so that the update concerns v alone.
  cursor.IdLength[0] = SQL_COLUMN_IGNORE;
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_UPDATE); }), "01001");
}

// 70000 does not fit a short, and the NULL of row 5 has no length variable to be reported in. Both
// rows fail to be fetched, and their buffer may still hold what an earlier row left there, which
// must not reach them.
TEST(Changes, WriteNoValueOfAnotherRowIntoOneThatCouldNotBeFetched) {
  const TClient client;
  client.Run(
      "CREATE TEMPORARY TABLE t (id INT PRIMARY KEY, v INT);"
      "INSERT t VALUES (1, 10), (2, 20), (3, 70000), (4, 40), (5, NULL), (6, 60)");
  const TTextRows before = client.Ask("SELECT * FROM t");
  TCursor cursor(client, SQL_CURSOR_STATIC, 2, "SELECT id, v FROM t ORDER BY id");
  SQLSMALLINT values[2];
  cursor.Check(SQLBindCol(cursor.Handle(), 2, SQL_C_SHORT, values, 0, nullptr));
  cursor.Scroll(SQL_FETCH_FIRST);
  // The second rowset starts with row 3 and the third with row 5, so in both the first place has
  // failed and the second is fine.
  for (int rowset = 2; rowset <= 3; ++rowset) {
    EXPECT_EQ(SQLFetchScroll(cursor.Handle(), SQL_FETCH_NEXT, 0), SQL_SUCCESS_WITH_INFO);
    for (const bool byBookmark : {false, true}) {
      EXPECT_EQ(byBookmark ? cursor.Bulk(SQL_UPDATE_BY_BOOKMARK) : cursor.SetPos(0, SQL_UPDATE),
                SQL_SUCCESS_WITH_INFO);
      EXPECT_EQ(cursor.State(), "HY109");
      // The good neighbour counts as updated, although it gets only the value that it has.
      EXPECT_EQ(cursor.Statuses(2), (TStatuses{kError, kUpdated}));
    }
  }
  EXPECT_EQ(client.Ask("SELECT * FROM t"), before);

  client.Run("UPDATE t SET v = 50 WHERE id = 5");
  TCursor again(client, SQL_CURSOR_STATIC, 1, "SELECT id, v FROM t WHERE id >= 5 ORDER BY id");
  again.Scroll(SQL_FETCH_FIRST);
  // Key 6 is taken, so this update fails for a row that was fetched without trouble. Such a row
  // must stay open to a second try.
  again.Put(1, 6, "51");
  EXPECT_EQ(FailureOf([&] { again.SetPos(1, SQL_UPDATE); }), "HY000");
  again.Id[0] = 5;
  EXPECT_EQ(again.SetPos(1, SQL_UPDATE), SQL_SUCCESS) << "the change has failed, not the fetch";
}

// A positioned change reaches one table of the join, here t. A change to a column of u is reported
// as 01001 and not silently dropped.
TEST(Changes, TellWhichColumnsOfAJoinTheyLeaveOut) {
  const TClient client;
  client.Run(
      "CREATE TEMPORARY TABLE t (id INT PRIMARY KEY, name VARCHAR(3)) SELECT 1 id, 'a' name;"
      "CREATE TEMPORARY TABLE u (id INT PRIMARY KEY, note VARCHAR(3)) SELECT 1 id, 'b' note");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT t.id, name, note FROM t JOIN u USING (id)");
  char note[4];
  SQLLEN length = 0;
  SQLBindCol(cursor.Handle(), 3, SQL_C_CHAR, note, sizeof note, &length);
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Put(1, 1, "new");
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
  note[0] = 'c';
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(cursor.State(), "01001");
  // Once the column is ignored nothing is left out against the will of the application, and the
  // warning goes away.
  length = SQL_COLUMN_IGNORE;
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
  EXPECT_EQ(client.Ask("SELECT * FROM t JOIN u USING (id)"), (TTextRows{{"1", "new", "b"}}));
}

TEST(Changes, OfOneRowKeepTheNumberOfRowsThatWereFetched) {
  const TTableClient client(4);
  TCursor cursor(client, SQL_CURSOR_STATIC, 4);
  cursor.Scroll(SQL_FETCH_FIRST);
  // The end of the loop is read anew after each update. If a change of one row set Fetched to 1,
  // the loop would stop after the first row.
  for (SQLULEN row = 1; row <= cursor.Fetched; ++row) {
    cursor.Put(row, static_cast<SQLINTEGER>(row), "new");
    cursor.SetPos(row, SQL_UPDATE);
  }
  EXPECT_EQ(client.Table(), "1 new x1,2 new x2,3 new x3,4 new x4");
}

// Servers that do so by default say no more about it than of any other error.
TEST(Changes, AreAllTakenBackWhenOneOfThemEndsTheTransaction) {
  // A second session has to see and change the rows, so the table cannot be a temporary one.
  const TClient other;
  other.Run(
      "CREATE OR REPLACE TABLE positioned_snapshot (id INT PRIMARY KEY, name VARCHAR(8)) SELECT seq id FROM "
      "seq_1_to_3");
  TClient client;
  // With this setting InnoDB refuses to change a row that another transaction has changed since
  // the snapshot was taken, and rolls the transaction back.
  client.Run("SET innodb_snapshot_isolation = ON");
  client.SetAutoCommit(false);
  client.Run("SET SESSION TRANSACTION ISOLATION LEVEL REPEATABLE READ");
  TCursor cursor(client, SQL_CURSOR_STATIC, 3, "SELECT id, name FROM positioned_snapshot ORDER BY id");
  // The first read takes the snapshot, so the foreign change must come after it.
  cursor.Scroll(SQL_FETCH_FIRST);
  other.Run("UPDATE positioned_snapshot SET name = 'theirs' WHERE id = 2");
  for (int row = 1; row <= 3; ++row) cursor.Put(row, row, "mine");
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(0, SQL_UPDATE); }), "40001");
  // Row 1 had been written before row 2 failed, but the rollback has taken that back as well.
  // Reporting it as updated would be wrong, and so would a row count of 1.
  EXPECT_EQ(cursor.Statuses(3), TStatuses(3, kError));
  EXPECT_EQ(RowCountOf(cursor), 0);
  client.Commit();
  EXPECT_EQ(other.Ask("SELECT name FROM positioned_snapshot"), (TTextRows{{"NULL"}, {"theirs"}, {"NULL"}}));
}

// Without a key the old values must identify the row, NULL, a float and a blob among them. The
// names with a blank, a keyword and a backtick need quoting.
TEST(Changes, FindsRowsWithoutAKeyByTheirValues) {
  const TClient client;
  client.Run(
      "CREATE TEMPORARY TABLE `a b` (`select` INT, `x``y` VARCHAR(8), f FLOAT DEFAULT 0.1, b BLOB DEFAULT 'b')");
  client.Run("INSERT INTO `a b` (`select`, `x``y`) VALUES (1, NULL), (2, 'same'), (2, 'same'), (3, 'gone')");
  TCursor cursor(client, SQL_CURSOR_STATIC, 4, "SELECT * FROM `a b`");
  cursor.Scroll(SQL_FETCH_FIRST);
  client.Run("DELETE FROM `a b` WHERE `select` = 3");
  // Each pair is a position and the number of rows that its update reaches. The two equal rows
  // cannot be told apart and are both changed, and the deleted one is not found. Anything but one
  // row gives 01001.
  for (const auto& [row, hit] : {std::pair(1, 1), {2, 2}, {4, 0}}) {
    cursor.Put(row, row, "new");
    cursor.SetPos(row, SQL_UPDATE);
    EXPECT_EQ(cursor.State(), hit == 1 ? "" : "01001");
    EXPECT_EQ(RowCountOf(cursor), hit);
  }
  EXPECT_EQ(client.Ask("SELECT DISTINCT `x``y` FROM `a b`"), TTextRows{{"new"}});
}

TEST(Changes, ChangesOnlyTablesThatTheQueryNames) {
  const TTableClient client(2);
  // The derived table is called t like the real one, which must not lose a row because of the
  // name.
  for (const char* sql : {"SELECT * FROM (SELECT 1 id, 'a' name) t", "SELECT 1, 'a'"}) {
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, sql);
    cursor.Scroll(SQL_FETCH_FIRST);
    EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), "01001");
  }
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id AS k, UPPER(name) FROM t x");
  cursor.Scroll(SQL_FETCH_LAST);
  // The second column is computed and cannot be written, so only the key changes, from 2 to 5. The
  // column alias k and the table alias x must be traced back to id and t.
  cursor.Put(1, 5, "computed");
  cursor.SetPos(1, SQL_UPDATE);
  EXPECT_EQ(client.Table(), "1 n1 x1,5 n2 x2");
}

// The server may store something other than the text it was given: -1.5 becomes -1.500 in
// DECIMAL(10,3), and a bare date in a DATETIME gains a time. The cursor must show that form and
// find the row by it.
TEST(Changes, StoresValuesAsTheServerDoes) {
  const struct {
    const char* Type;
    const char* Value;
  } cases[] = {{"BIGINT UNSIGNED", "18446744073709551615"},
               {"DECIMAL(10,3)", "-1.5"},
               {"DECIMAL(60,2)", "1.50"},
               {"DECIMAL(60,2)", "12345678901234567890123456789012345678901234567890.50"},
               {"DOUBLE", "1e100"},
               {"FLOAT", "0.1"},
               {"BIT(12)", "260"},
               {"DATE", "2024-02-29"},
               {"DATETIME(3)", "2024-02-29 01:02:03.5"},
               {"DATETIME", "2024-02-29"},
               {"TIME", "-100:00:00"},
               {"CHAR(4)", "ü "},
               {"BINARY(4)", "ab"},
               {"ENUM('a','bc')", "bc"}};
  const TClient client;
  for (const auto& [type, value] : cases) {
    SCOPED_TRACE(type);
    client.Run(std::string("CREATE OR REPLACE TEMPORARY TABLE v (n INT, k ") + type + " PRIMARY KEY)");
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM v");
    std::string text = value;
    // This fills up with zeros, which end the text, and makes room for the fetch into the same
    // buffer.
    text.resize(80);
    SQLBindCol(cursor.Handle(), 2, SQL_C_CHAR, text.data(), 80, nullptr);
    ASSERT_EQ(cursor.Bulk(SQL_ADD), SQL_SUCCESS);
    cursor.Scroll(SQL_FETCH_FIRST);
    // After the addition the cursor's value has to read exactly as the server's own.
    EXPECT_EQ(cursor.Text(2), client.Ask("SELECT k FROM v").at(0)[0]);
    EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS) << "found by what is stored";
  }
}

TEST(Changes, AreRefusedOnAReadOnlyConnection) {
  // The table has to be made through a connection that may write.
  const TClient owner;
  owner.Run("CREATE OR REPLACE TABLE positioned_guarded (id INT PRIMARY KEY, name TEXT) SELECT 1 id");
  const TClient client("ReadOnly=true");
  TCursor cursor(client, SQL_CURSOR_KEYSET_DRIVEN, 1, "SELECT id, name FROM positioned_guarded");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), TIds{1});
  for (int time = 0; time < 2; ++time)  // as text, and prepared
    EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), "HY000");
  EXPECT_EQ(owner.Ask("SELECT id FROM positioned_guarded").size(), 1u);
}

// One locked row must end the whole deletion. Trying the others would go on after the time was up,
// so rows 2 and 3 count as failed too although nobody holds them.
TEST(Changes, EndWithTheRowWhoseTimeHasPassed) {
  TClient owner;
  owner.Run(
      "CREATE OR REPLACE TABLE positioned_locked (id INT PRIMARY KEY, name TEXT) SELECT seq id FROM seq_1_to_3");
  const TClient client;
  TCursor cursor(client, SQL_CURSOR_STATIC, 3, "SELECT id, name FROM positioned_locked");
  cursor.Scroll(SQL_FETCH_FIRST);
  // Outside a transaction the lock of the following SELECT would be released at once.
  owner.SetAutoCommit(false);
  owner.Run("SELECT * FROM positioned_locked WHERE id = 1 FOR UPDATE");
  cursor.Set(SQL_ATTR_QUERY_TIMEOUT, 1);
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(0, SQL_DELETE); }), "HYT00");
  EXPECT_EQ(cursor.Statuses(3), TStatuses(3, kError));
  EXPECT_EQ(client.Ask("SELECT id FROM positioned_locked").size(), 3u);
}

TEST(Changes, GoThroughViewsAndComeInTheTypesThatWereFetched) {
  const TClient client;
  client.Run(
      "CREATE OR REPLACE TABLE positioned_base (n INT UNSIGNED, name VARCHAR(3), price DECIMAL(5,2), b BIT(64))");
  client.Run("INSERT INTO positioned_base VALUES (4000000000, 'äö€', 1.5, ~0)");
  client.Run("CREATE OR REPLACE VIEW positioned_view AS SELECT n AS number, name, price, b FROM positioned_base");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM positioned_view");
  char16_t name[4];
  char price[8];
  uint64_t bits = 0;
  // The default type of an INT UNSIGNED is unsigned, though the buffer is a signed integer.
  // 4000000000 is -294967296 there, and one more is read back as 4000000001.
  cursor.Check(SQLBindCol(cursor.Handle(), 1, SQL_C_DEFAULT, cursor.Id, 0, nullptr));
  cursor.Check(SQLBindCol(cursor.Handle(), 2, SQL_C_WCHAR, name, sizeof name, cursor.NameLength));
  cursor.Check(SQLBindCol(cursor.Handle(), 3, SQL_C_DEFAULT, price, sizeof price, nullptr));
  cursor.Check(SQLBindCol(cursor.Handle(), 4, SQL_C_DEFAULT, &bits, 0, nullptr));
  cursor.Scroll(SQL_FETCH_FIRST);
  // Each buffer is changed in place, so a value must be sent back in the type in which it was
  // fetched. All bits set less one give 18446744073709551614.
  ++cursor.Id[0];
  name[0] = u'ü';
  price[0] = '2';
  --bits;
  EXPECT_EQ(cursor.SetPos(1, SQL_UPDATE), SQL_SUCCESS);
  EXPECT_EQ(client.Ask("SELECT * FROM positioned_base"),
            (TTextRows{{"4000000001", "üö€", "2.50", "18446744073709551614"}}));
}

// Both rows have a = 1 and differ in b. If the limit of one row also cut the driver's own question
// about the key columns, it would take a for the whole key and delete both rows.
TEST(Changes, TakeNoPartOfAKeyForAllOfItWhenTheSessionLimitsItsResults) {
  const TClient client;
  client.Run("CREATE TEMPORARY TABLE t (a INT, b INT, PRIMARY KEY (a, b)) SELECT 1 a, seq b FROM seq_1_to_2");
  client.Run("SET sql_select_limit = 1");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t");
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.SetPos(1, SQL_DELETE);
  EXPECT_EQ(RowCountOf(cursor), 1);
}

// The name positioned_shown stands for a view in one database and a table in the other. The cases
// change the current database before or after the query, and the deletion must go where the query
// read, even if the name alone would now lead elsewhere.
TEST(Changes, GoToTheViewThatWasReadAndNotToItsNamesakeBesideItsTable) {
  const struct {
    const char *Current, *Before, *SQL, *After;
  } cases[] = {
      {"positioned_views", "DO 0", "SELECT * FROM positioned_shown", "DO 0"},
      {"positioned_views", "DO 0", "SELECT * FROM positioned_shown", "DO 0; USE test"},
      {"positioned_views", "DO 0", "SELECT * FROM positioned_shown x", "USE test"},
      {"test", "USE positioned_views", "SELECT * FROM positioned_shown", "DO 0; DO 0"},
      {"test", "DO 0", "SELECT * FROM positioned_views.positioned_shown", "DO 0"},
  };
  const TClient owner;
  owner.Run(
      "CREATE OR REPLACE TABLE positioned_behind (id INT, name CHAR(1)); CREATE OR REPLACE DATABASE positioned_views;"
      "CREATE OR REPLACE TABLE positioned_shown SELECT 1 id, 'a' name;"
      "CREATE VIEW positioned_views.positioned_shown AS SELECT * FROM test.positioned_behind");
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.Before) + c.SQL + c.After);
    // Each case deletes the row behind the view, so the next one needs a new one.
    owner.Run("INSERT positioned_behind VALUES (1, 'a')");
    const TClient client(std::string("Database=") + c.Current);
    client.Run(c.Before);
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, c.SQL);
    cursor.Scroll(SQL_FETCH_FIRST);
    client.Run(c.After);
    EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS);
    EXPECT_EQ(owner.Ask("SELECT * FROM positioned_behind"), TTextRows{});
    // The namesake table must still have its row.
    EXPECT_EQ(owner.Ask("SELECT * FROM positioned_shown").size(), 1u);
  }
}

// The result calls a by the name b, and the view has a real b besides. The change must go to the
// source of the column and not to its label.
TEST(Changes, GoToTheColumnOfAViewAndNotToThatOfItsAlias) {
  const TClient client;
  client.Run(
      "CREATE OR REPLACE TABLE positioned_pair (id INT, a CHAR(3), b CHAR(3));"
      "CREATE OR REPLACE VIEW positioned_pairs AS SELECT * FROM positioned_pair");
  for (const char* list : {"id, a AS b", "id, (v.a) b, v.*"}) {
    // Both columns start alike, so the result shows which of them was written.
    client.Run("TRUNCATE positioned_pair; INSERT positioned_pair VALUES (1, 'old', 'old')");
    TCursor cursor(client, SQL_CURSOR_STATIC, 1,
                   std::string("SELECT ") + list + " FROM positioned_pairs v ORDER BY RAND()");
    cursor.Scroll(SQL_FETCH_FIRST);
    cursor.Put(1, 1, "new");
    cursor.SetPos(1, SQL_UPDATE);
    EXPECT_EQ(client.Ask("SELECT a, b FROM positioned_pair"), (TTextRows{{"new", "old"}})) << list;
  }
}

// The cursor knows the new n and name but not what the server put into the third column. If those
// two fit one row it can be found again, and if they also fit an older row the deletion has to be
// refused with 01001.
TEST(Changes, TakeNoOtherRowForOneThatTheServerHasGivenValuesOfItsOwn) {
  const struct {
    const char *Third, *Others;  // rows that are there before
    SQLUSMALLINT Operation;      // that makes the row (1, 'a')
    bool IsFound;
  } cases[] = {
      {"INT DEFAULT 7", "(2, 'a', NULL)", SQL_ADD, true},
      {"INT DEFAULT 7", "(1, 'a', NULL)", SQL_ADD, false},
      {"CHAR(36) DEFAULT UUID() PRIMARY KEY", "(2, 'a', '')", SQL_ADD, true},
      {"DATETIME ON UPDATE NOW()", "(2, 'a', '2020-01-01')", SQL_UPDATE, true},
      {"TIMESTAMP ON UPDATE NOW()", "(1, 'a', '2020-01-01')", SQL_UPDATE, false},
  };
  const TClient client;
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.Third) + c.Others);
    client.Run(std::string("CREATE OR REPLACE TEMPORARY TABLE t (n INT, name CHAR(1), third ") + c.Third +
               "); INSERT t VALUES " + c.Others);
    const TTextRows others = client.Ask("SELECT * FROM t");
    // An update needs a row to turn into (1, 'a'). With n = 9 it sorts last, where the cursor
    // looks for it.
    if (c.Operation == SQL_UPDATE) client.Run("INSERT t VALUES (9, 'z', '2020-01-01')");
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t ORDER BY n");
    cursor.Scroll(SQL_FETCH_LAST);
    cursor.Put(1, 1, "a");
    ASSERT_EQ(cursor.SetPos(1, c.Operation), SQL_SUCCESS);
    const TTextRows all = client.Ask("SELECT * FROM t");
    cursor.Scroll(SQL_FETCH_LAST);
    EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), c.IsFound ? "" : "01001");
    // Either the new row is gone and the older ones are as before, or nothing at all was deleted.
    EXPECT_EQ(client.Ask("SELECT * FROM t"), c.IsFound ? others : all);
  }
}

// Two rows have id 1 when the added one is fetched, so its name cannot be read for certain. Even
// after the other is deleted, the update must fail rather than store a NULL that came from not
// knowing.
TEST(Changes, WriteNoNullOverADefaultThatTheFetchCouldNotRead) {
  const TClient client;
  client.Run("CREATE TEMPORARY TABLE t (id INT, name CHAR(3) DEFAULT 'new'); INSERT t VALUES (1, 'old')");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id, name FROM t");
  cursor.Put(1, 1, "");
  cursor.NameLength[0] = SQL_COLUMN_IGNORE;
  cursor.Bulk(SQL_ADD);
  cursor.Scroll(SQL_FETCH_LAST);  // two rows have its number
  client.Run("DELETE FROM t WHERE name = 'old'");
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_UPDATE); }), "01001");
  EXPECT_EQ(client.Ask("SELECT name FROM t"), TTextRows{{"new"}});
}

// The server cannot compare "Ж" with a latin1 column, so looking for the added row ends in an
// error. That must not make the later fetch fail.
TEST(Changes, LeaveARowReadableThatTheServerRefusesToLookFor) {
  const TClient client;
  client.Run("SET sql_mode = ''; CREATE TEMPORARY TABLE t (id INT, name CHAR(1) CHARSET latin1, note INT)");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t");
  cursor.Put(1, 1, "Ж");  // which the column takes, as "?", but cannot be compared with
  cursor.Bulk(SQL_ADD);
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_FIRST), TIds{1});
}

// The rows come from grouping, DISTINCT and an outer join without a match. The total row and the
// unmatched one have n = NULL, as does a real row of t, so a search by values could delete a row
// that was never shown.
TEST(Changes, AreRefusedForRowsThatNoTableHas) {
  const TClient client;
  client.Run("CREATE TEMPORARY TABLE t (n INT, name CHAR(1)); INSERT t VALUES (NULL, NULL), (1, 'a'), (1, 'b')");
  for (const char* sql :
       {"SELECT n, COUNT(*) FROM t WHERE n = 1 GROUP BY n WITH ROLLUP",
        "SELECT DISTINCT n, '' FROM t WHERE name = 'a'", "SELECT t.* FROM (SELECT 5 n) d LEFT JOIN t ON t.n = d.n"}) {
    TCursor cursor(client, SQL_CURSOR_STATIC, 1, sql);
    cursor.Scroll(SQL_FETCH_LAST);
    EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), "01001") << sql;
    EXPECT_EQ(client.Ask("SELECT * FROM t").size(), 3u) << sql;
  }
}

// The column id has two buffers. When just one of them differs from what was fetched, that one
// counts, and the old value in the other must not undo it.
TEST(Changes, WriteAColumnThatTheResultHasTwiceFromTheBufferThatWasChanged) {
  const TTableClient client(2);
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT id, name, id FROM t ORDER BY 1");
  SQLINTEGER again = 0;
  SQLBindCol(cursor.Handle(), 3, SQL_C_SLONG, &again, 0, nullptr);
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Id[0] = 5;
  cursor.SetPos(1, SQL_UPDATE);
  EXPECT_EQ(client.Table(), "2 n2 x2,5 n1 x1");
  // The refresh brings the new key into the second buffer as well, so that the next change starts
  // from equal ones.
  cursor.SetPos(1, SQL_REFRESH);
  EXPECT_EQ(again, 5);
  again = 6;
  cursor.SetPos(1, SQL_UPDATE);
  EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS) << "found by its new key";
  // For an addition both buffers have to agree, and again already holds 6.
  cursor.Put(1, again, "added");
  cursor.Bulk(SQL_ADD);
  EXPECT_EQ(client.Table(), "2 n2 x2,6 added new");
}

// With this mode the server rounds 01:02:03.7 up to 01:02:04 for a column without fractions. A
// cursor that cut the fraction would look for 01:02:03 and miss the row, as the moment is its key.
TEST(Changes, FindAMomentAgainOnAServerThatRoundsFractions) {
  const TClient client;
  client.Run("SET sql_mode = 'TIME_ROUND_FRACTIONAL'; CREATE TEMPORARY TABLE t (n INT, at DATETIME PRIMARY KEY)");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t");
  SQL_TIMESTAMP_STRUCT at = {2024, 2, 29, 1, 2, 3, 700'000'000};
  SQLBindCol(cursor.Handle(), 2, SQL_C_TYPE_TIMESTAMP, &at, 0, nullptr);
  cursor.Bulk(SQL_ADD);
  cursor.Scroll(SQL_FETCH_FIRST);
  EXPECT_EQ(cursor.Text(2), client.Ask("SELECT at FROM t").at(0)[0]);
  EXPECT_EQ(cursor.SetPos(1, SQL_DELETE), SQL_SUCCESS);
}

// SQLExtendedFetch takes its size from SQL_ROWSET_SIZE, here 3, and writes to the status array
// that it is given. The deletion must follow both and not the array size of 1.
TEST(Changes, CountsByTheRowsetOfExtendedFetch) {
  const TTableClient client(4);
  TCursor cursor(client, SQL_CURSOR_STATIC, 1);
  cursor.Set(SQL_ROWSET_SIZE, 3);
  TStatuses statuses(3);
  cursor.Check(SQLExtendedFetch(cursor.Handle(), SQL_FETCH_FIRST, 0, &cursor.Fetched, statuses.data()));
  cursor.SetPos(0, SQL_DELETE);
  EXPECT_EQ(statuses, TStatuses(3, kDeleted));
  EXPECT_EQ(client.Table(), "4 n4 x4");
}

// In latin1 the Cyrillic names would turn into "?", which is the real key of row 1. Searching with
// such a text could hit the wrong row, and writing it back would destroy the name.
TEST(Changes, KeepTextsThatTheCharacterSetOfTheConnectionLacks) {
  const TClient client("Character Set=latin1");
  for (const SQLULEN type : kScrollable) {
    client.Run(
        "CREATE OR REPLACE TEMPORARY TABLE t (id INT, name VARCHAR(8) CHARSET utf8mb4 PRIMARY KEY);"
        "INSERT t VALUES (1, '?'), (2, _utf8mb4'Ж'), (3, _utf8mb4'Я\\\\'), (4, _utf8mb4'Ю')");
    TCursor cursor(client, type, 4);
    ASSERT_EQ(cursor.Scroll(SQL_FETCH_FIRST), (TIds{1, 2, 3, 4}));
    // Only the ids change, so the names have to pass through the update untouched.
    for (SQLINTEGER& id : cursor.Id) id += 10;
    EXPECT_EQ(cursor.SetPos(0, SQL_UPDATE), SQL_SUCCESS);
    EXPECT_EQ(cursor.SetPos(4, SQL_DELETE), SQL_SUCCESS);
    EXPECT_EQ(client.Ask("SELECT * FROM t ORDER BY id"), (TTextRows{{"11", "?"}, {"12", "Ж"}, {"13", "Я\\"}}));
  }
}

// A forward-only cursor takes no change by position, but bookmarks still reach the rowset it
// stands on, here rows 3 and 4. The bookmark of a rowset that has passed gives an error.
TEST(Changes, ReachesTheCurrentRowsetOfAForwardOnlyCursorByBookmarks) {
  const TTableClient client(5);
  TCursor cursor(client, SQL_CURSOR_FORWARD_ONLY, 2);
  cursor.Scroll(SQL_FETCH_NEXT);
  EXPECT_EQ(FailureOf([&] { cursor.SetPos(1, SQL_DELETE); }), "HY109");
  const uint64_t passed = cursor.Bookmark[0];
  cursor.Scroll(SQL_FETCH_NEXT);
  cursor.Put(1, 30, "moved");
  // Row 3 gets the key 30, and the deletion by the same bookmark must then find it under that key.
  cursor.Bulk(SQL_UPDATE_BY_BOOKMARK);
  cursor.Bookmark[1] = passed;
  cursor.Bulk(SQL_DELETE_BY_BOOKMARK);
  EXPECT_EQ(cursor.Statuses(2), (TStatuses{kDeleted, kError}));
  cursor.Put(1, 6, "a");
  cursor.Put(2, 7, "b");
  cursor.Bulk(SQL_ADD);
  // The added rows 6 and 7 go into the table but not into the result that is still being read.
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), TIds{5});
  EXPECT_EQ(client.Table(), "1 n1 x1,2 n2 x2,4 n4 x4,5 n5 x5,6 a new,7 b new");
}

}  // namespace
