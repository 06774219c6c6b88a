// What the catalog functions tell of a database.
#include "Support/Catalog.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

namespace {

constexpr const char* kObjects[] = {
    "CREATE OR REPLACE DATABASE shop",
    "CREATE OR REPLACE DATABASE shop_2",
    "USE shop",
    "CREATE TABLE customer (land CHAR(2), no INT, name VARCHAR(40) NOT NULL DEFAULT 'x' COMMENT 'as on letters', "
    "  mail VARCHAR(80) UNIQUE, seen TIMESTAMP(3) NOT NULL DEFAULT CURRENT_TIMESTAMP(3) ON UPDATE "
    "  CURRENT_TIMESTAMP(3), PRIMARY KEY (no, land), "
    "  KEY by_name (name)) COMMENT 'who buys'",
    "CREATE TABLE orders (id INT PRIMARY KEY, no INT, land CHAR(2), CONSTRAINT buyer FOREIGN KEY (no, land) "
    "  REFERENCES customer (no, land) ON UPDATE CASCADE ON DELETE SET NULL)",
    "CREATE TABLE cache (a INT UNIQUE, b INT) ENGINE=MEMORY",
    "CREATE TABLE History (a INT) WITH SYSTEM VERSIONING",
    "CREATE TABLE history (b INT)",
    "CREATE SEQUENCE numbers",
    "CREATE VIEW buyers AS SELECT name FROM customer",
    "CREATE PROCEDURE p0() DO 1",
    "CREATE PROCEDURE twin(IN a INT, INOUT b VARCHAR(20), OUT c DECIMAL(10, 2), OUT d DATETIME(3)) DO 1",
    "CREATE FUNCTION twin(x INT UNSIGNED, y DATE) RETURNS TEXT RETURN ''",
    "CREATE PROCEDURE shop_2.p0(a INT) DO 1",
    "CREATE TABLE shop_2.item (id INT, CONSTRAINT buyer FOREIGN KEY (id) REFERENCES shop.orders (id))",
    "CREATE OR REPLACE USER clerk IDENTIFIED BY 'clerk'",
    "GRANT SELECT, INSERT ON orders TO clerk WITH GRANT OPTION",
    "GRANT SELECT (no, name), UPDATE (name) ON customer TO clerk",
    "GRANT SELECT ON shop_2.* TO clerk",
};

struct Catalog : testing::Test {
  static void SetUpTestSuite() {
    const TClient client;
    client.Run("DROP DATABASE IF EXISTS shop_2");
    for (const char* sql : kObjects) client.Run(sql);
  }
  static void TearDownTestSuite() { TClient().Run("DROP USER clerk"); }

