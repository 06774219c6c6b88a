// What applications get of every column type, in the C types that make sense of it.
#include <gtest/gtest.h>

#include <algorithm>

#include "Support/Client.h"

using namespace std::string_literals;

namespace {

// Date, Time and Moment give the bytes of the ODBC structures as strings, so that Check can
// compare every C type with the buffer in the same way.
std::string Date(SQLSMALLINT year, SQLUSMALLINT month, SQLUSMALLINT day) {
  return Raw(SQL_DATE_STRUCT{year, month, day});
}
std::string Time(SQLUSMALLINT hour, SQLUSMALLINT minute, SQLUSMALLINT second) {
  return Raw(SQL_TIME_STRUCT{hour, minute, second});
}
// The fraction counts billionths of a second, so '10:20:30.000005' has 5000 here.
std::string Moment(SQLSMALLINT year, SQLUSMALLINT month, SQLUSMALLINT day, SQLUSMALLINT hour, SQLUSMALLINT minute,
                   SQLUSMALLINT second, SQLUINTEGER fraction) {
  return Raw(SQL_TIMESTAMP_STRUCT{year, month, day, hour, minute, second, fraction});
}

// One value read in one C type. The last two members may be left out, which stands for a call that
// reports no state and leaves nothing for a second call.
struct TCase {
  std::string Column;
  std::string Value;
  SQLSMALLINT CType;
  SQLLEN Capacity;    // of the buffer, in bytes
  std::string Bytes;  // that are written, without a terminator
  SQLLEN Length;      // that is reported
  std::string State = {};
  std::string Next = {};  // what another call writes
};

class Values : public testing::Test {
 protected:
  // Puts the value into a table of one row and reads it twice, first through a bound column and
  // then through SQLGetData. Both ways must give the same state, length and bytes. SQLGetData is
  // then called once more, to see what is left.
  void Check(const TCase& c) {
    SCOPED_TRACE(c.Column + ' ' + c.Value + " as " + std::to_string(c.CType));
    Client.Run("CREATE OR REPLACE TEMPORARY TABLE types (c " + c.Column + ")");
    Client.Run("INSERT INTO types VALUES (" + c.Value + ")");

    for (const bool isBound : {true, false}) {
      const TStatement statement(Client);
      // What lies behind the buffer belongs to others.
      std::string buffer(static_cast<size_t>(c.Capacity) + 8, '#');
      std::string expected = c.Bytes;
      // The terminator is expected only where the buffer has room for one, and Bytes never
      // contains it. For UTF-16 it takes two bytes, and the s suffix is needed because a plain
      // literal would end at its first zero.
      if (c.CType == SQL_C_CHAR && c.Capacity > 0) expected += '\0';
      if (c.CType == SQL_C_WCHAR && c.Capacity > 1) expected += "\0\0"s;
      // Fills up with '#', so both the unused end of the buffer and the eight bytes behind it must
      // be as they were.
      expected.resize(buffer.size(), '#');
      SQLLEN length = -99;
      // The column has to be bound before the fetch, which does the conversion and writes buffer
      // and length.
      if (isBound) SQLBindCol(statement.Handle(), 1, c.CType, buffer.data(), c.Capacity, &length);
      statement.Execute("SELECT c FROM types");
      SQLRETURN code = SQLFetch(statement.Handle());
      const auto getData = [&] {
        return SQLGetData(statement.Handle(), 1, c.CType, buffer.data(), c.Capacity, &length);
      };
      // For an unbound column the fetch converts nothing, so the result that counts is that of
      // SQLGetData.
      if (!isBound) code = getData();

      EXPECT_EQ(statement.State(), c.State);
      // After an error neither length nor buffer is compared. The Bytes and Length of a row that
      // expects 22003, 22018 or 07006 therefore have no effect while the call fails as expected.
      if (code == SQL_ERROR) continue;
      EXPECT_EQ(length, c.Length);
      EXPECT_EQ(buffer, expected);
      if (isBound) continue;
      // A truncated value must be finished by exactly one more call, so choose a Capacity that
      // splits it into two pieces at most. Every other value is used up by the first call, and the
      // second finds no data, even after 01S07.
      EXPECT_EQ(getData(), c.State == "01004" ? SQL_SUCCESS : SQL_NO_DATA);
      // Compares only as many bytes as Next has, since the rest of the buffer still holds what the
      // first call wrote.
      EXPECT_EQ(buffer.substr(0, c.Next.size()), c.Next);
    }
  }
  // Taking the array by reference lets the compiler count the rows of a braced list, so the tests
  // need not name TCase or a size.
  template <size_t N>
  void CheckAll(const TCase (&cases)[N]) {
    for (const TCase& c : cases) Check(c);
  }

