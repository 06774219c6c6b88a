// Fetching rowsets into the application's bound columns.
#include "ODBC_Connection.h"

namespace odbc {

using kelvorn::Store;
using rynx::TWireValue;

namespace {

SQLUSMALLINT RowStatusOf(TSQLState state) {
  return state == ssSuccess ? SQL_ROW_SUCCESS : IsWarning(state) ? SQL_ROW_SUCCESS_WITH_INFO : SQL_ROW_ERROR;
}

}  // namespace

SQLRETURN TODBCStatement::Fetch() {
  PlanColumns();
  const SQLULEN rowCount = ard_->ArraySize;
  SQLUSMALLINT* const statuses = ird_.ArrayStatusPtr;
  SQLULEN rowsInError = 0;
  // SQLGetData starts afresh on the new rowset, whatever piece it had reached.
  getData_ = {};
  rowsFetched_ = 0;

  for (; rowsFetched_ < rowCount; ++rowsFetched_) {
    // The limit is tested first, so no row beyond it is taken from the command. rowsRead_ runs on
    // across rowsets: with MaxRows 5 and an array size of 2, the calls give 2, 2 and 1 rows, then
    // SQL_NO_DATA.
    if ((MaxRows && rowsRead_ == MaxRows) || !command_.Fetch()) break;
    ++rowsRead_;
    if (rowsFetched_ == 0) KeepRow();
    const SQLUSMALLINT status = RetrieveData ? StoreRow(rowsFetched_) : SQL_ROW_SUCCESS;
    if (status == SQL_ROW_ERROR) ++rowsInError;
    if (statuses) statuses[rowsFetched_] = status;
  }
  if (statuses) std::fill(statuses + rowsFetched_, statuses + rowCount, SQL_ROW_NOROW);
  if (ird_.RowsProcessedPtr) *ird_.RowsProcessedPtr = rowsFetched_;

  if (rowsFetched_ == 0) {
    state_ = ssFetched;
    return SQL_NO_DATA;
  }
  // The call fails only when every fetched row did: 3 bad rows of 10 give SQL_SUCCESS_WITH_INFO,
  // 10 of 10 give SQL_ERROR.
  if (rowsInError == rowsFetched_) return SQL_ERROR;
  return rowsInError ? SQL_SUCCESS_WITH_INFO : Diagnostics().ReturnCode();
}

// SQLGetData reads the first row of the rowset, which the next rows would push out of the way.
void TODBCStatement::KeepRow() {
  const auto row = command_.Row();
  // With one row per rowset nothing else is fetched in this call, so the values are kept without
  // copying their bytes.
  if (ard_->ArraySize == 1) {
    currentRow_.assign(row.begin(), row.end());
    return;
  }
  keptBytes_.clear();
  // All bytes are gathered before a pointer is taken, because a growing string may move its
  // buffer. For "ab" and "cde" the second pass then points at offsets 0 and 2.
  for (const TWireValue& value : row) keptBytes_.append(value.Text());
  const char* at = keptBytes_.data();
  currentRow_.clear();
  for (const TWireValue& value : row) {
    currentRow_.push_back({value.IsNull() ? nullptr : at, value.Length});
    at += value.Length;
  }
}

void TODBCStatement::PlanColumns() {
  // Readers are chosen again only after the descriptor's version has changed. The new version is
  // noted last, so when a reader's constructor throws 07006 the next fetch plans again.
  if (plannedVersion_ == ard_->Version()) return;
  plan_.clear();
  // Bindings beyond the result's columns are passed over: with 5 bound and 3 in the result, only 1
  // to 3 are planned.
  const SQLUSMALLINT bound = std::min(ard_->Count(), ird_.Count());
  for (SQLUSMALLINT number = 1; number <= bound; ++number) {
    const TAppDesc* record = ard_->Record(number);
    // A column bound with only a length or indicator pointer still takes part, since those are
    // filled without a data buffer.
    if (!record->DataPtr && !record->IndicatorPtr && !record->OctetLengthPtr) continue;
    const size_t index = number - 1u;
    plan_.push_back({index, record,
                     TColumnReader(fields_[index], record->ConciseType(), record->Precision(), record->Scale(),
                                   Connection().Formats())});
  }
  plannedVersion_ = ard_->Version();
}

SQLUSMALLINT TODBCStatement::StoreRow(SQLULEN row) {
  const auto values = command_.Row();
  for (TBoundColumn& column : plan_) StoreColumn(column, values[column.Index], row);
  // The row's status comes from the diagnostics that StoreColumn has just filed under the same
  // number. Rows count from 0 here and from 1 there.
  return RowStatusOf(Diagnostics().MostSevereOfRow(static_cast<int64_t>(row) + 1));
}

void TODBCStatement::StoreColumn(TBoundColumn& column, const TWireValue& value, SQLULEN row) {
  const TAppDesc& record = *column.Record;
  void* const data = ard_->DataOfRow(record, row);
  void* const indicator = ard_->IndicatorOfRow(record, row);
  void* const lengthTo = ard_->OctetLengthOfRow(record, row);
  const auto report = [&](TSQLState state) {
    Diagnostics().Add(state, {}, static_cast<int64_t>(row) + 1, static_cast<int32_t>(column.Index) + 1);
  };

  if (value.IsNull()) {
    // Without an indicator there is no place to report NULL, so the column fails with 22002 and
    // its buffer stays untouched.
    if (!indicator) return report(ss22002);
    if (data) column.Reader.Terminate(data, record.OctetLength());
    return Store<SQLLEN>(indicator, SQL_NULL_DATA);
  }
  SQLLEN length = 0;
  if (data)
    if (const auto status = column.Reader.Read(value, data, record.OctetLength(), length); status != rynx::csSuccess)
      report(StateOf(status));
  // The two may be one place: the length stands then.
  if (indicator) Store<SQLLEN>(indicator, 0);
  if (lengthTo) Store<SQLLEN>(lengthTo, length);
}

}  // namespace odbc