  const TClient client{"Database=shop"};
  const TCatalog catalog{client};
};

void ExpectTables(const TCatalog& catalog) {
  EXPECT_EQ(Show(catalog.Tables(nullptr)),
            "shop|NULL|History|TABLE| shop|NULL|buyers|VIEW|VIEW shop|NULL|cache|TABLE| "
            "shop|NULL|customer|TABLE|who buys shop|NULL|history|TABLE| shop|NULL|orders|TABLE|");
  EXPECT_EQ(Show(catalog.Tables("shop%", "%r_"), {1, 3}), "shop|History shop|history shop|orders shop|buyers");
  EXPECT_EQ(Show(catalog.Tables("shop\\_2"), {1, 3}), "shop_2|item");
  EXPECT_EQ(Show(catalog.Tables("", "", "'VIEW' , 'SYSTEM  VIEW'", ""), {3}), "buyers");
  EXPECT_EQ(Show(catalog.Tables("information_schema", "TABLES", "SYSTEM VIEW"), {3, 4}), "TABLES|SYSTEM VIEW");
  EXPECT_EQ(Show(catalog.Tables(nullptr, nullptr, "view")), "");
  EXPECT_EQ(Show(catalog.Tables("nowhere")), "");
}

void ExpectColumns(const TCatalog& catalog) {
  EXPECT_EQ(Show(catalog.Columns(nullptr, "customer", "%a%")),
            "shop|NULL|customer|land|1|char|2|8|NULL|NULL|0||NULL|1|NULL|8|1|NO "
            "shop|NULL|customer|name|12|varchar|40|160|NULL|NULL|0|as on letters|'x'|12|NULL|160|3|NO "
            "shop|NULL|customer|mail|12|varchar|80|320|NULL|NULL|1||NULL|12|NULL|320|4|YES");
  EXPECT_EQ(Show(catalog.Columns(nullptr, "history"), {3, 4}), "history|b");
  EXPECT_EQ(Show(catalog.Columns(" `shop` ", "ORDERS", "id"), {3, 4}), "orders|id");
  EXPECT_EQ(Show(catalog.Columns("shop_2", nullptr), {3, 4}), "item|id");

  EXPECT_EQ(Show(catalog.SpecialColumns(SQL_BEST_ROWID, nullptr, "customer")),
            "2|land|1|char|2|8|NULL|1 2|no|4|int|10|4|0|1");
  EXPECT_EQ(Show(catalog.SpecialColumns(SQL_BEST_ROWID, nullptr, "cache"), {2}), "a");
  EXPECT_EQ(Show(catalog.SpecialColumns(SQL_BEST_ROWID, nullptr, "cache", SQL_NO_NULLS)), "");
  EXPECT_EQ(Show(catalog.SpecialColumns(SQL_ROWVER, nullptr, "customer")), "NULL|seen|93|timestamp|23|16|3|1");
}

void ExpectKeys(const TCatalog& catalog) {
  EXPECT_EQ(Show(catalog.PrimaryKeys(nullptr, "customer")),
            "shop|NULL|customer|no|1|PRIMARY shop|NULL|customer|land|2|PRIMARY");
  for (const auto& [database, table] :
       {std::pair("shop", "nothing"), {"nowhere", "customer"}, {"shop", ""}, {"shop", "buyers"}})
    EXPECT_EQ(Show(catalog.PrimaryKeys(database, table)), "");

  const std::string buyer =
      "shop|NULL|customer|no|shop|NULL|orders|no|1|0|2|buyer|PRIMARY|7 "
      "shop|NULL|customer|land|shop|NULL|orders|land|2|0|2|buyer|PRIMARY|7";
  EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, "customer", nullptr, nullptr)), buyer);
  EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, nullptr, nullptr, "orders")), buyer);
  EXPECT_EQ(Show(catalog.ForeignKeys("shop", "orders", "shop_2", "item"), {3, 5, 7, 10, 11}),
            "orders|shop_2|item|1|1");
  EXPECT_EQ(Show(catalog.ForeignKeys("shop", "customer", "shop_2", "item")), "");

  EXPECT_EQ(Show(catalog.Statistics(nullptr, "customer"), {4, 6, 7, 8, 9, 10}),
            "0|PRIMARY|3|1|no|A 0|PRIMARY|3|2|land|A 0|mail|3|1|mail|A 1|by_name|3|1|name|A");
  EXPECT_EQ(Show(catalog.Statistics(nullptr, "customer", SQL_INDEX_UNIQUE), {9}), "no land mail");
  EXPECT_EQ(Show(catalog.Statistics(nullptr, "cache")), "shop|NULL|cache|0|NULL|a|2|1|a|D|0|NULL|NULL");
}

void ExpectPrivileges(const TCatalog& catalog) {
  EXPECT_EQ(Show(catalog.TablePrivileges(nullptr, "ord%"), {3, 4, 5, 6, 7}),
            "orders|root|test|DELETE|NO orders|test@127.0.0.1|clerk|INSERT|YES orders|root|test|INSERT|NO "
            "orders|root|test|REFERENCES|NO orders|test@127.0.0.1|clerk|SELECT|YES orders|root|test|SELECT|NO "
            "orders|root|test|UPDATE|NO");
  EXPECT_EQ(Show(catalog.ColumnPrivileges(nullptr, "customer", "no"), {4, 6, 7}),
            "no|test|DELETE no|test|INSERT no|test|REFERENCES no|clerk|SELECT no|test|SELECT no|test|UPDATE");
  EXPECT_EQ(Show(catalog.ColumnPrivileges(nullptr, "%")), "");
}