  // All cases of a test share this session, and with it the temporary table that Check replaces
  // each time.
  const TClient Client;
};

}  // namespace

TEST_F(Values, Numbers) {
  // Builds a positive numeric of precision 38; a sign of 1 means plus. The magnitude is stored
  // with its lowest byte first, so the eight bytes of the integer go to the front of val and the
  // other eight stay zero. This relies on a little-endian machine.
  const auto numeric = [](uint64_t magnitude, SQLSCHAR scale) {
    SQL_NUMERIC_STRUCT value{38, scale, 1, {}};
    std::copy_n(reinterpret_cast<const char*>(&magnitude), sizeof magnitude, value.val);
    return Raw(value);
  };
  // Digits before the point are never cut, but a fraction may be. 12345.678 in 8 bytes gives
  // "12345.6" and then "78" with 01004, while 5 bytes have no room for the whole part and give
  // 22003. Converting to an integer drops the fraction with 01S07, so 2.9 becomes 2. As binary,
  // 16961 is 0x4241 with its lowest byte first, which reads "AB" and two zeros. ZEROFILL adds no
  // zeros to the text. A FLOAT of 0.1 shows the digits of the nearest float, not 0.1.
  CheckAll({
      {"INT", "-1234567", SQL_C_SLONG, 4, Raw(-1234567), 4},
      {"INT", "300", SQL_C_STINYINT, 1, "", 1, "22003"},
      {"INT", "-7", SQL_C_CHAR, 3, "-7", 2},
      {"INT", "1234567", SQL_C_CHAR, 5, "", 7, "22003"},
      {"INT", "16961", SQL_C_BINARY, 4, "AB\0\0"s, 4},
      {"INT", "16961", SQL_C_BINARY, 3, "AB\0"s, 4, "01004", "\0"s},
      {"INT", "5", SQL_C_BIT, 1, "\1", 1},
      {"INT", "12", SQL_C_NUMERIC, 19, numeric(12, 0), 19},
      {"INT", "-3", SQL_C_INTERVAL_DAY, 28, Raw(SQL_INTERVAL_STRUCT{SQL_IS_DAY, 1, {{3, 0}}}), 28},
      {"INT", "3", SQL_C_TYPE_DATE, 6, "", 6, "07006"},
      {"TINYINT UNSIGNED", "100", SQL_C_TINYINT, 1, "d", 1},
      {"INT(5) ZEROFILL", "12", SQL_C_CHAR, 6, "12", 2},
      {"DECIMAL(5,2) ZEROFILL", "0.5", SQL_C_CHAR, 7, "0.50", 4},
      {"BIGINT UNSIGNED", "18446744073709551615", SQL_C_UBIGINT, 8, Raw(UINT64_MAX), 8},
      {"BIGINT UNSIGNED", "18446744073709551615", SQL_C_CHAR, 21, "18446744073709551615", 20},
      {"YEAR", "2024", SQL_C_USHORT, 2, Raw(uint16_t{2024}), 2},
      {"BIT(1)", "b'1'", SQL_C_BIT, 1, "\1", 1},
      {"BIT(10)", "b'1000000001'", SQL_C_CHAR, 4, "513", 3},
      {"BIT(64)", "~0", SQL_C_WCHAR, 42, Wide(u"18446744073709551615"), 40},
      {"BIT(64)", "~0", SQL_C_DEFAULT, 8, Raw(UINT64_MAX), 8},

      {"DOUBLE", "2.9", SQL_C_SLONG, 4, Raw(2), 4, "01S07"},
      {"DOUBLE", "0.1", SQL_C_CHAR, 4, "0.1", 3},
      {"DOUBLE", "1e15", SQL_C_CHAR, 10, "1E15", 4},
      {"DOUBLE", "0.00001", SQL_C_CHAR, 10, "1E-5", 4},
      {"DOUBLE", "2e0 / 3", SQL_C_CHAR, 20, "0.666666666666667", 17},
      {"DOUBLE", "12345.678", SQL_C_CHAR, 8, "12345.6", 9, "01004", "78"},
      {"DOUBLE", "12345.678", SQL_C_CHAR, 5, "", 9, "22003"},
      {"DOUBLE(10,2)", "1.5", SQL_C_CHAR, 10, "1.5", 3},
      {"FLOAT", "0.1", SQL_C_CHAR, 20, "0.100000001490116", 17},
      {"FLOAT", "0.5", SQL_C_DOUBLE, 8, Raw(0.5), 8},
      {"DOUBLE", "-1e39", SQL_C_FLOAT, 4, "", 4, "22003"},

      {"DECIMAL(12,2)", "-0.5", SQL_C_CHAR, 6, "-0.50", 5},
      {"DECIMAL(12,2)", "12345.67", SQL_C_CHAR, 7, "12345.", 8, "01004", "67"},
      {"DECIMAL(12,2)", "12345.67", SQL_C_WCHAR, 14, Wide(u"12345."), 16, "01004", Wide(u"67")},
      {"DECIMAL(12,2)", "12345.67", SQL_C_CHAR, 4, "", 8, "22003"},
      {"DECIMAL(12,2)", "12.5", SQL_C_DEFAULT, 8, "12.50\0"s, 5},
      {"DECIMAL(12,2)", "12.5", SQL_C_SLONG, 4, Raw(12), 4, "01S07"},
      {"DECIMAL(12,2)", "12.5", SQL_C_NUMERIC, 19, numeric(12, 0), 19, "01S07"},
      {"DECIMAL(12,2)", "0.5", SQL_C_BIT, 1, "\0"s, 1, "01S07"},
      {"DECIMAL(65,30)", "10000000000000000000000000000000000.5", SQL_C_CHAR, 70,
       "10000000000000000000000000000000000.5" + std::string(29, '0'), 66},
      {"DECIMAL(38,20)", "150", SQL_C_SLONG, 4, Raw(150), 4},
  });
}

