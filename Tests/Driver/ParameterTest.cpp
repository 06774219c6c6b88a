// What reaches the server of the values that an application binds.
#include <gtest/gtest.h>

#include "Support/Client.h"

// Each case goes through a fresh table twice, executed directly and then prepared, and both ways
// must leave the same text or fail with the same SQLSTATE.
TEST(Parameters, ArriveAsTheyAre) {
  // It is one character longer than the 2000 that some cases state as size, and is stored all the
  // same, while a size of 1999 gives 22001. It must outlive the cases, one of which points into
  // it.
  const std::string longText(2001, 'x');
  const struct {
    const char* column;
    SQLSMALLINT cType;
    // The memory of the value as the driver reads it, with its size as the length. Three bytes of
    // a wide text are one and a half characters, hence HY090. For SQL_C_INTERVAL_DAY the C type
    // decides what the structure holds: 7 days arrive even when its own type field is 0 or
    // 100'000'000.
    std::string value;
    SQLSMALLINT sqlType;
    // Zero sets no limit, as "no size" shows. Otherwise the limit counts characters and not bytes:
    // "ééé" has six bytes and fits into 3. It also holds for values that are turned into text:
    // {INTERVAL '12.5' SECOND} has 24 characters, so 24 takes it and 20 gives 22001, just as a
    // GUID needs 36.
    SQLULEN size;
    // For decimals more digits than this are refused: 12.345 with 2 gives 22003. Times keep their
    // fraction in spite of a 0 here: 125'000'000 nanoseconds arrive as .125.
    SQLSMALLINT digits;
    // Exponents are worked out before digits are counted: 0.(70 zeros)125E72 is 125 * 10^-73 *
    // 10^72 = 12.5 and fits DECIMAL(10,2). A 1 with 64 decimals and E64 makes 65 digits and fits,
    // but E65 makes 66 and gives 22003. Fractions of a second are cut and not rounded: 999999999
    // nanoseconds become .999999, so the last moment of 2023 does not move into 2024.
    const char* stored;  // or the SQLSTATE
  } cases[] = {
      {"INT", SQL_C_SLONG, Raw(-42), SQL_INTEGER, 0, 0, "-42"},
      {"TINYINT UNSIGNED", SQL_C_UTINYINT, Raw<uint8_t>(200), SQL_TINYINT, 0, 0, "200"},
      {"BIGINT UNSIGNED", SQL_C_UBIGINT, Raw(~uint64_t{}), SQL_BIGINT, 0, 0, "18446744073709551615"},
      {"INT", SQL_C_CHAR, " 42 ", SQL_INTEGER, 0, 0, "42"},
      {"INT", SQL_C_DOUBLE, Raw(1.5), SQL_INTEGER, 0, 0, "1"},
      {"SMALLINT", SQL_C_SLONG, Raw(70000), SQL_SMALLINT, 0, 0, "22003"},
      {"INT", SQL_C_CHAR, "abc", SQL_INTEGER, 0, 0, "22018"},
      {"TINYINT UNSIGNED", SQL_C_SLONG, Raw(200), SQL_TINYINT, 0, 0, "200"},
      {"BIGINT UNSIGNED", SQL_C_CHAR, "18446744073709551615", SQL_BIGINT, 0, 0, "18446744073709551615"},
      {"DOUBLE", SQL_C_DOUBLE, Raw(0.1), SQL_DOUBLE, 15, 0, "0.1"},
      {"DOUBLE", SQL_C_DOUBLE, Raw(0.1), SQL_DOUBLE, 15, -1, "0.1"},
      {"VARCHAR(9)", SQL_C_WCHAR, Wide(u"ab").substr(0, 3), SQL_WVARCHAR, 9, 0, "HY090"},
      {"VARCHAR(9)", SQL_C_INTERVAL_DAY, Raw(SQL_INTERVAL_STRUCT{SQLINTERVAL{}, 0, {{7, 0}}}), SQL_INTERVAL_DAY, 2, 0,
       "7"},
      {"VARCHAR(9)", SQL_C_INTERVAL_DAY,
       Raw(100'000'000) + Raw(SQL_INTERVAL_STRUCT{SQL_IS_DAY, 0, {{7, 0}}}).substr(4), SQL_INTERVAL_DAY, 2, 0, "7"},
      {"VARCHAR(40)", SQL_C_INTERVAL_SECOND,
       Raw(SQL_INTERVAL_STRUCT{SQL_IS_SECOND, 0, {.day_second = {0, 0, 0, 12, 5}}}), SQL_VARCHAR, 24, 0,
       "{INTERVAL '12.5' SECOND}"},
      {"VARCHAR(40)", SQL_C_INTERVAL_SECOND,
       Raw(SQL_INTERVAL_STRUCT{SQL_IS_SECOND, 0, {.day_second = {0, 0, 0, 12, 5}}}), SQL_VARCHAR, 20, 0, "22001"},
      {"VARCHAR(40)", SQL_C_CHAR, "{INTERVAL -'1 2:3:4.000001' DAY TO SECOND}", SQL_INTERVAL_DAY_TO_SECOND, 2, 6,
       "-1 2:3:4.000001"},
      {"VARCHAR(40)", SQL_C_WCHAR, Wide(u"12.50"), SQL_INTERVAL_SECOND, 2, 6, "12.50"},
      {"VARCHAR(40)", SQL_C_CHAR, "12.000", SQL_INTERVAL_SECOND, 2, 6, "12"},
      {"VARCHAR(40)", SQL_C_CHAR, "12:00", SQL_INTERVAL_SECOND, 2, 6, "22018"},
      {"DOUBLE", SQL_C_DOUBLE, Raw(5e-324), SQL_DOUBLE, 15, 0, "5e-324"},
      {"DOUBLE", SQL_C_DOUBLE, Raw(0.0 / 0.0), SQL_DOUBLE, 15, 0, "22003"},
      {"FLOAT", SQL_C_FLOAT, Raw(0.1f), SQL_REAL, 7, 0, "0.1"},
      {"DECIMAL(65,30)", SQL_C_CHAR, "-12345678901234567890.123456789", SQL_DECIMAL, 40, 9,
       "-12345678901234567890.123456789000000000000000000000"},
      {"DECIMAL(10,2)", SQL_C_CHAR, "12.345", SQL_DECIMAL, 10, 2, "22003"},
      {"DECIMAL(65,30)", SQL_C_CHAR, std::string(35, '1') + '.' + std::string(30, '2'), SQL_DECIMAL, 64, 30, "22003"},
      {"DECIMAL(65,0)", SQL_C_CHAR, "1." + std::string(64, '2') + "E64", SQL_DECIMAL, 0, 0,
       "12222222222222222222222222222222222222222222222222222222222222222"},
      {"DECIMAL(65,0)", SQL_C_CHAR, "1." + std::string(64, '2') + "E65", SQL_DECIMAL, 0, 0, "22003"},
      {"DECIMAL(10,2)", SQL_C_CHAR, "0." + std::string(70, '0') + "125E72", SQL_DECIMAL, 10, 2, "12.50"},
      {"DECIMAL(10,2)", SQL_C_CHAR, "1." + std::string(70, '0') + "1E0", SQL_DECIMAL, 10, 2, "22003"},
      {"BIT(1)", SQL_C_BIT, Raw<uint8_t>(1), SQL_BIT, 1, 0, "1"},
      {"TEXT", SQL_C_CHAR, "it's \\ \"é😀\"\n", SQL_VARCHAR, 20, 0, "it's \\ \"é😀\"\n"},
      {"TEXT", SQL_C_WCHAR, Wide(u"it's \\ \"é😀\"\n"), SQL_WLONGVARCHAR, 20, 0, "it's \\ \"é😀\"\n"},
      {"TEXT", SQL_C_CHAR, "", SQL_VARCHAR, 1, 0, ""},
      {"TEXT", SQL_C_CHAR, "no size", SQL_VARCHAR, 0, 0, "no size"},
      {"TEXT", SQL_C_CHAR, "ééé", SQL_VARCHAR, 3, 0, "ééé"},
      {"TEXT", SQL_C_CHAR, "éééé", SQL_VARCHAR, 3, 0, "22001"},
      {"TEXT", SQL_C_SLONG, Raw(42), SQL_VARCHAR, 10, 0, "42"},
      // What applications send that leave all types to SQLDescribeParam.
      {"DOUBLE", SQL_C_DOUBLE, Raw(1.0 / 7), SQL_WVARCHAR, 2000, 10, "0.14285714285714285"},
      {"BIT(1)", SQL_C_BIT, Raw<uint8_t>(0), SQL_WVARCHAR, 2000, 10, "0"},
      {"DATETIME(6)", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 1, 2, 0, 0, 0, 1000}), SQL_WVARCHAR, 2000,
       10, "2024-01-02 00:00:00.000001"},
      {"CHAR(36)", SQL_C_GUID, Raw(SQLGUID{0x01234567, 0x89AB, 0xCDEF, {1, 2, 3, 4, 5, 6, 7, 8}}), SQL_WVARCHAR, 2000,
       10, "01234567-89AB-CDEF-0102-030405060708"},
      {"TEXT", SQL_C_CHAR, longText, SQL_WVARCHAR, 2000, 10, longText.c_str()},
      {"TEXT", SQL_C_CHAR, longText, SQL_WVARCHAR, 1999, 10, "22001"},
      {"CHAR(36)", SQL_C_GUID, Raw(SQLGUID{}), SQL_CHAR, 36, 0, "00000000-0000-0000-0000-000000000000"},
      {"CHAR(36)", SQL_C_GUID, Raw(SQLGUID{}), SQL_CHAR, 35, 0, "22001"},
      {"DATE", SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{2024, 2, 29}), SQL_TYPE_DATE, 10, 0, "2024-02-29"},
      {"DATE", SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{0, 0, 0}), SQL_TYPE_DATE, 10, 0, "0000-00-00"},
      {"TIME", SQL_C_TYPE_TIME, Raw(SQL_TIME_STRUCT{838, 59, 59}), SQL_TYPE_TIME, 8, 0, "838:59:59"},
      {"TIME(1)", SQL_C_CHAR, "-12:30:45.5", SQL_TYPE_TIME, 8, 0, "-12:30:45.5"},
      {"TIME(3)", SQL_C_CHAR, "12:30:45.5 PM", SQL_TYPE_TIME, 8, 0, "12:30:45.500"},
      {"TIME(3)", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{0, 0, 0, 10, 20, 30, 125'000'000}), SQL_TYPE_TIME, 8,
       0, "10:20:30.125"},
      {"TIME(3)", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{1899, 12, 30, 10, 20, 30, 125'000'000}),
       SQL_TYPE_TIME, 8, 0, "10:20:30.125"},
      {"TIME(3)", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{0, 0, 0, 10, 20, 60, 125'000'000}), SQL_TYPE_TIME, 8,
       0, "22008"},
      {"DATE", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 1, 2, 3, 4, 5, 0}), SQL_TYPE_DATE, 10, 0,
       "2024-01-02"},
      // What the server would store as another moment when it comes in binary form.
      {"DATE", SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{2024, 13, 1}), SQL_TYPE_DATE, 10, 0, "22008"},
      {"TIME", SQL_C_TYPE_TIME, Raw(SQL_TIME_STRUCT{12, 300, 0}), SQL_TYPE_TIME, 8, 0, "22008"},
      {"DATETIME", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 1, 2, 25, 0, 0, 0}), SQL_WVARCHAR, 2000, 10,
       "22008"},
      {"DATETIME(6)", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2023, 12, 31, 23, 59, 59, 999999999}),
       SQL_TYPE_TIMESTAMP, 26, 6, "2023-12-31 23:59:59.999999"},
      {"DATETIME", SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 1, 2, 3, 4, 5, 0}), SQL_TYPE_TIMESTAMP, 19, 0,
       "2024-01-02 03:04:05"},
      {"DATETIME(3)", SQL_C_CHAR, "2024-02-10 12:30:45.5", SQL_TYPE_TIMESTAMP, 23, 3, "2024-02-10 12:30:45.500"},
      {"TIME", SQL_C_INTERVAL_HOUR_TO_MINUTE,
       Raw(SQL_INTERVAL_STRUCT{SQL_IS_HOUR_TO_MINUTE, 0, {.day_second = {0, 30, 5, 0, 0}}}),
       SQL_INTERVAL_HOUR_TO_MINUTE, 2, 0, "30:05:00"},
      {"CHAR(36)", SQL_C_GUID, Raw(SQLGUID{0x01234567, 0x89AB, 0xCDEF, {1, 2, 3, 4, 5, 6, 7, 8}}), SQL_GUID, 16, 0,
       "01234567-89AB-CDEF-0102-030405060708"},
      {"DECIMAL(10,2)", SQL_C_NUMERIC, Raw(SQL_NUMERIC_STRUCT{10, 2, 0, {0x39, 0x30}}), SQL_NUMERIC, 10, 2,
       "-123.45"},
  };
  const TClient client;
  const TStatement statement(client);
  for (const auto& c : cases) {
    client.Run(std::string("CREATE OR REPLACE TABLE stored (value ") + c.column + ")");
    // The driver keeps the address of this variable and reads it at each execution, so it has to
    // live through both runs below. It counts bytes, also for wide texts.
    auto length = static_cast<SQLLEN>(c.value.size());
    // One binding serves both runs. The cast is needed because ODBC takes a pointer to changeable
    // data even for input.
    statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, c.cType, c.sqlType, c.size, c.digits,
                                     const_cast<char*>(c.value.data()), length, &length));
    for (const bool prepared : {false, true}) {
      SCOPED_TRACE(std::string(c.column) + " = " + c.stored + (prepared ? ", prepared" : ""));
      // Empty means that nothing failed, and then the variable takes the stored text instead. That
      // lets one expected string stand for either outcome.
      std::string stored = FailureOf([&] {
        if (prepared) statement.Prepare("INSERT INTO stored VALUES (?)");
        prepared ? statement.Execute() : statement.Execute("INSERT INTO stored VALUES (?)");
      });
      // As the server writes it, which has more digits for some numbers. Its text of a bit is a byte.
      const char* const shown = std::string_view(c.column).starts_with("BIT") ? "value" : "CONCAT(value)";
      if (stored.empty()) stored = client.Ask(std::string("SELECT ") + shown + " FROM stored")[0][0];
      EXPECT_EQ(stored, c.stored);
      // The prepared run reads the first row of the table, which must be its own and not that of
      // the direct run.
      client.Run("DELETE FROM stored");
    }
  }
}

