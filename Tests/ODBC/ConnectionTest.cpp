// What a driver manager checks itself or keeps from us: the functions of connections are called directly here.
#include "Handles.h"
#include "Support/TestServer.h"

using namespace odbc;

namespace {

// Connects an environment and a connection of its own for each test, with no driver manager in
// between. The version has to be set here, as no manager does it.
struct AConnection : testing::Test {
  AConnection() : Connection(*Environment.Connections.Create(Environment)) { Environment.Version = SQL_OV_ODBC3; }

  // The capacity told to the driver may differ from the real size of the buffer, so that tests can
  // pass -1 or 10. The buffer starts zeroed, which leaves Output a valid, empty text when the
  // driver writes nothing.
  SQLRETURN Connect(const std::string& keywords, SQLSMALLINT capacity = 1024) {
    const std::string settings = TestServer().Keywords() + keywords;
    SQLCHAR out[1024] = {};
    const SQLRETURN result = SQLDriverConnect(Connection.Handle(), nullptr, Chars(settings), SQL_NTS, out, capacity,
                                              nullptr, SQL_DRIVER_NOPROMPT);
    Output = reinterpret_cast<char*>(out);
    return result;
  }

  // The new statement stays in the list of its connection and is not freed here. Being static,
  // this also serves connections other than that of the fixture.
  static SQLHSTMT Run(TODBCConnection& connection, std::string_view sql) {
    SQLHSTMT statement = connection.Statements.Create(connection)->Handle();
    EXPECT_EQ(SQLExecDirect(statement, Chars(sql), SQL_NTS), SQL_SUCCESS) << sql;
    return statement;
  }

  std::string Catalog() {
    char name[100] = "";
    SQLGetConnectAttr(Connection.Handle(), SQL_ATTR_CURRENT_CATALOG, name, sizeof name, nullptr);
    return name;
  }

  // Must stay before Connection, because members are initialised in the order of their declaration
  // and the connection is created in this environment.
  TODBCEnvironment Environment;
  TODBCConnection& Connection;
  std::string Output;
};

}  // namespace

TEST_F(AConnection, TakesItsDefaultsFromAttributes) {
  const auto set = [&](SQLINTEGER id, SQLLEN value) {
    return SQLSetConnectAttr(Connection.Handle(), id, Number(value), 0);
  };
  const auto get = [&](SQLINTEGER id) {
    // A call that writes nothing leaves 4711 behind, which no expectation below matches.
    SQLUINTEGER value = 4711;
    SQLGetConnectAttr(Connection.Handle(), id, &value, 0, nullptr);
    return value;
  };
  EXPECT_EQ(get(SQL_ATTR_LOGIN_TIMEOUT), 15u);
  EXPECT_EQ(get(SQL_ATTR_AUTOCOMMIT), SQL_AUTOCOMMIT_ON);
  EXPECT_EQ(get(SQL_ATTR_TXN_ISOLATION), SQL_TXN_READ_COMMITTED);
  EXPECT_EQ(get(SQL_ATTR_CONNECTION_DEAD), SQL_CD_TRUE);
  EXPECT_EQ(Catalog(), "mysql");

  set(SQL_ATTR_LOGIN_TIMEOUT, 30);
  set(SQL_ATTR_ACCESS_MODE, SQL_MODE_READ_ONLY);
  // Like the timeout and the access mode, the catalog is set while there is no session yet.
  // Connecting has to apply it later.
  SQLSetConnectAttr(Connection.Handle(), SQL_ATTR_CURRENT_CATALOG, Chars("test"), SQL_NTS);
  ASSERT_EQ(Connect("Compress=True"), SQL_SUCCESS);
  // The login timeout of 30 set before connecting is now read as the timeout of the connection.
  EXPECT_EQ(get(SQL_ATTR_CONNECTION_TIMEOUT), 30u);
  EXPECT_EQ(get(SQL_ATTR_ACCESS_MODE), SQL_MODE_READ_ONLY);
  EXPECT_EQ(Catalog(), "test");
  // The output string repeats the keyword that came in the text, but not the timeout that came
  // through an attribute.
  EXPECT_EQ(Output.find("Timeout"), std::string::npos) << Output;
  EXPECT_NE(Output.find("Compress=True"), std::string::npos) << Output;

  EXPECT_EQ(set(SQL_ATTR_TXN_ISOLATION, 16), SQL_ERROR);
  // The error doesn't bring back the former level: the refused 16 is what the attribute reads from
  // now on.
  EXPECT_EQ(get(SQL_ATTR_TXN_ISOLATION), 16u);
  EXPECT_EQ(set(SQL_ATTR_ANSI_APP, SQL_AA_TRUE), SQL_ERROR);
  // The refusal of SQL_ATTR_ANSI_APP is a bare SQL_ERROR that leaves no diagnostic record.
  EXPECT_EQ(Connection.Diagnostics().Count(), 0u);
}

