// A cursor as desktop programs use it: arrays of a number and a text, with bookmarks and row statuses.
#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "Support/Client.h"

using TIds = std::vector<SQLINTEGER>;
using TStatuses = std::vector<SQLUSMALLINT>;

inline constexpr SQLULEN kScrollable[] = {SQL_CURSOR_STATIC, SQL_CURSOR_KEYSET_DRIVEN, SQL_CURSOR_DYNAMIC};

// A client with the table t (id, name, note) of its own, which has the rows (1, 'n1', 'x1') and so on.
struct TTableClient : TClient {
  explicit TTableClient(int rows) {
    Run("CREATE TEMPORARY TABLE t (id INT PRIMARY KEY AUTO_INCREMENT, name VARCHAR(8), note TEXT DEFAULT 'new') "
        "SELECT seq id, CONCAT('n', seq) name, CONCAT('x', seq) note FROM seq_1_to_" +
        std::to_string(rows));
  }
  // The whole of t: "1 n1 x1,2 n2 x2".
  std::string Table() const {
    return Ask("SELECT GROUP_CONCAT(CONCAT_WS(' ', id, name, note) ORDER BY id) FROM t")[0][0];
  }
};

struct TCursor : TStatement {
  static constexpr size_t kMostRows = 40;

  // The query's first column is a number, its second a text.
  TCursor(const TClient& client, SQLULEN type, SQLULEN rows, const std::string& sql = "SELECT * FROM t ORDER BY id")
      : TStatement(client) {
    Set(SQL_ATTR_CURSOR_TYPE, type);
    Set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
    Set(SQL_ATTR_ROW_ARRAY_SIZE, rows);
    Set(SQL_ATTR_ROW_STATUS_PTR, Status);
    Set(SQL_ATTR_ROWS_FETCHED_PTR, &Fetched);
    Set(SQL_ATTR_ROW_OPERATION_PTR, Operation);
    Check(SQLBindCol(Handle(), 0, SQL_C_VARBOOKMARK, Bookmark, sizeof Bookmark[0], BookmarkLength));
    Check(SQLBindCol(Handle(), 1, SQL_C_SLONG, Id, 0, IdLength));
    Check(SQLBindCol(Handle(), 2, SQL_C_CHAR, Name, sizeof Name[0], NameLength));
    if (!sql.empty() && Execute(sql) != SQL_SUCCESS) OpenWarning = State();
  }

  void Set(SQLINTEGER attribute, void* value) const { Check(SQLSetStmtAttr(Handle(), attribute, value, 0)); }
  void Set(SQLINTEGER attribute, SQLULEN value) const { Set(attribute, reinterpret_cast<void*>(value)); }
  SQLULEN Get(SQLINTEGER attribute) const {
    SQLULEN value = 0;
    Check(SQLGetStmtAttr(Handle(), attribute, &value, 0, nullptr));
    return value;
  }

  // The numbers of the new rowset; 0 for a row that is deleted.
  TIds Scroll(SQLSMALLINT orientation, SQLLEN offset = 0) {
    std::ranges::fill(Id, 0);
    const SQLRETURN code = Check(SQLFetchScroll(Handle(), orientation, offset));
    EXPECT_EQ(code == SQL_NO_DATA, Fetched == 0);
    return {Id, Id + Fetched};
  }
  TIds ScrollTo(uint64_t bookmark, SQLLEN offset = 0) {
    Set(SQL_ATTR_FETCH_BOOKMARK_PTR, &bookmark);
    return Scroll(SQL_FETCH_BOOKMARK, offset);
  }
  TStatuses Statuses(size_t rows) const { return {Status, Status + rows}; }

  // Rows count from 1 here, as ODBC's do.
  void Put(size_t row, SQLINTEGER id, const char* name) {
    Id[row - 1] = id;
    IdLength[row - 1] = 0;
    std::strcpy(Name[row - 1], name);
    NameLength[row - 1] = SQL_NTS;
  }
  SQLRETURN SetPos(SQLSETPOSIROW row, SQLUSMALLINT operation) const {
    return Check(SQLSetPos(Handle(), row, operation, SQL_LOCK_NO_CHANGE));
  }
  SQLRETURN Bulk(SQLSMALLINT operation) const { return Check(SQLBulkOperations(Handle(), operation)); }

  std::string OpenWarning;
  uint64_t Bookmark[kMostRows] = {};
  SQLINTEGER Id[kMostRows] = {};
  char Name[kMostRows][12] = {};
  SQLLEN BookmarkLength[kMostRows] = {}, IdLength[kMostRows] = {}, NameLength[kMostRows] = {};
  SQLUSMALLINT Status[kMostRows] = {}, Operation[kMostRows] = {};
  SQLULEN Fetched = 0;
};
