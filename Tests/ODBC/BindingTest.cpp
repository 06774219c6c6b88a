// SQLBindCol and SQLBindParameter.
#include "Handles.h"

using namespace odbc;

using Binding = THandles;

TEST_F(Binding, ColumnsFillTheDescriptorUpToTheLastOneBound) {
  int32_t value = 0;
  SQLLEN length = 0;
  const auto bind = [&](SQLUSMALLINT column, SQLPOINTER data) {
    return SQLBindCol(Statement.Handle(), column, SQL_C_LONG, data, 100, &length);
  };
  // Binding column 5 first also makes the records before it, which stay unbound.
  ASSERT_EQ(bind(5, &value), SQL_SUCCESS);
  EXPECT_EQ(Statement.ARD().Count(), 5);
  EXPECT_EQ(Statement.ARD().Record(4)->DataPtr, nullptr);
  EXPECT_EQ(Statement.ARD().Record(5)->OctetLength(), 4) << "whatever the application says";
  EXPECT_EQ(Statement.ARD().Record(5)->InternalType(), rynx::dtInt32);

  for (SQLUSMALLINT column = 1; column < 5; ++column) bind(column, &value);
  // The count is the number of the last bound column. Unbinding 3 leaves a gap and the count stays
  // 5; unbinding 5 makes it 4, and unbinding 4 passes over the gap down to 2.
  bind(3, nullptr);
  EXPECT_EQ(Statement.ARD().Count(), 5);
  bind(5, nullptr);
  EXPECT_EQ(Statement.ARD().Count(), 4);
  bind(4, nullptr);
  EXPECT_EQ(Statement.ARD().Count(), 2);
  // Unbinding a column that was not bound is no error.
  EXPECT_EQ(bind(9, nullptr), SQL_SUCCESS);
}

TEST_F(Binding, RefusesColumnsThatMakeNoSense) {
  char value[8];
  // An SQL type where a C type is wanted, a negative capacity, and the bookmark column while the
  // statement uses no bookmarks.
  const struct {
    SQLUSMALLINT column;
    SQLSMALLINT type;
    SQLLEN capacity;
    TSQLState state;
  } cases[] = {
      {1, SQL_VARCHAR, 8, ssHY003},
      {1, SQL_C_CHAR, -1, ssHY090},
      {0, SQL_C_UBIGINT, 8, ss07006},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(SQLBindCol(Statement.Handle(), c.column, c.type, value, c.capacity, nullptr), SQL_ERROR);
    EXPECT_EQ(StateOf(Statement), c.state);
  }
  EXPECT_EQ(Statement.ARD().Count(), 0);
}

TEST_F(Binding, BookmarksAreColumnZeroOfTheStatementsOwnDescriptor) {
  uint64_t value;
  Statement.UseBookmarks = ubVariable;
  ASSERT_EQ(SQLBindCol(Statement.Handle(), 0, SQL_C_UBIGINT, &value, 8, nullptr), SQL_SUCCESS);
  EXPECT_EQ(Statement.ARD().Record(0)->DataPtr, &value);
  SQLBindCol(Statement.Handle(), 0, SQL_C_UBIGINT, nullptr, 8, nullptr);
  // Unbinding the bookmark removes its record altogether.
  EXPECT_EQ(Statement.ARD().Record(0), nullptr);

  // Bookmarks are still switched on, so the refusal comes from the descriptor, which the
  // application could share between statements.
  Statement.SetARD(Connection.Descriptors.Create(Connection));
  EXPECT_EQ(SQLBindCol(Statement.Handle(), 0, SQL_C_UBIGINT, &value, 8, nullptr), SQL_ERROR);
  EXPECT_EQ(StateOf(Statement), ssHY000);
}

TEST_F(Binding, RowsLieWhereTheBindTypeSays) {
  int32_t values[4];
  SQLLEN lengths[4];
  SQLBindCol(Statement.Handle(), 1, SQL_C_LONG, values, 0, lengths);
  TAppDescriptors& rows = Statement.ARD();
  const TAppDesc& record = *rows.Record(1);
  const auto distance = [](void* to, void* from) { return static_cast<char*>(to) - static_cast<char*>(from); };
  // Rows count from 0. Bound by column, the values and the lengths are two arrays, each with steps
  // of its own element size.
  EXPECT_EQ(rows.GetDataPtrByRow(record, 3), &values[3]);
  EXPECT_EQ(rows.GetIndicatorPtrByRow(record, 3), &lengths[3]);

  // Bound by row, data and lengths both advance by the size of a row, and the offset is added to
  // both: 3 * 40 - 8 = 112. The offset is read through the pointer, so an application can move its
  // buffers without binding again.
  SQLLEN offset = -8;
  rows.BindOffsetPtr = &offset;
  rows.SetBindType(40);
  EXPECT_EQ(distance(rows.GetDataPtrByRow(record, 3), values), 112);
  EXPECT_EQ(distance(rows.GetIndicatorPtrByRow(record, 3), lengths), 112);
  // A record without data stays null, whatever row and offset would add to it.
  EXPECT_EQ(rows.GetDataPtrByRow(TAppDesc(), 3), nullptr);
}

