// What of the catalog functions a driver manager would hide, or MariaDB never asks for: the rules for arguments, the
// shapes of results, old servers, and servers with other kinds of objects.
#include "Catalog/ODBC_ColumnTypes.h"
#include "Catalog/ODBC_MetaData.h"
#include "Handles.h"
#include "Support/Catalog.h"
#include "Support/Recognition.h"

using namespace odbc;

namespace {

// Checks the driver's catalog functions against a live server, comparing answers as text. Calls go
// either through a statement handle, where bad arguments come back as SQLSTATEs, or straight to
// TODBCMetaData with a claimed server version. The suite makes the database once; each test has
// its own client and may change the capabilities of its connection. In the expected texts a bar
// parts fields, a blank parts rows, and numbers in braces pick result columns counted from 1.
struct CatalogRules : testing::Test {
  static void SetUpTestSuite() {
    const TClient client;
    // Table t must exist before the foreign key and the grant can name it. Replacing the database
    // first clears what an earlier run left behind.
    for (const char* sql : {
             "CREATE OR REPLACE DATABASE rules",
             "USE rules",
             "CREATE TABLE t (id INT(7) UNSIGNED PRIMARY KEY, price DECIMAL(40, 2) DEFAULT 1, note VARCHAR(3000), "
             "  seen TIMESTAMP(3) NULL DEFAULT CURRENT_TIMESTAMP(3), small TINYINT UNSIGNED, KEY k (small)) COMMENT "
             "'of t'",
             "CREATE TABLE `u``v` (id INT UNSIGNED UNIQUE, FOREIGN KEY (id) REFERENCES t (id))",
             "CREATE TABLE m (a INT UNIQUE) ENGINE=MEMORY",
             "CREATE VIEW v AS SELECT 1",
             "CREATE PROCEDURE p(a INT) COMMENT 'of p' DO 1",
             "CREATE OR REPLACE USER rules",
             "GRANT SELECT, UPDATE ON t TO rules WITH GRANT OPTION",
         })
      client.Run(sql);
  }
  static void TearDownTestSuite() { TClient().Run("DROP USER rules"); }

  static TODBCConnection& ConnectionOf(const TClient& client) {
    return *TODBCObject::Find<TODBCConnection>(client.Handle());
  }

  static TTextRows RowsOf(TCatalogResult result) {
    TTextRows rows;
    while (result.Rows.GetNextRecord()) {
      TTextRow& row = rows.emplace_back();
      for (const rynx::TWireValue& value : result.Rows.GetRecord(result.Rows.CurrentItem())->Values())
        row.emplace_back(value.IsNull() ? "NULL" : value.Text());
    }
    return rows;
  }

