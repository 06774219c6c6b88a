// Fetching rowsets into the application's bound columns.
#include "Handles/ODBC_Connection.h"

namespace odbc {

using kelvorn::Store;
using rynx::TWireValue;

SQLRETURN TODBCStatement::Fetch() {
  if (!PlanColumns()) return SQL_ERROR;
  return Fetch(ard_->ArraySize, ird_.RowsProcessedPtr, ird_.ArrayStatusPtr);
}

SQLRETURN TODBCStatement::ExtendedFetch(SQLULEN* fetched, SQLUSMALLINT* statuses) {
  if (!PlanColumns()) return SQL_ERROR;
  const SQLRETURN result = Fetch(ard_->RowsetSize, fetched, statuses);
  // Row statuses lose their warnings here, but only for the rows fetched; the entries behind them
  // hold SQL_ROW_NOROW.
  if (statuses) std::replace(statuses, statuses + rowsFetched_, SQL_ROW_SUCCESS_WITH_INFO, SQL_ROW_SUCCESS);
  if (!Diagnostics().HasError()) return result;
  // Errors in rows never fail the call.
  Diagnostics().Add(ss01S01);
  return SQL_SUCCESS_WITH_INFO;
}

SQLRETURN TODBCStatement::Fetch(SQLULEN rowCount, SQLULEN* fetched, SQLUSMALLINT* statuses) {
  // Also makes the entry for the first row of statuses writable ground: even a size of 0 fills one
  // element.
  rowCount = std::max<SQLULEN>(1, rowCount);  // a rowset without rows would look like the end of the result
  const SQLLEN offset = ard_->BindOffset();
  SQLULEN rowsInError = 0;
  getData_ = {};
  rowsFetched_ = 0;

  for (; rowsFetched_ < rowCount; ++rowsFetched_) {
    // MaxRows of 0 sets no limit. rowsRead_ counts through the whole result: with MaxRows 10 and
    // rowsets of 4, the third one gets 2 rows and the fourth call returns SQL_NO_DATA.
    if ((MaxRows && rowsRead_ >= MaxRows) || !command_.Fetch()) break;
    ++rowsRead_;
    if (rowsFetched_ == 0) KeepRow(rowCount > 1);
    const SQLUSMALLINT status = RetrieveData ? ConvertRow(rowsFetched_, offset) : SQL_ROW_SUCCESS;
    if (status == SQL_ROW_ERROR) ++rowsInError;
    if (statuses) statuses[rowsFetched_] = status;
  }
  if (statuses) std::fill(statuses + rowsFetched_, statuses + rowCount, SQL_ROW_NOROW);
  if (fetched) *fetched = rowsFetched_;

  if (rowsFetched_ == 0) {
    state_ = ssFetched;
    return SQL_NO_DATA;
  }
  // rowsFetched_ is above 0 here, otherwise a result without rows would pass for one where all
  // failed. A single good row among bad ones turns the error into SQL_SUCCESS_WITH_INFO.
  if (rowsInError == rowsFetched_) return SQL_ERROR;
  return rowsInError ? SQL_SUCCESS_WITH_INFO : Diagnostics().ReturnCode();
}

// SQLGetData reads the first row of the rowset, which the next rows would push out of the way.
void TODBCStatement::KeepRow(bool withBytes) {
  const auto row = command_.Row();
  // In a rowset of one row nothing is fetched behind it before the next call, so copying the
  // values is enough. Otherwise the record is kept in keptRow_ first.
  if (withBytes) {
    keptRow_ = rynx::TRecord(row);
    currentRow_ = keptRow_.Values();
  } else {
    currentRow_.assign(row.begin(), row.end());
  }
}

bool TODBCStatement::PlanColumns() {
  // The plan is reused until the descriptors change. The version is stored only after a plan
  // without errors, so a failed one is built and reported again at the next fetch.
  if (plannedVersion_ == ard_->Version()) return true;
  plan_.clear();
  // Columns bound beyond the end of the result are passed over without an error.
  const SQLUSMALLINT bound = std::min(ard_->Count(), ird_.Count());
  for (int number = 1; number <= bound; ++number) {
    const TAppDesc& record = *ard_->Record(number);
    // The other pointers of an unbound column may lead nowhere any more.
    if (!record.DataPtr) continue;
    TBoundColumn column = PlanColumn(*ard_, number, record.ConciseType());
    if (column.Reader.CanRead())
      plan_.push_back(std::move(column));
    else
      Diagnostics().Add(ss07006, {}, kNoRow, number);
  }
  if (Diagnostics().HasError()) return false;
  plannedVersion_ = ard_->Version();
  return true;
}

TBoundColumn TODBCStatement::PlanColumn(const TAppDescriptors& buffers, SQLUSMALLINT number, SQLSMALLINT cType) {
  const TAppDesc& record = *buffers.Record(number);
  const size_t index = number - 1u;
  TColumnReader reader(fields_[index], cType, record.Precision(), record.Scale(), Connection().Formats());
  // A type of fixed size ignores the buffer length that the application gave; the others, for
  // which FixedSize is 0, depend on it.
  const SQLLEN capacity = reader.FixedSize() ? reader.FixedSize() : record.OctetLength();
  return {index, std::move(reader), capacity, buffers.Locate(record, capacity)};
}

SQLUSMALLINT TODBCStatement::ConvertRow(SQLULEN row, SQLLEN offset) {
  const auto values = command_.Row();
  TSQLState worst = ssSuccess;
  // A column that fails does not stop the others, and each gets its own record, counted from 1:
  // row 0 and index 2 are reported as row 1, column 3. The row's status follows the greatest
  // state.
  for (TBoundColumn& column : plan_) {
    const TSQLState state = ConvertColumn(column, values[column.Index], row, offset);
    if (state == ssSuccess) continue;
    Diagnostics().Add(state, {}, static_cast<int64_t>(row) + 1, static_cast<int32_t>(column.Index) + 1);
    worst = std::max(worst, state);
  }
  return RowStatusOf(worst);
}

// A NULL needs an indicator to be told, else it is error 22002. For other values, where indicator
// and length are separate, the 0 overwrites an SQL_NULL_DATA left from an earlier fetch.
TSQLState TODBCStatement::ConvertColumn(TBoundColumn& column, const TWireValue& value, SQLULEN row, SQLLEN offset) {
  void* const data = column.Buffer.DataOf(row, offset);
  void* const indicator = column.Buffer.IndicatorOf(row, offset);
  if (value.IsNull()) {
    if (!indicator) return ss22002;
    column.Reader.Terminate(data, column.Capacity);
    Store<SQLLEN>(indicator, SQL_NULL_DATA);
    return ssSuccess;
  }
  SQLLEN length = 0;
  const TSQLState state = StateOf(column.Reader.Read(value, data, column.Capacity, length));
  // Mostly both pointers name the same variable: the length, written last, is what it keeps.
  if (indicator) Store<SQLLEN>(indicator, 0);
  if (void* const lengthTo = column.Buffer.LengthOf(row, offset)) Store<SQLLEN>(lengthTo, length);
  return state;
}

}  // namespace odbc
