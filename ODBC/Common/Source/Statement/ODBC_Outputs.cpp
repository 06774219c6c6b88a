// What procedures and functions give back in their parameters.
#include "Handles/ODBC_Connection.h"

namespace odbc {

using kelvorn::Store;

bool TODBCExecution::StandsAtOutputs() const {
  return call_ && command_.HasResult() && call_->IsOutput(command_.Fields());
}

void TODBCExecution::StoreOutputs(SQLULEN set) {
  statement_.SetFields(command_.Fields());
  if (!command_.Fetch()) {
    LeaveOutputs();
    throw EODBCError(ssHY000, "The server did not send the values of the output parameters");
  }
  const TAppDescriptors& buffers = statement_.APD();
  TODBCRowset& rowset = statement_.Rowset();
  TSQLState worst = ssSuccess;
  bool hasStreams = false;
  for (int number = 1; number <= statement_.ParameterCount(); ++number) {
    const TAppDesc* buffer = buffers.Record(number);
    const TIPDesc* parameter = statement_.IPD().Record(number);
    if (!buffer || !parameter || !call_->IsOutput(*parameter, number)) continue;
    const rynx::TWireValue& value = Outputs()[number - 1u];
    TSQLState state = ssSuccess;
    if (buffer->DataPtr && !IsStream(parameter->ParameterType)) {
      TBoundColumn column = rowset.PlanColumn(buffers, number, CTypeOf(*buffer, *parameter));
      state = column.Reader.CanRead() ? column.Convert(value, set, buffers.BindOffset()) : ss07006;
    } else if (!value.IsNull()) {
      // Without a pointer the application only wants to know whether there is a value.
      hasStreams |= buffer->DataPtr != nullptr;
    } else if (void* const indicator = buffers.GetIndicatorPtrByRow(*buffer, set)) {
      Store<SQLLEN>(indicator, SQL_NULL_DATA);
    } else if (buffer->DataPtr) {
      state = ss22002;
    }
    if (state != ssSuccess) statement_.Diagnostics().Add(state, {}, static_cast<int64_t>(set) + 1, number);
    worst = std::max(worst, state);
  }
  if (worst != ssSuccess) MarkSets(set, set + 1, RowStatusOf(worst));
  stream_ = 0;
  statement_.SetState(ssParamDataAvailable);
  if (!hasStreams || IsError(worst)) LeaveOutputs();
}

void TODBCExecution::LeaveOutputs() {
  const SQLLEN rowCount = statement_.RowCount;
  statement_.LeaveResult();
  command_.Close();
  statement_.RowCount = rowCount;
  statement_.SetState(ssExecuted);
}

SQLRETURN TODBCExecution::NextStream(SQLPOINTER* token) {
  statement_.Rowset().LeaveRow();
  while (stream_ < statement_.ParameterCount()) {
    const TAppDesc* buffer = statement_.APD().Record(++stream_);
    const TIPDesc* parameter = statement_.IPD().Record(stream_);
    if (!buffer || !parameter || !IsStream(parameter->ParameterType)) continue;
    if (token) *token = statement_.APD().GetDataPtrByRow(*buffer, set_ - 1);
    return SQL_PARAM_DATA_AVAILABLE;
  }
  LeaveOutputs();
  if (!HasMoreSets()) return SQL_NO_DATA;
  return RunSetsAndAsk(token);
}

}  // namespace odbc