// With SQL_NTS the driver has to find the end itself, by whole 16-bit units. A search for two zero
// bytes at any place would stop after the "a", and going by the buffer size would add "behind".
TEST(Parameters, WideTextsEndAtTheirZero) {
  const TClient client;
  const TStatement statement(client);
  char16_t text[] = u"a\u0100😀\0behind";  // two zero bytes meet between the first characters
  SQLLEN length = SQL_NTS;
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_WCHAR, SQL_WVARCHAR, 20, 0, text, sizeof text,
                   &length);
  statement.Execute("SELECT ?");
  EXPECT_EQ(statement.Rows(), TTextRows{{"aĀ😀"}});
}

// The statement reads its values from whichever application descriptor it has at the time of
// execution, and falls back to its own when the other is freed.
TEST(Parameters, ComeFromADescriptorOfTheApplication) {
  const TClient client;
  SQLHDESC descriptor;
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_DESC, client.Handle(), &descriptor), SQL_SUCCESS);
  const TStatement statement(client);
  SQLINTEGER replaced = 1, number = 42;
  // This fills the statement's own descriptor with the address of replaced. It also sets the SQL
  // type on the implementation side, which the descriptor of the application does not carry and
  // which therefore has to come from here.
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 0, 0, &replaced, 0, nullptr);
  SQLSetDescRec(descriptor, 1, SQL_C_SLONG, 0, 0, 0, 0, &number, nullptr, nullptr);
  statement.Check(SQLSetStmtAttr(statement.Handle(), SQL_ATTR_APP_PARAM_DESC, descriptor, 0));
  statement.Execute("SELECT ?");
  EXPECT_EQ(statement.Rows(), TTextRows{{"42"}});

  // The statement cannot be executed again while its cursor is open.
  SQLCloseCursor(statement.Handle());
  // Freeing the descriptor gives the statement back its own one, where the binding to replaced
  // still stands. The next execution therefore returns 1 and not 42.
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, descriptor), SQL_SUCCESS);
  statement.Execute("SELECT ?");
  EXPECT_EQ(statement.Rows(), TTextRows{{"1"}});
}

