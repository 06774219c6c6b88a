// Fetching rowsets into bound columns, and reading single values.
#include <gtest/gtest.h>

#include <array>

#include "Support/Arguments.h"
#include "Support/Client.h"

namespace {

// Fetches small results into bound buffers and checks the values, lengths, row statuses and
// diagnostics that come back. The rowset tests set the array size, status and count addresses on
// the statement, after which each fetch fills the same buffers again. The helper builds a status
// array of the type that the driver fills, so that a whole rowset can be compared at once. The
// last tests look at failed results and at SQLGetData, which reads one value of the current row.
template <class... T>
auto List(T... values) {
  return std::array<SQLUSMALLINT, sizeof...(T)>{static_cast<SQLUSMALLINT>(values)...};
}

TEST(Fetch, FillsRowsetsUntilTheRowsEnd) {
  const TClient client;
  const TStatement statement(client);
  SQLINTEGER values[4];
  SQLLEN lengths[4];
  std::array<SQLUSMALLINT, 4> statuses;
  SQLULEN fetched = 0;
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROW_ARRAY_SIZE, Number(4), 0);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROW_STATUS_PTR, statuses.data(), 0);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  SQLBindCol(statement.Handle(), 1, SQL_C_SLONG, values, 0, lengths);
  // Six rows in rowsets of four give 1 to 4 and then 5 and 6. The second fetch has to mark the two
  // places left over with SQL_ROW_NOROW.
  statement.Execute("SELECT seq FROM seq_1_to_6");
  EXPECT_EQ(SQLFetch(statement.Handle()), SQL_SUCCESS);
  EXPECT_EQ(statuses, List(0, 0, 0, 0));
  EXPECT_EQ(values[3], 4);
  EXPECT_EQ(statement.Text(1), "1") << "SQLGetData reads the first row";
  EXPECT_EQ(SQLFetchScroll(statement.Handle(), SQL_FETCH_NEXT, 0), SQL_SUCCESS);
  EXPECT_EQ(statuses, List(0, 0, SQL_ROW_NOROW, SQL_ROW_NOROW));
  EXPECT_EQ(fetched, 2u);
  EXPECT_EQ(values[1], 6);
  EXPECT_EQ(SQLFetch(statement.Handle()), SQL_NO_DATA);
  EXPECT_EQ(fetched, 0u);
  // Fetching past the end again stays SQL_NO_DATA and is no error.
  EXPECT_EQ(SQLFetch(statement.Handle()), SQL_NO_DATA);
}

TEST(Fetch, GivesOneRowAtLeast) {
  const TClient client;
  const TStatement statement(client);
  // Whether the driver accepts or refuses 0 is left open; what matters is that both rows still
  // arrive.
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROW_ARRAY_SIZE, Number(0), 0);
  statement.Execute("SELECT 1 UNION ALL SELECT 2");
  EXPECT_EQ(statement.Rows(), (TTextRows{{"1"}, {"2"}}));
}

TEST(Fetch, FillsStructuresWhereverTheOffsetPoints) {
  struct TRow {
    char Name[4];
    SQLLEN NameLength;
    SQLSMALLINT Number;
    SQLLEN NumberLength;
  };
  const TClient client;
  const TStatement statement(client);
  TRow rows[3];
  SQLLEN offset = 0;
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROW_ARRAY_SIZE, Number(2), 0);
  // The bind type is the distance in bytes from one row's buffers to the next, so it must be the
  // size of the whole structure, padding included.
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROW_BIND_TYPE, Number(sizeof(TRow)), 0);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_ROW_BIND_OFFSET_PTR, &offset, 0);
  SQLBindCol(statement.Handle(), 1, SQL_C_CHAR, rows->Name, sizeof rows->Name, &rows->NameLength);
  SQLBindCol(statement.Handle(), 2, SQL_C_SSHORT, &rows->Number, 0, &rows->NumberLength);
  statement.Execute("SELECT 'a', 1 UNION ALL SELECT 'b', NULL UNION ALL SELECT 'c', 3");
  EXPECT_TRUE(statement.Fetch());
  EXPECT_STREQ(rows[1].Name, "b");
  EXPECT_EQ(rows[1].NumberLength, SQL_NULL_DATA);
  // The offset is read at each fetch and added to the data and length addresses, so the third row
  // lands in rows[2] without binding again. The result must not get a fourth row, since that would
  // go to rows[3], past the end of the array.
  offset = 2 * sizeof(TRow);
  EXPECT_TRUE(statement.Fetch());
  EXPECT_STREQ(rows[2].Name, "c");
  EXPECT_EQ(rows[2].Number, 3);
  EXPECT_STREQ(rows[0].Name, "a") << "the rows before stay";
}

