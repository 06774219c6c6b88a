// Compares the driver with the server's C client library: the same jobs, one after the other, and the ratio of their
// times. Below 1.0 the driver is the faster one.
#include <mysql.h>
#include <sql.h>
#include <sqlext.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "Support/TestServer.h"

namespace {

[[noreturn]] void Fail(const std::string& message) {
  std::fprintf(stderr, "%s\n", message.c_str());
  std::exit(1);
}

// The client library's side.
class TLibrary {
 public:
  explicit TLibrary(const TTestServer& server) : connection_(mysql_init(nullptr)) {
    mysql_options(connection_, MYSQL_SET_CHARSET_NAME, "utf8mb4");
    if (!mysql_real_connect(connection_, server.Host.c_str(), server.User.c_str(), server.Password.c_str(), "test",
                            server.Port, nullptr, 0))
      Check(1);
  }
  ~TLibrary() { mysql_close(connection_); }

  MYSQL* Connection() { return connection_; }
  void Check(int failed) {
    if (failed) Fail(std::string("client library: ") + mysql_error(connection_));
  }
  void Run(const char* sql) {
    Check(mysql_real_query(connection_, sql, std::strlen(sql)));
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
  explicit TDriver(const TTestServer& server) {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
    SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
    std::string text = "Driver=Quelta MySQL;" + server.Keywords() + "Database=test";
    Check(SQL_HANDLE_DBC, connection_,
          SQLDriverConnect(connection_, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0,
                           nullptr, SQL_DRIVER_NOPROMPT));
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &Statement);
  }
  ~TDriver() {
    SQLFreeHandle(SQL_HANDLE_STMT, Statement);
    SQLDisconnect(connection_);
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
  }

  SQLRETURN Check(SQLRETURN code) { return Check(SQL_HANDLE_STMT, Statement, code); }
  void Execute(const char* sql) {
    Check(SQLExecDirect(Statement, reinterpret_cast<SQLCHAR*>(const_cast<char*>(sql)), SQL_NTS));
  }
  void Close() { SQLFreeStmt(Statement, SQL_CLOSE); }

  SQLHSTMT Statement = nullptr;

 private:
  static SQLRETURN Check(SQLSMALLINT type, SQLHANDLE handle, SQLRETURN code) {
    if (SQL_SUCCEEDED(code) || code == SQL_NO_DATA) return code;
    SQLCHAR state[6] = {};
    SQLCHAR message[512] = {};
    SQLGetDiagRec(type, handle, 1, state, nullptr, message, sizeof message, nullptr);
    Fail(std::string("driver: ") + reinterpret_cast<char*>(state) + " " + reinterpret_cast<char*>(message));
  }

  SQLHENV environment_ = nullptr;
  SQLHDBC connection_ = nullptr;
};

constexpr int kConnects = 500;
constexpr int kQueries = 20'000;
constexpr char kMillionRows[] = "SELECT i, big, d, dec_, name, moment FROM million";

void Prepare(const TTestServer& server) {
  TLibrary library(server);
  library.Run(
      "CREATE TABLE IF NOT EXISTS million (i INT, big BIGINT, d DOUBLE, dec_ DECIMAL(12,2), name VARCHAR(30), "
      "moment DATETIME) ENGINE=MyISAM");
  library.Run("TRUNCATE million");
  library.Run(
      "INSERT INTO million SELECT seq, seq * 4294967296, seq / 7, seq / 100, CONCAT('customer number ', seq), "
      "'2024-01-01' + INTERVAL seq SECOND FROM seq_1_to_1000000");
}

// The values of a row, as a program would hold them.
struct TRow {
  SQLINTEGER I;
  SQLBIGINT Big;
  double D;
  double Dec;
  char Name[31];
  SQL_TIMESTAMP_STRUCT Moment;
};

uint64_t checksum = 0;  // so that no side skips the work

void ConnectLibrary(const TTestServer& server) {
  for (int i = 0; i < kConnects; ++i) TLibrary library(server);
}
void ConnectDriver(const TTestServer& server) {
  for (int i = 0; i < kConnects; ++i) TDriver driver(server);
}

void QueryLibrary(const TTestServer& server) {
  TLibrary library(server);
  for (int i = 0; i < kQueries; ++i) library.Run("SELECT 1");
}
void QueryDriver(const TTestServer& server) {
  TDriver driver(server);
  for (int i = 0; i < kQueries; ++i) {
    driver.Execute("SELECT 1");
    while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA) {
    }
    driver.Close();
  }
}