// Reads the same unsigned value as SQL_C_LONG in both ways. SQLGetData hands over the 32 bits as
// they are, whereas a bound column treats the type as signed and refuses the value.
TEST_F(Values, TakeTheSignOfTheirColumnOnlyThroughGetData) {
  const TStatement statement(Client);
  // The largest unsigned 32-bit number, 2^32 - 1, which is beyond the signed limit of 2147483647.
  const std::string query = "SELECT CAST(4294967295 AS UNSIGNED)";
  SQLUINTEGER number = 0;
  statement.Execute(query);
  statement.Fetch();
  // The buffer length may be 0 because ODBC ignores it for types of fixed size. The null length
  // pointer is allowed because the value is not NULL.
  statement.Check(SQLGetData(statement.Handle(), 1, SQL_C_LONG, &number, 0, nullptr));
  EXPECT_EQ(number, 4294967295u);
  // The cursor must be closed before the same statement can be executed again.
  SQLCloseCursor(statement.Handle());

  SQLBindCol(statement.Handle(), 1, SQL_C_LONG, &number, 0, nullptr);
  statement.Execute(query);
  EXPECT_EQ(FailureOf([&] { statement.Fetch(); }), "22003");
}

TEST_F(Values, DatesAndTimes) {
  // What the target cannot hold decides the state. A DATETIME read as a time loses its date with
  // 01S07, but read as a date it gives 22003 unless its time is midnight. A TIME read as a
  // timestamp gets a date of zeros, and a negative one loses its sign with 01S07. As text, the 19
  // characters up to the seconds must fit with their terminator: 19 bytes give 22003, while 20
  // bytes hold all of DATETIME(3) but ".125". A plain DATE may be cut anywhere, as "2024-03" and
  // "-07".
  CheckAll({
      {"DATE", "'2024-03-07'", SQL_C_TYPE_DATE, 6, Date(2024, 3, 7), 6},
      {"DATE", "'2024-03-07'", SQL_C_TYPE_TIMESTAMP, 16, Moment(2024, 3, 7, 0, 0, 0, 0), 16},
      {"DATE", "'2024-03-07'", SQL_C_TYPE_TIME, 6, "", 6, "07006"},
      {"DATE", "'0000-00-00'", SQL_C_CHAR, 11, "0000-00-00", 10},
      {"DATE", "'0000-00-00'", SQL_C_DATE, 6, Date(0, 0, 0), 6},
      {"DATE", "'2024-03-07'", SQL_C_CHAR, 8, "2024-03", 10, "01004", "-07"},

      {"TIME", "'10:20:30'", SQL_C_TYPE_TIME, 6, Time(10, 20, 30), 6},
      {"TIME(3)", "'10:20:30.125'", SQL_C_TYPE_TIMESTAMP, 16, Moment(0, 0, 0, 10, 20, 30, 125'000'000), 16},
      {"TIME(3)", "'10:20:30.125'", SQL_C_TYPE_TIME, 6, Time(10, 20, 30), 6, "01S07"},
      {"TIME", "'838:59:59'", SQL_C_TYPE_TIME, 6, Time(838, 59, 59), 6},
      {"TIME", "'-838:59:59'", SQL_C_TYPE_TIME, 6, Time(838, 59, 59), 6, "01S07"},
      {"TIME", "'-838:59:59'", SQL_C_CHAR, 11, "-838:59:59", 10},
      {"TIME", "'25:10:00'", SQL_C_WCHAR, 30, Wide(u"25:10:00"), 16},
      {"TIME", "'10:20:30'", SQL_C_BINARY, 4, Time(10, 20, 30).substr(0, 4), 6, "01004", Time(10, 20, 30).substr(4)},
      {"TIME", "'-10:20:30'", SQL_C_BINARY, 9, Time(10, 20, 30), 6, "01S07"},
      {"TIME(3)", "'10:20:30.125'", SQL_C_BINARY, 9, Time(10, 20, 30), 6, "01S07"},

      {"DATETIME(6)", "'2024-03-07 10:20:30.000005'", SQL_C_TYPE_TIMESTAMP, 16, Moment(2024, 3, 7, 10, 20, 30, 5000),
       16},
      {"DATETIME", "'2024-03-07 00:00:00'", SQL_C_TYPE_DATE, 6, Date(2024, 3, 7), 6},
      {"DATETIME", "'2024-03-07 10:20:30'", SQL_C_TYPE_DATE, 6, "", 6, "22003"},
      {"DATETIME", "'2024-03-07 10:20:30'", SQL_C_TYPE_TIME, 6, Time(10, 20, 30), 6, "01S07"},
      {"DATETIME(3)", "'2024-03-07'", SQL_C_CHAR, 24, "2024-03-07 00:00:00.000", 23},
      {"DATETIME", "'2024-03-07'", SQL_C_CHAR, 19, "", 19, "22003"},
      {"DATETIME(3)", "'2024-03-07 10:20:30.125'", SQL_C_CHAR, 20, "2024-03-07 10:20:30", 23, "01004", ".125"},
      {"TIMESTAMP NULL", "'2024-03-07 10:20:30'", SQL_C_TIMESTAMP, 16, Moment(2024, 3, 7, 10, 20, 30, 0), 16},
  });
}