void ExpectProcedures(const TCatalog& catalog) {
  EXPECT_EQ(Show(catalog.Procedures(nullptr)),
            "shop|NULL|p0|0|0|1|NULL|1 shop|NULL|twin|2|3|0|NULL|1 shop|NULL|twin|2|0|1|NULL|2");
  EXPECT_EQ(Show(catalog.Procedures("shop_2", "p_"), {3, 4}), "p0|1");
  EXPECT_EQ(Show(catalog.ProcedureColumns(nullptr, "twin"), {4, 5, 6, 7, 8, 10, 18}),
            "a|1|4|int|10|0|1 b|2|12|varchar|20|NULL|2 c|4|3|decimal|10|2|3 d|4|93|datetime|23|3|4 "
            "|5|-1|text|65535|NULL|0 x|1|4|int unsigned|10|0|1 y|1|91|date|10|NULL|2");
  EXPECT_EQ(Show(catalog.ProcedureColumns(nullptr, "t%", "y")),
            "shop|NULL|twin|y|1|91|date|10|6|NULL|NULL|1|NULL|NULL|9|1|6|2|YES");
}

TEST_F(Catalog, SaysTheSameInEverySession) {
  for (const auto& [keywords, setUp] : {std::pair("", "DO 0"),
                                        {"", "SET sql_mode = 'ANSI,ONLY_FULL_GROUP_BY', lc_messages = de_DE"},
                                        {"", "SET sql_mode = 'ORACLE,NO_BACKSLASH_ESCAPES'"},
                                        {"Character Set=latin1", "DO 0"}}) {
    SCOPED_TRACE(std::string(keywords) + setUp);
    const TClient session("Database=shop;" + std::string(keywords));
    session.Run(setUp);
    for (const auto expect : {ExpectTables, ExpectColumns, ExpectKeys, ExpectPrivileges, ExpectProcedures})
      expect(TCatalog(session));
  }
}

TEST_F(Catalog, ListsCatalogsAndTableTypes) {
  EXPECT_NE(Show(catalog.Tables("%", "", "", "")).find(" shop|NULL|NULL|NULL|NULL shop_2|NULL"), std::string::npos);
  EXPECT_EQ(Show(catalog.Tables("", "", "%", "")),
            "NULL|NULL|NULL|SYSTEM VIEW|NULL NULL|NULL|NULL|TABLE|NULL NULL|NULL|NULL|VIEW|NULL");
  EXPECT_EQ(FailureOf([&] { catalog.Tables("", "", "", "%"); }), "HYC00");
}

TEST_F(Catalog, ShowsAnOrdinaryUserWhatIsHis) {
  const TClient clerk("Database=shop;UID=clerk;PWD=clerk");
  const TCatalog own(clerk);
  EXPECT_EQ(Show(own.Tables(nullptr), {3}), "customer orders");
  EXPECT_EQ(Show(own.Columns(nullptr, "customer"), {4}), "no name");
  EXPECT_EQ(Show(own.PrimaryKeys(nullptr, "orders"), {4}), "id");
  EXPECT_EQ(Show(own.ForeignKeys(nullptr, nullptr, "shop_2", "item"), {3, 4, 8}), "orders|id|id");
  EXPECT_EQ(Show(own.TablePrivileges(nullptr, "orders"), {5, 6, 7}), "clerk|INSERT|YES clerk|SELECT|YES");
  client.Run("GRANT SELECT (Db) ON mysql.tables_priv TO clerk");  // but not who has granted
  EXPECT_EQ(Show(own.ColumnPrivileges(nullptr, "customer"), {4, 7}), "name|SELECT name|UPDATE no|SELECT");
  EXPECT_EQ(Show(own.Procedures(nullptr)), "");
}