// The text has 35 digits before the point and 31 after it, one more than a DECIMAL can keep. No
// size was stated that it could break, so the last digit is dropped with the warning 01S07 instead
// of an error.
TEST(Parameters, WarnOfDigitsThatNoDecimalHas) {
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE stored (value DECIMAL(65,30))");
  const std::string kept = std::string(35, '1') + '.' + std::string(30, '2');
  std::string text = kept + '3';
  // Without a length pointer the text counts as ended by a zero, which std::string provides behind
  // its data.
  statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_DECIMAL, 0, 0, text.data(),
                                   0, nullptr));
  statement.Prepare("INSERT INTO stored VALUES (?)");
  EXPECT_EQ(SQLExecute(statement.Handle()), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(statement.State(), "01S07");
  EXPECT_EQ(client.Ask("SELECT value FROM stored")[0][0], kept);
}

// A null pointer is allowed as long as the length pointer says 0. That must arrive as an empty
// text and not as NULL, for which the comparison with '' would give NULL and not 1.
TEST(Parameters, NeedNoPointerWhenTheyAreEmpty) {
  const TClient client;
  const TStatement statement(client);
  SQLLEN length = 0;
  for (const auto& [cType, sqlType] :
       {std::pair(SQL_C_BINARY, SQL_LONGVARBINARY), {SQL_C_CHAR, SQL_VARCHAR}, {SQL_C_BINARY, SQL_VARCHAR}}) {
    statement.Check(
        SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, cType, sqlType, 0, 0, nullptr, 0, &length));
    statement.Execute("SELECT ? = ''");
    EXPECT_EQ(statement.Rows(), TTextRows{{"1"}}) << cType;
    // The next pair executes on the same statement, which needs the cursor closed.
    SQLCloseCursor(statement.Handle());
  }
}