// Texts from the server, as the driver gets them, into the same types.
void RowsLibrary(const TTestServer& server) {
  TLibrary library(server);
  library.Check(mysql_real_query(library.Connection(), kMillionRows, sizeof kMillionRows - 1));
  MYSQL_RES* result = mysql_use_result(library.Connection());
  TRow row;
  while (const MYSQL_ROW values = mysql_fetch_row(result)) {
    const unsigned long* lengths = mysql_fetch_lengths(result);
    row.I = static_cast<SQLINTEGER>(std::strtol(values[0], nullptr, 10));
    row.Big = std::strtoll(values[1], nullptr, 10);
    row.D = std::strtod(values[2], nullptr);
    row.Dec = std::strtod(values[3], nullptr);
    std::memcpy(row.Name, values[4], lengths[4] + 1);
    std::sscanf(values[5], "%hd-%hu-%hu %hu:%hu:%hu", &row.Moment.year, &row.Moment.month, &row.Moment.day,
                &row.Moment.hour, &row.Moment.minute, &row.Moment.second);
    checksum += static_cast<uint64_t>(row.I) + lengths[4];
  }
  mysql_free_result(result);
}

// The same from a prepared statement: the server then sends numbers and dates as they are, and saves the time that it
// takes to write them as text. The driver prepares no queries.
void BinaryRowsLibrary(const TTestServer& server) {
  TLibrary library(server);
  MYSQL_STMT* statement = mysql_stmt_init(library.Connection());
  library.Check(mysql_stmt_prepare(statement, kMillionRows, sizeof kMillionRows - 1));
  library.Check(mysql_stmt_execute(statement));
  TRow row;
  MYSQL_TIME moment;
  unsigned long length = 0;
  MYSQL_BIND binds[6] = {};
  const auto bind = [&binds](int column, enum_field_types type, void* buffer, unsigned long size) {
    binds[column].buffer_type = type;
    binds[column].buffer = buffer;
    binds[column].buffer_length = size;
  };
  bind(0, MYSQL_TYPE_LONG, &row.I, sizeof row.I);
  bind(1, MYSQL_TYPE_LONGLONG, &row.Big, sizeof row.Big);
  bind(2, MYSQL_TYPE_DOUBLE, &row.D, sizeof row.D);
  bind(3, MYSQL_TYPE_DOUBLE, &row.Dec, sizeof row.Dec);
  bind(4, MYSQL_TYPE_STRING, row.Name, sizeof row.Name);
  bind(5, MYSQL_TYPE_DATETIME, &moment, sizeof moment);
  binds[4].length = &length;
  library.Check(mysql_stmt_bind_result(statement, binds));
  while (mysql_stmt_fetch(statement) == 0) checksum += static_cast<uint64_t>(row.I) + length;
  mysql_stmt_close(statement);
}

void RowsDriver(const TTestServer& server, SQLULEN blockSize) {
  TDriver driver(server);
  // Column by column, as programs that read blocks bind.
  std::vector<SQLINTEGER> i(blockSize);
  std::vector<SQLBIGINT> big(blockSize);
  std::vector<double> d(blockSize), dec(blockSize);
  std::vector<char> name(blockSize * sizeof TRow::Name);
  std::vector<SQL_TIMESTAMP_STRUCT> moment(blockSize);
  std::vector<SQLLEN> lengths[6];
  for (auto& column : lengths) column.resize(blockSize);
  SQLULEN fetched = 0;
  SQLSetStmtAttr(driver.Statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(blockSize), 0);
  SQLSetStmtAttr(driver.Statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  const auto bind = [&](SQLUSMALLINT column, SQLSMALLINT type, void* buffer, SQLLEN size) {
    driver.Check(SQLBindCol(driver.Statement, column, type, buffer, size, lengths[column - 1].data()));
  };
  bind(1, SQL_C_SLONG, i.data(), 0);
  bind(2, SQL_C_SBIGINT, big.data(), 0);
  bind(3, SQL_C_DOUBLE, d.data(), 0);
  bind(4, SQL_C_DOUBLE, dec.data(), 0);
  bind(5, SQL_C_CHAR, name.data(), sizeof TRow::Name);
  bind(6, SQL_C_TYPE_TIMESTAMP, moment.data(), 0);
  driver.Execute(kMillionRows);
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA)
    for (SQLULEN row = 0; row < fetched; ++row) checksum += static_cast<uint64_t>(i[row] + lengths[4][row]);
}

