// What applications learn about the columns of a result and the parameters of a statement.
#include "Handles.h"
#include "Support/TestServer.h"

using namespace odbc;

namespace {

// Every test gets a connected statement in the database test, where it can create temporary
// tables.
struct Describe : THandles {
  // A failed assertion here skips the body of the test, so the first diagnostic record is printed
  // to tell why there was no connection.
  void SetUp() override {
    const std::string settings = TestServer().Keywords() + "Database=test";
    ASSERT_EQ(SQLDriverConnect(Connection.Handle(), nullptr, Chars(settings), SQL_NTS, nullptr, 0, nullptr,
                               SQL_DRIVER_NOPROMPT),
              SQL_SUCCESS)
        << Connection.Diagnostics().Get(1).value_or(TODBCError()).Msg;
  }

  SQLRETURN Run(std::string_view sql) { return SQLExecDirect(Statement.Handle(), Chars(sql), SQL_NTS); }
  SQLRETURN Prepare(std::string_view sql) { return SQLPrepare(Statement.Handle(), Chars(sql), SQL_NTS); }

  // For fields that are numbers. The odd start value shows up in a comparison when the driver
  // writes nothing, as it would for a field it refuses.
  SQLLEN Number(SQLUSMALLINT column, SQLUSMALLINT field) {
    SQLLEN value = -4711;
    SQLColAttribute(Statement.Handle(), column, field, nullptr, 0, nullptr, &value);
    return value;
  }
  // For fields that are texts, which SQLColAttribute returns through a different argument than
  // numbers. A refused field reads as empty.
  std::string Name(SQLUSMALLINT column, SQLUSMALLINT field) {
    char text[100] = "";
    SQLColAttribute(Statement.Handle(), column, field, text, sizeof text, nullptr, nullptr);
    return text;
  }
};

}  // namespace

