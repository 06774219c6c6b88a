// What applications learn about the columns of a result and about the types of the server.
#include <gtest/gtest.h>

#include "ODBC_DescRecords.h"
#include "ODBC_TypeInfo.h"

using namespace odbc;
using namespace rynx;

// The first columns of each case are what a MariaDB server says about a column of the type that is named last.
TEST(ColumnDescription, FollowsTheTypeOfTheColumn) {
  // Lengths arrive in bytes. Text in charset 45 takes up to four bytes for each character, so a
  // char of 20 bytes has 5 characters; charset 63 is binary and is not divided.
  constexpr uint16_t kText = 45, kBinary = 63;
  const struct {
    TMySqlFieldType type;
    uint32_t length;
    uint8_t decimals;
    uint16_t charset, flags;
    // An enum arrives as mtString, like a char, and only its ffEnum flag turns it into
    // SQL_VARCHAR.
    SQLSMALLINT conciseType;
    // A decimal's length includes sign and point, so 12 with 2 decimals gives precision 10. A time
    // with 3 decimals has size 12 for "hh:mm:ss.fff" but displays in 14, as in "-838:59:59.000".
    // Binary data displays as two hex digits a byte, so 50 bytes need 100. Sizes stop at
    // 2147483647: a longtext of 4294967295 bytes has 1073741823 characters, but its octet length
    // is cut to that limit. Dates and times have the octet length of their ODBC structures, 6 or
    // 16.
    SQLLEN columnSize, displaySize, octetLength, precision, scale;
    // Types that are not numbers count as unsigned too, whatever their flags say.
    bool isUnsigned;
    std::string_view typeName;
  } cases[] = {
      {mtTiny, 1, 0, kBinary, 0, SQL_TINYINT, 3, 4, 1, 3, 0, false, "tinyint"},
      {mtTiny, 3, 0, kBinary, ffUnsigned, SQL_TINYINT, 3, 3, 1, 3, 0, true, "tinyint unsigned"},
      {mtShort, 6, 0, kBinary, 0, SQL_SMALLINT, 5, 6, 2, 5, 0, false, "smallint"},
      {mtInt24, 8, 0, kBinary, ffUnsigned, SQL_INTEGER, 8, 10, 4, 8, 0, true, "mediumint unsigned"},
      {mtLong, 11, 0, kBinary, 0, SQL_INTEGER, 10, 11, 4, 10, 0, false, "int"},
      {mtLong, 10, 0, kBinary, ffUnsigned, SQL_INTEGER, 10, 10, 4, 10, 0, true, "int unsigned"},
      {mtLongLong, 20, 0, kBinary, ffUnsigned, SQL_BIGINT, 20, 20, 20, 20, 0, true, "bigint unsigned"},
      {mtFloat, 12, 31, kBinary, 0, SQL_REAL, 7, 24, 4, 7, 0, false, "float"},
      {mtDouble, 22, 31, kBinary, 0, SQL_DOUBLE, 15, 24, 8, 15, 0, false, "double"},
      {mtNewDecimal, 12, 2, kBinary, 0, SQL_DECIMAL, 10, 12, 12, 10, 2, false, "decimal"},
      {mtNewDecimal, 67, 30, kBinary, 0, SQL_DECIMAL, 65, 67, 67, 65, 30, false, "decimal"},
      {mtDate, 10, 0, kBinary, ffBinary, SQL_TYPE_DATE, 10, 10, 6, 0, 0, true, "date"},
      {mtTime, 14, 3, kBinary, ffBinary, SQL_TYPE_TIME, 12, 14, 6, 0, 3, true, "time"},
      {mtDateTime, 26, 6, kBinary, ffBinary, SQL_TYPE_TIMESTAMP, 26, 26, 16, 0, 6, true, "datetime"},
      {mtTimestamp, 19, 0, kBinary, ffBinary, SQL_TYPE_TIMESTAMP, 19, 19, 16, 0, 0, true, "timestamp"},
      {mtYear, 4, 0, kBinary, ffUnsigned, SQL_SMALLINT, 4, 5, 2, 4, 0, true, "year"},
      {mtString, 20, 0, kText, 0, SQL_CHAR, 5, 5, 20, 0, 0, true, "char"},
      {mtVarString, 400, 0, kText, 0, SQL_VARCHAR, 100, 100, 400, 0, 0, true, "varchar"},
      {mtVarString, 50, 0, kBinary, ffBinary, SQL_VARBINARY, 50, 100, 50, 0, 0, true, "varbinary"},
      {mtBlob, 262140, 0, kText, 0, SQL_LONGVARCHAR, 65535, 65535, 262140, 0, 0, true, "text"},
      {mtBlob, 4294967295, 0, kText, 0, SQL_LONGVARCHAR, 1073741823, 1073741823, 2147483647, 0, 0, true, "longtext"},
      {mtBlob, 4294967295, 0, kBinary, ffBinary, SQL_LONGVARBINARY, 2147483647, 2147483647, 2147483647, 0, 0, true,
       "longblob"},
      {mtString, 24, 0, kText, ffEnum, SQL_VARCHAR, 6, 6, 24, 0, 0, true, "enum"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.typeName);
    // The aliases differ from the real names, so the checks below can tell which one is reported:
    // Name takes the alias of the column, but TableName takes the real table t and not its alias
    // a.
    TMySqlFieldInfo info{.Name = "label", .OrgName = "id", .Table = "a", .OrgTable = "t", .Database = "shop"};
    info.MyType = c.type;
    info.Length = c.length;
    info.Scale = c.decimals;
    info.CharsetNr = c.charset;
    info.Flags = c.flags;
    // The description runs in two steps: the server's field data becomes the driver's own field,
    // which is then turned into an ODBC column for the given version.
    const TMySQLFieldDescs fields = DescribeFields({info}, {});
    const TIRDesc column = Describe(fields[0], SQL_OV_ODBC3);
    EXPECT_EQ(column.ConciseType, c.conciseType);
    EXPECT_EQ(column.ColumnSize, c.columnSize);
    EXPECT_EQ(column.DisplaySize, c.displaySize);
    EXPECT_EQ(column.OctetLength, c.octetLength);
    EXPECT_EQ(column.Precision, c.precision);
    EXPECT_EQ(column.Scale, c.scale);
    EXPECT_EQ(column.Unsigned, c.isUnsigned);
    EXPECT_EQ(column.TypeName, c.typeName);
    EXPECT_EQ(column.Name, "label");
    EXPECT_EQ(column.BaseColumnName, "id");
    EXPECT_EQ(column.TableName, "t");
    EXPECT_EQ(column.CatalogName, "shop");
  }
}