TEST_F(Catalog, WorksWithoutACurrentDatabase) {
  const TClient nowhere;
  nowhere.Run("CREATE DATABASE catalog_gone; USE catalog_gone; DROP DATABASE catalog_gone");
  const TCatalog other(nowhere);
  EXPECT_EQ(FailureOf([&] { other.Tables(nullptr); }), "HY000");
  EXPECT_EQ(Show(other.Tables("shop", "orders"), {3}), "orders");
  EXPECT_EQ(Show(other.PrimaryKeys(nullptr, "orders")), "");
  EXPECT_EQ(Show(other.Columns(nullptr, "ENGINES", "XA"), {1}), "information_schema");
  nowhere.Run("USE shop_2");
  EXPECT_EQ(Show(other.Tables(nullptr), {3}), "item");
}

TEST_F(Catalog, DescribesColumnsAsResultsDo) {
  const std::pair<std::string, const char*> cases[] = {
      // DATA_TYPE, TYPE_NAME, COLUMN_SIZE, BUFFER_LENGTH, DECIMAL_DIGITS, NUM_PREC_RADIX, SQL_DATA_TYPE,
      // SQL_DATETIME_SUB
      {"TINYINT UNSIGNED", "-6|tinyint unsigned|3|1|0|10|-6|NULL"},
      {"MEDIUMINT UNSIGNED", "4|mediumint unsigned|8|4|0|10|4|NULL"},
      {"BIGINT", "-5|bigint|19|20|0|10|-5|NULL"},
      {"BIGINT UNSIGNED", "-5|bigint unsigned|20|20|0|10|-5|NULL"},
      {"BIT(9)", "-5|bit|9|20|NULL|10|-5|NULL"},
      {"FLOAT", "7|float|7|4|NULL|10|7|NULL"},
      {"DOUBLE(9, 2)", "8|double|15|8|2|10|8|NULL"},
      {"DECIMAL(50, 4)", "3|decimal|50|52|4|10|3|NULL"},
      {"DATE", "91|date|10|6|NULL|NULL|9|1"},
      {"TIME(2)", "92|time|11|6|2|NULL|9|2"},
      {"DATETIME", "93|datetime|19|16|0|NULL|9|3"},
      {"YEAR", "5|year|4|2|NULL|10|5|NULL"},
      {"VARBINARY(7)", "-3|varbinary|7|7|NULL|NULL|-3|NULL"},
      {"ENUM('unsigned', 'b')", "12|enum|8|32|NULL|NULL|12|NULL"},
      {"TINYTEXT", "-1|tinytext|255|1020|NULL|NULL|-1|NULL"},
      {"LONGTEXT", "-1|longtext|1073741823|0|NULL|NULL|-1|NULL"},
      {"LONGBLOB", "-4|longblob|2147483647|0|NULL|NULL|-4|NULL"},
      {"POINT", "-4|point|2147483647|0|NULL|NULL|-4|NULL"},
      {"UUID", "1|uuid|36|144|NULL|NULL|1|NULL"},
  };
  for (const auto& [declaration, expected] : cases) {
    client.Run("CREATE OR REPLACE TABLE test.catalog_type (a " + declaration + ") ENGINE=Aria");
    const TTextRows rows = catalog.Columns("test", "catalog\\_type");
    EXPECT_EQ(Show(rows, {5, 6, 7, 8, 9, 10, 14, 15}), expected);
    const TStatement query(client);
    query.Execute("SELECT a FROM test.catalog_type");
    SQLSMALLINT type = 0;
    SQLDescribeCol(query.Handle(), 1, nullptr, 0, nullptr, &type, nullptr, nullptr, nullptr);
    EXPECT_EQ(Show(rows, {5}), std::to_string(type)) << declaration;
  }
  client.Run("DROP TABLE test.catalog_type");
}