  // Members are initialised in the order of their declaration, and the two below are made from
  // client, so it must stay first.
  const TClient client{"Database=rules"};
  const TCatalog catalog{client};
  TODBCConnection& connection = ConnectionOf(client);
};

TEST_F(CatalogRules, RefusesBadArgumentsAndLeavesTheStatementAlone) {
  // This text must outlive the refused calls below, because Execute runs it later without
  // preparing it again.
  catalog.Prepare("SELECT 7");
  EXPECT_EQ(FailureOf([&] { catalog.PrimaryKeys("rules", nullptr); }), "HY009");
  EXPECT_EQ(FailureOf([&] { catalog.Statistics("rules", nullptr); }), "HY009");
  EXPECT_EQ(FailureOf([&] { catalog.ColumnPrivileges("rules", nullptr); }), "HY009");
  EXPECT_EQ(FailureOf([&] { catalog.ForeignKeys("rules", nullptr, "rules", nullptr); }), "HY009");
  EXPECT_EQ(FailureOf([&] { catalog.SpecialColumns(3, "rules", "t"); }), "HY097");
  // By default the connection has no schemas, so naming one is an unsupported feature and not
  // merely a name that finds nothing.
  EXPECT_EQ(FailureOf([&] { catalog.Columns("rules", "t", nullptr, "dbo"); }), "HYC00");
  EXPECT_EQ(
      FailureOf([&] { catalog.Check(SQLProcedures(catalog.Handle(), Chars("x"), -1, nullptr, 0, nullptr, 0)); }),
      "HY090");

  catalog.Execute();
  // The cursor of SELECT 7 is open now and bars new catalog calls. The missing table name in the
  // next call is still reported first, ahead of the open cursor and of the invalid identifier type
  // 3.
  EXPECT_EQ(FailureOf([&] { catalog.Tables(nullptr); }), "24000");
  EXPECT_EQ(FailureOf([&] { catalog.SpecialColumns(3, "rules", nullptr); }), "HY009");
  EXPECT_EQ(Show(catalog.RowsOf(SQL_SUCCESS)), "7");

  // A call that goes through takes the place of the prepared text.
  EXPECT_EQ(Show(catalog.Tables(nullptr, "t"), {3}), "t");
  EXPECT_EQ(FailureOf([&] { catalog.Execute(); }), "HY010");
}

// With SQL_ATTR_METADATA_ID on, a null database is refused, while a null schema or column passes
// unless AllowNullStringsInMetadata is False. With the attribute off, nulls mean no restriction
// under either keyword. An empty name counts as null by default; with
// EmptyStringsAsNullInMetadata=False it matches nothing as a database, table or column, and gives
// HYC00 as a schema.
TEST_F(CatalogRules, NullAndEmptyNamesFollowTheKeywords) {
  const struct {
    const char* keywords;
    bool metadataId;
    const char *database, *schema, *table, *column;
    const char* answer;
  } cases[] = {
      {"", false, "", "", "m", "", "a"},
      {"", true, nullptr, "", "m", "a", "HY009"},
      {"", true, "rules", nullptr, "m", nullptr, "a"},
      {"AllowNullStringsInMetadata=False", false, nullptr, nullptr, "m", nullptr, "a"},
      {"AllowNullStringsInMetadata=False", true, "rules", nullptr, "m", "a", "HY009"},
      {"AllowNullStringsInMetadata=False", true, "rules", "", "m", nullptr, "HY009"},
      {"EmptyStringsAsNullInMetadata=False", false, nullptr, nullptr, "m", nullptr, "a"},
      {"EmptyStringsAsNullInMetadata=False", false, "", nullptr, "m", nullptr, ""},
      {"EmptyStringsAsNullInMetadata=False", false, nullptr, nullptr, "", nullptr, ""},
      {"EmptyStringsAsNullInMetadata=False", false, nullptr, nullptr, "m", "", ""},
      {"EmptyStringsAsNullInMetadata=False", false, nullptr, "", "m", nullptr, "HYC00"},
  };
  for (const auto& c : cases) {
    const TClient other("Database=rules;" + std::string(c.keywords));
    const TCatalog statement(other);
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_METADATA_ID, Number(c.metadataId), 0);
    std::string rows;
    const std::string state =
        FailureOf([&] { rows = Show(statement.Columns(c.database, c.table, c.column, c.schema), {4}); });
    // A refused call leaves rows empty and a successful one leaves state empty, so the sum is
    // whichever of them came.
    EXPECT_EQ(state + rows, c.answer) << "case " << &c - cases;
  }

  const TClient strict("Database=rules;EmptyStringsAsNullInMetadata=False");
  const TCatalog statement(strict);
  // A type of % with all other names empty asks for the list of table types. This form must be
  // noticed before the empty schema is judged, which alone gives HYC00 in the next call.
  EXPECT_EQ(statement.Tables("", "", "%", "").size(), 3u);
  EXPECT_EQ(FailureOf([&] { statement.Tables(nullptr, "t", nullptr, ""); }), "HYC00");
  EXPECT_EQ(Show(statement.Tables(nullptr, "t", "")), "");
  // An empty foreign side counts as not given, even with this keyword, so the key that refers to t
  // is found. An empty name on the primary side, as in the next two calls, finds nothing.
  EXPECT_EQ(Show(statement.ForeignKeys(nullptr, "t", "", ""), {7}), "u`v");
  EXPECT_EQ(Show(statement.ForeignKeys("", "t", nullptr, nullptr)), "");
  EXPECT_EQ(Show(statement.ForeignKeys(nullptr, "", nullptr, "")), "");
}

