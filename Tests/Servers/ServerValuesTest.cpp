// Each type of column, in and out.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Row 1 of each table is written from text and read back in the C type of the case; the bytes so
// obtained are written as row 2. Both rows must then read as the same text, which shows that
// reading and writing agree in either form.
TEST(ServerValues, GoAndComeBackAsTextAndInTheirOwnForm) {
  const TClient client;
  const struct {
    const char* Column;
    const char* Text;
    SQLSMALLINT CType, SqlType;
    // Decimal digits of the parameter: DECIMAL(20,4) has 4 places after the point and DATETIME(6)
    // has 6; the other cases leave it at 0.
    SQLSMALLINT Digits = 0;
  } cases[] = {
      {"TINYINT", "-128", SQL_C_STINYINT, SQL_TINYINT},
      {"TINYINT UNSIGNED", "255", SQL_C_UTINYINT, SQL_TINYINT},
      {"SMALLINT", "-32768", SQL_C_SSHORT, SQL_SMALLINT},
      {"MEDIUMINT", "-8388608", SQL_C_SLONG, SQL_INTEGER},
      {"INT UNSIGNED", "4294967295", SQL_C_ULONG, SQL_INTEGER},
      {"BIGINT", "-9223372036854775808", SQL_C_SBIGINT, SQL_BIGINT},
      {"BIGINT UNSIGNED", "18446744073709551615", SQL_C_UBIGINT, SQL_BIGINT},
      {"YEAR", "2024", SQL_C_SSHORT, SQL_SMALLINT},
      {"DECIMAL(20,4)", "-1234567890123456.7890", SQL_C_CHAR, SQL_DECIMAL, 4},
      {"FLOAT", "-0.5", SQL_C_FLOAT, SQL_REAL},
      {"DOUBLE", "1.5E300", SQL_C_DOUBLE, SQL_DOUBLE},
      {"DATE", "2024-02-29", SQL_C_TYPE_DATE, SQL_TYPE_DATE},
      {"TIME", "23:59:58", SQL_C_TYPE_TIME, SQL_TYPE_TIME},
      {"DATETIME(6)", "9999-12-31 23:59:58.123456", SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, 6},
      {"TIMESTAMP", "2024-02-29 10:11:12", SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP},
      {"CHAR(2)", "é€", SQL_C_WCHAR, SQL_WCHAR},
      {"VARCHAR(40)", "it's \\ é€😀", SQL_C_WCHAR, SQL_WVARCHAR},
      {"LONGTEXT", "é€😀", SQL_C_CHAR, SQL_LONGVARCHAR},
      {"ENUM('small', 'medium')", "medium", SQL_C_CHAR, SQL_VARCHAR},
      {"SET('a', 'b')", "a,b", SQL_C_CHAR, SQL_VARCHAR},
      {"JSON", "[1]", SQL_C_CHAR, SQL_LONGVARCHAR},
      {"VARBINARY(20)", "x'", SQL_C_BINARY, SQL_VARBINARY},
      {"LONGBLOB", "x'", SQL_C_BINARY, SQL_LONGVARBINARY},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Column);
    client.Run("DROP TABLE IF EXISTS in_and_out");
    client.Run(std::string("CREATE TABLE in_and_out (id INT PRIMARY KEY, c ") + c.Column + ")");
    const TStatement statement(client);
    std::string text = c.Text;
    // Shared by both inserts. It begins as SQL_NTS for the text, and SQLGetData then replaces it
    // with the number of bytes it has stored, which the second insert needs because binary values
    // have no terminator.
    SQLLEN length = SQL_NTS;
    const auto insert = [&](int id, SQLSMALLINT cType, SQLSMALLINT sqlType, void* value) {
      statement.Check(
          SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, cType, sqlType, 40, c.Digits, value, 0, &length));
      // The id is part of the text, so the value stays the only parameter, number 1.
      statement.Execute("INSERT INTO in_and_out VALUES (" + std::to_string(id) + ", ?)");
    };
    insert(1, SQL_C_CHAR, SQL_VARCHAR, text.data());

    char own[100];
    // Only row 1 exists as yet, so no condition is needed.
    statement.Execute("SELECT c FROM in_and_out");
    ASSERT_TRUE(statement.Fetch());
    statement.Check(SQLGetData(statement.Handle(), 1, c.CType, own, sizeof own, &length));
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
    insert(2, c.CType, c.SqlType, own);

    EXPECT_EQ(client.Ask("SELECT c FROM in_and_out ORDER BY id"), (TTextRows{{c.Text}, {c.Text}}));
  }
  client.Run("DROP TABLE in_and_out");
}