// As programs do that learn the columns only from the result.
void GetDataDriver(const TTestServer& server) {
  TDriver driver(server);
  driver.Execute(kMillionRows);
  TRow row;
  SQLLEN length = 0;
  const auto get = [&](SQLUSMALLINT column, SQLSMALLINT type, void* buffer, SQLLEN size) {
    driver.Check(SQLGetData(driver.Statement, column, type, buffer, size, &length));
  };
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA) {
    get(1, SQL_C_SLONG, &row.I, 0);
    get(2, SQL_C_SBIGINT, &row.Big, 0);
    get(3, SQL_C_DOUBLE, &row.D, 0);
    get(4, SQL_C_DOUBLE, &row.Dec, 0);
    get(6, SQL_C_TYPE_TIMESTAMP, &row.Moment, 0);
    get(5, SQL_C_CHAR, row.Name, sizeof row.Name);
    checksum += static_cast<uint64_t>(row.I + length);
  }
}

constexpr char kLongTexts[] = "SELECT REPEAT('0123456789abcdef', 1048576) FROM seq_1_to_20";
constexpr size_t kPiece = 4096;

void LongTextLibrary(const TTestServer& server) {
  TLibrary library(server);
  library.Check(mysql_real_query(library.Connection(), kLongTexts, sizeof kLongTexts - 1));
  MYSQL_RES* result = mysql_use_result(library.Connection());
  char piece[kPiece];
  while (const MYSQL_ROW values = mysql_fetch_row(result)) {
    const unsigned long length = mysql_fetch_lengths(result)[0];
    for (unsigned long at = 0; at < length; at += kPiece) {
      std::memcpy(piece, values[0] + at, std::min<unsigned long>(kPiece, length - at));
      checksum += static_cast<uint8_t>(piece[0]);
    }
  }
  mysql_free_result(result);
}

void LongTextDriver(const TTestServer& server, SQLSMALLINT cType) {
  TDriver driver(server);
  driver.Execute(kLongTexts);
  char piece[kPiece];
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA)
    while (driver.Check(SQLGetData(driver.Statement, 1, cType, piece, sizeof piece, nullptr)) != SQL_NO_DATA)
      checksum += static_cast<uint8_t>(piece[0]);
}

// Inserts: a number and a text in each row, all in one transaction.
constexpr int kInserts = 20'000;
constexpr int kArrays = 200;
constexpr size_t kArraySize = 1000;
constexpr char kInsert[] = "INSERT INTO inserted VALUES (?, ?)";

struct TInserted {
  SQLINTEGER Number;
  char Name[32];
  SQLLEN Length;
};

std::vector<TInserted> NewRows() {
  std::vector<TInserted> rows(kArraySize);
  for (size_t i = 0; i < kArraySize; ++i) {
    rows[i].Number = static_cast<SQLINTEGER>(i);
    rows[i].Length = std::snprintf(rows[i].Name, sizeof rows[i].Name, "customer number %zu", i);
  }
  return rows;
}

// A prepared statement with a row of parameters for each row: nothing that the library can do is faster, its bulk
// operations included.
void InsertLibrary(const TTestServer& server, size_t arraySize, int count) {
  TLibrary library(server);
  library.Run("CREATE OR REPLACE TABLE inserted (number INT, name VARCHAR(50))");
  library.Run("BEGIN");
  std::vector<TInserted> rows = NewRows();
  std::string sql = kInsert;
  std::vector<MYSQL_BIND> binds(2 * arraySize);
  std::vector<unsigned long> lengths(arraySize);
  for (size_t i = 0; i < arraySize; ++i) {
    if (i > 0) sql += ",(?, ?)";
    binds[2 * i].buffer_type = MYSQL_TYPE_LONG;
    binds[2 * i].buffer = &rows[i].Number;
    binds[2 * i + 1].buffer_type = MYSQL_TYPE_STRING;
    binds[2 * i + 1].buffer = rows[i].Name;
    binds[2 * i + 1].length = &lengths[i];
    lengths[i] = static_cast<unsigned long>(rows[i].Length);
  }
  MYSQL_STMT* statement = mysql_stmt_init(library.Connection());
  library.Check(mysql_stmt_prepare(statement, sql.data(), sql.size()));
  library.Check(mysql_stmt_bind_param(statement, binds.data()));
  for (int i = 0; i < count; ++i) library.Check(mysql_stmt_execute(statement));
  mysql_stmt_close(statement);
  library.Run("COMMIT");
}