TEST_F(Describe, TellsTheSizesOfEveryType) {
  // Octet lengths of texts allow 4 bytes for a character, so CHAR(5) has 20, and LONGTEXT stops at
  // 2147483647. The display size of DECIMAL(10,2) is 12, for the digits, a sign and the point, and
  // VARBINARY shows 2 characters for each byte. Fractions of seconds add the point and their
  // digits: DATETIME(6) has 19 + 1 + 6 = 26. An ENUM is as long as its longest name, here 6. Types
  // that aren't numbers count as unsigned.
  const struct {
    const char* declaration;
    const char* typeName;
    SQLSMALLINT conciseType;
    SQLLEN columnSize, displaySize, octetLength, precision, scale;
    bool isUnsigned;
  } cases[] = {
      {"TINYINT(1)", "tinyint", SQL_TINYINT, 3, 4, 1, 3, 0, false},
      {"TINYINT UNSIGNED", "tinyint unsigned", SQL_TINYINT, 3, 3, 1, 3, 0, true},
      {"SMALLINT", "smallint", SQL_SMALLINT, 5, 6, 2, 5, 0, false},
      {"MEDIUMINT UNSIGNED", "mediumint unsigned", SQL_INTEGER, 8, 10, 4, 8, 0, true},
      {"INT", "int", SQL_INTEGER, 10, 11, 4, 10, 0, false},
      {"INT UNSIGNED", "int unsigned", SQL_INTEGER, 10, 10, 4, 10, 0, true},
      {"BIGINT", "bigint", SQL_BIGINT, 19, 20, 20, 19, 0, false},
      {"BIGINT UNSIGNED", "bigint unsigned", SQL_BIGINT, 20, 20, 20, 20, 0, true},
      {"FLOAT", "float", SQL_REAL, 7, 24, 4, 7, 0, false},
      {"DOUBLE", "double", SQL_DOUBLE, 15, 24, 8, 15, 0, false},
      {"DECIMAL(10,2)", "decimal", SQL_DECIMAL, 10, 12, 12, 10, 2, false},
      {"DECIMAL(65,30)", "decimal", SQL_DECIMAL, 65, 67, 67, 65, 30, false},
      {"DATE", "date", SQL_TYPE_DATE, 10, 10, 6, 0, 0, true},
      {"TIME(3)", "time", SQL_TYPE_TIME, 12, 14, 6, 3, 3, true},
      {"DATETIME(6)", "datetime", SQL_TYPE_TIMESTAMP, 26, 26, 16, 6, 6, true},
      {"TIMESTAMP", "timestamp", SQL_TYPE_TIMESTAMP, 19, 19, 16, 0, 0, true},
      {"YEAR", "year", SQL_SMALLINT, 4, 5, 2, 4, 0, true},
      {"CHAR(5)", "char", SQL_CHAR, 5, 20, 20, 0, 0, true},
      {"VARCHAR(100)", "varchar", SQL_VARCHAR, 100, 400, 400, 0, 0, true},
      {"VARCHAR(0)", "varchar", SQL_VARCHAR, 65530, 262120, 262120, 0, 0, true},
      {"VARBINARY(50)", "varbinary", SQL_VARBINARY, 50, 100, 50, 0, 0, true},
      {"TEXT", "text", SQL_LONGVARCHAR, 65535, 65535, 262140, 0, 0, true},
      {"LONGTEXT", "longtext", SQL_LONGVARCHAR, 1073741823, 1073741823, 2147483647, 0, 0, true},
      {"LONGBLOB", "longblob", SQL_LONGVARBINARY, 2147483647, 2147483647, 2147483647, 0, 0, true},
      {"ENUM('small','medium')", "enum", SQL_VARCHAR, 6, 24, 24, 0, 0, true},
  };
  std::string columns;
  // The position in the table makes the column names unique: c0, c1 and so on.
  for (const auto& c : cases) columns += ", c" + std::to_string(&c - cases) + " " + c.declaration;
  ASSERT_EQ(Run("CREATE TEMPORARY TABLE every_type (id INT" + columns + ")"), SQL_SUCCESS);
  // Preparing is enough, since applications may ask for the columns before they execute.
  ASSERT_EQ(Prepare("SELECT * FROM every_type"), SQL_SUCCESS);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.declaration);
    // Columns count from 1 and the first one is id, so row 0 of the table is column 2.
    const auto column = static_cast<SQLUSMALLINT>(&c - cases + 2);
    EXPECT_EQ(Name(column, SQL_DESC_TYPE_NAME), c.typeName);
    EXPECT_EQ(Number(column, SQL_DESC_CONCISE_TYPE), c.conciseType);
    EXPECT_EQ(Number(column, SQL_DESC_LENGTH), c.columnSize);
    EXPECT_EQ(Number(column, SQL_DESC_DISPLAY_SIZE), c.displaySize);
    EXPECT_EQ(Number(column, SQL_DESC_OCTET_LENGTH), c.octetLength);
    EXPECT_EQ(Number(column, SQL_DESC_PRECISION), c.precision);
    EXPECT_EQ(Number(column, SQL_DESC_SCALE), c.scale);
    EXPECT_EQ(Number(column, SQL_DESC_UNSIGNED), c.isUnsigned);
  }
}

TEST_F(Describe, TellsTheSizesOfResultsThatTheDriverMakes) {
  // This result isn't described by a table of the server, so the driver has to supply the sizes
  // itself. The 5 and 10 agree with those of SMALLINT and INT above.
  ASSERT_EQ(SQLGetTypeInfo(Statement.Handle(), SQL_ALL_TYPES), SQL_SUCCESS);
  EXPECT_EQ(Number(1, SQL_DESC_LENGTH), 128);
  EXPECT_EQ(Number(2, SQL_DESC_LENGTH), 5);
  EXPECT_EQ(Number(3, SQL_DESC_LENGTH), 10);
}

