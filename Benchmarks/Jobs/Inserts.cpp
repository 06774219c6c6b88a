// Inserts: a number and a text in each row, all in one transaction.
#include <cstdio>

#include "Sides.h"

namespace {

// Statements of one row each.
constexpr int kInserts = 20'000;
// Executions of kArraySize rows each: 200 * 1,000 are the 200,000 rows of the table's text.
constexpr int kArrays = 200;
// Also how many rows NewRows makes, so no caller may bind more than this.
constexpr size_t kArraySize = 1000;

// Two pieces of SQL that belong together: Key goes into the table's definition, Clause to the end
// of the insert.
struct TKind {
  std::string Key, Clause;
};
// Each execution sends the same numbers again. Without a key they pile up; with one, the first
// array of 1,000 inserts and the other 199 update those rows.
const TKind kInsert, kUpsert = {" PRIMARY KEY", " ON DUPLICATE KEY UPDATE name = VALUES(name)"};

// Replaces the table, so that each run starts with an empty one.
std::string TableSQL(const TKind& kind) {
  return "CREATE OR REPLACE TABLE inserted (number INT" + kind.Key + ", name VARCHAR(50))";
}
// For 3 rows the values are (?, ?),(?, ?),(?, ?), and the clause follows once, after the last.
std::string InsertSQL(const TKind& kind, size_t rows) {
  std::string sql = "INSERT INTO inserted VALUES (?, ?)";
  for (size_t i = 1; i < rows; ++i) sql += ",(?, ?)";
  return sql + kind.Clause;
}

// Bound row by row: the driver finds the next row's members sizeof(TInserted) bytes further on.
struct TInserted {
  SQLINTEGER Number;
  char Name[32];
  SQLLEN Length;
};

// Numbers from 0 to 999, unique within an array as the upserts need. The longest text, "customer
// number 999", has 19 characters.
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
void InsertLibrary(const TKind& kind, size_t arraySize, int count) {
  TLibrary library;
  library.Run(TableSQL(kind).c_str());
  library.Run("BEGIN");
  std::vector<TInserted> rows = NewRows();
  const std::string sql = InsertSQL(kind, arraySize);
  // Row i has the binds 2 * i and 2 * i + 1. They point into rows and lengths, so neither vector
  // may grow or go before the last execute.
  std::vector<MYSQL_BIND> binds(2 * arraySize);
  // A copy of the lengths, as the library wants a pointer to unsigned long and the rows hold
  // SQLLEN.
  std::vector<unsigned long> lengths(arraySize);
  for (size_t i = 0; i < arraySize; ++i) {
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

void InsertDriver(const TKind& kind, size_t arraySize, int count) {
  TDriver driver;
  driver.Execute(TableSQL(kind).c_str());
  driver.Execute("BEGIN");
  std::vector<TInserted> rows = NewRows();
  // The size of a row instead of SQL_PARAM_BIND_BY_COLUMN, so that the addresses of row 0 are
  // enough to find the others.
  driver.Set(SQL_ATTR_PARAM_BIND_TYPE, sizeof(TInserted));
  driver.Set(SQL_ATTR_PARAMSET_SIZE, arraySize);
  driver.Check(SQLBindParameter(driver.Statement, 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0,
                                &rows[0].Number, 0, nullptr));
  driver.Check(SQLBindParameter(driver.Statement, 2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 50, 0, rows[0].Name,
                                sizeof rows[0].Name, &rows[0].Length));
  // One row of markers, whatever the array size: the parameter set size makes each SQLExecute
  // cover arraySize rows.
  std::string sql = InsertSQL(kind, 1);
  driver.Check(SQLPrepare(driver.Statement, reinterpret_cast<SQLCHAR*>(sql.data()), SQL_NTS));
  for (int i = 0; i < count; ++i) driver.Check(SQLExecute(driver.Statement));
  // Back to a single set, so that COMMIT does not run under the array's setting.
  driver.Set(SQL_ATTR_PARAMSET_SIZE, 1);
  driver.Execute("COMMIT");
}

const TJobs kJobs = {
    {"insert", "20,000 inserts", [] { InsertLibrary(kInsert, 1, kInserts); },
     [] { InsertDriver(kInsert, 1, kInserts); }},
    {"arrays", "200,000 rows in arrays of 1,000", [] { InsertLibrary(kInsert, kArraySize, kArrays); },
     [] { InsertDriver(kInsert, kArraySize, kArrays); }},
    {"upserts", "the same, where each row may be there", [] { InsertLibrary(kUpsert, kArraySize, kArrays); },
     [] { InsertDriver(kUpsert, kArraySize, kArrays); }},
};

}  // namespace
