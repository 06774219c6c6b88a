// Values of every C type sent as every SQL type, in each way that a value can travel, where no table could say what
// is right: all ways end alike, and what is stored without a word comes back as it was.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Size and Digits go to SQLBindParameter, while Column makes the table, and the two need not
// match: SQL_SMALLINT is sent to a SMALLINT UNSIGNED column and SQL_GUID to a CHAR(36).
constexpr struct {
  SQLSMALLINT Type;
  SQLULEN Size;
  SQLSMALLINT Digits;
  const char* Column;
} kSqlTypes[] = {
    {SQL_TINYINT, 3, 0, "TINYINT"},
    {SQL_SMALLINT, 5, 0, "SMALLINT UNSIGNED"},
    {SQL_BIGINT, 20, 0, "BIGINT UNSIGNED"},
    {SQL_REAL, 7, 0, "FLOAT"},
    {SQL_DOUBLE, 15, 0, "DOUBLE"},
    {SQL_DECIMAL, 64, 30, "DECIMAL(65,30)"},
    {SQL_BIT, 1, 0, "BIT(1)"},
    {SQL_CHAR, 20, 0, "CHAR(20)"},
    {SQL_WLONGVARCHAR, 1000, 0, "LONGTEXT"},
    {SQL_VARBINARY, 40, 0, "VARBINARY(40)"},
    {SQL_TYPE_DATE, 10, 0, "DATE"},
    {SQL_TYPE_TIME, 8, 0, "TIME(6)"},
    {SQL_TYPE_TIMESTAMP, 26, 6, "DATETIME(6)"},
    {SQL_GUID, 16, 0, "CHAR(36)"},
    {SQL_INTERVAL_DAY_TO_SECOND, 2, 6, "VARCHAR(40)"},
};

// Bytes is the memory of the C value as the driver will read it. Texts carry no terminator,
// because Send passes their size, so copies can stand directly behind one another.
struct TValue {
  SQLSMALLINT CType;
  std::string Bytes;
};

const std::vector<TValue>& Values() {
  // The values sit at or beyond the limits of their types. The numeric one is little-endian: 0x39,
  // 0x30 is 0x3039 = 12345, which with scale 2 and sign 0 means -123.45.
  static const std::vector<TValue> values = {
      {SQL_C_CHAR, ""},
      {SQL_C_CHAR, "42"},
      {SQL_C_CHAR, "-12.50"},
      {SQL_C_CHAR, "1e300"},
      {SQL_C_CHAR, "é😀'\\"},
      {SQL_C_CHAR, "2024-02-29"},
      {SQL_C_CHAR, "838:59:59"},
      {SQL_C_CHAR, "0000-00-00 00:00:00"},
      {SQL_C_CHAR, "9999-12-31 23:59:59.999999"},
      {SQL_C_CHAR, "00112233-4455-6677-8899-AABBCCDDEEFF"},
      {SQL_C_WCHAR, Wide(u"")},
      {SQL_C_WCHAR, Wide(u"18446744073709551615")},
      {SQL_C_WCHAR, Wide(u"é😀'\\")},
      {SQL_C_BINARY, std::string("\0\xFF'\\\0", 5)},
      {SQL_C_BINARY, "7"},
      {SQL_C_BIT, Raw<uint8_t>(1)},
      {SQL_C_STINYINT, Raw<int8_t>(-128)},
      {SQL_C_UTINYINT, Raw<uint8_t>(255)},
      {SQL_C_SSHORT, Raw<int16_t>(-32768)},
      {SQL_C_USHORT, Raw<uint16_t>(65535)},
      {SQL_C_SLONG, Raw<int32_t>(-2147483647 - 1)},
      {SQL_C_SLONG, Raw<int32_t>(0)},
      {SQL_C_ULONG, Raw(~uint32_t{})},
      {SQL_C_SBIGINT, Raw(std::numeric_limits<int64_t>::min())},
      {SQL_C_UBIGINT, Raw(~uint64_t{})},
      {SQL_C_FLOAT, Raw(-0.1f)},
      {SQL_C_DOUBLE, Raw(1.0 / 3)},
      {SQL_C_DOUBLE, Raw(5e-324)},
      {SQL_C_DOUBLE, Raw(-1e300)},
      {SQL_C_DOUBLE, Raw(3.0)},
      {SQL_C_NUMERIC, Raw(SQL_NUMERIC_STRUCT{10, 2, 0, {0x39, 0x30}})},
      {SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{2024, 2, 29})},
      {SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{0, 0, 0})},
      {SQL_C_TYPE_TIME, Raw(SQL_TIME_STRUCT{838, 59, 59})},
      {SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{2024, 13, 1})},
      {SQL_C_TYPE_DATE, Raw(SQL_DATE_STRUCT{2023, 2, 29})},
      {SQL_C_TYPE_TIME, Raw(SQL_TIME_STRUCT{12, 300, 0})},
      {SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{0, 0, 0, 0, 0, 0, 0})},
      {SQL_C_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{9999, 12, 31, 23, 59, 59, 999999000})},
      {SQL_C_GUID, Raw(SQLGUID{0x01234567, 0x89AB, 0xCDEF, {1, 2, 3, 4, 5, 6, 7, 8}})},
      {SQL_C_INTERVAL_DAY_TO_SECOND,
       Raw(SQL_INTERVAL_STRUCT{SQL_IS_DAY_TO_SECOND, SQL_TRUE, {.day_second = {3, 4, 5, 6, 0}}})},
  };
  return values;
}