TEST_F(AConnection, HasTheIsolationThatWasAskedFor) {
  const auto ask = [&](SQLLEN level) {
    return SQLSetConnectAttr(Connection.Handle(), SQL_ATTR_TXN_ISOLATION, Number(level), 0);
  };
  // Asked for before there is a session, the level has to be remembered and applied on connecting.
  // In the loop below the session is open and each change must reach the server at once.
  ASSERT_EQ(ask(SQL_TXN_SERIALIZABLE), SQL_SUCCESS);
  ASSERT_EQ(Connect(""), SQL_SUCCESS);
  EXPECT_EQ(Connection.Engine.SingleValue("SELECT @@tx_isolation"), "SERIALIZABLE");
  for (const auto& [level, name] : {std::pair(SQL_TXN_READ_UNCOMMITTED, "READ-UNCOMMITTED"),
                                    {SQL_TXN_REPEATABLE_READ, "REPEATABLE-READ"},
                                    {SQL_TXN_READ_COMMITTED, "READ-COMMITTED"}}) {
    EXPECT_EQ(ask(level), SQL_SUCCESS);
    EXPECT_EQ(Connection.Engine.SingleValue("SELECT @@tx_isolation"), name);
  }
}

TEST_F(AConnection, HandsItsAttributesDownToNewStatements) {
  // Both are attributes of statements, set on the connection as defaults. They have to survive
  // connecting, since the statement that takes them over is created afterwards.
  SQLSetConnectAttr(Connection.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(77), 0);
  SQLSetConnectAttr(Connection.Handle(), SQL_ATTR_METADATA_ID, Number(SQL_TRUE), 0);
  ASSERT_EQ(Connect(""), SQL_SUCCESS);
  const TODBCStatement& statement = *Connection.Statements.Create(Connection);
  EXPECT_EQ(statement.QueryTimeout, 77u);
  EXPECT_TRUE(statement.MetadataId);
}

TEST_F(AConnection, EndsItsTransactionWithAllOthersOfTheEnvironment) {
  TODBCConnection& other = *Environment.Connections.Create(Environment);
  Environment.Connections.Create(Environment);  // never connected
  ASSERT_EQ(Connect("Database=test"), SQL_SUCCESS);
  // This connection gets no Database keyword of its own from the test, which is why the statements
  // below name the table together with its database.
  ASSERT_EQ(SQLDriverConnect(other.Handle(), nullptr, Chars(TestServer().Keywords()), SQL_NTS, nullptr, 0, nullptr,
                             SQL_DRIVER_NOPROMPT),
            SQL_SUCCESS);
  Run(Connection, "CREATE OR REPLACE TABLE ended_together (n INT)");
  // The rollback has to come first, because the table is not emptied between the rounds. Each
  // connection inserts one row per round: the rollback leaves 0, then the commit leaves 2.
  for (const auto& [completion, rows] : {std::pair(SQL_ROLLBACK, "0"), {SQL_COMMIT, "2"}}) {
    for (TODBCConnection* each : {&Connection, &other}) {
      SQLSetConnectAttr(each->Handle(), SQL_ATTR_AUTOCOMMIT, Number(SQL_AUTOCOMMIT_OFF), 0);
      Run(*each, "INSERT test.ended_together VALUES (1)");
    }
    // Called with the environment, this ends the transactions of both open connections and must
    // not fail over the third one, which has no session.
    EXPECT_EQ(SQLEndTran(SQL_HANDLE_ENV, Environment.Handle(), completion), SQL_SUCCESS);
    for (TODBCConnection* each : {&Connection, &other})
      EXPECT_EQ(each->Engine.SingleValue("SELECT COUNT(*) FROM test.ended_together"), rows);
  }
}