// Bytes keep every one of them, whatever type they are sent as.
TEST(Parameters, BytesArriveWhole) {
  std::string bytes;
  for (int byte = 0; byte < 256; ++byte) bytes += static_cast<char>(byte);
  bytes += "\\'\0\0";
  // The count form is needed, as adding a literal stops at its first zero byte. With the 256
  // bytes, the backslash and the quote, the value now has 260 bytes.
  bytes.append(2, '\0');
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE stored (value BLOB)");
  // Even as SQL_WVARCHAR the bytes of SQL_C_BINARY must not be converted. Three types, sent
  // directly and prepared, make the six rows counted below.
  for (const SQLSMALLINT sqlType : {SQL_VARBINARY, SQL_LONGVARBINARY, SQL_WVARCHAR}) {
    auto length = static_cast<SQLLEN>(bytes.size());
    statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_BINARY, sqlType, 1000, 0,
                                     bytes.data(), length, &length));
    statement.Execute("INSERT INTO stored VALUES (?)");
    statement.Prepare("INSERT INTO stored VALUES (?)");
    statement.Execute();
  }
  // Equal smallest and largest hashes mean that all six rows are the same, and the length shows
  // that none was cut at a zero byte.
  EXPECT_EQ(client.Ask("SELECT COUNT(*), MIN(MD5(value)) = MAX(MD5(value)), MIN(LENGTH(value)) FROM stored"),
            (TTextRows{{"6", "1", std::to_string(bytes.size())}}));
}