// ODBC 2.x counts its rows apart from SQL_ATTR_ROW_ARRAY_SIZE, and knows no rows with warnings.
TEST(Fetch, KeepsTheRulesOfSQLExtendedFetch) {
  const TClient client;
  const TStatement statement(client);
  // Each name has room for two characters and a terminator, so 'cut' arrives as "cu" with warning
  // 01004. The number 1000 does not fit a signed char and gives 22003.
  char names[3][3];
  signed char numbers[3];
  SQLLEN lengths[2][3];
  SQLBindCol(statement.Handle(), 1, SQL_C_CHAR, names, sizeof names[0], lengths[0]);
  SQLBindCol(statement.Handle(), 2, SQL_C_STINYINT, numbers, 0, lengths[1]);
  SQLSetStmtAttr(statement.Handle(), SQL_ROWSET_SIZE, Number(3), 0);
  std::array<SQLUSMALLINT, 3> statuses;
  SQLULEN fetched = 0;
  const auto fetch = [&] {
    return SQLExtendedFetch(statement.Handle(), SQL_FETCH_NEXT, 0, &fetched, statuses.data());
  };
  statement.Execute("SELECT 'ab', 1 UNION ALL SELECT 'cut', 2 UNION ALL SELECT 'c', 1000 UNION ALL SELECT 'd', 1000");
  EXPECT_EQ(fetch(), SQL_SUCCESS_WITH_INFO);
  // The error comes first although it belongs to the third row and the cut text to the second;
  // 01S01 tells that a row of the rowset failed.
  EXPECT_EQ(statement.State(), "22003");
  EXPECT_EQ(statement.State(2), "01S01");
  EXPECT_EQ(statement.State(3), "01004");
  EXPECT_EQ(fetched, 3u);
  // The row with the cut text has status 0, and the failed row still counts among the three
  // fetched.
  EXPECT_EQ(statuses, List(0, 0, SQL_ROW_ERROR));
  EXPECT_STREQ(names[1], "cu");

  EXPECT_EQ(fetch(), SQL_SUCCESS_WITH_INFO) << "with no row but one in error";
  EXPECT_EQ(statuses, List(SQL_ROW_ERROR, SQL_ROW_NOROW, SQL_ROW_NOROW));
  EXPECT_EQ(fetch(), SQL_NO_DATA);
  // The cursor is forward-only by default, so any orientation but SQL_FETCH_NEXT is refused.
  EXPECT_EQ(SQLExtendedFetch(statement.Handle(), SQL_FETCH_FIRST, 0, &fetched, statuses.data()), SQL_ERROR);
  EXPECT_EQ(statement.State(), "HY106");
}

