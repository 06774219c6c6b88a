// Connecting, and what a user reads when it fails.
#include <gtest/gtest.h>

#include "Support/Client.h"
#include "Support/TestServer.h"

namespace {

// Opens connections with extra keywords and checks the outcome: a failure with its state and
// message, a warning that leaves the connection usable, or a working session. Most tests go
// through TClient, which connects in its constructor and reports failure as a TOdbcFailure. The
// last test calls ODBC directly, because it needs the connection string that SQLDriverConnect
// returns.
TEST(Connect, TellsWhyItFailed) {
  const struct {
    const char* Keywords;
    const char* State;
    const char* Message;
  } cases[] = {
      {"PWD=wrong", "08001", "Access denied for user"},
      {"Server=no-such-host.invalid", "08001", "Unknown host 'no-such-host.invalid'"},
      {"Port=1", "08001", "Connection refused"},
      {"Port=70000", "08001", "70000 is not a port"},
      {"Database=nowhere", "08001", "Unknown database 'nowhere'"},
      {"Use SSL=perhaps", "08001", "Use SSL"},
      {"Use Http=yes", "08001", "Use Http"},
      {"Description={x;Use SSL=True", "08001", "Description"},
      {"Character Set=klingon", "08001", "klingon"},
      {"Server=/no/such/socket", "08001", "/no/such/socket"},
  };
  for (const auto& c : cases) {
    try {
      TClient client(c.Keywords);
      // Reached only when the constructor did not throw. ADD_FAILURE notes the case and lets the
      // loop go on to the others.
      ADD_FAILURE() << c.Keywords;
    } catch (const TOdbcFailure& failure) {
      EXPECT_EQ(failure.State, c.State) << c.Keywords;
      EXPECT_NE(std::string(failure.what()).find(c.Message), std::string::npos) << failure.what();
    }
  }
}

TEST(Connect, GoesOnWithoutAKeywordThatItCannotRead) {
  for (const char* keywords : {"NoSuchKeyword=1", "Connection Timeout=soon", "ODBC Behavior=4"}) {
    TClient client(keywords);
    EXPECT_EQ(client.ConnectWarning(), "01S00") << keywords;
    EXPECT_EQ(client.Ask("SELECT 1"), (TTextRows{{"1"}}));
  }
  // Without an extra keyword there is no warning, so the 01S00 above comes from the keyword.
  EXPECT_EQ(TClient().ConnectWarning(), "");
}

TEST(Connect, ReachesTheServerInEveryWay) {
  const std::string socket = TestServer().Socket;
  // The literals are wrapped in std::string because a braced list in a range-for needs one element
  // type, and "Server=" + socket already is a std::string.
  for (const std::string& keywords : {std::string("Compress=True"), "Server=" + socket,
                                      std::string("IP Version=ivIPBoth"), std::string("Interactive=True"),
                                      std::string("Character Set=utf8mb4"), std::string("Connection Timeout=-1")}) {
    const TClient client(keywords);
    EXPECT_EQ(client.Ask("SELECT REPEAT('quelta', 5000) = REPEAT('quelta', 5000)"), (TTextRows{{"1"}})) << keywords;
  }
}

TEST(Connect, KeepsAPasswordWithSpecialCharacters) {
  const TClient admin;
  // OR REPLACE lets the test run again after a run that stopped before the DROP USER below.
  admin.Run("CREATE OR REPLACE USER odd@'%' IDENTIFIED BY 'a;b}c=\"d'");
  admin.Run("GRANT SELECT ON test.* TO odd@'%'");
  // Braces keep the semicolon from ending the value, and a doubled closing brace stands for one:
  // {a;b}}c="d} is read as a;b}c="d, the password set above.
  EXPECT_EQ(TClient("UID=odd;PWD={a;b}}c=\"d}").Ask("SELECT SUBSTRING_INDEX(USER(), '@', 1)"), (TTextRows{{"odd"}}));
  admin.Run("DROP USER odd@'%'");
}

TEST(Connect, ReturnsAConnectionStringWithoutThePasswordInClear) {
  const TTestServer& server = TestServer();
  SQLHENV environment;
  SQLHDBC connection;
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
  // The version has to be set before a connection handle can be allocated from the environment.
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  SQLCHAR out[1024] = {};
  SQLSMALLINT length = 0;
  // The text is taken by value because SQLDriverConnect wants a pointer to characters that are not
  // const.
  const auto connect = [&](std::string text) {
    return SQLDriverConnect(connection, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, out, sizeof out,
                            &length, SQL_DRIVER_NOPROMPT);
  };
  ASSERT_EQ(connect("Driver=Quelta MySQL;" + server.Keywords()), SQL_SUCCESS);
  // This has to be a copy, since the second connect writes to the same buffer.
  const std::string first = reinterpret_cast<char*>(out);
  // SQLDriverConnect reports the full length even if it had to cut the text, so equal sizes show
  // that the buffer was large enough.
  EXPECT_EQ(first.size(), static_cast<size_t>(length));
  EXPECT_EQ(first.find(server.Password), std::string::npos) << first;
  // A connection handle must be disconnected before it can connect again or be freed.
  SQLDisconnect(connection);
  // What came back leads to the same place.
  EXPECT_EQ(connect(first), SQL_SUCCESS) << first;
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

}  // namespace
