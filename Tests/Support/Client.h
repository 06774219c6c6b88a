// A program that uses the driver as others do: through the driver manager, against the real server.
#pragma once

#include <sql.h>
#include <sqlext.h>

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// What a call reported instead of success.
struct TOdbcFailure : std::runtime_error {
  TOdbcFailure(std::string state, const std::string& message) : runtime_error(message), State(std::move(state)) {}
  std::string State;
};

// A row as text; NULL reads as "NULL".
using TTextRow = std::vector<std::string>;
using TTextRows = std::vector<TTextRow>;

class TClient {
 public:
  // The keywords come on top of those that lead to the test server, and win. Throws what the connect reports.
  explicit TClient(const std::string& keywords = {}, SQLINTEGER odbcVersion = SQL_OV_ODBC3);
  ~TClient();
  // Again, after SQLDisconnect.
  void Connect(const std::string& keywords = {});
  TClient(const TClient&) = delete;

  SQLHDBC Handle() const { return connection_; }
  // The SQLSTATE of the first record that the connect left although it succeeded; empty when there is none.
  const std::string& ConnectWarning() const { return connectWarning_; }

  void SetAutoCommit(bool on);
  void Commit();
  void Rollback();
  // For a test's own set-up and questions.
  void Run(const std::string& sql) const;
  TTextRows Ask(const std::string& sql) const;
  // Whether there is a session with this number and, if a beginning is given, whether its state or statement has it.
  bool SeesSession(const std::string& id, const std::string& beginning = {}) const;
  bool IsMariaDB() const { return Ask("SELECT VERSION()")[0][0].find("MariaDB") != std::string::npos; }

 private:
  SQLHENV environment_ = nullptr;
  SQLHDBC connection_ = nullptr;
  std::string connectWarning_;
};

class TStatement {
 public:
  explicit TStatement(const TClient& client);
  ~TStatement();
  TStatement(const TStatement&) = delete;

  SQLHSTMT Handle() const { return statement_; }
  // Passes every return code but SQL_ERROR and SQL_INVALID_HANDLE on, and throws those.
  SQLRETURN Check(SQLRETURN code) const;
  // The SQLSTATE of a record; empty when there is none.
  std::string State(SQLSMALLINT record = 1) const;

  SQLRETURN Execute(const std::string& sql) const;
  void Prepare(const std::string& sql) const;
  SQLRETURN Execute() const { return Check(SQLExecute(statement_)); }
  bool Fetch() const { return Check(SQLFetch(statement_)) != SQL_NO_DATA; }
  // One column of the current row, whatever its length.
  std::string Text(SQLUSMALLINT column) const;
  // What is left of the current result.
  TTextRows Rows() const;

 private:
  SQLHSTMT statement_ = nullptr;
};

// The SQLSTATE that an action fails with; empty when it succeeds.
template <class TAction>
std::string FailureOf(TAction&& action) {
  try {
    action();
    return {};
  } catch (const TOdbcFailure& failure) {
    return failure.State;
  }
}

// A value as it lies in an application's buffer.
template <class T>
std::string Raw(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
inline std::string Wide(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
}
