// Results that are stored, moved about in and added to.
#include <memory>

#include "Million.h"

namespace {

void StoreLibrary() {
  TLibrary library;
  library.Check(mysql_real_query(library.Connection(), kMillionRows, sizeof kMillionRows - 1));
  MYSQL_RES* result = mysql_store_result(library.Connection());
  checksum += mysql_num_rows(result);
  mysql_free_result(result);
}

// With bookmarks.
struct TStaticCursor : TDriver {
  explicit TStaticCursor(const std::string& sql) {
    Set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
    Set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
    Execute(sql.c_str());
  }
};

void StoreDriver() {
  TStaticCursor cursor(kMillionRows);
  cursor.Check(SQLFetchScroll(cursor.Statement, SQL_FETCH_LAST, 0));
}

// Both sides are the driver here: the yardstick is the same walk in a small result.
constexpr SQLLEN kFew = 1000, kMany = 1'000'000;
std::unique_ptr<TStaticCursor> few, many;

void OpenBoth() {
  MakeMillion();
  few = std::make_unique<TStaticCursor>(std::string(kMillionRows) + " LIMIT " + std::to_string(kFew));
  many = std::make_unique<TStaticCursor>(kMillionRows);
}

// To a row by its number, then by its bookmark to the one before; among so many places, spread evenly over the rows.
// The instructions are the same either way. Few places fit the processor's caches; with many it waits for memory
// twice, for the pointer to the row and for the row.
void Walk(TStaticCursor& cursor, SQLLEN rows, SQLLEN places) {
  SQLINTEGER number = 0;
  BOOKMARK bookmark = 0;
  cursor.Check(SQLBindCol(cursor.Statement, 0, SQL_C_VARBOOKMARK, &bookmark, sizeof bookmark, nullptr));
  cursor.Check(SQLBindCol(cursor.Statement, 1, SQL_C_SLONG, &number, 0, nullptr));
  SQLSetStmtAttr(cursor.Statement, SQL_ATTR_FETCH_BOOKMARK_PTR, &bookmark, 0);
  for (SQLLEN step = 0; step < 500'000; ++step) {
    cursor.Check(SQLFetchScroll(cursor.Statement, SQL_FETCH_ABSOLUTE, 1 + step * 611'953 % places * (rows / places)));
    cursor.Check(SQLFetchScroll(cursor.Statement, SQL_FETCH_BOOKMARK, -1));
    checksum += static_cast<uint64_t>(number);
  }
}

constexpr int kAdded = 10'000;
constexpr char kTable[] = "CREATE OR REPLACE TABLE added (number INT PRIMARY KEY, name VARCHAR(50))";
constexpr char kName[] = "customer number 1234";

void AddLibrary() {
  TLibrary library;
  library.Run(kTable);
  library.Run("BEGIN");
  int number = 0;
  MYSQL_BIND binds[2] = {};
  binds[0].buffer_type = MYSQL_TYPE_LONG;
  binds[0].buffer = &number;
  binds[1].buffer_type = MYSQL_TYPE_STRING;
  binds[1].buffer = const_cast<char*>(kName);
  binds[1].buffer_length = sizeof kName - 1;
  const std::string sql = "INSERT INTO added VALUES (?, ?)";
  MYSQL_STMT* statement = mysql_stmt_init(library.Connection());
  library.Check(mysql_stmt_prepare(statement, sql.data(), sql.size()));
  library.Check(mysql_stmt_bind_param(statement, binds));
  for (; number < kAdded; ++number) library.Check(mysql_stmt_execute(statement));
  mysql_stmt_close(statement);
  library.Run("COMMIT");
}

void AddDriver() {
  struct TRow {
    SQLINTEGER Number;
    char Name[sizeof kName];
  };
  std::vector<TRow> rows(kAdded);
  for (int i = 0; i < kAdded; ++i) {
    rows[i].Number = i;
    std::strcpy(rows[i].Name, kName);
  }
  TStaticCursor cursor(kTable);
  cursor.Execute("BEGIN");
  cursor.Execute("SELECT * FROM added");
  cursor.Set(SQL_ATTR_ROW_BIND_TYPE, sizeof(TRow));
  cursor.Set(SQL_ATTR_ROW_ARRAY_SIZE, kAdded);
  cursor.Check(SQLBindCol(cursor.Statement, 1, SQL_C_SLONG, &rows[0].Number, 0, nullptr));
  cursor.Check(SQLBindCol(cursor.Statement, 2, SQL_C_CHAR, rows[0].Name, sizeof kName, nullptr));
  if (cursor.Check(SQLBulkOperations(cursor.Statement, SQL_ADD)) != SQL_SUCCESS) Fail("Not all rows were added");
  cursor.Close();
  cursor.Execute("COMMIT");
}

const TJobs kJobs = {
    {"static", "a static cursor over a million rows", StoreLibrary, StoreDriver, MakeMillion},
    {"steps", "steps to 1,000 rows: of 1,000, of a million", [] { Walk(*few, kFew, kFew); },
     [] { Walk(*many, kMany, kFew); }, OpenBoth},
    {"jumps", "the same, to any of the million", [] { Walk(*few, kFew, kFew); }, [] { Walk(*many, kMany, kMany); },
     OpenBoth},
    {"bulk", "10,000 rows added with SQLBulkOperations", AddLibrary, AddDriver},
};

}  // namespace
