// What the catalog functions tell, on either server.
#include <gtest/gtest.h>

#include "Support/Catalog.h"

namespace {

// The databases, the tables p and P, and e and é, are told apart on a server whose names are files of Linux.
constexpr const char* kObjects[] = {
    "CREATE DATABASE catalog",
    "CREATE DATABASE Catalog",
    "CREATE TABLE Catalog.p (other INT PRIMARY KEY)",
    "CREATE PROCEDURE Catalog.add_up(x INT, y INT) SELECT x + y",
    "USE catalog",
    "CREATE TABLE p (a INT, b INT, c VARCHAR(9) NOT NULL COMMENT 'of c', PRIMARY KEY (b, a), UNIQUE KEY a_first (c), "
    "  KEY a_second (a)) COMMENT 'of p'",
    "CREATE TABLE P (a INT PRIMARY KEY)",
    "CREATE TABLE e (a INT PRIMARY KEY)",
    "CREATE TABLE é (a INT PRIMARY KEY)",
    "CREATE TABLE refers (a INT, b INT, c INT, d INT, CONSTRAINT to_p FOREIGN KEY (b, a) REFERENCES p (b, a) "
    "  ON DELETE CASCADE, CONSTRAINT to_P2 FOREIGN KEY (c) REFERENCES P (a), CONSTRAINT to_e FOREIGN KEY (c) "
    "  REFERENCES e (a), CONSTRAINT to_e2 FOREIGN KEY (d) REFERENCES é (a))",
    "CREATE VIEW v AS SELECT a FROM p",
    "CREATE PROCEDURE add_up(IN x INT, INOUT y DECIMAL(10, 2), OUT z VARCHAR(20)) SET z = x + y",
    "CREATE FUNCTION twice(x INT) RETURNS INT DETERMINISTIC RETURN x * 2",
};

// Needs no objects to exist, so it serves both to clear what an earlier run left behind and to
// clean up at the end.
void DropObjects(const TClient& client) {
  for (const char* database : {"catalog", "Catalog"}) client.Run("DROP DATABASE IF EXISTS " + std::string(database));
}

// The objects are made once for all tests, while each test has its own connection and so its own
// session settings. A test that creates a table must drop it again, because others list the whole
// database.
struct ServerCatalog : testing::Test {
  static void SetUpTestSuite() {
    const TClient client;
    DropObjects(client);
    for (const char* sql : kObjects) client.Run(sql);
  }
  static void TearDownTestSuite() { DropObjects(TClient()); }

  const TClient client{"Database=catalog"};
  // Works through the client above, which must be declared before it.
  const TCatalog catalog{client};
};

TEST_F(ServerCatalog, TellsAllWhateverTheSessionsLimit) {
  // A limit of 1 or 0 would cut short the result of any SELECT the driver sends for a catalog
  // function without guarding against it.
  for (const char* limit : {"DEFAULT", "1", "0"}) {
    SCOPED_TRACE(limit);
    client.Run(std::string("SET sql_select_limit = ") + limit);
    // The numbers pick columns of the ODBC result, counted from 1: here catalog, name, type and
    // remarks.
    EXPECT_EQ(Show(catalog.Tables(nullptr, nullptr, "TABLE,VIEW"), {1, 3, 4, 5}),
              "catalog|P|TABLE| catalog|e|TABLE| catalog|p|TABLE|of p catalog|refers|TABLE| catalog|v|VIEW|VIEW "
              "catalog|é|TABLE|");
    // "%" with empty names asks for the list of catalogs: the two made here and at least
    // information_schema.
    EXPECT_GE(catalog.Tables("%", "", "", "").size(), 3u);
    EXPECT_EQ(Show(catalog.Columns(nullptr, "p"), {1, 3, 4, 5, 7, 11, 12, 17}),
              "catalog|p|a|4|10|0||1 catalog|p|b|4|10|0||2 catalog|p|c|12|9|0|of c|3");
    // The key is declared as (b, a), so b comes first although a is the table's first column.
    EXPECT_EQ(Show(catalog.PrimaryKeys(nullptr, "p")), "catalog|NULL|p|b|1|PRIMARY catalog|NULL|p|a|2|PRIMARY");
    EXPECT_EQ(Show(catalog.SpecialColumns(SQL_BEST_ROWID, nullptr, "p"), {2}), "a b");
    EXPECT_EQ(Show(catalog.Statistics(nullptr, "p"), {4, 6, 7, 8, 9, 10}),
              "0|PRIMARY|3|1|b|A 0|PRIMARY|3|2|a|A 0|a_first|3|1|c|A 1|a_second|3|1|a|A");
    // The INOUT parameter y counts on both sides: x and y go in, y and z come out. The last column
    // is 1 for a procedure and 2 for a function.
    EXPECT_EQ(Show(catalog.Procedures(nullptr), {1, 3, 4, 5, 8}), "catalog|add_up|2|2|1 catalog|twice|1|0|2");
  }
}

TEST_F(ServerCatalog, TellsNamesApartAsTheServerDoes) {
  const auto keysTo = [&](const char* table) {
    // The first pair of arguments names the referenced table, the second the one that refers to
    // it.
    return Show(catalog.ForeignKeys(nullptr, table, nullptr, nullptr), {3, 4, 7, 8, 9, 11, 12});
  };
  // A key of two columns gives two rows, numbered 1 and 2. The 0 behind that is the delete rule,
  // CASCADE.
  EXPECT_EQ(keysTo("p"), "p|b|refers|b|1|0|to_p p|a|refers|a|2|0|to_p");
  // The constraint to_p on the table p must not appear here, nor to_e2 for e below: a comparison
  // that ignores case or accents would mix them up.
  EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, "P", nullptr, "refers"), {12}), "to_P2");
  EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, "e", nullptr, nullptr), {12}), "to_e");
  EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, "é", nullptr, nullptr), {12}), "to_e2");
  // Without a referenced table all keys of refers are listed, and to_p appears twice for its two
  // columns.
  EXPECT_NE(Show(catalog.ForeignKeys(nullptr, nullptr, nullptr, "refers"), {12}).find("to_p to_p"),
            std::string::npos);

  EXPECT_EQ(Show(catalog.Procedures("Catalog"), {1, 3, 4, 5}), "Catalog|add_up|2|0");
  EXPECT_EQ(Show(catalog.ProcedureColumns("Catalog", "add_up"), {1, 4}), "Catalog|x Catalog|y");
  // The function's return value comes as a row of its own, with an empty name, column type 5 and
  // position 0.
  EXPECT_EQ(Show(catalog.ProcedureColumns("catalog", "%"), {3, 4, 5, 6, 7, 8, 10, 18}),
            "add_up|x|1|4|int|10|0|1 add_up|y|2|3|decimal|10|2|2 add_up|z|4|12|varchar|20|NULL|3 "
            "twice||5|4|int|10|0|0 twice|x|1|4|int|10|0|1");

  // This schema is found in any case, and comes back under the server's own spelling.
  EXPECT_EQ(Show(catalog.Columns("INFORMATION_SCHEMA", "SCHEMATA", "SCHEMA_NAME"), {1}), "information_schema");
}