TEST_F(Values, TextsAndBytes) {
  // A GUID keeps its first three groups as integers with the lowest byte first. The text
  // 33221100-5544-7766 therefore lies in memory as 00 11 22 up to 77, and the last eight bytes
  // follow in the order of the text.
  const std::string guid = "33221100-5544-7766-8899-AABBCCDDEEFF";
  // Lengths are in bytes of the target: 'é€😀' takes 2 + 3 + 4 = 9 in UTF-8 and 2 + 2 + 4 = 8 in
  // UTF-16. A wide buffer of 8 has room for three units, so the surrogate pair is split between
  // two calls. CHAR(5) is padded to five characters, which makes 6 bytes for 'é'. BINARY(4) loses
  // its trailing zeros when read as text, but VARBINARY keeps them. Five bytes read as SQL_C_WCHAR
  // are filled up to 6, a whole number of units. The point is 4 + 1 + 4 bytes of header and two
  // doubles, 25 in all.
  CheckAll({
      {"VARCHAR(20)", "'é€😀'", SQL_C_CHAR, 10, "é€😀", 9},
      {"VARCHAR(20)", "'é€😀'", SQL_C_WCHAR, 10, Wide(u"é€😀"), 8},
      {"VARCHAR(20)", "'é€😀'", SQL_C_WCHAR, 8, Wide(u"é€\xD83D"), 8, "01004", Wide(u"\xDE00")},
      {"VARCHAR(20)", "'customer'", SQL_C_CHAR, 5, "cust", 8, "01004", "omer"},
      {"VARCHAR(20)", "''", SQL_C_CHAR, 5, "", 0},
      {"CHAR(0)", "''", SQL_C_CHAR, 10, "", 0},
      {"CHAR(5)", "'é'", SQL_C_CHAR, 10, "é    ", 6},
      {"CHAR(5)", "'é'", SQL_C_WCHAR, 12, Wide(u"é    "), 10},
      {"ENUM('small','medium')", "'small'", SQL_C_CHAR, 10, "small", 5},
      {"SET('a','b')", "'a,b'", SQL_C_CHAR, 10, "a,b", 3},
      {"JSON", "'[1]'", SQL_C_CHAR, 10, "[1]", 3},
      {"INET4", "'10.0.0.1'", SQL_C_CHAR, 16, "10.0.0.1", 8},
      {"LONGTEXT", "'12'", SQL_C_SLONG, 4, Raw(12), 4},

      {"VARCHAR(40)", "' 42 '", SQL_C_SLONG, 4, Raw(42), 4},
      {"VARCHAR(40)", "'abc'", SQL_C_SLONG, 4, "", 4, "22018"},
      {"VARCHAR(40)", "'2.75'", SQL_C_DOUBLE, 8, Raw(2.75), 8},
      {"CHAR(40)", "'2024-03-07'", SQL_C_TYPE_DATE, 6, Date(2024, 3, 7), 6},
      {"VARCHAR(40)", "'2024-03-07 10:20:30.5'", SQL_C_TYPE_TIMESTAMP, 16,
       Moment(2024, 3, 7, 10, 20, 30, 500'000'000), 16},
      {"VARCHAR(40)", "'10:20'", SQL_C_TYPE_TIME, 6, Time(10, 20, 0), 6},
      {"CHAR(36)", "'" + guid + "'", SQL_C_GUID, 16,
       "\0\x11\x22\x33\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF"s, 16},
      {"VARCHAR(40)", "'1-6'", SQL_C_INTERVAL_YEAR_TO_MONTH, 28,
       Raw(SQL_INTERVAL_STRUCT{SQL_IS_YEAR_TO_MONTH, 0, {{1, 6}}}), 28},

      {"VARBINARY(9)", "x'00410000'", SQL_C_BINARY, 4, "\0A\0\0"s, 4},
      {"VARBINARY(9)", "x'00410000'", SQL_C_CHAR, 9, "\0A\0\0"s, 4},
      {"VARBINARY(9)", "x'4100000000'", SQL_C_WCHAR, 6, "A\0\0\0"s, 6, "01004", "\0\0"s},
      {"BINARY(4)", "x'41'", SQL_C_BINARY, 9, "A\0\0\0"s, 4},
      {"BINARY(4)", "x'41'", SQL_C_CHAR, 9, "A", 1},
      {"BLOB", "x'4100FF'", SQL_C_BINARY, 2, "A\0"s, 3, "01004", "\xFF"},
      {"BLOB", "''", SQL_C_BIT, 1, "\0"s, 1},
      {"BLOB", "NULL", SQL_C_BINARY, 2, "\0"s, SQL_NULL_DATA},
      {"POINT", "POINT(1, 1)", SQL_C_BINARY, 25, "\0\0\0\0\1\1\0\0\0\0\0\0\0\0\0\xF0?\0\0\0\0\0\0\xF0?"s, 25},
  });
}