// As text they are something else, or nothing.
TEST(ServerValues, GoAndComeBackInTheirOwnFormAlone) {
  const TClient client;
  struct TCase {
    const char *Column, *Value;
    SQLSMALLINT CType = SQL_C_BINARY, SqlType = SQL_VARBINARY;
  };
  // 513 is binary 1000000001, so it sets bits in both bytes of the BIT(10) and would show a lost
  // or swapped byte. BINARY(3) fills 'a' up with two zero bytes, which must count as part of the
  // value.
  std::vector<TCase> cases = {
      {"BIT(10)", "513", SQL_C_UBIGINT, SQL_BIGINT}, {"BINARY(3)", "'a'"}, {"POINT", "POINT(1, -2)"}};
  if (!client.IsMariaDB()) cases.push_back({"VECTOR(2)", "STRING_TO_VECTOR('[1, -2]')"});
  for (const TCase& c : cases) {
    SCOPED_TRACE(c.Column);
    client.Run(std::string("CREATE TEMPORARY TABLE own_form (c ") + c.Column + ")");
    client.Run(std::string("INSERT INTO own_form VALUES (") + c.Value + ")");
    const TStatement statement(client);
    char own[40];
    SQLLEN length = 0;
    statement.Execute("SELECT c FROM own_form");
    ASSERT_TRUE(statement.Fetch());
    statement.Check(SQLGetData(statement.Handle(), 1, c.CType, own, sizeof own, &length));
    SQLCloseCursor(statement.Handle());
    statement.Check(
        SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, c.CType, c.SqlType, 40, 0, own, 0, &length));
    statement.Execute("INSERT INTO own_form VALUES (?)");
    // Equal values fall into one group, which gives a single row with 2. Had the copy come back
    // changed, there would be two rows with 1 each. HEX lets the bytes themselves be compared.
    EXPECT_EQ(client.Ask("SELECT COUNT(*) FROM own_form GROUP BY HEX(c)"), TTextRows{{"2"}});
    client.Run("DROP TEMPORARY TABLE own_form");
  }
}

TEST(ServerValues, ComeFromRoutines) {
  const TClient client({}, SQL_OV_ODBC3_80);
  const TStatement statement(client);
  client.Run("DROP PROCEDURE IF EXISTS server_outputs");
  client.Run(
      "CREATE PROCEDURE server_outputs(IN a INT, INOUT b VARCHAR(20), OUT c DATETIME) "
      "BEGIN SELECT a; SET b = CONCAT(b, a), c = '2024-02-29 10:11:12'; END");
  char text[20] = "é";
  SQLLEN textLength = SQL_NTS, timeLength = 0;
  SQL_TIMESTAMP_STRUCT time = {};
  statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, 20, 0,
                                   text, sizeof text, &textLength));
  statement.Check(SQLBindParameter(statement.Handle(), 2, SQL_PARAM_OUTPUT, SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP,
                                   19, 0, &time, 0, &timeLength));
  // The 7 stands in the text, so the two markers are parameters 1 and 2 although they fill the
  // procedure's second and third.
  statement.Execute("{call server_outputs(7, ?, ?)}");
  EXPECT_EQ(statement.Rows(), (TTextRows{{"7"}}));
  // Output parameters are certain to be set only when all results have been read, so this call
  // comes before the look at text and time.
  EXPECT_EQ(SQLMoreResults(statement.Handle()), SQL_NO_DATA);
  EXPECT_STREQ(text, "é7");
  EXPECT_EQ(Raw(time), Raw(SQL_TIMESTAMP_STRUCT{2024, 2, 29, 10, 11, 12, 0}));
  client.Run("DROP PROCEDURE server_outputs");
}

}  // namespace
