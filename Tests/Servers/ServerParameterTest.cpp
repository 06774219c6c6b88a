// Values that a program has read and gives back.
#include "Driver/Cursor.h"

namespace {

// A value is read from its column and then sent back as a parameter, which must find the one row
// again.
TEST(ServerParameters, FindTheRowThatTheyWereReadFrom) {
  const TClient client;
  client.Run("CREATE TEMPORARY TABLE codes (code CHAR(5), state ENUM('on', 'off'), name VARCHAR(9))");
  client.Run("INSERT INTO codes VALUES ('ab', 'on', 'c ')");
  const TStatement statement(client);
  for (const SQLSMALLINT cType : {SQL_C_CHAR, SQL_C_WCHAR})
    for (const char* column : {"code", "state", "name"}) {
      SCOPED_TRACE(column);
      char16_t value[10];
      SQLLEN length = 0;
      statement.Execute(std::string("SELECT ") + column + " FROM codes");
      ASSERT_TRUE(statement.Fetch());
      statement.Check(SQLGetData(statement.Handle(), 1, cType, value, sizeof value, &length));
      SQLCloseCursor(statement.Handle());
      // The length that SQLGetData has stored, in bytes and without the terminator, now goes in as
      // the length of the parameter. So 'c ' counts its blank: 2 bytes as SQL_C_CHAR, 4 as
      // SQL_C_WCHAR.
      statement.Check(
          SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, cType, SQL_VARCHAR, 9, 0, value, 0, &length));
      statement.Execute(std::string("SELECT COUNT(*) FROM codes WHERE ") + column + " = ?");
      EXPECT_EQ(statement.Rows(), TTextRows{{"1"}});
      SQLCloseCursor(statement.Handle());
    }
}

TEST(ServerParameters, KeepAnEnumThatWasReadAsABit) {
  const TClient client;
  // The members look like numbers, but the server counts them from 1: '0' is number 1 and '1' is
  // number 2. A bit of 1 sent back as a number would therefore turn '1' into '0'.
  client.Run("CREATE TEMPORARY TABLE switches (id INT PRIMARY KEY, state ENUM('0', '1'))");
  client.Run("INSERT INTO switches VALUES (1, '1')");
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM switches");
  SQLCHAR state = 0;
  cursor.Check(SQLBindCol(cursor.Handle(), 2, SQL_C_BIT, &state, 0, nullptr));
  cursor.Scroll(SQL_FETCH_FIRST);
  cursor.Id[0] = 2;
  cursor.SetPos(1, SQL_UPDATE);
  EXPECT_EQ(client.Ask("SELECT * FROM switches"), (TTextRows{{"2", "1"}}));
}

}  // namespace
