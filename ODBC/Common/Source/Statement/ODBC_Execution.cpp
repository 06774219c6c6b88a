#include "Statement/ODBC_Execution.h"

#include "Handles/ODBC_Connection.h"

namespace odbc {

TODBCExecution::TODBCExecution(TODBCStatement& statement)
    : statement_(statement), command_(statement.Command()), batch_(command_) {}

void TODBCExecution::SetSQL(rynx::TSQLParser parser, const rynx::TStatementText& scanned, bool isRewritten,
                            bool isStoredProc) {
  call_ = isStoredProc ? std::optional(TProcedureCall(parser)) : std::nullopt;
  batch_.SetSQL(parser, scanned, isRewritten);
}

SQLRETURN TODBCExecution::Execute(bool mayPrepare) {
  parameters_.Start(statement_.APD(), statement_.IPD(), statement_.ParameterCount(),
                    statement_.Connection().Formats());
  command_.Begin(static_cast<int>(statement_.QueryTimeout));
  const SQLULEN sets = SetCount();
  set_ = firstSet_ = 0;
  statement_.RowCount = 0;
  ReportProcessed(0);
  if (SQLUSMALLINT* const statuses = statement_.IPD().ArrayStatusPtr) std::fill_n(statuses, sets, SQL_PARAM_UNUSED);

  const bool began = statement_.Connection().Engine.StartTransaction();
  try {
    // Statements that return rows go as text: there the server's own forms of numbers need no second conversion.
    const rynx::TStatementText& text = statement_.Text();
    batch_.Start(sets, mayPrepare && statement_.ChangesRows() && !text.HasReturning && !text.HasSeveralStatements);
    return RunSets();
  } catch (...) {
    statement_.SetState(ssExecuted);
    statement_.RowCount = -1;
    if (began &&
        statement_.Connection().Engine.RollbackImplicitTransaction(static_cast<int>(statement_.QueryTimeout)))
      FailAllSets();
    throw;
  }
}

SQLRETURN TODBCExecution::ParamData(SQLPOINTER* token) {
  if (statement_.State() == ssParamDataAvailable) return NextStream(token);
  const std::optional<SQLPOINTER> awaited = parameters_.Ask(set_);
  if (!awaited) {
    statement_.SetState(ssExecuted);
    return RunSetsAndAsk(token);
  }
  if (token) *token = *awaited;
  return SQL_NEED_DATA;
}

void TODBCExecution::PutData(SQLPOINTER data, SQLLEN length) {
  try {
    parameters_.Put(data, length);
  } catch (...) {
    statement_.SetState(ssSqlParsed);  // the execution is given up: this is how the driver manager sees it, too
    throw;
  }
}

SQLRETURN TODBCExecution::RunSetsAndAsk(SQLPOINTER* token) {
  const SQLRETURN result = RunSets();
  return result == SQL_PARAM_DATA_AVAILABLE || result == SQL_NEED_DATA ? ParamData(token) : result;
}

SQLRETURN TODBCExecution::RunSets() {
  while (set_ < SetCount()) {
    if (IsIgnored(set_)) {
      ++set_;
      continue;
    }
    if (parameters_.AwaitsData(set_)) {
      statement_.SetState(ssNeedParamData);
      return SQL_NEED_DATA;
    }
    const TSQLState read = parameters_.Read(set_, statement_.Diagnostics());
    if (IsError(read)) {
      // What waits in the batch is not sent any more.
      MarkSets(firstSet_, set_, SQL_PARAM_UNUSED);
      MarkSets(set_, set_ + 1, SQL_PARAM_ERROR);
      statement_.SetState(ssExecuted);
      return SQL_ERROR;
    }
    if (!batch_.HasRoomFor(parameters_.Values())) SendBatch();
    if (call_)
      batch_.Add(call_->SQL(statement_.IPD(), parameters_.Values(), command_.Literals()));
    else
      batch_.Add(parameters_.Values());
    parameters_.LeaveSet();
    MarkSets(set_, set_ + 1, RowStatusOf(read));
    ++set_;
    if (SetCount() == 1 && statement_.OpenSmartFetch(batch_.Text())) batch_.Drop();
    if (!batch_.TakesMany()) SendBatch();
    if (!StandsAtOutputs()) continue;
    StoreOutputs(set_ - 1);
    if (statement_.Diagnostics().ReturnCode() == SQL_ERROR) return SQL_ERROR;
    if (statement_.State() == ssParamDataAvailable) return SQL_PARAM_DATA_AVAILABLE;
  }
  SendBatch();

  statement_.SetState(ssExecuted);
  statement_.OpenResult();
  if (statement_.State() == ssExecuted && statement_.ChangesRows() && statement_.RowCount == 0 &&
      statement_.Connection().Behavior() != SQL_OV_ODBC2)
    return SQL_NO_DATA;
  return statement_.Diagnostics().ReturnCode();
}

// Sends the sets from firstSet_ up to set_.
void TODBCExecution::SendBatch() {
  const bool isMerged = batch_.IsMerged();
  const auto transaction = SetCount() > 1 ? statement_.Connection().Engine.Transaction() : nullptr;
  if (batch_.Count() > 0) try {
      batch_.Send();
      statement_.RowCount += command_.RowsAffected();
      // In a table without transactions, strict modes refuse bad values only in the first row.
      if (isMerged && command_.Warnings() > 0)
        statement_.Diagnostics().Add(ss01000, "The server has warnings about these rows, see SHOW WARNINGS");
      // The application sees the results of the last set. Behind those of the others there may be an error.
      while (command_.HasResult() && !StandsAtOutputs() && HasMoreSets()) command_.NextResult();
    } catch (...) {
      if (transaction && transaction->IsUndone()) {
        FailAllSets();
        throw;
      }
      SQLULEN failed = firstSet_;
      for (size_t done = batch_.CountDone(); done > 0; ++failed) done -= !IsIgnored(failed);
      // Such a table also keeps the rows in front of the one that has failed.
      FailSetsFrom(failed, isMerged || batch_.IsUncertain() || !statement_.Connection().IsConnected());
      throw;
    }
  firstSet_ = set_;
  ReportProcessed(set_);
}

void TODBCExecution::FailSetsFrom(SQLULEN first, bool isUnknown) {
  MarkSets(first, set_, isUnknown ? SQL_PARAM_DIAG_UNAVAILABLE : SQL_PARAM_ERROR);
  ReportProcessed(first);
}

// Their transaction was taken back. A procedure may have committed some of them before.
void TODBCExecution::FailAllSets() {
  FailSetsFrom(0, /*isUnknown=*/!statement_.ChangesRows());
}

void TODBCExecution::ReportProcessed(SQLULEN sets) {
  if (SQLULEN* const processed = statement_.IPD().RowsProcessedPtr) *processed = sets;
}

SQLULEN TODBCExecution::SetCount() const {
  return statement_.ParameterCount() == 0 ? 1 : std::max<SQLULEN>(1, statement_.APD().ArraySize);
}

bool TODBCExecution::HasMoreSets() const {
  SQLULEN set = set_;
  while (set < SetCount() && IsIgnored(set)) ++set;
  return set < SetCount();
}

bool TODBCExecution::IsIgnored(SQLULEN set) const {
  const SQLUSMALLINT* operations = statement_.ParameterCount() == 0 ? nullptr : statement_.APD().ArrayStatusPtr;
  return operations && operations[set] != SQL_PARAM_PROCEED && operations[set] != SQL_PARAM_SUCCESS_WITH_INFO;
}

void TODBCExecution::MarkSets(SQLULEN first, SQLULEN end, SQLUSMALLINT status) {
  SQLUSMALLINT* const statuses = statement_.IPD().ArrayStatusPtr;
  if (!statuses) return;
  for (SQLULEN set = first; set < end; ++set)
    if (!IsIgnored(set)) statuses[set] = status;
}

SQLRETURN TODBCExecution::MoreResults() {
  if (statement_.State() < ssExecuted) return SQL_NO_DATA;
  if (statement_.State() == ssParamDataAvailable) return SQL_PARAM_DATA_AVAILABLE;
  statement_.LeaveResult();
  if (!command_.NextResult()) return SQL_NO_DATA;
  if (StandsAtOutputs()) {
    StoreOutputs(set_ - 1);
    if (statement_.State() == ssParamDataAvailable) return SQL_PARAM_DATA_AVAILABLE;
    // The driver manager passes on no records with SQL_NO_DATA: a warning comes as a result without columns.
    const SQLRETURN result = statement_.Diagnostics().ReturnCode();
    return result == SQL_SUCCESS ? SQL_NO_DATA : result;
  }
  statement_.OpenResult();
  statement_.RowCount = command_.RowsAffected();
  return statement_.Diagnostics().ReturnCode();
}

}  // namespace odbc