TEST_F(Catalog, FollowsTheKeywordsThatChangeTypes) {
  const TClient other("Database=shop;ODBC Behavior=2;Use Unicode=True");
  const TCatalog old(other);
  EXPECT_EQ(Show(old.Columns(nullptr, "customer"), {5, 14}), "-8|-8 4|4 -9|-9 -9|-9 11|9");
  EXPECT_NE(Show(old.RowsOf(SQLGetTypeInfo(old.Handle(), SQL_ALL_TYPES)), {1, 2}).find("datetime|11"),
            std::string::npos);
}

TEST_F(Catalog, TakesEveryNameAsAName) {
  std::string longest;
  for (int i = 0; i < 50; ++i) longest += "表";
  const std::string comment(300, 'c');
  client.Run("CREATE OR REPLACE DATABASE `odd'.``\\`");
  for (const char* mode : {"", "NO_BACKSLASH_ESCAPES"}) {
    client.Run("SET sql_mode = '" + std::string(mode) + "'");
    for (const std::string& name :
         {longest, {"a.b"}, {"it's"}, {"back`quote"}, {"end\\"}, {"\\' OR 1=1 -- x"}, {"é\\n!"}}) {
      SCOPED_TRACE(name);
      std::string table = "`odd'.``\\`.`";
      for (const char c : name) table.append(c == '`' ? 2 : 1, c);
      client.Run("CREATE OR REPLACE TABLE " + table + "` (k INT PRIMARY KEY COMMENT '" + comment +
                 "') ENGINE=MEMORY");
      const char* const database = "odd'.`\\";
      EXPECT_EQ(Show(catalog.Tables(database, name.c_str()), {3}), name);
      EXPECT_EQ(Show(catalog.Tables(database, ("%" + name).c_str()), {3}), name);
      EXPECT_EQ(Show(catalog.Columns(database, name.c_str()), {3, 12}), name + "|" + comment);
      EXPECT_EQ(Show(catalog.PrimaryKeys(database, name.c_str()), {3}), name);
      EXPECT_EQ(Show(catalog.Statistics(database, name.c_str()), {3}), name);
      EXPECT_EQ(catalog.TablePrivileges(database, name.c_str()).size(), 5u);
      EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, nullptr, database, name.c_str())), "");
      EXPECT_EQ(Show(catalog.Procedures(database, name.c_str())), "");
    }
  }
  EXPECT_EQ(Show(catalog.Columns(nullptr, "😀")), "");
  client.Run("DROP DATABASE `odd'.``\\`");
}

TEST_F(Catalog, TrimsNamesButWhereTablesAndTheirKeysAreListed) {
  for (const char* sql : {"CREATE OR REPLACE DATABASE blanks", "CREATE TABLE blanks.t (a INT PRIMARY KEY)",
                          "CREATE TABLE blanks.` t` (b INT PRIMARY KEY)"})
    client.Run(sql);
  EXPECT_EQ(Show(catalog.Tables(" blanks ", " t "), {3}), " t");
  EXPECT_EQ(Show(catalog.PrimaryKeys(" blanks ", " t "), {4}), "b");
  EXPECT_EQ(Show(catalog.Columns(" blanks ", " t ", " 'a' "), {4}), "a");
  EXPECT_EQ(Show(catalog.Columns("blanks", "` t`"), {4}), "b");
  client.Run("DROP DATABASE blanks");
}

TEST_F(Catalog, FindsNamesThatTheCharacterSetCannotHold) {
  for (const char* sql : {"CREATE OR REPLACE DATABASE far", "CREATE TABLE far.`日本` (a INT)",
                          "CREATE TABLE far.`??` (b INT)", "CREATE TABLE far.`日\\本` (c INT)"})
    client.Run(sql);
  const TClient narrow("Character Set=latin1");
  EXPECT_EQ(Show(TCatalog(narrow).Columns("far", "日本"), {3, 4}), "日本|a");
  EXPECT_EQ(Show(TCatalog(narrow).Tables("far", "日\\\\_"), {3}), "日\\本");
}

