#include "Statement/ODBC_Positioned.h"

#include "Handles/ODBC_Connection.h"
#include "Statement/ODBC_Bookmarks.h"

namespace odbc {

using rynx::_TStatementType;
using rynx::TItem;

namespace {

// A column takes values as a parameter of its type does.
TIPDesc ParameterFor(const TIRDesc& column) {
  TIPDesc parameter;
  parameter.SetConciseType(static_cast<SQLSMALLINT>(column.ConciseType));
  parameter.SetLength(column.Length);
  parameter.SetPrecision(static_cast<SQLSMALLINT>(column.Precision));
  parameter.SetScale(static_cast<SQLSMALLINT>(column.Scale));
  parameter.ParameterType = SQL_RESULT_COL;
  return parameter;
}

// Whether the column would keep its value by taking this. Of a FLOAT the server has sent six digits only, and bytes
// go into a text of another character set as they are.
bool IsWhole(const rynx::TMySQLFieldDesc& field, const rynx::TParamValue& value, const rynx::TWireValue& stored) {
  return field.DBType != rynx::dbFloat && !std::holds_alternative<rynx::TBytesValue>(value) &&
         !rynx::Changes(field, value, stored);
}

}  // namespace

TODBCPositioned::TODBCPositioned(TODBCStatement& statement)
    : statement_(statement), cursor_(statement.Cursor()), records_(statement.RecordSet()) {}

SQLRETURN TODBCPositioned::SetPos(SQLULEN rowNumber, SQLUSMALLINT operation) {
  const bool isAdd = operation == SQL_ADD;
  const SQLULEN rows = isAdd ? cursor_.RowsetSize() : cursor_.Rows().size();
  if (rowNumber > rows) throw EODBCError(isAdd ? ssHY109 : ssHY107);
  if (statement_.CursorType == ctForwardOnly) throw EODBCError(ssHY109);
  if (operation > SQL_ADD) throw EODBCError(ssHY092);
  if (operation == SQL_POSITION) {
    if (rowNumber == 0) throw EODBCError(ssHY109);
    cursor_.SetToPosition(rowNumber - 1);
    return SQL_SUCCESS;
  }
  if (rows == 0) throw EODBCError(ss24000);
  return Start(rowNumber == 0 ? TBindInfo{operation, true, 0, rows}
                              : TBindInfo{operation, false, rowNumber - 1, rowNumber});
}

SQLRETURN TODBCPositioned::BulkOperations(SQLSMALLINT operation) {
  if (operation < SQL_ADD || operation > SQL_FETCH_BY_BOOKMARK) throw EODBCError(ssHY092);
  const TAppDesc* bookmarks = statement_.ARD().Record(0);
  if (operation != SQL_ADD && !(bookmarks && bookmarks->DataPtr)) throw EODBCError(ssHY092);
  return Start({operation, true, 0, cursor_.RowsetSize()});
}

SQLRETURN TODBCPositioned::Start(const TBindInfo& info) {
  if (!statement_.Rowset().PlanColumns()) return SQL_ERROR;
  info_ = info;
  records_.Begin(static_cast<int>(statement_.QueryTimeout));
  if (!info.WritesValues()) return Run();

  BindColumns();
  for (askedRow_ = info.StartRow; askedRow_ < info.EndRow; ++askedRow_) {
    if (IgnoreRecord(askedRow_) || !buffers_.AwaitsData(askedRow_)) continue;
    wasAtEnd_ = statement_.State() == ssFetched;
    statement_.SetState(ssNeedColumnData);
    return SQL_NEED_DATA;
  }
  return Run();
}

void TODBCPositioned::BindColumns() {
  const TAppDescriptors& ard = statement_.ARD();
  const std::vector<size_t>& writable = records_.GetKeyAndDataFields().Data;
  buffers_.StartColumns(ard);
  columns_.clear();
  others_.clear();
  for (size_t index = 0; index < records_.Fields().size(); ++index) {
    const auto number = static_cast<SQLUSMALLINT>(index + 1);
    // The other pointers of an unbound column may lead nowhere any more.
    if (!ard.Record(number) || !ard.Record(number)->DataPtr) continue;
    if (!std::ranges::binary_search(writable, index)) {
      others_.push_back(index);
      continue;
    }
    TAppDesc buffer = *ard.Record(number);
    if (buffer.ConciseType() == SQL_C_DEFAULT) {
      buffer.SetConciseType(ConvertInternalTypeToCType(VisibleType(records_.Fields()[index])));
      buffer.SetOctetLength(ard.Record(number)->OctetLength());
    }
    buffers_.AddColumn(ard, buffer, ParameterFor(*statement_.IRD().Record(number)),
                       statement_.Connection().Formats());
    columns_.push_back(index);
  }
}

bool TODBCPositioned::IgnoreRecord(SQLULEN row) const {
  const SQLUSMALLINT* operations = statement_.ARD().ArrayStatusPtr;
  return info_.IsBulk && operations && operations[row] == SQL_ROW_IGNORE;
}

SQLRETURN TODBCPositioned::ParamData(SQLPOINTER* token) {
  for (; askedRow_ < info_.EndRow; ++askedRow_) {
    if (IgnoreRecord(askedRow_)) continue;
    if (const auto awaited = buffers_.Ask(askedRow_)) {
      if (token) *token = *awaited;
      return SQL_NEED_DATA;
    }
    buffers_.KeepSet(askedRow_);
  }
  CancelNeedPutData();
  return Run();
}

void TODBCPositioned::PutData(SQLPOINTER data, SQLLEN length) {
  try {
    buffers_.Put(data, length);
  } catch (...) {
    CancelNeedPutData();
    throw;
  }
}

void TODBCPositioned::CancelNeedPutData() {
  statement_.SetState(wasAtEnd_ ? ssFetched : ssFetching);
}

SQLRETURN TODBCPositioned::Run() {
  // The rows that the bookmarks name are the rowset from now on: it is their values that the buffers hold.
  if (info_.IsByBookmark()) {
    cursor_.Rows().resize(info_.EndRow, {0, SQL_ROW_NOROW});
    records_.SetRowset(MarkedRows());
  }
  statement_.Rowset().LeaveRow();
  statement_.RowCount = 0;
  SQLULEN tried = 0;
  SQLULEN failed = 0;
  SQLULEN row = info_.StartRow;
  const auto transaction = statement_.Connection().Engine.Transaction();
  try {
    for (; row < info_.EndRow; ++row) {
      if (IgnoreRecord(row)) continue;
      const SQLUSMALLINT status = TryRow(row, *transaction);
      UpdateRecordStatus(row, status);
      ++tried;
      failed += status == SQL_ROW_ERROR;
    }
  } catch (...) {
    if (transaction->IsUndone()) FailRowsBefore(row);
    for (; row < info_.EndRow; ++row)
      if (!IgnoreRecord(row)) UpdateRecordStatus(row, SQL_ROW_ERROR);
    throw;
  }
  // After the change of a single row, the application still goes by the number that it has fetched.
  SQLULEN* const processed = info_.IsBulk ? statement_.IRD().RowsProcessedPtr : nullptr;
  if (processed && !info_.Deletes()) *processed = statement_.RowCount;
  if (failed == 0) return statement_.Diagnostics().ReturnCode();
  return failed == tried ? SQL_ERROR : SQL_SUCCESS_WITH_INFO;
}

std::vector<TItem> TODBCPositioned::MarkedRows() const {
  std::vector<TItem> items;
  try {
    for (SQLULEN row = 0; row < info_.EndRow; ++row)
      if (!IgnoreRecord(row)) items.push_back(ReadBookmark(statement_.ARD(), row));
  } catch (const EODBCError&) {
    // Its row will say so.
  }
  return items;
}

SQLUSMALLINT TODBCPositioned::TryRow(SQLULEN row, const rynx::TMySqlOutcome& transaction) {
  try {
    return RunRow(row);
  } catch (const EODBCError& error) {
    Report(error.State(), row, error.Message());
  } catch (const rynx::EMySqlException& error) {
    if (error.IsServerError() && transaction.IsUndone())
      throw EODBCError(ss40001, "The transaction was rolled back: " + error.Message());
    if (!rynx::FailedAlone(error, transaction)) throw;
    Report(ssHY000, row, error.Message());
  }
  return SQL_ROW_ERROR;
}

SQLUSMALLINT TODBCPositioned::RunRow(SQLULEN row) {
  if (info_.Operation == SQL_ADD) return AddRecord(row);
  TRowStatus& entry = cursor_.Rows()[row];
  if (info_.IsByBookmark()) {
    const TRowStatus fetched = std::exchange(entry, {0, SQL_ROW_NOROW});
    const TItem marked = ReadBookmark(statement_.ARD(), row);
    if (marked != 0 && !records_.GetRecord(marked).empty()) {
      entry = {marked, SQL_ROW_SUCCESS, fetched.IsUnread && fetched.Item == marked};
    } else {
      Report(ss01S01, row);
      if (marked == 0) return SQL_ROW_NOROW;
      throw EODBCError(ssHY111);
    }
  } else if (!entry.IsThere() || records_.GetRecord(entry.Item).empty()) {
    if (info_.IsBulk && info_.Operation == SQL_REFRESH) return entry.Item ? SQL_ROW_DELETED : SQL_ROW_NOROW;
    throw EODBCError(ssHY109);
  }
  if (info_.WritesValues() && entry.IsUnread)
    throw EODBCError(ssHY109, "The row could not be fetched, and its buffers may hold values of another");
  if (info_.WritesValues()) return UpdateRecord(row, entry.Item);
  if (!info_.Deletes()) return RefreshRecord(row, entry.Item);
  return Apply(rynx::_stDelete, row, entry.Item) ? SQL_ROW_DELETED : SQL_ROW_ERROR;
}

SQLUSMALLINT TODBCPositioned::AddRecord(SQLULEN row) {
  TItem item = 0;
  if (!PutRowData(row, {}) || !Apply(rynx::_stInsert, row, item)) return SQL_ROW_ERROR;
  if (item != 0 && statement_.UseBookmarks != ubOff) cursor_.PutBookmark(item, row);
  return SQL_ROW_ADDED;
}

SQLUSMALLINT TODBCPositioned::UpdateRecord(SQLULEN row, TItem item) {
  // What a rollback has taken back is not what the buffers were filled from.
  const bool isKnown = records_.CompleteRecord(item);
  const rynx::TRowValues old = records_.GetRecord(item);
  if (!PutRowData(row, old)) return SQL_ROW_ERROR;
  for (const size_t column : others_)
    if (!statement_.Rowset().IsUntouched(column, old[column], row))
      Report(ss01001, row, "The column is none of the table that is changed, and keeps its value", column);
  const auto isSupplied = [](const auto& value) { return value.has_value(); };
  const bool isAsFetched = keepsValue_ && std::ranges::none_of(values_, isSupplied);
  if (isKnown && isAsFetched) return SQL_ROW_SUCCESS;
  return Apply(rynx::_stUpdate, row, item) ? SQL_ROW_UPDATED : SQL_ROW_ERROR;
}

SQLUSMALLINT TODBCPositioned::RefreshRecord(SQLULEN row, TItem item) {
  if (info_.IsByBookmark()) records_.CompleteRecord(item);  // it may be in no rowset that was fetched
  ++statement_.RowCount;
  if (!statement_.RetrieveData) return SQL_ROW_SUCCESS;
  const SQLUSMALLINT status = statement_.Rowset().ConvertRow(records_.GetRecord(item), row);
  cursor_.Rows()[row].IsUnread = status == SQL_ROW_ERROR;
  return status;
}

bool TODBCPositioned::PutRowData(SQLULEN row, rynx::TRowValues old) {
  buffers_.ResumeSet(row);
  values_.assign(records_.Fields().size(), std::nullopt);
  keepsValue_ = false;
  for (size_t i = 0; i < columns_.size(); ++i) {
    if (buffers_.IsIgnored(i, row)) continue;
    const size_t column = columns_[i];
    const TSQLState state = buffers_.ReadValue(i, row);
    const rynx::TParamValue& value = buffers_.Values()[i];
    // Not every buffer can hold all of a column's value. What the application has left there must not replace it.
    if (!old.empty() && !buffers_.WasAwaited(i) &&
        (state != ssSuccess || !IsWhole(records_.Fields()[column], value, old[column])) &&
        statement_.Rowset().IsUntouched(column, old[column], row)) {
      keepsValue_ = true;
      continue;
    }
    if (state != ssSuccess) Report(state, row, {}, column);
    if (IsError(state)) return false;
    values_[column] = value;
  }
  return true;
}

bool TODBCPositioned::Apply(_TStatementType kind, SQLULEN row, TItem& item) {
  const std::optional<int64_t> affected =
      records_.Apply(kind, item, info_.WritesValues() ? values_ : rynx::TNewValues());
  if (affected != 1) Report(ss01001, row);
  statement_.RowCount += affected.value_or(0);
  return affected.has_value();
}

void TODBCPositioned::Report(TSQLState state, SQLULEN row, std::string message, std::optional<size_t> column) {
  const int32_t number = column ? static_cast<int32_t>(*column) + 1 : kNoColumn;
  statement_.Diagnostics().Add(state, std::move(message), static_cast<int64_t>(row) + 1, number);
}

void TODBCPositioned::UpdateRecordStatus(SQLULEN row, SQLUSMALLINT status) {
  // An added row is none of the rowset. One that is deleted stays so.
  if (info_.Operation != SQL_ADD) {
    SQLUSMALLINT& kept = cursor_.Rows()[row].Status;
    if (kept != SQL_ROW_DELETED) kept = status;
    status = kept;
  }
  if (SQLUSMALLINT* const statuses = cursor_.Statuses()) statuses[row] = status;
}

// Those of this operation that the server has taken back. The cursor does not get back what it has deleted.
void TODBCPositioned::FailRowsBefore(SQLULEN end) {
  statement_.RowCount = 0;
  SQLUSMALLINT* const statuses = cursor_.Statuses();
  for (SQLULEN row = info_.StartRow; statuses && row < end; ++row)
    if (!IgnoreRecord(row)) statuses[row] = SQL_ROW_ERROR;
}

}  // namespace odbc
