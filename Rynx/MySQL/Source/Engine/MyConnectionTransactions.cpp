// The transactions of TMySQLConnection: their beginning, their end, and those that only read.
#include "Engine/MyConnection.h"
#include "Engine/MyDialect.h"

namespace rynx {

bool TMySQLConnection::StartTransaction() {
  if (autoCommit_ || readOnly_ || inTransaction_) return false;
  soleWorker_ = std::this_thread::get_id();
  return !inTransaction_.exchange(true);
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::RunForApplication(bool needsReadOnlyTransaction,
                                                                  const std::function<TAnswer()>& send) {
  RestoreReadOnly();
  try {
    auto answer = needsReadOnlyTransaction ? RunReadOnly(send) : send();
    NoteStatement();
    return answer;
  } catch (...) {
    NoteStatement();
    throw;
  }
}

// Another thread may have ended the transaction between this statement's StartTransaction and its turn.
void TMySQLConnection::NoteStatement() {
  if (autoCommit_ || readOnly_ || !IsConnected()) return;
  if (api_->ServerStatus() & stInTransaction) inTransaction_ = true;
  if (soleWorker_ != std::this_thread::get_id()) soleWorker_ = std::thread::id();
}

void TMySQLConnection::Commit(int timeout) {
  if (autoCommit_) return;
  const TTurn turn = TakeTurn(timeout);
  if (!IsConnected() && !inTransaction_) return;
  CheckNotRolledBack();
  EndTransaction("COMMIT", timeout);
  CheckNotRolledBack();  // by an answer that was still on its way
  inTransaction_ = false;
}

void TMySQLConnection::Rollback(int timeout) {
  if (autoCommit_) return;
  const TTurn turn = TakeTurn(timeout);
  RollbackNow(timeout);
}

void TMySQLConnection::CommitRetaining() {
  throw kelvorn::Exception("Operation is not supported by the database");
}

void TMySQLConnection::RunSavepointSQL(std::string_view verb, std::string_view name) {
  if (!InTransaction()) throw kelvorn::Exception("Can't perform operation on inactive transaction");
  Execute(std::string(verb) + QuoteName(UnquoteName(name)));
}

bool TMySQLConnection::RollbackImplicitTransaction(int timeout) {
  const TTurn turn(turn_, std::try_to_lock);
  if (!turn || soleWorker_ != std::this_thread::get_id()) return false;
  try {
    RollbackNow(timeout);
  } catch (const EMySqlException&) {
    return false;  // the statement's own failure is the one to tell
  }
  return true;
}

void TMySQLConnection::RollbackNow(int timeout) {
  if (IsConnected()) EndTransaction("ROLLBACK", timeout);
  ForgetRollback();
  inTransaction_ = false;
}

// Sent whatever we believe of the transaction.
void TMySQLConnection::EndTransaction(std::string_view sql, int timeout) {
  try {
    Run(sql, timeout);
  } catch (const EMySqlException& error) {
    if (!error.IsTimeout()) throw;
    throw EMySqlException::Timeout(
        error.ErrorCode(),
        kelvorn::Format("%s was not answered in time, its outcome is unknown: %s", sql, error.Message()));
  }
}

void TMySQLConnection::CheckNotRolledBack() {
  if (auto error = api_->TakeUnnoticedRollback()) rolledBackBy_ = std::move(error);
  if (rolledBackBy_)
    throw EMySqlException(0,
                          "The transaction was ended by an error in a result that was not read, and can only be "
                          "rolled back: " +
                              *rolledBackBy_);
}

void TMySQLConnection::ForgetRollback() {
  api_->TakeUnnoticedRollback();
  rolledBackBy_.reset();
}

void TMySQLConnection::SetReadOnly(bool on) {
  if (on == readOnly_) return;
  const TTurn turn = TakeTurn(Timeout());
  if (IsConnected()) {
    if (on && api_->ServerStatus() & stInTransaction)
      throw kelvorn::Exception("The connection cannot become read-only within a transaction");
    RestoreReadOnly();
    Run(TransactionModeSQL(autoCommit_, on), Timeout());
  }
  readOnly_ = on;
}

// A read-only session commits by itself, so that a query is a transaction of its own without our doing.
std::string TMySQLConnection::TransactionModeSQL(bool autoCommit, bool readOnly) const {
  if (!version_.IsAtLeast(5, 6, 5))
    throw kelvorn::Exception(
        kelvorn::Format("Readonly transactions are not supported by the database. Server version: %d.%d.%d",
                        version_.Major, version_.Minor, version_.Release));
  return kelvorn::Format("SET SESSION TRANSACTION READ %s; SET autocommit = %d", readOnly ? "ONLY" : "WRITE",
                         autoCommit || readOnly ? 1 : 0);
}

// Any other statement can change the session's mode. It finds itself in a transaction whose mode is settled, and the
// session's is put back after it.
std::unique_ptr<TMySqlAnswer> TMySQLConnection::RunReadOnly(const std::function<TAnswer()>& send) {
  const auto end = [this] {
    RestoreReadOnly();
    try {
      SendPrologue(Timeout());  // at once, for the transaction holds locks
    } catch (const EMySqlException&) {
      // It goes with the next statement.
    }
  };
  mayHaveLeftReadOnly_ = true;
  Precede("START TRANSACTION READ ONLY");
  TAnswer answer;
  try {
    answer = send();
  } catch (const EMySqlException&) {
    end();
    throw;
  }
  end();
  return answer;
}

void TMySQLConnection::RestoreReadOnly() {
  if (!mayHaveLeftReadOnly_) return;
  Precede("ROLLBACK; " + TransactionModeSQL(autoCommit_, true));
  mayHaveLeftReadOnly_ = false;
}

}  // namespace rynx