TEST_F(CatalogRules, EmptyResultsHaveTheirColumns) {
  const SQLHSTMT handle = catalog.Handle();
  // One letter for each column: a text, a character, a small integer, an integer.
  const auto shape = [&](SQLRETURN code) {
    catalog.Check(code);
    std::string letters;
    SQLSMALLINT type = 0;
    // The letters so far are the columns already described, so the next column is one higher. The
    // loop ends when a number past the last column is refused.
    while (SQLDescribeCol(handle, letters.size() + 1, nullptr, 0, nullptr, &type, nullptr, nullptr, nullptr) ==
           SQL_SUCCESS)
      letters += type == SQL_VARCHAR    ? 't'
                 : type == SQL_CHAR     ? 'c'
                 : type == SQL_SMALLINT ? 's'
                 : type == SQL_INTEGER  ? 'i'
                                        : '?';
    // Rows would be appended to the letters, so an expected text of letters alone also proves that
    // the result is empty.
    return letters + Show(catalog.RowsOf(code));
  };
  const auto none = const_cast<SQLWCHAR*>(reinterpret_cast<const SQLWCHAR*>(u"none"));
#define NO_TABLE nullptr, 0, nullptr, 0, none, SQL_NTS
  EXPECT_EQ(shape(SQLTablesW(handle, NO_TABLE, nullptr, 0)), "ttttt");
  EXPECT_EQ(shape(SQLColumnsW(handle, NO_TABLE, nullptr, 0)), "ttttstiisssttssiit");
  EXPECT_EQ(shape(SQLSpecialColumnsW(handle, SQL_ROWVER, NO_TABLE, 0, 0)), "ststiiss");
  EXPECT_EQ(shape(SQLPrimaryKeysW(handle, NO_TABLE)), "ttttst");
  EXPECT_EQ(shape(SQLForeignKeysW(handle, NO_TABLE, NO_TABLE)), "ttttttttssstts");
  EXPECT_EQ(shape(SQLStatisticsW(handle, NO_TABLE, 0, 0)), "tttsttsstciit");
  EXPECT_EQ(shape(SQLTablePrivilegesW(handle, NO_TABLE)), "ttttttt");
  EXPECT_EQ(shape(SQLColumnPrivilegesW(handle, NO_TABLE, nullptr, 0)), "tttttttt");
  EXPECT_EQ(shape(SQLProceduresW(handle, NO_TABLE)), "tttiiits");
  EXPECT_EQ(shape(SQLProcedureColumnsW(handle, NO_TABLE, nullptr, 0)), "ttttsstiisssttssiit");
  EXPECT_EQ(shape(SQLGetTypeInfoW(handle, SQL_GUID)), "tsitttsssssstssssis");
}

TEST_F(CatalogRules, ManagementStudioGetsItsOwnTypes) {
  const TClient studio("Database=rules;MappingTimeStampAsVarChar=True");
  const auto types = [&] { return Show(TCatalog(studio).Columns(nullptr, "t"), {5, 7}); };
  EXPECT_EQ(types(), "4|10 3|40 12|3000 12|2000 -6|3");
  // Recognised on another connection: the rules of this one stay as they are.
  ConnectionOf(studio).Environment().Clients.Add(caMicrosoftSMS);
  // The unsigned id moves from 4 (INTEGER) to -5 (BIGINT) and small from -6 (TINYINT) to 5
  // (SMALLINT). The decimal of 40 digits becomes text, and note with its 3000 characters long
  // text. The timestamp, text already by the keyword, gets size 23: 19 characters, a point and 3
  // digits.
  EXPECT_EQ(types(), "-5|10 -9|40 -1|3000 12|23 5|3");

  ActAsManagementStudio(client);
  EXPECT_EQ(Show(catalog.Columns(nullptr, "t"), {5, 14}), "-5|-5 -9|-9 -1|-1 93|9 5|5");
}

