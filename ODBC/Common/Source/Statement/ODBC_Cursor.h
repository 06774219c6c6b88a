// Where the application stands in a result, and how it moves about.
#pragma once

#include "Handles/ODBC_Errors.h"
#include "RecordSet/MyRecordSet.h"
#include "Statement/ODBC_Scroll.h"

namespace odbc {

class TODBCStatement;

// A row of the rowset.
struct TRowStatus {
  rynx::TItem Item;  // 0: none
  SQLUSMALLINT Status;
  bool IsUnread = false;  // its fetch has failed: the buffers may hold values of another row

  bool IsThere() const { return Item != 0 && Status != SQL_ROW_DELETED; }
};

// Rows of the rowset are counted from 0.
class TODBCCursor {
 public:
  explicit TODBCCursor(TODBCStatement& statement);

  // Fills one rowset.
  SQLRETURN Fetch(SQLSMALLINT orientation, SQLLEN offset);
  // The same as ODBC 2.x knows it: with a rowset size and status values of its own.
  SQLRETURN ExtendedFetch(SQLSMALLINT orientation, SQLLEN offset, SQLULEN* fetched, SQLUSMALLINT* statuses);
  void Close();

  // Makes a row the current one. Throws HY109 when it is not there.
  void SetToPosition(SQLULEN row);
  // The current row's number in the result, counted from 1.
  SQLULEN GetPosition() const;
  // Throws 24000 when there is no current row, and HY109 when it is gone.
  rynx::TItem CurrentItem() const {
    if (current_ >= rows_.size()) throw EODBCError(ss24000);
    if (!rows_[current_].IsThere()) throw EODBCError(ssHY109);
    return rows_[current_].Item;
  }

  // For the operations that change rows. The size and the status array are those of the function that fetched last.
  std::vector<TRowStatus>& Rows() { return rows_; }
  SQLULEN RowsetSize() const;
  SQLUSMALLINT* Statuses() const;
  // Into column 0. Answers the row's status.
  SQLUSMALLINT PutBookmark(rynx::TItem item, SQLULEN row);

 private:
  SQLRETURN Fetch(const TScroll& scroll, SQLULEN* fetched, SQLUSMALLINT* statuses);
  // Sets the record set before the new rowset; false when that lies outside the result.
  bool Scroll(TScroll scroll);
  rynx::TItem BookmarkOf(const TScroll& scroll) const;
  // Answers the row's status.
  SQLUSMALLINT Deliver(rynx::TItem item, rynx::TRowValues values, SQLULEN row);

  TODBCStatement& statement_;
  rynx::TMySQLRecordSet& records_;
  TRowsetPlace place_;
  std::vector<TRowStatus> rows_;  // as they were fetched
  SQLULEN current_ = 0;
  bool isExtended_ = false;  // the last fetch was SQLExtendedFetch
  SQLUSMALLINT* extendedStatuses_ = nullptr;
};

}  // namespace odbc