TEST(Fetch, WritesNothingForUnboundColumns) {
  const TClient client;
  const TStatement statement(client);
  SQLINTEGER value = 0;
  SQLLEN length = 77;
  SQLBindCol(statement.Handle(), 1, SQL_C_SLONG, &value, 0, &length);
  SQLBindCol(statement.Handle(), 2, SQL_C_SLONG, &value, 0, nullptr);
  // A null buffer together with a null length unbinds the column. Both columns used the same
  // variable, so 2 alone would not prove much; the untouched 77 shows that the first one wrote no
  // length.
  SQLBindCol(statement.Handle(), 1, SQL_C_SLONG, nullptr, 0, nullptr);
  statement.Execute("SELECT 1, 2");
  EXPECT_TRUE(statement.Fetch());
  EXPECT_EQ(value, 2);
  EXPECT_EQ(length, 77);
}

TEST(Fetch, TellsWhichColumnHasNoValuesOfTheTypeBound) {
  const TClient client;
  const TStatement statement(client);
  SQL_DATE_STRUCT date;
  SQLINTEGER column = 0;
  // The date structure serves merely as memory here; it is large enough for the integer of the
  // first column.
  SQLBindCol(statement.Handle(), 1, SQL_C_SLONG, &date, 0, nullptr);
  SQLBindCol(statement.Handle(), 2, SQL_C_TYPE_DATE, &date, 0, nullptr);
  statement.Execute("SELECT 1, 2");
  EXPECT_EQ(SQLFetch(statement.Handle()), SQL_ERROR);
  EXPECT_EQ(statement.State(), "07006");
  SQLGetDiagField(SQL_HANDLE_STMT, statement.Handle(), 1, SQL_DIAG_COLUMN_NUMBER, &column, 0, nullptr);
  EXPECT_EQ(column, 2);
  EXPECT_EQ(SQLExtendedFetch(statement.Handle(), SQL_FETCH_NEXT, 0, nullptr, nullptr), SQL_ERROR);
  EXPECT_EQ(statement.State(), "07006");
  // The result has one row. That it can be fetched after the column is bound anew shows that the
  // two failed attempts did not move the cursor.
  SQLBindCol(statement.Handle(), 2, SQL_C_SLONG, &date, 0, nullptr);
  EXPECT_TRUE(statement.Fetch()) << "no row was lost";
}

TEST(Fetch, HasNoCursorAfterAFailedResult) {
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SELECT 1; SELECT * FROM no_such_table");
  // Moving on gives up the first result, and the second fails, so there is nothing left to fetch
  // from and the state is 24000.
  EXPECT_EQ(SQLMoreResults(statement.Handle()), SQL_ERROR);
  EXPECT_EQ(FailureOf([&] { statement.Fetch(); }), "24000");
}

TEST(GetData, GoesOnAfterAnError) {
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SELECT 1000, NULL");
  ASSERT_TRUE(statement.Fetch());
  signed char small;
  SQLINTEGER value = 0;
  SQLLEN length = 0;
  EXPECT_EQ(SQLGetData(statement.Handle(), 1, SQL_C_STINYINT, &small, 0, &length), SQL_ERROR);
  EXPECT_EQ(statement.State(), "22003");
  // The failed conversion did not use up the value, so a wider type can still read it. Once it has
  // been read in full, asking again gives SQL_NO_DATA.
  EXPECT_EQ(SQLGetData(statement.Handle(), 1, SQL_C_SLONG, &value, 0, &length), SQL_SUCCESS);
  EXPECT_EQ(value, 1000);
  EXPECT_EQ(SQLGetData(statement.Handle(), 1, SQL_C_SLONG, &value, 0, &length), SQL_NO_DATA);

  char text[] = "before";
  // NULL can be reported only through the length, so a null length pointer is an error. The value
  // stays available for the next call.
  EXPECT_EQ(SQLGetData(statement.Handle(), 2, SQL_C_CHAR, text, sizeof text, nullptr), SQL_ERROR);
  EXPECT_EQ(statement.State(), "22002");
  EXPECT_EQ(SQLGetData(statement.Handle(), 2, SQL_C_CHAR, text, sizeof text, &length), SQL_SUCCESS);
  EXPECT_EQ(length, SQL_NULL_DATA);
  EXPECT_STREQ(text, "");
}

}  // namespace
