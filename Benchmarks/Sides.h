// The two ways to the server that jobs compare. Whatever fails ends the program.
#pragma once

#include <mysql.h>
#include <sql.h>
#include <sqlext.h>

#include <cstring>
#include <functional>

#include "Compare.h"
#include "Support/TestServer.h"

// What every connection of either side gets while it is set.
inline struct TWay {
  // Called between mysql_init and the connect, where options still take effect.
  std::function<void(MYSQL*)> Configure;
  // Goes into the middle of the connection string, so it has to end with a semicolon unless it is
  // empty.
  std::string Keywords;
} way;

// The client library's side.
class TLibrary {
 public:
  // `configure` sets options before the connect.
  explicit TLibrary(const std::function<void(MYSQL*)>& configure = {}, const TTestServer& server = TestServer())
      : connection_(mysql_init(nullptr)) {
    // Options come before the connect: first this, then those of way, then the caller's, which can
    // thus replace the others.
    mysql_options(connection_, MYSQL_SET_CHARSET_NAME, "utf8mb4");
    if (way.Configure) way.Configure(connection_);
    if (configure) configure(connection_);
    // Returns null on failure. Check(1) then ends the program with the library's message.
    if (!mysql_real_connect(connection_, server.Host.c_str(), server.User.c_str(), server.Password.c_str(), "test",
                            server.Port, nullptr, 0))
      Check(1);
  }
  TLibrary(const TLibrary&) = delete;
  ~TLibrary() { mysql_close(connection_); }

  MYSQL* Connection() { return connection_; }
  // For functions of the library that return 0 on success.
  void Check(int failed) {
    if (failed) Fail(std::string("client library: ") + mysql_error(connection_));
  }
  void Run(const char* sql) {
    Check(mysql_real_query(connection_, sql, std::strlen(sql)));
    // Null for a statement without a result, such as BEGIN. Otherwise all rows have to be read
    // before the connection can take the next statement.
    if (MYSQL_RES* result = mysql_use_result(connection_)) {
      while (mysql_fetch_row(result)) {
      }
      mysql_free_result(result);
    }
  }

 private:
  MYSQL* connection_;
};

// Our side, through the driver manager.
class TDriver {
 public:
  // The keywords come on top of those that lead to the server, and win.
  explicit TDriver(const std::string& keywords = {}) {
    // The order is fixed: the ODBC version has to be set before a connection is allocated, and a
    // statement needs an open connection.
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
    SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
    // The parts are joined as they are, so each but the last has to bring its own closing
    // semicolon.
    std::string text = "Driver=Quelta MySQL;" + TestServer().Keywords() + "Database=test;" + way.Keywords + keywords;
    Check(SQL_HANDLE_DBC, connection_,
          SQLDriverConnect(connection_, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0,
                           nullptr, SQL_DRIVER_NOPROMPT));
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &Statement);
  }
  TDriver(const TDriver&) = delete;
  // Frees in the reverse order, and disconnects first, as an open connection cannot be freed.
  ~TDriver() {
    SQLFreeHandle(SQL_HANDLE_STMT, Statement);
    SQLDisconnect(connection_);
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
  }

  // Returns the code, so that loops can tell SQL_NO_DATA from a row.
  SQLRETURN Check(SQLRETURN code) { return Check(SQL_HANDLE_STMT, Statement, code); }
  void Execute(const char* sql) {
    Check(SQLExecDirect(Statement, reinterpret_cast<SQLCHAR*>(const_cast<char*>(sql)), SQL_NTS));
  }
  // For attributes that are numbers: the value itself travels in the pointer.
  void Set(SQLINTEGER attribute, SQLULEN value) {
    Check(SQLSetStmtAttr(Statement, attribute, reinterpret_cast<SQLPOINTER>(value), 0));
  }
  // Closes the cursor but keeps the bindings and attributes. It does no harm if none is open.
  void Close() { SQLFreeStmt(Statement, SQL_CLOSE); }

  SQLHSTMT Statement = nullptr;

 private:
  static SQLRETURN Check(SQLSMALLINT type, SQLHANDLE handle, SQLRETURN code) {
    // The end of the data is no failure, and neither is SQL_SUCCESS_WITH_INFO. With other codes
    // the first diagnostic record is printed and the program ends.
    if (SQL_SUCCEEDED(code) || code == SQL_NO_DATA) return code;
    SQLCHAR state[6] = {};
    SQLCHAR message[512] = {};
    SQLGetDiagRec(type, handle, 1, state, nullptr, message, sizeof message, nullptr);
    Fail(std::string("driver: ") + reinterpret_cast<char*>(state) + " " + reinterpret_cast<char*>(message));
  }

  SQLHENV environment_ = nullptr;
  SQLHDBC connection_ = nullptr;
};
