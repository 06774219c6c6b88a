#include "Support/Client.h"

#include <algorithm>

#include "Support/Arguments.h"
#include "Support/TestServer.h"

namespace {

struct TRecord {
  std::string State;
  std::string Message;
};

TRecord Record(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number) {
  SQLCHAR state[6] = {};
  SQLCHAR message[1024] = {};
  if (!SQL_SUCCEEDED(SQLGetDiagRec(type, handle, number, state, nullptr, message, sizeof message, nullptr)))
    return {};
  return {reinterpret_cast<char*>(state), reinterpret_cast<char*>(message)};
}

SQLRETURN CheckHandle(SQLSMALLINT type, SQLHANDLE handle, SQLRETURN code) {
  if (code != SQL_ERROR && code != SQL_INVALID_HANDLE) return code;
  const TRecord record = Record(type, handle, 1);
  throw TOdbcFailure(record.State, record.State + " " + record.Message);
}

}  // namespace

TClient::TClient(const std::string& keywords, SQLINTEGER odbcVersion) {
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
  SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(static_cast<SQLLEN>(odbcVersion)),
                0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
  try {
    Connect(keywords);
  } catch (const TOdbcFailure&) {
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
    throw;
  }
}

void TClient::Connect(const std::string& keywords) {
  // In capitals: under a Turkish locale the driver manager knows the keyword in no other spelling.
  const std::string text = "DRIVER=Quelta MySQL;" + TestServer().Keywords() + "Database=test;" + keywords;
  CheckHandle(SQL_HANDLE_DBC, connection_,
              SQLDriverConnect(connection_, nullptr, Chars(text), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT));
  connectWarning_ = Record(SQL_HANDLE_DBC, connection_, 1).State;
}

TClient::~TClient() {
  if (SQLDisconnect(connection_) == SQL_ERROR) {
    SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_ROLLBACK);
    SQLDisconnect(connection_);
  }
  SQLFreeHandle(SQL_HANDLE_DBC, connection_);
  SQLFreeHandle(SQL_HANDLE_ENV, environment_);
}

void TClient::SetAutoCommit(bool on) {
  const SQLLEN value = on ? SQL_AUTOCOMMIT_ON : SQL_AUTOCOMMIT_OFF;
  CheckHandle(SQL_HANDLE_DBC, connection_,
              SQLSetConnectAttr(connection_, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(value), 0));
}

void TClient::Commit() {
  CheckHandle(SQL_HANDLE_DBC, connection_, SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_COMMIT));
}

void TClient::Rollback() {
  CheckHandle(SQL_HANDLE_DBC, connection_, SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_ROLLBACK));
}

void TClient::Run(const std::string& sql) const {
  TStatement(*this).Execute(sql);
}

TTextRows TClient::Ask(const std::string& sql) const {
  const TStatement statement(*this);
  statement.Execute(sql);
  return statement.Rows();
}

// MySQL cannot read INFORMATION_SCHEMA's list while any session runs a statement with a byte that its character set
// lacks.
bool TClient::SeesSession(const std::string& id, const std::string& beginning) const {
  enum { kId = 0, kState = 6, kStatement = 7 };
  return std::ranges::any_of(Ask("SHOW PROCESSLIST"), [&](const TTextRow& session) {
    return session[kId] == id &&
           (session[kState].starts_with(beginning) || session[kStatement].starts_with(beginning));
  });
}

TStatement::TStatement(const TClient& client) {
  CheckHandle(SQL_HANDLE_DBC, client.Handle(), SQLAllocHandle(SQL_HANDLE_STMT, client.Handle(), &statement_));
}

TStatement::~TStatement() {
  SQLFreeHandle(SQL_HANDLE_STMT, statement_);
}

SQLRETURN TStatement::Check(SQLRETURN code) const {
  return CheckHandle(SQL_HANDLE_STMT, statement_, code);
}

std::string TStatement::State(SQLSMALLINT record) const {
  return Record(SQL_HANDLE_STMT, statement_, record).State;
}

SQLRETURN TStatement::Execute(const std::string& sql) const {
  return Check(SQLExecDirect(statement_, Chars(sql), SQL_NTS));
}

void TStatement::Prepare(const std::string& sql) const {
  Check(SQLPrepare(statement_, Chars(sql), SQL_NTS));
}

std::string TStatement::Text(SQLUSMALLINT column) const {
  std::string text;
  char piece[1000];
  for (;;) {
    SQLLEN length = 0;
    const SQLRETURN code = Check(SQLGetData(statement_, column, SQL_C_CHAR, piece, sizeof piece, &length));
    if (code == SQL_NO_DATA) return text;
    if (length == SQL_NULL_DATA) return "NULL";
    text.append(piece, std::min<size_t>(length, sizeof piece - 1));
    if (code == SQL_SUCCESS) return text;
  }
}

TTextRows TStatement::Rows() const {
  SQLSMALLINT columns = 0;
  Check(SQLNumResultCols(statement_, &columns));
  TTextRows rows;
  while (Fetch()) {
    TTextRow& row = rows.emplace_back();
    for (SQLUSMALLINT column = 1; column <= columns; ++column) row.push_back(Text(column));
  }
  return rows;
}