TEST_F(CatalogRules, OldServersAreAskedWithShow) {
  rynx::TMySQLCommand command(connection.Engine);
  client.Run("SET lc_messages = de_DE");
  // The version is only claimed. The server stays the same, but 4.1.22 makes the code take its
  // path for servers of that age.
  TODBCMetaData old(connection, command, false, {4, 1, 22});
  EXPECT_EQ(Show(RowsOf(old.SQLTables({}, {})), {1, 3, 4, 5}),
            "rules|m|TABLE| rules|t|TABLE|of t rules|u`v|TABLE| rules|v|VIEW|VIEW");
  EXPECT_EQ(Show(RowsOf(old.SQLTables({"rule_", {}, "%v"}, "TABLE")), {1, 3}), "rules|u`v");

  // The size of id is 7, the display width from INT(7), where the call through the handle gives
  // 10.
  EXPECT_EQ(Show(RowsOf(old.SQLColumns({.Name = "t"})), {4, 5, 6, 7, 9, 11, 13, 17}),
            "id|4|int unsigned|7|0|0|NULL|1 price|12|decimal|40|2|1|1.00|2 note|12|varchar|3000|0|1|NULL|3 "
            "seen|93|timestamp|3|0|0|current_timestamp(3)|4 small|-6|tinyint unsigned|3|0|1|NULL|5");
  EXPECT_EQ(Show(RowsOf(old.SQLColumns({.Column = "i_"})), {3, 4}), "t|id u`v|id");
  // The position stays 3 though one row is returned, so columns must be counted before the name
  // filter drops any.
  EXPECT_EQ(Show(RowsOf(old.SQLColumns({.Name = "t", .Column = "note"})), {17}), "3");
  // Without the C++ escapes the name is \' OR \, whose quote and backslashes must be escaped again
  // for the server to read it as one literal.
  EXPECT_EQ(Show(RowsOf(old.SQLColumns({"nowhere", {}, "\\' OR \\"}))), "");
  EXPECT_EQ(Show(RowsOf(old.SQLSpecialColumns(SQL_BEST_ROWID, {.Name = "t"}, 0))), "2|id|4|int unsigned|7|4|0|1");
  EXPECT_EQ(Show(RowsOf(old.SQLSpecialColumns(SQL_ROWVER, {.Name = "t"}, 0)), {1, 2}), "NULL|seen");

  EXPECT_EQ(Show(RowsOf(old.SQLPrimaryKeys({.Name = "t"})), {4}), "id");
  EXPECT_EQ(Show(RowsOf(old.SQLForeignKeys({.Name = "t"}, {}))), "");
  EXPECT_EQ(Show(RowsOf(old.SQLStatistics({.Name = "t"}, SQL_INDEX_UNIQUE)), {4, 6, 7, 9, 10}),
            "0|PRIMARY|3|id|A 1|k|3|small|A");
  // MEMORY tables index by hash unless told otherwise. Type 2 is SQL_INDEX_HASHED, and a hash has
  // no sort order, hence the null in column 10.
  EXPECT_EQ(Show(RowsOf(old.SQLStatistics({.Name = "m"}, SQL_INDEX_ALL)), {7, 10}), "2|NULL");
  EXPECT_THROW(old.SQLStatistics({.Name = "none"}, SQL_INDEX_ALL), rynx::EMySqlException);

  EXPECT_EQ(Show(RowsOf(old.SQLTablePrivileges({})), {3, 5, 6, 7}), "t|rules|SELECT|YES t|rules|UPDATE|YES");
  EXPECT_EQ(Show(RowsOf(old.SQLProcedures({}))) + Show(RowsOf(old.SQLProcedureColumns({}))), "");

  TODBCMetaData five(connection, command, false, {5, 1, 73});
  EXPECT_EQ(Show(RowsOf(five.SQLProcedures({}))), "rules|NULL|p|NULL|NULL|NULL|of p|1");
  EXPECT_EQ(Show(RowsOf(five.SQLColumns({.Name = "t", .Column = "seen"})), {7, 9}), "19|NULL");
}

// For version 4 the numbers in brackets are read: "decimal(10,2) unsigned" gives length 10 and
// scale 2, while version 5 leaves them at 0 and -1. Choices of an enum are not numbers, so its
// length is 0; longtext, without brackets, has -1. Names are matched in lower case, so INT ends as
// dbBlob with an empty name.
TEST(ParseMySQLTypeName, ReadsWhatTheServerDoesNotTell) {
  const struct {
    const char* text;
    int server;
    rynx::TDBType type;
    std::string_view name;
    int64_t length, scale;
  } cases[] = {
      {"decimal(10,2)", 5, rynx::dbDecimal, "decimal", 0, -1},
      {"decimal(10,2) unsigned", 4, rynx::dbDecimal, "decimal", 10, 2},
      {"enum('a','b')", 4, rynx::dbEnum, "enum", 0, -1},
      {"char(", 5, rynx::dbChar, "char", 0, -1},
      {"longtext", 4, rynx::dbLongText, "longtext", -1, -1},
      {"INT", 5, rynx::dbBlob, "", 0, -1},
  };
  for (const auto& c : cases) {
    const TMySQLTypeName parsed = ParseMySQLTypeName(c.text, c.server);
    EXPECT_EQ(std::tie(parsed.DBType, parsed.TypeName, parsed.Length, parsed.Scale),
              std::tie(c.type, c.name, c.length, c.scale))
        << c.text;
  }
}

