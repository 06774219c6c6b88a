// Running a statement's text and moving through its results.
#include "Handles/ODBC_Connection.h"

namespace odbc {

bool TODBCStatement::ChangesRows() const {
  return text_.Type == rynx::qtInsert || text_.Type == rynx::qtUpdate || text_.Type == rynx::qtDelete;
}

void TODBCStatement::DescribeResult() {
  // The flag is set last, so if Describe throws, a later call asks again. Texts that change rows,
  // hold several statements or are calls get no fields here, yet count as described.
  if (state_ != ssSqlParsed || isDescribed_) return;
  command_.Begin(static_cast<int>(QueryTimeout));
  if (!ChangesRows() && !text_.HasSeveralStatements && !call_) SetFields(command_.Describe(sql_));
  isDescribed_ = true;
}

// Runs for the description before execution and again from OpenResult, so the fields of the real
// result replace the described ones.
void TODBCStatement::SetFields(const rynx::TMySqlFieldInfos& infos) {
  rynx::TFieldContext context = Connection().FieldContext();
  context.IsShowStatement = text_.Type == rynx::qtCursor;
  fields_ = rynx::DescribeFields(infos, context);
  ird_.SetFields(&fields_);
}

SQLRETURN TODBCStatement::Execute(bool mayPrepare) {
  parameters_.Start(*apd_, ipd_, ParameterCount(), Connection().Formats());
  command_.Begin(static_cast<int>(QueryTimeout));
  const SQLULEN sets = SetCount();
  set_ = firstSet_ = 0;
  rowCount_ = 0;
  ReportProcessed(0);
  if (ipd_.ArrayStatusPtr) std::fill_n(ipd_.ArrayStatusPtr, sets, SQL_PARAM_UNUSED);

  // Only when this returned true does the catch below roll back. It then marks the sets from 0 up
  // to set_ as failed, also those sent before, since none of their changes remain.
  const bool began = Connection().Engine.StartTransaction();
  try {
    // What a CALL returns is known only when it comes, and the rows of prepared statements come in another form.
    batch_.Start(sets, mayPrepare && ChangesRows() && !text_.HasReturning && !text_.HasSeveralStatements);
    return RunSets();
  } catch (...) {
    state_ = ssExecuted;
    rowCount_ = -1;
    if (began) {
      FailSetsFrom(0);
      Connection().Engine.Rollback();
    }
    throw;
  }
}

SQLRETURN TODBCStatement::ParamData(SQLPOINTER* token) {
  if (state_ == ssParamDataAvailable) return NextStream(token);
  std::optional<SQLPOINTER> awaited = parameters_.Ask(set_);
  if (!awaited) {
    state_ = ssExecuted;
    const SQLRETURN result = RunSets();
    if (result != SQL_NEED_DATA) return result;
    // set_ now names the set at which RunSets stopped, and its first awaited value must be named
    // within this same call.
    awaited = parameters_.Ask(set_);
  }
  if (token) *token = *awaited;
  return SQL_NEED_DATA;
}

void TODBCStatement::PutData(SQLPOINTER data, SQLLEN length) {
  try {
    parameters_.Put(data, length);
  } catch (...) {
    state_ = ssPrepared;  // the execution is given up: this is how the driver manager sees it, too
    throw;
  }
}

// Can be left and entered again: progress stands in set_ and firstSet_, so after SQL_NEED_DATA the
// next call goes on with the same set, while earlier ones may still wait in the batch.
SQLRETURN TODBCStatement::RunSets() {
  while (set_ < SetCount()) {
    if (IsIgnored(set_)) {
      ++set_;
      continue;
    }
    if (parameters_.AwaitsData(set_)) {
      state_ = ssNeedParamData;
      return SQL_NEED_DATA;
    }
    const TSQLState read = parameters_.Read(set_, Diagnostics());
    // Sets in the batch already got a status in their own round, which is taken back here. With
    // firstSet_ 2 and set_ 5, sets 2 to 4 become unused and 5 an error.
    if (IsError(read)) {
      // What waits in the batch is not sent any more.
      MarkSets(firstSet_, set_, SQL_PARAM_UNUSED);
      MarkSets(set_, set_ + 1, SQL_PARAM_ERROR);
      state_ = ssExecuted;
      return SQL_ERROR;
    }
    // Must come before Add: SendBatch covers the sets in front of set_, so the current one then
    // opens the next batch.
    if (!batch_.HasRoomFor(parameters_.Values())) SendBatch();
    if (call_)
      batch_.Add(call_->SQL(ipd_, parameters_.Values(), command_.Literals()));
    else
      batch_.Add(parameters_.Values());
    parameters_.LeaveSet();
    MarkSets(set_, set_ + 1, RowStatusOf(read));
    // Moved on before sending, because SendBatch takes set_ as the end behind its last set. The
    // outputs therefore belong to set_ - 1.
    ++set_;
    if (!batch_.TakesMany()) SendBatch();
    if (StandsAtOutputs()) StoreOutputs(set_ - 1);
    if (state_ == ssParamDataAvailable) return SQL_PARAM_DATA_AVAILABLE;
  }
  SendBatch();

  state_ = ssExecuted;
  OpenResult();
  if (state_ == ssExecuted && ChangesRows() && rowCount_ == 0 && Connection().Behavior() != SQL_OV_ODBC2)
    return SQL_NO_DATA;
  return Diagnostics().ReturnCode();
}

// Sends the sets from firstSet_ up to set_.
void TODBCStatement::SendBatch() {
  if (batch_.Count() > 0) try {
      batch_.Send();
      rowCount_ += command_.RowsAffected();
      // The application sees the results of the last set. Behind those of the others there may be an error.
      while (command_.HasResult() && !StandsAtOutputs() && HasMoreSets()) command_.NextResult();
    } catch (...) {
      // CountDone knows nothing of ignored sets, so they are stepped over. With firstSet_ 0, set 1
      // ignored and two done, the count is used up at set 2 and failed becomes 3.
      SQLULEN failed = firstSet_;
      for (size_t done = batch_.CountDone(); done > 0; ++failed) done -= !IsIgnored(failed);
      FailSetsFrom(failed);
      throw;
    }
  firstSet_ = set_;
  ReportProcessed(set_);
}

void TODBCStatement::FailSetsFrom(SQLULEN first) {
  MarkSets(first, set_, SQL_PARAM_ERROR);
  ReportProcessed(first);
}

void TODBCStatement::ReportProcessed(SQLULEN sets) {
  if (ipd_.RowsProcessedPtr) *ipd_.RowsProcessedPtr = sets;
}

bool TODBCStatement::HasMoreSets() const {
  // Ignored sets at the end do not count: if only such sets follow, the result at hand is the last
  // one and is kept for the application.
  SQLULEN set = set_;
  while (set < SetCount() && IsIgnored(set)) ++set;
  return set < SetCount();
}

bool TODBCStatement::IsIgnored(SQLULEN set) const {
  const SQLUSMALLINT* operations = apd_->ArrayStatusPtr;
  // A status array of an earlier run can serve here, as SQL_PARAM_SUCCESS equals
  // SQL_PARAM_PROCEED: sets that succeeded run, failed and unused ones are skipped.
  return operations && operations[set] != SQL_PARAM_PROCEED && operations[set] != SQL_PARAM_SUCCESS_WITH_INFO;
}

void TODBCStatement::MarkSets(SQLULEN first, SQLULEN end, SQLUSMALLINT status) {
  if (!ipd_.ArrayStatusPtr) return;
  for (SQLULEN set = first; set < end; ++set)
    if (!IsIgnored(set)) ipd_.ArrayStatusPtr[set] = status;
}

void TODBCStatement::OpenResult() {
  if (!command_.HasResult()) return;
  SetFields(command_.Fields());
  rowCount_ = -1;
  state_ = ssFetching;
}

SQLRETURN TODBCStatement::MoreResults() {
  if (state_ < ssExecuted) return SQL_NO_DATA;
  if (state_ == ssParamDataAvailable) return SQL_PARAM_DATA_AVAILABLE;
  LeaveResult();
  if (!command_.NextResult()) return SQL_NO_DATA;
  if (StandsAtOutputs()) {
    StoreOutputs(set_ - 1);
    return state_ == ssParamDataAvailable ? SQL_PARAM_DATA_AVAILABLE : SQL_NO_DATA;
  }
  OpenResult();
  // Comes after OpenResult, which has put -1 there for a result with columns.
  rowCount_ = command_.RowsAffected();
  return Diagnostics().ReturnCode();
}

}  // namespace odbc