TEST_F(AConnection, StaysClosedWhenItsOutputStringIsImpossible) {
  // A negative capacity is an error and leaves no open session behind. A capacity that is merely
  // too small gives a warning and the connection stays: 10 leaves room for 9 characters and the
  // closing null.
  EXPECT_EQ(Connect("", -1), SQL_ERROR);
  EXPECT_EQ(Connection.Diagnostics().MostSevere(), ssHY090);
  EXPECT_FALSE(Connection.IsConnected());
  EXPECT_EQ(Connect("", 10), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(Output.size(), 9u);
  EXPECT_TRUE(Connection.IsConnected());
}

TEST_F(AConnection, CanBeMadeAgain) {
  ASSERT_EQ(Connect("Database=test"), SQL_SUCCESS);
  SQLHSTMT statement;
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, Connection.Handle(), &statement), SQL_SUCCESS);
  // Connecting while a session is open replaces it and takes its statements along. The old handle
  // is then unknown, so freeing it gives SQL_INVALID_HANDLE instead of touching a dead object.
  ASSERT_EQ(Connect("Database=mysql"), SQL_SUCCESS);
  EXPECT_EQ(Catalog(), "mysql");
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, statement), SQL_INVALID_HANDLE);

  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, Connection.Handle(), &statement), SQL_SUCCESS);
  // The session ends itself here, and the next statement runs into the loss. Neither result is
  // checked, as what counts is that connecting works again afterwards.
  SQLExecDirect(statement, Chars("KILL CONNECTION_ID()"), SQL_NTS);
  SQLExecDirect(statement, Chars("DO 'the session is lost'"), SQL_NTS);
  ASSERT_EQ(Connect("Database=test"), SQL_SUCCESS);
  EXPECT_EQ(Catalog(), "test");
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, statement), SQL_INVALID_HANDLE);
}

TEST_F(AConnection, FollowsTheDatabaseOfTheSession) {
  ASSERT_EQ(Connect("Database=test"), SQL_SUCCESS);
  SQLHSTMT statement;
  SQLAllocHandle(SQL_HANDLE_STMT, Connection.Handle(), &statement);
  ASSERT_EQ(SQLExecDirect(statement, Chars("USE mysql"), SQL_NTS), SQL_SUCCESS);
  EXPECT_EQ(Catalog(), "mysql");
  // The change of database has to be noticed behind another statement too, and below behind a
  // comment and in small letters.
  SQLExecDirect(statement, Chars("DO 1; USE test"), SQL_NTS);
  EXPECT_EQ(Catalog(), "test");
  SQLExecDirect(statement, Chars("/* again */ use test"), SQL_NTS);
  // On an open connection the attribute switches the session itself, as the server's own answer
  // confirms.
  SQLSetConnectAttr(Connection.Handle(), SQL_ATTR_CURRENT_CATALOG, Chars("mysql"), SQL_NTS);
  EXPECT_EQ(Connection.Engine.SingleValue("SELECT DATABASE()"), "mysql");
}

TEST_F(AConnection, TellsCountsOfRowsAsDiagnostics) {
  ASSERT_EQ(Connect("Database=test"), SQL_SUCCESS);
  SQLLEN count = 0;
  SQLHSTMT statement = Run(Connection, "CREATE TEMPORARY TABLE counted SELECT * FROM seq_1_to_3");
  // Record number 0 stands for the header, where the row counts are kept. The sequence table
  // supplies 3 rows.
  EXPECT_EQ(SQLGetDiagField(SQL_HANDLE_STMT, statement, 0, SQL_DIAG_ROW_COUNT, &count, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(count, 3);
  // Run executes at once, but the cursor type must be set before that, so this statement is
  // created by hand.
  statement = Connection.Statements.Create(Connection)->Handle();
  SQLSetStmtAttr(statement, SQL_ATTR_CURSOR_TYPE, Number(SQL_CURSOR_STATIC), 0);
  ASSERT_EQ(SQLExecDirect(statement, Chars("SELECT * FROM counted LIMIT 2"), SQL_NTS), SQL_SUCCESS);
  SQLGetDiagField(SQL_HANDLE_STMT, statement, 0, SQL_DIAG_CURSOR_ROW_COUNT, &count, 0, nullptr);
  EXPECT_EQ(count, 2);
  // A row count belongs to a statement, so asking a connection for it is an error.
  EXPECT_EQ(SQLGetDiagField(SQL_HANDLE_DBC, Connection.Handle(), 0, SQL_DIAG_ROW_COUNT, &count, 0, nullptr),
            SQL_ERROR);
}

TEST_F(AConnection, HasNothingToRunAfterATextThatWasRefused) {
  ASSERT_EQ(Connect(""), SQL_SUCCESS);
  SQLHSTMT statement;
  SQLAllocHandle(SQL_HANDLE_STMT, Connection.Handle(), &statement);
  ASSERT_EQ(SQLPrepare(statement, Chars("SELECT 'the text before'"), SQL_NTS), SQL_SUCCESS);
  // The text breaks off inside its nested braces and can't be prepared. The text prepared before
  // it must be forgotten as well, or SQLExecute below would quietly run the wrong one instead of
  // reporting HY010.
  ASSERT_EQ(SQLPrepare(statement, Chars("{d " + std::string(1000, '{')), SQL_NTS), SQL_ERROR);
  SQLFreeStmt(statement, SQL_CLOSE);
  EXPECT_EQ(SQLExecute(statement), SQL_ERROR);
  EXPECT_EQ(TODBCObject::Find<TODBCStatement>(statement)->Diagnostics().MostSevere(), ssHY010);
}