// Nothing separates the marker from the words on either side. A value written into the text as it
// is would make SELECT5IN(5), which is no longer the same statement.
TEST(Parameters, MayTouchTheWordsBesideThem) {
  const TClient client;
  const TStatement statement(client);
  const SQLINTEGER number = 5;
  statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0,
                                   const_cast<SQLINTEGER*>(&number), 0, nullptr));
  statement.Execute("SELECT?IN(5)");
  EXPECT_EQ(statement.Rows(), (TTextRows{{"1"}}));
}

// A parameter number has 16 bits, so 65535 is the highest that can be bound.
TEST(Parameters, AreAsManyAsHaveNumbers) {
  constexpr SQLUSMALLINT kMost = 65535;
  const TClient client;
  const TStatement statement(client);
  SQLINTEGER value = 7;
  std::string markers;
  // The counter is an int because one of 16 bits would wrap to 0 after 65535 and never end the
  // loop.
  for (int number = 1; number <= kMost; ++number) {
    markers += ",?";
    // All markers share one variable, which is read when the statement is executed.
    statement.Check(SQLBindParameter(statement.Handle(), static_cast<SQLUSMALLINT>(number), SQL_PARAM_INPUT,
                                     SQL_C_SLONG, SQL_INTEGER, 0, 0, &value, 0, nullptr));
  }
  statement.Execute("SELECT 7 IN (0" + markers + ")");
  EXPECT_EQ(statement.Rows(), TTextRows({{"1"}}));
  SQLCloseCursor(statement.Handle());
  // The leading marker takes the place of the 0 and makes 65536 of them, one more than can be
  // bound.
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT 7 IN (?" + markers + ")"); }), "42000");
}

TEST(Parameters, AreRefusedWithHalfAType) {
  TClient client;
  TStatement statement(client);
  SQLLEN null = SQL_NULL_DATA;
  statement.Check(
      SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 9, 0, nullptr, 0, &null));
  // This is the descriptor that SQLBindParameter has just filled, so changing its type below
  // damages a binding that was complete.
  SQLHDESC buffers;
  statement.Check(SQLGetStmtAttr(statement.Handle(), SQL_ATTR_APP_PARAM_DESC, &buffers, 0, nullptr));
  // Neither date nor time. It is the setting of a data pointer that checks a record, and a NULL needs none.
  ASSERT_EQ(SQLSetDescField(buffers, 1, SQL_DESC_TYPE, reinterpret_cast<SQLPOINTER>(SQL_DATETIME), 0), SQL_SUCCESS);
  // The setting of the field itself succeeds, and the missing half is noticed at execution.
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT ?"); }), "HY021");
}
