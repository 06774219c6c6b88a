/*
 * Moves a statement through its result and fills one rowset at a time. Both public fetches lead to
 * the private one, which plans the columns, lets Scroll position a cursor that is not
 * forward-only, and hands each record to Deliver for the application's buffers. The items and
 * statuses stay in rows_, from which the current row is later chosen and checked. place_ keeps
 * where the last rowset began, as the base for the next scroll, and isExtended_ decides whose
 * rowset size and status array count afterwards.
 */
#include "Statement/ODBC_Cursor.h"

#include "Handles/ODBC_Connection.h"
#include "Statement/ODBC_Bookmarks.h"

namespace odbc {

using rynx::TItem;
using rynx::TRowValues;

TODBCCursor::TODBCCursor(TODBCStatement& statement) : statement_(statement), records_(statement.RecordSet()) {
  // Keeps the remembered place in step when a row drops out of the result. The callback holds this
  // object's address, so the cursor must not move while the record set can call it.
  records_.OnDataChanged = [this](size_t removed) { place_.RemoveRow(static_cast<int64_t>(removed)); };
}

SQLRETURN TODBCCursor::Fetch(SQLSMALLINT orientation, SQLLEN offset) {
  isExtended_ = false;
  const TIRDescriptors& ird = statement_.IRD();
  return Fetch({orientation, offset, statement_.ARD().ArraySize}, ird.RowsProcessedPtr, ird.ArrayStatusPtr);
}

SQLRETURN TODBCCursor::ExtendedFetch(SQLSMALLINT orientation, SQLLEN offset, SQLULEN* fetched,
                                     SQLUSMALLINT* statuses) {
  isExtended_ = true;
  extendedStatuses_ = statuses;
  // Planned here as well as in Fetch, so that a failure returns SQL_ERROR at once. Further down,
  // errors are taken for row errors and turned into SQL_SUCCESS_WITH_INFO.
  if (!statement_.Rowset().PlanColumns()) return SQL_ERROR;
  const SQLRETURN result = Fetch({orientation, offset, statement_.ARD().RowsetSize}, fetched, statuses);
  // Only the application's array is changed, and only for delivered rows; rows_ keeps the original
  // status.
  if (statuses) std::replace(statuses, statuses + rows_.size(), SQL_ROW_SUCCESS_WITH_INFO, SQL_ROW_SUCCESS);
  if (!statement_.Diagnostics().HasError()) return result;
  // Errors in rows never fail the call.
  statement_.Diagnostics().Add(ss01S01);
  return SQL_SUCCESS_WITH_INFO;
}

SQLRETURN TODBCCursor::Fetch(const TScroll& scroll, SQLULEN* fetched, SQLUSMALLINT* statuses) {
  const bool isForwardOnly = statement_.CursorType == ctForwardOnly;
  if (isForwardOnly && scroll.Orientation != SQL_FETCH_NEXT) throw EODBCError(ssHY106);
  if (!statement_.Rowset().PlanColumns()) return SQL_ERROR;
  // A rowset without rows would look like the end of the result.
  const SQLULEN size = std::max<SQLULEN>(1, scroll.RowsetSize);
  // A forward-only cursor never scrolls. For the others, false skips the loop, and the rowset ends
  // as an empty one with SQL_NO_DATA.
  const bool hasRows = isForwardOnly || Scroll({scroll.Orientation, scroll.Offset, size});
  // Going forward only, SQLGetData reads the first row. Nothing but a bookmark leads to the others.
  records_.BeginRowset(statement_.UseBookmarks != ubOff ? size : size > 1);
  statement_.Rowset().LeaveRow();
  rows_.clear();
  current_ = 0;

  SQLULEN count = 0;
  SQLULEN rowsInError = 0;
  // The count is tested first, so no record beyond the rowset is taken.
  for (; hasRows && count < size && records_.GetNextRecord(); ++count) {
    const TItem item = records_.CurrentItem();
    const SQLUSMALLINT status = Deliver(item, records_.Row(), count);
    rows_.push_back({item, status, status == SQL_ROW_ERROR});
    rowsInError += status == SQL_ROW_ERROR;
    if (statuses) statuses[count] = status;
  }
  if (statuses) std::fill(statuses + count, statuses + size, SQL_ROW_NOROW);
  if (fetched) *fetched = count;

  if (count == 0) {
    // Only a forward-only cursor is finished here; a scrollable one can still go back.
    if (isForwardOnly) statement_.SetState(ssFetched);
    return SQL_NO_DATA;
  }
  if (rowsInError == count) return SQL_ERROR;
  return rowsInError ? SQL_SUCCESS_WITH_INFO : statement_.Diagnostics().ReturnCode();
}

bool TODBCCursor::Scroll(TScroll scroll) {
  records_.Begin(static_cast<int>(statement_.QueryTimeout));
  const bool isMarked = scroll.Orientation == SQL_FETCH_BOOKMARK;
  const TItem bookmark = isMarked ? BookmarkOf(scroll) : 0;
  // Without the attribute, Offset held the bookmark itself and must not also count as a distance
  // from it.
  if (isMarked && !statement_.FetchBookmarkPtr) scroll.Offset = 0;
  TRowsetStart start;
  do {  // again when rows have dropped out of the result while they were read
    if (isMarked && records_.GetRecord(bookmark).empty()) throw EODBCError(ssHY111);
    // Worked out anew on each pass, because dropped rows change record numbers, the count and
    // place_.
    scroll.BookmarkRow = static_cast<int64_t>(records_.RecordNoOf(bookmark));
    start = StartOfRowset(place_, scroll, static_cast<int64_t>(records_.RecordCount()));
  } while (!records_.LoadRowset(start.Row, scroll.RowsetSize));
  // Stored even when the rowset lies outside the result, so the next scroll starts from before the
  // first row or after the last. The size is capped to fit a signed 64-bit number.
  place_ = {start.Row, static_cast<int64_t>(std::min<SQLULEN>(scroll.RowsetSize, INT64_MAX))};
  if (start.Row == kBeforeStart || start.Row == kAfterEnd) return false;
  if (start.IsClipped) statement_.Diagnostics().Add(ss01S06);
  // GetNextRecord steps forward before it reads: for a rowset starting at row 11 the position is
  // set to 10.
  records_.SetRecordNo(start.Row - 1);
  return true;
}

TItem TODBCCursor::BookmarkOf(const TScroll& scroll) const {
  if (statement_.UseBookmarks == ubOff) throw EODBCError(ssHY106);
  if (statement_.FetchBookmarkPtr) return kelvorn::Load<TItem>(statement_.FetchBookmarkPtr);
  // ODBC 2.x has no such attribute, and passes the bookmark in place of the offset.
  return isExtended_ ? static_cast<TItem>(scroll.Offset) : 0;
}

SQLUSMALLINT TODBCCursor::Deliver(TItem item, TRowValues values, SQLULEN row) {
  // Comes before the test for a deleted row, so that such a row still gets its bookmark.
  const SQLUSMALLINT marked = statement_.UseBookmarks != ubOff ? PutBookmark(item, row) : SQL_ROW_SUCCESS;
  if (values.empty()) return SQL_ROW_DELETED;
  const SQLUSMALLINT status = statement_.RetrieveData ? statement_.Rowset().ConvertRow(values, row) : SQL_ROW_SUCCESS;
  // A failed bookmark makes the whole row an error, even if its other columns were converted.
  return marked == SQL_ROW_ERROR ? marked : status;
}

SQLUSMALLINT TODBCCursor::PutBookmark(TItem item, SQLULEN row) {
  const TSQLState state = PutBookmarkColumn(item, statement_.ARD(), row);
  if (state != ssSuccess) statement_.Diagnostics().Add(state, {}, static_cast<int64_t>(row) + 1, 0);
  return RowStatusOf(state);
}

void TODBCCursor::Close() {
  place_ = {};
  rows_.clear();
  current_ = 0;
  isExtended_ = false;
}

SQLULEN TODBCCursor::RowsetSize() const {
  return std::max<SQLULEN>(1, isExtended_ ? statement_.ARD().RowsetSize : statement_.ARD().ArraySize);
}

SQLUSMALLINT* TODBCCursor::Statuses() const {
  return isExtended_ ? extendedStatuses_ : statement_.IRD().ArrayStatusPtr;
}

void TODBCCursor::SetToPosition(SQLULEN row) {
  // Checked before anything changes, so a refused call leaves the current row as it was. After a
  // fetch of 10 rows, 0 to 9 are in range, but deleted ones are refused.
  if (row >= rows_.size() || !rows_[row].IsThere()) throw EODBCError(ssHY109);
  current_ = row;
  statement_.Rowset().LeaveRow();
}

SQLULEN TODBCCursor::GetPosition() const {
  // CurrentItem throws first when there is no current row or it is gone, so no number is looked up
  // for those.
  return records_.RecordNoOf(CurrentItem());
}

}  // namespace odbc