// Programs ask so before they make a buffer.
TEST_F(Values, TellTheirLengthToAnEmptyBuffer) {
  // Each column is read twice: with no buffer to learn its length, then with a buffer made to fit.
  const TStatement statement(Client);
  statement.Execute("SELECT 1234567, 'text', x'00', 12.5, 0.5e0");
  ASSERT_TRUE(statement.Fetch());
  SQLLEN lengths[5] = {};
  // The longest text, "1234567", needs 8 bytes with its terminator.
  char value[9];
  for (SQLUSMALLINT i = 0; i < 5; ++i) {
    // The third column is x'00' and is read as bytes, which have no terminator.
    const SQLSMALLINT type = i == 2 ? SQL_C_BINARY : SQL_C_CHAR;
    // A buffer of 0 bytes gives 01004 even for the numbers, although Numbers expects 22003 when
    // their whole part does not fit. The call must use up nothing, or the next one would not get
    // the value from its start.
    EXPECT_EQ(SQLGetData(statement.Handle(), i + 1, type, value, 0, &lengths[i]), SQL_SUCCESS_WITH_INFO) << i;
    EXPECT_EQ(statement.State(), "01004");
    // One byte more than the reported length leaves room for the terminator. The old length is
    // read before the call overwrites it, and the value written must be the same again.
    EXPECT_EQ(SQLGetData(statement.Handle(), i + 1, type, value, lengths[i] + 1, &lengths[i]), SQL_SUCCESS) << i;
  }
  EXPECT_EQ(std::vector(lengths, lengths + 5), (std::vector<SQLLEN>{7, 4, 1, 4, 3}));
}

