// Running a statement's text and moving through its results.
#include "ODBC_Connection.h"

namespace odbc {

bool TODBCStatement::ChangesRows() const {
  return text_.Type == rynx::qtInsert || text_.Type == rynx::qtUpdate || text_.Type == rynx::qtDelete;
}

// Asks the server at most once while isDescribed_ stays set. The flag goes up before the question,
// so it also covers texts that get no fields here: those that change rows or hold several
// statements.
void TODBCStatement::DescribeResult() {
  if (state_ != ssSqlParsed || isDescribed_) return;
  isDescribed_ = true;
  if (!ChangesRows() && !text_.HasSeveralStatements) SetFields(command_.Describe(sql_));
}

void TODBCStatement::SetFields(const rynx::TMySqlFieldInfos& infos) {
  rynx::TFieldContext context = Connection().FieldContext();
  context.IsShowStatement = text_.Type == rynx::qtCursor;
  fields_ = rynx::DescribeFields(infos, context);
  ird_.SetFields(&fields_);
}

SQLRETURN TODBCStatement::Execute() {
  // True only if this call opened the transaction; a failure then rolls back just that one, not
  // work the application began earlier.
  const bool began = Connection().StartImplicitTransaction();
  command_.Timeout = static_cast<int>(QueryTimeout);
  try {
    command_.Execute(sql_);
  } catch (...) {
    state_ = ssExecuted;
    rowCount_ = -1;
    if (began) Connection().RollbackImplicitTransaction();
    throw;
  }
  // Has to come before OpenResult, which puts -1 in its place when there is a result set.
  rowCount_ = command_.RowsAffected();
  state_ = ssExecuted;
  OpenResult();

  // An insert, update or delete that touched no row answers SQL_NO_DATA, except to ODBC 2.x
  // applications. OpenResult leaves ssExecuted alone when there is no result.
  if (state_ == ssExecuted && ChangesRows() && rowCount_ == 0 && Connection().Behavior() != SQL_OV_ODBC2)
    return SQL_NO_DATA;
  return Diagnostics().ReturnCode();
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
  OpenResult();
  rowCount_ = command_.RowsAffected();
  return Diagnostics().ReturnCode();
}

}  // namespace odbc