struct ParameterSweep : testing::Test {
  // How it ended, and what the table holds then.
  std::string Send(const TValue& value, bool prepared, bool atExecution, SQLULEN sets) {
    const auto size = static_cast<SQLLEN>(value.Bytes.size());
    std::string data;
    for (SQLULEN i = 0; i < sets; ++i) data += value.Bytes;
    // With SQL_DATA_AT_EXEC the driver learns no length here and asks for the bytes through
    // SQLParamData instead.
    std::vector<SQLLEN> lengths(sets, atExecution ? SQL_DATA_AT_EXEC : size);
    std::vector<SQLUSMALLINT> operations(sets, SQL_PARAM_PROCEED);
    // The second of several sets is left out, so four sets must store three rows.
    if (sets > 1) operations[1] = SQL_PARAM_IGNORE;
    const TStatement statement(Client);
    SQLHSTMT handle = statement.Handle();
    SQLSetStmtAttr(handle, SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(sets), 0);
    SQLSetStmtAttr(handle, SQL_ATTR_PARAM_OPERATION_PTR, operations.data(), 0);
    std::string state = FailureOf([&] {
      statement.Check(SQLBindParameter(handle, 1, SQL_PARAM_INPUT, value.CType, SqlType, Size, Digits, data.data(),
                                       size, lengths.data()));
      if (prepared) statement.Prepare("INSERT INTO sweep VALUES (?)");
      SQLRETURN result = prepared ? statement.Execute() : statement.Execute("INSERT INTO sweep VALUES (?)");
      SQLPOINTER token;
      // The loop is entered only for data at execution. SQLParamData either asks for the next
      // value, which is then put in one piece, or executes, and its last result is what the check
      // below sees. All copies are equal, so it does not matter which of them the token points to.
      while (result == SQL_NEED_DATA && (result = statement.Check(SQLParamData(handle, &token))) == SQL_NEED_DATA)
        statement.Check(SQLPutData(handle, token, size));
      // A warning becomes a failure here, so that its SQLSTATE takes part in the comparison too.
      if (result == SQL_SUCCESS_WITH_INFO) throw TOdbcFailure(statement.State(), "");
    });
    // Equal rows collapse into one hex text through DISTINCT, so the answer for three equal rows
    // reads like that for one. Rows that differ would show as a list.
    const TTextRow row = Client.Ask("SELECT GROUP_CONCAT(DISTINCT HEX(CONCAT(c))), COUNT(*) FROM sweep")[0];
    Client.Run("DELETE FROM sweep");
    // No row at all, or as many as were sent, adds nothing to the answer. A statement that stopped
    // halfway, say after 2 of 3 rows, adds " in 2 rows" and so differs from the single one.
    const bool isWhole = row[1] == "0" || row[1] == std::to_string(sets > 1 ? sets - 1 : 1);
    return state + " " + row[0] + (isWhole ? "" : " in " + row[1] + " rows");
  }

  // The temporary table lives in this session, so the test body and Send must share this one
  // connection.
  const TClient Client;
  // The test sets these for each SQL type before its first call of Send, which reads them.
  SQLSMALLINT SqlType, Digits;
  SQLULEN Size;
};

}  // namespace

TEST_F(ParameterSweep, EndsAlikeInEveryWay) {
  for (const auto& type : kSqlTypes) {
    Client.Run(std::string("CREATE OR REPLACE TEMPORARY TABLE sweep (c ") + type.Column + ")");
    SqlType = type.Type, Size = type.Size, Digits = type.Digits;
    for (const TValue& value : Values()) {
      SCOPED_TRACE(std::string(type.Column) + " from " + std::to_string(value.CType) + " " +
                   testing::PrintToString(value.Bytes));
      const std::string single = Send(value, false, false, 1);
      // These four of the eight combinations hold every pair of settings: prepared or not meets at
      // execution or not, and each of these meets one set and four.
      for (const auto& [prepared, atExecution, sets] :
           {std::tuple(false, true, 1), {false, false, 4}, {true, false, 1}, {true, true, 4}})
        EXPECT_EQ(Send(value, prepared, atExecution, static_cast<SQLULEN>(sets)), single) << prepared << sets;
    }
  }
}