// Whoever keeps what it worked out from a descriptor relies on this.
TEST_F(Binding, EveryChangeRaisesTheVersion) {
  TAppDescriptors& rows = Statement.ARD();
  int32_t value;
  uint64_t last = rows.Version();
  // Puts the current version into last and compares the one that was there before with the current
  // one.
  const auto changed = [&] { return std::exchange(last, rows.Version()) != rows.Version(); };
  SQLBindCol(Statement.Handle(), 1, SQL_C_LONG, &value, 0, nullptr);
  EXPECT_TRUE(changed());
  SQLSetDescField(rows.Handle(), 1, SQL_DESC_INDICATOR_PTR, &value, 0);
  EXPECT_TRUE(changed());
  // Set on the statement, but kept in the descriptor, whose version must therefore rise.
  SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_ROW_BIND_TYPE, Number(16), 0);
  EXPECT_TRUE(changed());
  SQLBindCol(Statement.Handle(), 1, SQL_C_LONG, nullptr, 0, nullptr);
  EXPECT_TRUE(changed());
  SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_APP_ROW_DESC, Connection.Descriptors.Create(Connection)->Handle(), 0);
  // The variable rows still refers to the old descriptor, so the statement is asked again. A new
  // descriptor must not start with a version that the old one had, or a change of descriptor would
  // go unnoticed.
  EXPECT_NE(last, Statement.ARD().Version());
}

TEST_F(Binding, ParametersTakeTheirSizesByType) {
  // Exact numbers take the size as precision. Timestamps take the digits as precision and the size
  // as length, where 23 is a date and time with three decimals. Text has a length alone. The older
  // type codes for date and timestamp give the same results as the newer ones.
  const struct {
    SQLSMALLINT type;
    SQLULEN size;
    SQLSMALLINT digits;
    SQLSMALLINT precision, scale;
    SQLLEN length;
    rynx::TDataType held;
  } cases[] = {
      {SQL_NUMERIC, 12, 2, 12, 2, 0, rynx::dtFMTBCD},
      {SQL_DECIMAL, 12, 66, 12, 2, 0, rynx::dtFMTBCD},
      {SQL_INTEGER, 10, 0, 10, 0, 0, rynx::dtInt32},
      {SQL_VARCHAR, 50, 0, 0, 0, 50, rynx::dtAStr},
      {SQL_WLONGVARCHAR, 2147483647, 0, 0, 0, 2147483647, rynx::dtWideMemo},
      {SQL_TYPE_TIMESTAMP, 23, 3, 3, 0, 23, rynx::dtSQLTimeStamp},
      {SQL_TIMESTAMP, 23, 3, 3, 0, 23, rynx::dtSQLTimeStamp},
      {SQL_TYPE_DATE, 10, 0, 0, 0, 10, rynx::dtODBCDate},
      {SQL_DATE, 10, 0, 0, 0, 10, rynx::dtODBCDate},
  };
  char value[100];
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    // The same parameter is bound anew for each row, so nothing of the type before may remain in
    // its record.
    ASSERT_EQ(SQLBindParameter(Statement.Handle(), 3, SQL_PARAM_INPUT, SQL_C_CHAR, c.type, c.size, c.digits, value,
                               sizeof value, nullptr),
              SQL_SUCCESS);
    const TIPDesc& parameter = *Statement.IPD().Record(3);
    EXPECT_EQ(parameter.Precision(), c.precision);
    EXPECT_EQ(parameter.Scale(), c.scale);
    EXPECT_EQ(parameter.Length(), c.length);
    EXPECT_EQ(parameter.InternalType(), c.held);
    EXPECT_TRUE(parameter.IsConsistent());
    EXPECT_EQ(Statement.APD().Record(3)->OctetLength(), 100);
  }
  EXPECT_EQ(Statement.APD().Count(), 3);
  EXPECT_TRUE(Statement.IPD().Record(1)->IsConsistent()) << "not bound yet";
}

TEST_F(Binding, RefusesParametersThatMakeNoSense) {
  // Parameters count from 1, so 0 is refused. Output as a stream is refused for an integer and
  // accepted for long text.
  const struct {
    SQLUSMALLINT number;
    SQLSMALLINT direction, cType, sqlType;
    SQLLEN capacity;
    TSQLState state;
  } cases[] = {
      {0, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 8, ss07009},
      {1, 3, SQL_C_CHAR, SQL_VARCHAR, 8, ssHY105},
      {1, SQL_PARAM_INPUT, 77, SQL_VARCHAR, 8, ssHY003},
      {1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_UNKNOWN_TYPE, 8, ssHY004},
      {1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, -3, ssHY090},
      {1, SQL_PARAM_OUTPUT_STREAM, SQL_C_LONG, SQL_INTEGER, 8, ssHY105},
      {1, SQL_PARAM_OUTPUT_STREAM, SQL_C_WCHAR, SQL_WLONGVARCHAR, 8, ssSuccess},
  };
  char value[8];
  for (const auto& c : cases) {
    SQLBindParameter(Statement.Handle(), c.number, c.direction, c.cType, c.sqlType, 8, 0, value, c.capacity, nullptr);
    // The state is compared after each call, so the last row also shows that a success clears the
    // error of the call before.
    EXPECT_EQ(StateOf(Statement), c.state);
  }
}