TEST_F(ServerCatalog, DescribesColumnsAsResultsDo) {
  std::vector<std::string> types = {"JSON",      "LONGTEXT", "BLOB", "BINARY(3)", "TIMESTAMP(3) NULL",
                                    "ENUM('a')", "POINT"};
  if (!client.IsMariaDB()) types.push_back("VECTOR(3)");
  for (const std::string& type : types) {
    client.Run("DROP TABLE IF EXISTS types");
    client.Run("CREATE TABLE types (a " + type + ")");
    // The row holds only NULL, so one value fits all the types in the list.
    client.Run("INSERT INTO types VALUES (NULL)");
    const TStatement query(client);
    query.Execute("SELECT a FROM types");
    SQLSMALLINT inResult = 0;
    SQLDescribeCol(query.Handle(), 1, nullptr, 0, nullptr, &inResult, nullptr, nullptr, nullptr);
    // Column 5 is the data type, which must agree with what SQLDescribeCol says of a query on the
    // same column.
    EXPECT_EQ(Show(catalog.Columns(nullptr, "types"), {5}), std::to_string(inResult)) << type;
    EXPECT_EQ(query.Rows(), (TTextRows{{"NULL"}})) << type;
  }
  client.Run("DROP TABLE types");
}

TEST_F(ServerCatalog, FindsTheColumnsThatChangeWithTheirRow) {
  client.Run(
      "CREATE TABLE versions (made TIMESTAMP(3) NOT NULL DEFAULT CURRENT_TIMESTAMP(3), "
      "  seen TIMESTAMP NULL ON UPDATE CURRENT_TIMESTAMP, "
      "  changed DATETIME(6) DEFAULT CURRENT_TIMESTAMP(6) ON UPDATE CURRENT_TIMESTAMP(6))");
  // Only columns with ON UPDATE count, so "made" is missing though its default is the current
  // time. 93 is SQL_TYPE_TIMESTAMP and the last number gives the digits of the fraction.
  EXPECT_EQ(Show(catalog.SpecialColumns(SQL_ROWVER, nullptr, "versions"), {2, 3, 4, 7}),
            "seen|93|timestamp|0 changed|93|datetime|6");
  client.Run("DROP TABLE versions");
}

TEST_F(ServerCatalog, ListsAnIndexOnAnExpression) {
  if (client.IsMariaDB()) GTEST_SKIP() << "MariaDB has none";
  client.Run("CREATE TABLE computed (a INT, KEY k ((a * 2)))");
  // An expression has no column name, so the field behind the index name stays empty.
  EXPECT_EQ(Show(catalog.Statistics(nullptr, "computed"), {6, 9}), "k|");
  client.Run("DROP TABLE computed");
}

}  // namespace
