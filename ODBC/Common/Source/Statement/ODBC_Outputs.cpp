// What procedures and functions give back in their parameters.
#include "Handles/ODBC_Connection.h"

namespace odbc {

using kelvorn::Store;

bool TODBCStatement::StandsAtOutputs() const {
  return call_ && command_.HasResult() && call_->IsOutput(command_.Fields());
}

void TODBCStatement::StoreOutputs(SQLULEN set) {
  SetFields(command_.Fields());
  if (command_.Fetch()) KeepRow(false);
  TSQLState worst = ssSuccess;
  bool hasStreams = false;
  for (int number = 1; number <= ParameterCount(); ++number) {
    const TAppDesc* buffer = apd_->Record(number);
    const TIPDesc* parameter = ipd_.Record(number);
    if (!buffer || !parameter || !call_->IsOutput(*parameter, number)) continue;
    if (!buffer->DataPtr) {  // the application may only want to know whether there is a value
      void* const indicator = apd_->GetIndicatorPtrByRow(*buffer, set);
      if (indicator && currentRow_[number - 1u].IsNull()) Store<SQLLEN>(indicator, SQL_NULL_DATA);
      continue;
    }
    if (IsStream(parameter->ParameterType)) {
      hasStreams = true;
      continue;
    }
    TBoundColumn column = PlanColumn(*apd_, number, CTypeOf(*buffer, *parameter));
    const TSQLState state =
        column.Reader.CanRead() ? ConvertColumn(column, currentRow_[number - 1u], set, apd_->BindOffset()) : ss07006;
    if (state != ssSuccess) Diagnostics().Add(state, {}, static_cast<int64_t>(set) + 1, number);
    worst = std::max(worst, state);
  }
  if (worst != ssSuccess) MarkSets(set, set + 1, RowStatusOf(worst));
  stream_ = 0;
  rowsFetched_ = 1;
  state_ = ssParamDataAvailable;
  if (!hasStreams) LeaveOutputs();
}

void TODBCStatement::LeaveOutputs() {
  const SQLLEN rowCount = rowCount_;
  LeaveResult();
  command_.Close();
  rowCount_ = rowCount;
  state_ = ssExecuted;
}

SQLRETURN TODBCStatement::NextStream(SQLPOINTER* token) {
  getData_ = {};
  while (stream_ < ParameterCount()) {
    const TAppDesc* buffer = apd_->Record(++stream_);
    const TIPDesc* parameter = ipd_.Record(stream_);
    if (!buffer || !parameter || !IsStream(parameter->ParameterType)) continue;
    if (token) *token = apd_->GetDataPtrByRow(*buffer, set_ - 1);
    return SQL_PARAM_DATA_AVAILABLE;
  }
  LeaveOutputs();
  return SQL_NO_DATA;
}

}  // namespace odbc
