// Options of a connection that change the types of its columns.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Describes or fetches columns of a temporary table under different connection keywords, to show
// that the options change how a column is typed but not what it holds. The helper opens a client,
// creates seven columns and returns the type that SQLDescribeCol gives for each; the first test
// compares these lists. The second test opens its own clients, reads the values as text and then
// once more in their default C types. A temporary table belongs to its session, so each table is
// created and queried through the same client.
std::vector<SQLSMALLINT> TypesOf(const std::string& keywords) {
  const TClient client(keywords);
  client.Run(
      "CREATE TEMPORARY TABLE column_options (a CHAR(5), b VARCHAR(50), c TINYTEXT, d LONGTEXT, e ENUM('x'), "
      "f TIMESTAMP(3), g DATETIME)");
  const TStatement statement(client);
  statement.Execute("SELECT * FROM column_options");
  // Seven is the number of columns in the CREATE TABLE above and also bounds the loop, so a column
  // added there must be counted here.
  std::vector<SQLSMALLINT> types(7);
  for (SQLUSMALLINT column = 0; column < types.size(); ++column)
    statement.Check(SQLDescribeCol(statement.Handle(), column + 1, nullptr, 0, nullptr, &types[column], nullptr,
                                   nullptr, nullptr));
  return types;
}

TEST(ColumnOptions, ChooseTypes) {
  // String Types decides for the CHAR, VARCHAR and TEXT columns and leaves the ENUM alone, while
  // Use Unicode still makes the ENUM wide when String Types=Ansi stands beside it. The TIMESTAMP
  // mapping does not touch the DATETIME column.
  const struct {
    const char* Keywords;
    std::vector<SQLSMALLINT> Types;
  } cases[] = {
      {"",
       {SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_LONGVARCHAR, SQL_VARCHAR, SQL_TYPE_TIMESTAMP,
        SQL_TYPE_TIMESTAMP}},
      {"String Types=Unicode",
       {SQL_WCHAR, SQL_WVARCHAR, SQL_WLONGVARCHAR, SQL_WLONGVARCHAR, SQL_VARCHAR, SQL_TYPE_TIMESTAMP,
        SQL_TYPE_TIMESTAMP}},
      {"Use Unicode=True;String Types=Ansi",
       {SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_LONGVARCHAR, SQL_WVARCHAR, SQL_TYPE_TIMESTAMP,
        SQL_TYPE_TIMESTAMP}},
      {"Mapping TimeStamp as VarChar=True",
       {SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_LONGVARCHAR, SQL_VARCHAR, SQL_VARCHAR, SQL_TYPE_TIMESTAMP}},
  };
  for (const auto& c : cases) EXPECT_EQ(TypesOf(c.Keywords), c.Types) << c.Keywords;
}

TEST(ColumnOptions, KeepValuesWhole) {
  // CHAR(7) is padded by characters, not bytes: grün has four, so three blanks follow, although ü
  // takes two bytes.
  const TTextRows expected = {{"grün   ", "€", "😀", "2024-02-10 12:30:45.125"}};
  for (const char* keywords :
       {"", "String Types=Unicode", "String Types=Ansi", "Mapping TimeStamp as VarChar=True"}) {
    const TClient client(keywords);
    client.Run("CREATE TEMPORARY TABLE column_options (a CHAR(7), b VARCHAR(7), c TEXT, d TIMESTAMP(3))");
    client.Run("INSERT INTO column_options VALUES ('grün', '€', '😀', '2024-02-10 12:30:45.125')");
    const TStatement statement(client);
    statement.Execute("SELECT * FROM column_options");
    EXPECT_EQ(statement.Rows(), expected) << keywords;

    // A program that takes each column in the type that it is described with.
    statement.Check(SQLCloseCursor(statement.Handle()));
    statement.Execute("SELECT d, b FROM column_options");
    ASSERT_TRUE(statement.Fetch());
    SQLCHAR value[50] = {};
    SQLLEN length = 0;
    statement.Check(SQLGetData(statement.Handle(), 1, SQL_C_DEFAULT, value, sizeof value, &length));
    // As text the timestamp has 10 + 1 + 12 = 23 characters; otherwise SQL_C_DEFAULT fills a
    // timestamp structure.
    EXPECT_EQ(length, std::string_view(keywords).starts_with("Mapping") ? 23 : sizeof(SQL_TIMESTAMP_STRUCT));
    statement.Check(SQLGetData(statement.Handle(), 2, SQL_C_DEFAULT, value, sizeof value, &length));
    // The euro sign is one UTF-16 unit of 2 bytes when the column is wide, and 3 bytes in UTF-8.
    EXPECT_EQ(length, std::string_view(keywords).ends_with("Unicode") ? 2 : 3);
  }
}

}  // namespace