void InsertDriver(const TTestServer& server, size_t arraySize, int count) {
  TDriver driver(server);
  driver.Execute("CREATE OR REPLACE TABLE inserted (number INT, name VARCHAR(50))");
  driver.Execute("BEGIN");
  std::vector<TInserted> rows = NewRows();
  const auto set = [&](SQLINTEGER attribute, size_t value) {
    driver.Check(SQLSetStmtAttr(driver.Statement, attribute, reinterpret_cast<SQLPOINTER>(value), 0));
  };
  set(SQL_ATTR_PARAM_BIND_TYPE, sizeof(TInserted));
  set(SQL_ATTR_PARAMSET_SIZE, arraySize);
  driver.Check(SQLBindParameter(driver.Statement, 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0,
                                &rows[0].Number, 0, nullptr));
  driver.Check(SQLBindParameter(driver.Statement, 2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 50, 0, rows[0].Name,
                                sizeof rows[0].Name, &rows[0].Length));
  driver.Check(SQLPrepare(driver.Statement, reinterpret_cast<SQLCHAR*>(const_cast<char*>(kInsert)), SQL_NTS));
  for (int i = 0; i < count; ++i) driver.Check(SQLExecute(driver.Statement));
  set(SQL_ATTR_PARAMSET_SIZE, 1);
  driver.Execute("COMMIT");
}

struct TJob {
  const char* Name;
  const char* Text;
  std::function<void(const TTestServer&)> Library;
  std::function<void(const TTestServer&)> Driver;
};

const TJob kJobs[] = {
    {"connect", "500 connects", ConnectLibrary, ConnectDriver},
    {"query", "20,000 times SELECT 1", QueryLibrary, QueryDriver},
    {"rows", "a million rows, one by one", RowsLibrary, [](const TTestServer& server) { RowsDriver(server, 1); }},
    {"blocks", "a million rows, 500 at a time", RowsLibrary,
     [](const TTestServer& server) { RowsDriver(server, 500); }},
    {"binary", "the same, library with binary rows", BinaryRowsLibrary,
     [](const TTestServer& server) { RowsDriver(server, 500); }},
    {"getdata", "a million rows, SQLGetData", RowsLibrary, GetDataDriver},
    {"text", "20 texts of 16 MB in 4 KB pieces", LongTextLibrary,
     [](const TTestServer& server) { LongTextDriver(server, SQL_C_CHAR); }},
    {"wide", "the same as SQL_C_WCHAR", LongTextLibrary,
     [](const TTestServer& server) { LongTextDriver(server, SQL_C_WCHAR); }},
    {"insert", "20,000 inserts", [](const TTestServer& server) { InsertLibrary(server, 1, kInserts); },
     [](const TTestServer& server) { InsertDriver(server, 1, kInserts); }},
    {"arrays", "200,000 rows in arrays of 1,000",
     [](const TTestServer& server) { InsertLibrary(server, kArraySize, kArrays); },
     [](const TTestServer& server) { InsertDriver(server, kArraySize, kArrays); }},
};

void Measure(const std::function<void(const TTestServer&)>& job, const TTestServer& server, double& best) {
  const auto start = std::chrono::steady_clock::now();
  job(server);
  best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
}

long PeakKilobytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

}  // namespace

int main(int argc, char** argv) {
  const TTestServer& server = TestServer();
  Prepare(server);
  std::printf("%-34s %10s %10s %7s\n", "", "library s", "driver s", "ratio");
  for (const TJob& job : kJobs) {
    if (argc > 1 &&
        std::none_of(argv + 1, argv + argc, [&](const char* name) { return job.Name == std::string(name); }))
      continue;
    // The best of several runs: what else goes on only makes them slower. That includes what the server has to tidy
    // up after the other side's inserts, so they take turns in going first.
    double library = 1e9;
    double driver = 1e9;
    for (int i = 0; i < 2; ++i) {
      Measure(job.Library, server, library);
      Measure(job.Driver, server, driver);
      Measure(job.Driver, server, driver);
      Measure(job.Library, server, library);
    }
    std::printf("%-34s %10.3f %10.3f %7.2f\n", job.Text, library, driver, driver / library);
  }
  std::printf("peak memory %ld KB\n", PeakKilobytes());
}