TEST_F(Describe, NamesColumnsAndWhereTheyComeFrom) {
  ASSERT_EQ(Run("CREATE TEMPORARY TABLE named (id INT AUTO_INCREMENT PRIMARY KEY)"), SQL_SUCCESS);
  // The alias differs from the column and the table to keep the names apart that are shown and
  // those that lie beneath. The second column is computed and has no table.
  ASSERT_EQ(Run("SELECT a.id AS `Schlüssel`, 1 + 1 AS two FROM named a"), SQL_SUCCESS);
  EXPECT_EQ(Name(1, SQL_DESC_NAME), "Schlüssel");
  EXPECT_EQ(Name(1, SQL_DESC_BASE_COLUMN_NAME), "id");
  EXPECT_EQ(Name(1, SQL_DESC_BASE_TABLE_NAME), "named");
  EXPECT_EQ(Name(1, SQL_DESC_CATALOG_NAME), "test");
  EXPECT_EQ(Name(2, SQL_DESC_TABLE_NAME), "");
  EXPECT_EQ(Number(1, SQL_DESC_AUTO_UNIQUE_VALUE), SQL_TRUE);
  EXPECT_EQ(Number(1, SQL_DESC_NULLABLE), SQL_NO_NULLS);

  SQLWCHAR name[5];
  SQLSMALLINT length = 0, type = 0;
  // The buffer takes 4 of the 9 characters and the closing null. The length returned is that of
  // the whole name, so that the caller can provide enough room.
  EXPECT_EQ(SQLDescribeColW(Statement.Handle(), 1, name, 5, &length, &type, nullptr, nullptr, nullptr),
            SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(StateOf(Statement), ss01004);
  EXPECT_EQ(length, 9) << "characters";
  EXPECT_EQ(name[4], 0);
  EXPECT_EQ(type, SQL_INTEGER);
  // Here the same buffer is measured in bytes, 10 for 5 characters, and so is the returned length:
  // 9 characters of 2 bytes make 18.
  EXPECT_EQ(SQLColAttributeW(Statement.Handle(), 1, SQL_COLUMN_NAME, name, 10, &length, nullptr),
            SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(length, 18) << "bytes";
}

TEST_F(Describe, KnowsTheIdentifiersOfVersion2) {
  ASSERT_EQ(Run("SELECT CAST(NULL AS DECIMAL(7,3)), 'abcde'"), SQL_SUCCESS);
  // The number of columns doesn't belong to any one column, so column 0 is fine here even without
  // bookmarks.
  EXPECT_EQ(Number(0, SQL_COLUMN_COUNT), 2);
  EXPECT_EQ(Number(1, SQL_COLUMN_PRECISION), 7);
  EXPECT_EQ(Number(1, SQL_COLUMN_SCALE), 3);
  EXPECT_EQ(Number(1, SQL_COLUMN_NULLABLE), SQL_NULLABLE);
  EXPECT_EQ(Number(2, SQL_COLUMN_LENGTH), 5);
}

TEST_F(Describe, TellsColumnsOfTheSameNameApart) {
  // Names are compared without regard to case, or the second column would keep its plain "id". A
  // repeated name gets the count of those before it and keeps its own spelling.
  ASSERT_EQ(Run("SELECT 1 AS ID, 2 AS id, 3 AS ID"), SQL_SUCCESS);
  EXPECT_EQ(Name(1, SQL_DESC_NAME), "ID");
  EXPECT_EQ(Name(2, SQL_DESC_NAME), "id_1");
  EXPECT_EQ(Name(3, SQL_DESC_LABEL), "ID_2");
}

TEST_F(Describe, RefusesWhatIsNotThere) {
  // The result of the call is left aside, as the state tells more: it separates a missing
  // statement, a missing column and a missing result.
  const auto describe = [&](SQLUSMALLINT column) {
    SQLDescribeCol(Statement.Handle(), column, nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
    return StateOf(Statement);
  };
  EXPECT_EQ(describe(1), ssHY010);
  Run("SELECT 1");
  EXPECT_EQ(describe(1), ssSuccess);
  EXPECT_EQ(describe(2), ss07009);
  EXPECT_EQ(describe(0), ss07009);
  Number(1, SQL_DESC_DATETIME_INTERVAL_CODE);
  EXPECT_EQ(StateOf(Statement), ssHY091);
  // Column 0 is the bookmark and exists only once bookmarks are on. Before that it is refused like
  // a column past the end.
  Statement.UseBookmarks = ubOn;
  EXPECT_EQ(describe(0), ssSuccess);
  EXPECT_EQ(Number(0, SQL_DESC_CONCISE_TYPE), SQL_BINARY);
  EXPECT_EQ(Number(0, SQL_DESC_OCTET_LENGTH), 8);
  constexpr SQLSMALLINT kNoType = 1234;
  SQLFetch(Statement.Handle());
  // The address merely has to be something other than null. The unknown type must be refused
  // before anything is written there.
  SQLGetData(Statement.Handle(), 1, kNoType, &Statement, 0, nullptr);
  EXPECT_EQ(StateOf(Statement), ssHY003);

  SQLCloseCursor(Statement.Handle());
  // A statement without a result is a different case from one that was never prepared: describing
  // a column gives 07005 instead of HY010, while the count of columns is still answered, with 0.
  Run("DO 1");
  EXPECT_EQ(describe(1), ss07005);
  EXPECT_EQ(Number(1, SQL_DESC_COUNT), 0);
}

TEST_F(Describe, AnswersThroughTheDescriptorToo) {
  TIRDescriptors& columns = Statement.IRD();
  ASSERT_EQ(Prepare("SELECT 1 AS a, NOW(3) AS b"), SQL_SUCCESS);
  SQLSMALLINT type, subType, nullable;
  SQLLEN length;
  char name[10];
  // The descriptor splits a moment into the general type SQL_DATETIME and a subtype, where the
  // column functions give one concise type. The length is that of the structure, 16 bytes.
  EXPECT_EQ(SQLGetDescRec(columns.Handle(), 2, Chars(name), sizeof name, nullptr, &type, &subType, &length, nullptr,
                          nullptr, &nullable),
            SQL_SUCCESS);
  EXPECT_STREQ(name, "b");
  EXPECT_EQ(type, SQL_DATETIME);
  EXPECT_EQ(subType, SQL_CODE_TIMESTAMP);
  EXPECT_EQ(length, 16);
  EXPECT_EQ(nullable, SQL_NO_NULLS);
  // A record past the last column is not an error here but the end of the data.
  EXPECT_EQ(SQLGetDescField(columns.Handle(), 3, SQL_DESC_TYPE, &type, 0, nullptr), SQL_NO_DATA);

  TIPDescriptors& parameters = Statement.IPD();
  // Copying the columns to the parameters lets an application insert into one table what it reads
  // from another. Both name and type have to arrive.
  EXPECT_EQ(SQLCopyDesc(columns.Handle(), parameters.Handle()), SQL_SUCCESS);
  EXPECT_EQ(parameters.Record(2)->Name, "b");
  EXPECT_EQ(parameters.Record(2)->ConciseType(), SQL_TYPE_TIMESTAMP);
}

TEST_F(Describe, TakesParametersOfUnknownTypeForTexts) {
  ASSERT_EQ(Prepare("SELECT ?, ?, ?"), SQL_SUCCESS);
  // Parameter 1 stays unbound on purpose and must be described by the defaults. For the bound ones
  // the driver returns what the application declared, with the old code SQL_TIMESTAMP turned into
  // SQL_TYPE_TIMESTAMP.
  SQLBindParameter(Statement.Handle(), 2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_DECIMAL, 12, 2, nullptr, 0, nullptr);
  SQLBindParameter(Statement.Handle(), 3, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_TIMESTAMP, 23, 3, nullptr, 0, nullptr);
  const struct {
    SQLSMALLINT type;
    SQLULEN size;
    SQLSMALLINT digits;
  } expected[] = {{SQL_WVARCHAR, 2000, 30}, {SQL_DECIMAL, 12, 2}, {SQL_TYPE_TIMESTAMP, 23, 3}};
  for (SQLUSMALLINT number = 1; number <= 3; ++number) {
    SQLSMALLINT type, digits, nullable;
    SQLULEN size;
    ASSERT_EQ(SQLDescribeParam(Statement.Handle(), number, &type, &size, &digits, &nullable), SQL_SUCCESS);
    EXPECT_EQ(type, expected[number - 1].type);
    EXPECT_EQ(size, expected[number - 1].size);
    EXPECT_EQ(digits, expected[number - 1].digits);
  }
  // The text has three markers, so a fourth parameter is refused even though the caller wants no
  // values back.
  SQLDescribeParam(Statement.Handle(), 4, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(StateOf(Statement), ss07009);

  // Lowering the count to 1 drops the records of parameters 2 and 3. The third marker is still in
  // the text, so it can be described, but as an unbound one. The global Number has to be named
  // with its scope because that of the fixture hides it.
  SQLSetDescField(Statement.IPD().Handle(), 0, SQL_DESC_COUNT, ::Number(1), 0);
  SQLSMALLINT type = 0;
  SQLDescribeParam(Statement.Handle(), 3, &type, nullptr, nullptr, nullptr);
  EXPECT_EQ(type, SQL_WVARCHAR) << "forgotten with its record";
}