TEST_F(CatalogRules, AServerWithoutSchemasMayShowAVirtualOne) {
  connection.Capabilities.IsVirtualSchemaRequired = true;
  EXPECT_EQ(Show(catalog.Tables("", "", "", "%")), "NULL|default|NULL|NULL|NULL");
  EXPECT_EQ(Show(catalog.Tables(nullptr, "t", nullptr, "DEFAULT"), {1, 2, 3}), "rules|default|t");
  EXPECT_EQ(Show(catalog.Tables(nullptr, "t", nullptr, "dbo")), "");
  EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, "t", nullptr, nullptr), {2, 6}), "default|default");
  ActAsManagementStudio(client);
  // Once Management Studio is recognised, the virtual schema is shown only to a call that names a
  // schema or pattern.
  EXPECT_EQ(Show(catalog.Tables(nullptr, "t"), {2}) + Show(catalog.Tables(nullptr, "t", nullptr, "%"), {2}),
            "NULLdefault");
}

TEST_F(CatalogRules, AServerMayLackCatalogsAndProcedures) {
  // This replaces the whole set, so capabilities not named here go back to their defaults.
  connection.Capabilities = {
      .IsCatalogSupported = false, .IsProceduresSupported = false, .IsVirtualCatalogSupported = true};
  EXPECT_EQ(FailureOf([&] { catalog.Columns("rules", "t"); }), "HYC00");
  EXPECT_EQ(connection.CurrentCatalog(), "");
  AskAll(client.Handle(), kStudioAtConnect);
  // A virtual catalog that is supported but not required appears only after the questions of
  // Management Studio.
  EXPECT_EQ(connection.CurrentCatalog(), "default");

  connection.Capabilities.IsCatalogSupported = true;
  EXPECT_EQ(Show(catalog.Procedures("rules")), "");
  connection.Capabilities.IsVirtualCatalogRequired = true;
  EXPECT_EQ(Show(catalog.Tables("%", "", "", ""), {1}), "default");
  EXPECT_EQ(Show(catalog.Tables(nullptr, "t"), {1, 3}), "default|t");
  EXPECT_EQ(Show(catalog.Tables("rules", "t")), "");
}

TEST_F(CatalogRules, TheInformationTypesTellWhichObjectsThereAre) {
  // The usage answers are bit masks: 31 is 1+2+4+8+16, and 29 lacks the 2 for procedure calls
  // because that case has no procedures. SQL_DROP_SCHEMA is 1 for the real schema and 0 for the
  // virtual one.
  const std::pair<TODBCCapabilities, std::string> cases[] = {
      {{}, "31|0|1|0|Y|.|database||Y|procedure|"},
      {{.IsCatalogSupported = false, .IsSchemaSupported = true, .IsProceduresSupported = false},
       "0|29|0|1|N|||schema|N||"},
      {{.IsCatalogSupported = false, .IsVirtualCatalogRequired = true, .IsVirtualSchemaRequired = true},
       "31|31|0|0|Y|.|database|schema|Y|procedure|"},
  };
  for (const auto& [capabilities, expected] : cases) {
    connection.Capabilities = capabilities;
    std::string answers;
    for (const SQLUSMALLINT type : {SQL_CATALOG_USAGE, SQL_SCHEMA_USAGE, SQL_CATALOG_LOCATION, SQL_DROP_SCHEMA}) {
      // SQL_CATALOG_LOCATION is answered with 16 bits and the usages with 32, so number must start
      // at zero to have a defined upper half.
      SQLUINTEGER number = 0;
      EXPECT_EQ(SQLGetInfo(client.Handle(), type, &number, 0, nullptr), SQL_SUCCESS);
      answers += std::to_string(number) + '|';
    }
    for (const SQLUSMALLINT type : {SQL_CATALOG_NAME, SQL_CATALOG_NAME_SEPARATOR, SQL_CATALOG_TERM, SQL_SCHEMA_TERM,
                                    SQL_PROCEDURES, SQL_PROCEDURE_TERM}) {
      char text[20] = "?";
      SQLGetInfo(client.Handle(), type, text, sizeof text, nullptr);
      answers.append(text) += '|';
    }
    EXPECT_EQ(answers, expected);
  }
}

TEST_F(CatalogRules, ForeignKeysCanBeKeptBack) {
  const TClient other("Database=rules");
  TODBCSettings settings = ConnectionOf(other).Settings();
  settings.ReturnForeignKeys = false;
  // The changed copy takes effect by connecting again. With the setting left on, the key of u`v
  // would be listed.
  ConnectionOf(other).Connect(settings);
  EXPECT_EQ(Show(TCatalog(other).ForeignKeys(nullptr, "t", nullptr, nullptr)), "");
}

}  // namespace