TEST_F(Catalog, TellsWildcardsFromCharacters) {
  client.Run("CREATE OR REPLACE TABLE test.catalog_wild (a_b INT, axb INT, `a%b` INT, `a!b` INT, `a\\b` INT)");
  for (const auto& [pattern, expected] : {std::pair("a_b", "a_b axb a%b a!b a\\b"),
                                          {"a\\_b", "a_b"},
                                          {"_\\_%", "a_b"},
                                          {"%\\%b", "a%b"},
                                          {"a!_", "a!b"},
                                          {"a\\\\_", "a\\b"},
                                          {"%\\b", "a\\b"}})
    EXPECT_EQ(Show(catalog.Columns("test", "catalog_wild", pattern), {4}), expected) << pattern;
  client.Run("DROP TABLE test.catalog_wild");
}

TEST_F(Catalog, TakesIdentifiersWithMetadataId) {
  SQLSetStmtAttr(catalog.Handle(), SQL_ATTR_METADATA_ID, reinterpret_cast<SQLPOINTER>(SQL_TRUE), 0);
  EXPECT_EQ(Show(catalog.Tables("SHOP", "Orders", "", ""), {3}), "orders");
  EXPECT_EQ(Show(catalog.Tables("shop", "order_", "", "")), "");
  EXPECT_EQ(Show(catalog.Columns("Shop_2", "ITEM", "ID", ""), {4}), "id");
  EXPECT_EQ(Show(catalog.Columns("shop", "orders", "i_", "")), "");
  EXPECT_EQ(Show(catalog.RowsOf(SQLPrimaryKeys(catalog.Handle(), NAME("SHOP"), NAME(""), NAME("CUSTOMER"))), {3, 4}),
            "customer|no customer|land");
}

TEST_F(Catalog, KeepsToTheMostRows) {
  SQLSetStmtAttr(catalog.Handle(), SQL_ATTR_MAX_ROWS, reinterpret_cast<SQLPOINTER>(2), 0);
  EXPECT_EQ(Show(catalog.Columns(nullptr, "customer"), {4}), "land no");
  EXPECT_EQ(Show(catalog.Tables(nullptr, nullptr, "TABLE"), {3}), "History cache");
}

TEST_F(Catalog, EndsWithTheTimeOutAndWhenCancelled) {
  const auto waitFor = [watcher = TClient()](const std::string& sql) {
    while (watcher
               .Ask("SELECT 1 FROM information_schema.PROCESSLIST WHERE STATE IN ('User sleep', "
                    "'Waiting for table metadata lock') AND INFO LIKE '" +
                    sql + "%busy%'")
               .empty())
      std::this_thread::yield();
  };
  // Nobody may look at a table while it is being made.
  const TClient maker;
  const TStatement making(maker);
  auto made = std::async(std::launch::async,
                         [&] { FailureOf([&] { making.Execute("CREATE TABLE shop_2.busy SELECT SLEEP(600) a"); }); });
  waitFor("CREATE");

  auto cancelled =
      std::async(std::launch::async, [&] { return FailureOf([&] { catalog.PrimaryKeys("shop_2", "busy"); }); });
  waitFor("SHOW");
  SQLCancel(catalog.Handle());
  EXPECT_EQ(cancelled.get(), "HY008");

  SQLSetStmtAttr(catalog.Handle(), SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(1), 0);
  EXPECT_EQ(FailureOf([&] { catalog.PrimaryKeys("shop_2", "busy"); }), "HYT00");
  SQLCancel(making.Handle());
  made.get();
  EXPECT_EQ(Show(TCatalog(client).PrimaryKeys("shop", "orders"), {4}), "id");
}

}  // namespace
