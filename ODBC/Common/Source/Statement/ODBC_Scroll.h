// ODBC's rules for where the next rowset of a scrollable cursor begins. Rows are counted from 1.
#pragma once

#include <cstdint>

#include "Handles/ODBC_Platform.h"

namespace odbc {

constexpr int64_t kBeforeStart = 0;
constexpr int64_t kAfterEnd = INT64_MAX;

// Where a rowset lies in its result.
struct TRowsetPlace {
  int64_t Start = kBeforeStart;
  int64_t Size = 0;          // that was asked for, less the rows deleted since
  bool IsStartGone = false;  // its first row was deleted: Start is the one that followed

  // The rows behind this one move up.
  void RemoveRow(int64_t row);
};

struct TScroll {
  SQLSMALLINT Orientation;
  SQLLEN Offset;
  SQLULEN RowsetSize;
  int64_t BookmarkRow = 0;  // for SQL_FETCH_BOOKMARK
};

struct TRowsetStart {
  int64_t Row;             // or kBeforeStart, kAfterEnd
  bool IsClipped = false;  // it would have begun before the first row (01S06)
  bool operator==(const TRowsetStart&) const = default;
};

// Throws HY106 for an orientation that there is not.
TRowsetStart StartOfRowset(const TRowsetPlace& from, const TScroll& scroll, int64_t lastRow);

}  // namespace odbc
