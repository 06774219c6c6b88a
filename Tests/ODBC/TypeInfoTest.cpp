// The server's data types, as SQLGetTypeInfo lists them.
#include "Values/ODBC_TypeInfo.h"

#include <gtest/gtest.h>

#include "Catalog/ODBC_CatalogLayouts.h"

using namespace odbc;

// Checks the table of types behind SQLGetTypeInfo. FindTypeInfo picks one type by SQL type,
// subtype and size: 100 bytes of SQL_LONGVARBINARY fit a blob, 2147483647 need a longblob.
// TypeInfoRows gives the catalog rows for an SQL type and an ODBC version. Counts, order and texts
// are fixed here, so a change to the types has to be followed in these tests.
TEST(TypeInfo, FindsTheTypeForASize) {
  EXPECT_EQ(FindTypeInfo(SQL_LONGVARBINARY, rynx::stNone, 100).TypeName, "blob");
  EXPECT_EQ(FindTypeInfo(SQL_LONGVARBINARY, rynx::stNone, 2147483647).TypeName, "longblob");
  EXPECT_EQ(FindTypeInfo(SQL_INTEGER, rynx::stIntegerUnsigned, 0).TypeName, "int unsigned");
}

TEST(TypeInfo, ListsTheTypesOfTheServer) {
  const struct {
    SQLSMALLINT type;
    int version;
    size_t rows;
    std::string_view first;
    // The ODBC version decides which code the rows carry, not the code asked for: SQL_TIMESTAMP
    // under ODBC 3 comes back as SQL_TYPE_TIMESTAMP.
    int firstType;
  } cases[] = {
      {SQL_ALL_TYPES, SQL_OV_ODBC3, 54, "bit", SQL_BIT},
      {SQL_INTEGER, SQL_OV_ODBC3, 12, "mediumint", SQL_INTEGER},
      {SQL_TYPE_TIMESTAMP, SQL_OV_ODBC3, 2, "datetime", SQL_TYPE_TIMESTAMP},
      {SQL_TYPE_TIMESTAMP, SQL_OV_ODBC2, 2, "datetime", SQL_TIMESTAMP},
      {SQL_TIMESTAMP, SQL_OV_ODBC2, 2, "datetime", SQL_TIMESTAMP},
      {SQL_TIMESTAMP, SQL_OV_ODBC3, 2, "datetime", SQL_TYPE_TIMESTAMP},
      {SQL_WVARCHAR, SQL_OV_ODBC3, 0, "", 0},
  };
  for (const auto& c : cases) {
    const auto rows = TypeInfoRows(c.type, c.version);
    ASSERT_EQ(rows.size(), c.rows);
    for (const auto& row : rows) EXPECT_EQ(row.size(), LayoutOf(mkTypeInfo).size());
    // SQL_WVARCHAR has no rows, so there is no first one to look at.
    if (rows.empty()) continue;
    EXPECT_EQ(rows[0][0], c.first);
    EXPECT_EQ(rows[0][1], std::to_string(c.firstType));
  }

  // By this size applications decide how many digits of a second's fraction they send.
  EXPECT_EQ(TypeInfoRows(SQL_TYPE_TIMESTAMP, SQL_OV_ODBC3)[0][2], "26");
  // The fourth row for SQL_TINYINT, with all 19 columns. -6 is the value of SQL_TINYINT and
  // appears as both DATA_TYPE and SQL_DATA_TYPE.
  const auto unsignedKey = TypeInfoRows(SQL_TINYINT, SQL_OV_ODBC3)[3];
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
