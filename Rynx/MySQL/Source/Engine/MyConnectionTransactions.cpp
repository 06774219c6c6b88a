// The transactions of TMySQLConnection: their beginning, their end, and those that only read.
#include "Engine/MyConnection.h"

namespace rynx {

bool FailedAlone(const EMySqlException& error, const TMySqlOutcome& transaction) {
  constexpr int32_t kLockWaitTimeout = 1205;  // the next statement would wait as long
  const int32_t code = error.ErrorCode();
  return error.IsServerError() && !transaction.IsUndone() && code != kInterrupted && code != kLockWaitTimeout;
}

bool TMySQLConnection::StartTransaction() {
  if (link_->AutoCommit || link_->ReadOnly || link_->InTransaction) return false;
  link_->SoleWorker = std::this_thread::get_id();
  return !link_->InTransaction.exchange(true);
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::RunForApplication(bool needsReadOnlyTransaction,
                                                                  const std::function<TAnswer()>& send) {
  RestoreReadOnly();
  link_->LastAnswer = nullptr;
  try {
    auto answer = needsReadOnlyTransaction ? RunReadOnly(send) : send();
    NoteStatement();
    link_->LastAnswer = answer.get();
    link_->NoteResult(*answer);
    return answer;
  } catch (...) {
    NoteStatement();
    throw;
  }
}

// Another thread may have ended the transaction, or switched autocommit on, between this statement's StartTransaction
// and its turn.
void TMySQLConnection::NoteStatement() {
  if (link_->ReadOnly || !IsConnected()) return;
  if (IsServerInTransaction())
    link_->InTransaction = true;
  else if (link_->AutoCommit)
    link_->InTransaction = link_->HasLostTransaction();
  if (link_->SoleWorker != std::this_thread::get_id()) link_->SoleWorker = std::thread::id();
}

// Any statement may commit, and what belongs to a transaction that was lost must not be stored without the rest. The
// handler of a reconnect may set the new session up nevertheless.
void TMySQLConnection::CheckNothingLost(TMySqlPatience patience) const {
  if (inProcessError_) return;
  link_->Api->FinishAnswer(patience);  // which may tell of the loss
  link_->CheckNotRolledBack();
}

// With autocommit, it is one that the application has begun itself.
bool TMySQLConnection::HasTransaction() const {
  return !link_->AutoCommit || link_->InTransaction || (IsConnected() && IsServerInTransaction());
}

// A COMMIT that fails can take the transaction with it. The next one would succeed, with nothing to commit.
void TMySQLConnection::RunCommit(const std::function<void()>& run) {
  link_->CheckNotRolledBack();
  const auto transaction = link_->Api->Transaction();
  try {
    run();
  } catch (const EMySqlException& error) {
    if (IsConnected() && !link_->ReadOnly && transaction->HasEnded) {
      link_->LoseTransaction("ended by its COMMIT", error.Message());
      link_->HasFailedToCommit = true;
    }
    throw;
  }
  transaction->IsCommitted = transaction->HasEnded.load();
}

void TMySQLConnection::Commit(int timeout) {
  if (!HasTransaction()) return;
  Checked([&] {
    const auto turn = link_->TakeTurn(timeout);
    CommitNow(timeout);
  });
}

void TMySQLConnection::CommitNow(int timeout) {
  if (!IsConnected() && !link_->InTransaction) return;
  link_->Api->FinishAnswer(timeout);  // which may tell of a loss
  RunCommit([&] { EndTransaction("COMMIT", timeout); });
  link_->NoteEnd();
}

void TMySQLConnection::Rollback(int timeout) {
  if (!HasTransaction()) return;
  Checked([&] {
    const auto turn = link_->TakeTurn(timeout);
    RollbackNow(timeout);
  });
}

bool TMySQLConnection::RollbackImplicitTransaction(int timeout) {
  const auto turn = link_->TryTakeTurn();
  if (!turn || link_->AutoCommit || link_->SoleWorker != std::this_thread::get_id()) return false;
  try {
    RollbackNow(timeout);
    return !IsConnected() || link_->LastWarningCount == 0;  // the server warns of what it could not take back
  } catch (const EMySqlException&) {
    return false;  // the statement's own failure is the one to tell
  }
}

void TMySQLConnection::RollbackNow(int timeout) {
  if (IsConnected()) EndTransaction("ROLLBACK", timeout);
  link_->ForgetRollback();
  link_->NoteEnd();
}

// Sent whatever we believe of the transaction.
void TMySQLConnection::EndTransaction(std::string_view sql, int timeout) {
  try {
    const auto answer = link_->Send(sql, timeout);
    answer->Close();
    link_->NoteResult(*answer);
  } catch (const EMySqlException& error) {
    if (!error.IsTimeout()) throw;
    throw EMySqlException::Timeout(
        error.ErrorCode(),
        kelvorn::Format("%s was not answered in time, its outcome is unknown: %s", sql, error.Message()));
  }
}

void TMySQLConnection::Enlist() {
  throw kelvorn::Exception("MS DTC transactions not supported");
}

void TMySQLConnection::SetIsolationLevel(TZnIsolationLevel level) {
  if (IsConnected()) ExecuteSQL("SET SESSION " + IsolationClause(level));
  link_->IsolationLevel = level;
}

void TMySQLConnection::SetAutoCommit(bool on, int timeout) {
  if (on == link_->AutoCommit) return;
  Checked([&] {
    const auto turn = link_->TakeTurn(timeout);
    if (on) CommitNow(timeout);  // in the same turn, or another thread's statement could come between
    if (IsConnected()) {
      if (!on) {
        if (link_->InTransaction) link_->Api->FinishAnswer(timeout);
        NoteStatement();  // a later result may have ended the transaction
        link_->Precede("SET SESSION " + IsolationClause(link_->IsolationLevel));
      }
      if (!link_->ReadOnly) link_->Precede(on ? "SET autocommit = 1" : "SET autocommit = 0");
    }
    if (!link_->InTransaction) link_->ForgetRollback();
    link_->AutoCommit = on;
  });
}

void TMySQLConnection::SetReadOnly(bool on) {
  if (on == link_->ReadOnly) return;
  Checked([&] {
    const auto turn = link_->TakeTurn(Timeout());
    if (IsConnected()) {
      if (on && IsServerInTransaction())
        throw kelvorn::Exception("The connection cannot become read-only within a transaction");
      RestoreReadOnly();
      link_->Run(TransactionModeSQL(on), Timeout());
    }
    link_->TakeUpLoss();  // by the mode that it happened in
    link_->ReadOnly = on;
  });
}

// A read-only session commits by itself, so that a query is a transaction of its own without our doing.
std::string TMySQLConnection::TransactionModeSQL(bool readOnly) const {
  link_->RequireReadOnly();
  return kelvorn::Format("SET SESSION TRANSACTION READ %s; SET autocommit = %d", readOnly ? "ONLY" : "WRITE",
                         link_->AutoCommit || readOnly ? 1 : 0);
}

// Any other statement can change the session's mode. It finds itself in a transaction whose mode is settled, and the
// session's is put back after it.
std::unique_ptr<TMySqlAnswer> TMySQLConnection::RunReadOnly(const std::function<TAnswer()>& send) {
  const auto end = [this] {
    RestoreReadOnly();
    try {
      link_->SendPrologue(Timeout());  // at once, for the transaction holds locks
    } catch (const EMySqlException&) {
      // It goes with the next statement.
    }
  };
  link_->MayHaveLeftReadOnly = true;
  link_->Precede("START TRANSACTION READ ONLY");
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
  if (!link_->MayHaveLeftReadOnly) return;
  link_->Precede("ROLLBACK; " + TransactionModeSQL(true));
  link_->MayHaveLeftReadOnly = false;
}

}  // namespace rynx