// Reads a numeric with the precision and scale set in the application's row descriptor. Without
// them the scale is 0, as the SQL_C_NUMERIC cases in Numbers show, where 12.5 becomes 12.
TEST_F(Values, AreNumericsAsTheDescriptorSays) {
  const TStatement statement(Client);
  statement.Execute("SELECT CAST('-1234567890123456789012345678.0123456789' AS DECIMAL(38,10))");
  ASSERT_TRUE(statement.Fetch());
  SQLHDESC row;
  SQL_NUMERIC_STRUCT value;
  SQLLEN length;
  SQLGetStmtAttr(statement.Handle(), SQL_ATTR_APP_ROW_DESC, &row, 0, nullptr);
  // Whole-number fields are passed to SQLSetDescField in the pointer itself. The type has to be
  // set first, because setting it puts precision and scale back to their defaults.
  const auto set = [row](SQLSMALLINT field, SQLLEN to) {
    EXPECT_EQ(SQLSetDescField(row, 1, field, reinterpret_cast<SQLPOINTER>(to), 0), SQL_SUCCESS);
  };
  set(SQL_DESC_TYPE, SQL_C_NUMERIC);
  set(SQL_DESC_PRECISION, 38);
  set(SQL_DESC_SCALE, 10);
  // SQL_ARD_TYPE tells SQLGetData to take type, precision and scale from the descriptor.
  ASSERT_EQ(SQLGetData(statement.Handle(), 1, SQL_ARD_TYPE, &value, sizeof value, &length), SQL_SUCCESS);
  // In this structure 0 means minus and 1 means plus.
  EXPECT_EQ(value.sign, 0);
  EXPECT_EQ(value.scale, 10);
  unsigned __int128 magnitude;
  // The 16 bytes of val have the lowest first, so on a little-endian machine they can be copied
  // straight into a 128-bit integer.
  std::copy_n(reinterpret_cast<const char*>(value.val), sizeof magnitude, reinterpret_cast<char*>(&magnitude));
  // The expected value is all 38 digits without the point. C++ has no literal that long, so it is
  // put together from the first 19 digits times 10^19 and the other 19, whose leading zero is left
  // out. The cast comes first so that the product is worked out in 128 bits.
  EXPECT_TRUE(magnitude == static_cast<unsigned __int128>(1234567890123456789u) * 10'000'000'000'000'000'000u +
                               123456780123456789u);
}