TEST(ColumnDescription, GivesDatesTheTypesOfTheOdbcVersion) {
  TMySQLFieldDesc field;
  field.DBType = dbDatetime;
  field.DataType = dtSQLTimeStamp;
  // Version 2 has its own codes for dates and times, and 3.80 shares those of version 3.
  EXPECT_EQ(Describe(field, SQL_OV_ODBC2).ConciseType, SQL_TIMESTAMP);
  EXPECT_EQ(Describe(field, SQL_OV_ODBC3_80).ConciseType, SQL_TYPE_TIMESTAMP);
}

TEST(TypeInfo, ListsTheTypesOfTheServer) {
  // A type is found only by the code that belongs to the application's ODBC version, so
  // SQL_TIMESTAMP gives two rows under version 2 and none under version 3.
  const struct {
    SQLSMALLINT type;
    int version;
    size_t rows;
    std::string_view first;
  } cases[] = {
      {SQL_ALL_TYPES, SQL_OV_ODBC3, 54, "bit"},
      {SQL_INTEGER, SQL_OV_ODBC3, 12, "mediumint"},
      {SQL_TYPE_TIMESTAMP, SQL_OV_ODBC3, 2, "datetime"},
      {SQL_TIMESTAMP, SQL_OV_ODBC2, 2, "datetime"},
      {SQL_TIMESTAMP, SQL_OV_ODBC3, 0, ""},
      {SQL_WVARCHAR, SQL_OV_ODBC3, 0, ""},
  };
  for (const auto& c : cases) {
    const auto rows = TypeInfoRows(c.type, c.version);
    // A wrong count must end the test here, because the code below reads the first row whenever
    // there is one.
    ASSERT_EQ(rows.size(), c.rows);
    for (const auto& row : rows) EXPECT_EQ(row.size(), TypeInfoColumns().size());
    if (rows.empty()) continue;
    EXPECT_EQ(rows[0][0], c.first);
    // SQL_ALL_TYPES is a request and not a type, so the first row must carry the type of bit
    // instead.
    EXPECT_EQ(rows[0][1], std::to_string(c.type == SQL_ALL_TYPES ? SQL_BIT : c.type));
  }

  // By this size applications decide how many digits of a second's fraction they send.
  EXPECT_EQ(TypeInfoRows(SQL_TYPE_TIMESTAMP, SQL_OV_ODBC3)[0][2], "26");
  // Index 3 ties this check to the order of the tinyint rows, so a row added before it would move
  // it.
  const auto unsignedKey = TypeInfoRows(SQL_TINYINT, SQL_OV_ODBC3)[3];
  // An auto_increment key takes no nulls, hence the "0" in the seventh field, while the "1" in the
  // tenth says unsigned and the "1" in the twelfth says auto-increment. Empty braces stand for
  // fields that have no value.
  EXPECT_EQ(unsignedKey, (TCatalogRow{"tinyint unsigned auto_increment",
                                      "-6",
                                      "3",
                                      {},
                                      {},
                                      {},
                                      "0",
                                      "0",
                                      "3",
                                      "1",
                                      "0",
                                      "1",
                                      "tinyint unsigned auto_increment",
                                      "0",
                                      "0",
                                      "-6",
                                      {},
                                      "10",
                                      {}}));
}
