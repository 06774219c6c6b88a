#include "Protocol/MySqlSession.h"

namespace rynx {

using namespace std::chrono;

void CheckPatience(const TMySqlPatience& patience, steady_clock::time_point start) {
  if (patience.IsCancelled()) throw EMySqlException::FromServer(kInterrupted, kInterruptedText);
  if (patience.Timeout > 0 && steady_clock::now() - start > seconds(patience.Timeout))
    throw EMySqlException::Timeout(kTimeExceeded, "The connection is busy with another statement");
}

std::unique_lock<std::timed_mutex> WaitFor(std::timed_mutex& mutex, const TMySqlPatience& patience) {
  std::unique_lock lock(mutex, std::try_to_lock);
  if (lock) return lock;
  // Waits by the system's clock, for the thread sanitizer does not see a wait by the steady one.
  for (const auto start = steady_clock::now(); !lock.try_lock_until(system_clock::now() + kPatienceStep);)
    CheckPatience(patience, start);
  return lock;
}

TMySqlSession::TMySqlSession(TLogin login, const TMySqlOptions& options)
    : login_(std::move(login)),
      killQuery_(options.Interrupt),
      shortTimeout_(options.ConnectTimeout),
      status_(login_.Status) {
  login_.Net.AllowLargePackets();
  login_.Net.SetOnSilence([this] { return Interrupt(); });
}

std::shared_ptr<TAnswerStream> TMySqlSession::Start(TServerCommand command, std::string_view body,
                                                    TMySqlPatience patience, std::string_view text,
                                                    std::string_view head) {
  // Made first: nothing may fail between sending a command and knowing that its answer is on the way.
  auto stream = std::make_shared<TAnswerStream>(*this, text, patience);
  const auto turn = WaitFor(mutex_, patience);
  Send(command, body, patience, head);
  return current_ = std::move(stream);
}

void TMySqlSession::FinishAnswer(TMySqlPatience patience) {
  const auto turn = WaitFor(mutex_, patience);
  if (current_) current_->Detach(patience);
}

std::string TMySqlSession::Run(TServerCommand command, std::string_view body) {
  return Exchange(command, body, ShortTimeout(), [](TMySqlNet& net) {
    TPacketBuffer answer;
    net.ReceiveAnswer(answer);
    return std::string(answer.View());
  });
}

void TMySqlSession::Send(TServerCommand command, std::string_view body, TMySqlPatience patience,
                         std::string_view head) {
  if (current_) current_->Detach(patience);
  current_ = nullptr;
  if (!Connected()) throw EMySqlException(2006);
  mayHandleKill_ = false;
  WorkFor(patience.Cancelled);
  if (patience.IsCancelled()) {
    WorkFor(nullptr);
    throw EMySqlException::FromServer(kInterrupted, kInterruptedText);
  }
  triedToInterrupt_ = interrupted_ = false;
  statusBefore_ = status_;
  login_.Net.Vio().SetReceiveTimeout(patience.Timeout);
  login_.Net.Vio().SetSendTimeout(patience.Timeout);
  Guard([&] {
    SendClosedStatements();
    login_.Net.SendCommand(command, head, body);
  });
}

void TMySqlSession::CloseStatements(std::list<uint32_t>& ids) noexcept {
  const std::lock_guard lock(notesLock_);
  closedStatements_.splice(closedStatements_.end(), ids);
}

void TMySqlSession::SendClosedStatements() {
  std::list<uint32_t> ids;
  {
    const std::lock_guard lock(notesLock_);
    ids.swap(closedStatements_);
  }
  for (const uint32_t id : ids)  // which is not answered
    login_.Net.SendCommand(scCloseStmt, {reinterpret_cast<const char*>(&id), sizeof id}, {});
}

void TMySqlSession::KillQuery() {
  if (killQuery_(login_.ThreadId)) mayHandleKill_ = true;
  isKilled_ = true;
}

bool TMySqlSession::MayHaveHandledKill() {
  const std::lock_guard lock(cancelLock_);
  return mayHandleKill_;
}

bool TMySqlSession::Interrupt() {
  if (std::exchange(triedToInterrupt_, true) || !killQuery_ || login_.Net.Vio().Deadline().HasPassed()) return false;
  try {
    KillQuery();
  } catch (const std::exception&) {
    return false;
  }
  interrupted_ = true;
  // The server should answer soon now: no endless wait here, even where the connect had no limit.
  const int timeout = ShortTimeout() > 0 ? ShortTimeout() : TMySqlOptions::kUsualTimeout;
  login_.Net.Vio().SetReceiveTimeout(timeout);
  interruptionDeadline_ = steady_clock::now() + seconds(timeout);
  return true;
}

void TMySqlSession::CheckInterruption() {
  if (interrupted_ && steady_clock::now() >= interruptionDeadline_)
    GiveUp("The server does not end the statement that was interrupted");
}

void TMySqlSession::GiveUp(const char* reason) {
  Break();
  throw EMySqlException::Timeout(2013, reason);
}

std::shared_ptr<TMySqlOutcome> TMySqlSession::Transaction() {
  const std::lock_guard lock(notesLock_);
  auto transaction = transaction_.lock();
  if (!transaction) transaction_ = transaction = std::make_shared<TMySqlOutcome>();
  return transaction;
}

void TMySqlSession::EndTransaction() {
  const std::lock_guard lock(notesLock_);
  if (const auto transaction = transaction_.lock()) transaction->HasEnded = true;
  transaction_.reset();
}

void TMySqlSession::NoteStatus(uint16_t status) {
  const uint16_t before = status_.exchange(status);
  // One that a procedure begins and ends is none of the application's.
  if (!CommitsEach(statusBefore_) && (before & ~status & stInTransaction)) EndTransaction();
}

// An error packet does not tell the server's status; the answer to a ping does.
void TMySqlSession::CheckTransaction(const EMySqlException& error, bool isTold) {
  // An interrupted statement may have been in a deadlock, which the server does not mention then.
  if (error.ErrorCode() == kInterrupted) isTold = false;
  const bool hadOwnTransaction = CommitsEach(statusBefore_);
  const bool wasInTransaction = (statusBefore_ | status_) & stInTransaction;
  try {
    AskStatus(scPing);
    if (hadOwnTransaction && !CommitsEach(status_)) {
      AskStatus(scQuery, "ROLLBACK");
      AskStatus(scQuery, "SET autocommit = 1");
    }
  } catch (const EMySqlException&) {
    if (!isTold) throw;  // or else the error itself says why the server has gone
  }
  if (isTold || hadOwnTransaction || !wasInTransaction || (status_ & stInTransaction)) return;
  const std::lock_guard lock(notesLock_);
  unnoticedRollback_ = error.Message();
}

std::optional<std::string> TMySqlSession::TakeUnnoticedRollback() {
  const std::lock_guard lock(notesLock_);
  return std::exchange(unnoticedRollback_, std::nullopt);
}

// For whoever has the wire while no answer is on it.
void TMySqlSession::AskStatus(TServerCommand command, std::string_view body) {
  try {
    login_.Net.Vio().SetReceiveTimeout(shortTimeout_);
    login_.Net.SendCommand(command, {}, body);
    TPacketBuffer answer;
    login_.Net.ReceiveAnswer(answer);
    NoteStatus(ReadOk(answer, login_.Capabilities).Status);
  } catch (...) {
    Break();
    throw;
  }
}

void TMySqlSession::WorkFor(const std::atomic<bool>* mark) {
  const std::lock_guard lock(cancelLock_);
  worksFor_ = mark;
  ++workNumber_;
  isSendingRows_ = isKilled_ = false;
  workChanged_.notify_all();
}

// Another mark may come to lie at the same address.
void TMySqlSession::ForgetMark(const std::atomic<bool>* mark) {
  const std::lock_guard lock(cancelLock_);
  if (worksFor_ == mark) worksFor_ = nullptr;
}

void TMySqlSession::Cancel(std::atomic<bool>& mark) {
  // A KILL QUERY that arrives before the server has begun with the command does nothing. So it is repeated.
  constexpr int kAttempts = 3;
  constexpr milliseconds kPatience(200);
  std::unique_lock lock(cancelLock_);
  const auto hasEnded = [&, number = workNumber_] {
    return worksFor_ != &mark || workNumber_ != number || !Connected();
  };
  for (int i = 0; i < kAttempts && !hasEnded() && killQuery_; ++i) {
    const bool hadBegun = isSendingRows_;
    mark = true;  // once more, for its owner may have begun anew meanwhile
    try {
      KillQuery();
    } catch (const std::exception&) {
      if (workChanged_.wait_for(lock, kPatience, hasEnded)) return;
      connected_ = false;
      login_.Net.Vio().Abort();
      throw;
    }
    if (hadBegun) return;
    workChanged_.wait_for(lock, kPatience, hasEnded);
  }
}

bool TMySqlSession::Alive() {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock || !Connected()) return Connected();
  std::unique_lock<std::timed_mutex> wire;
  if (current_) {
    wire = std::unique_lock(current_->Wire(), std::try_to_lock);
    if (!wire || !current_->HasEnded()) return Connected();
  }
  try {
    // Nothing was asked, so what comes is most likely the server's goodbye; a tunnel ends without one. A ping
    // makes sure.
    if (!login_.Net.Vio().Connected() || login_.Net.WaitForData(0)) AskStatus(scPing);
  } catch (const EMySqlException&) {
    // That is the answer.
  }
  return Connected();
}

void TMySqlSession::Close() {
  const kelvorn::TUncancellable uncancellable;
  const std::lock_guard lock(mutex_);
  const auto answer = std::move(current_);
  std::unique_lock<std::timed_mutex> wire;
  if (answer) wire = std::unique_lock(answer->Wire());
  try {
    if (Connected()) login_.Net.SendCommand(scQuit, {}, {});
  } catch (const std::exception&) {
    // The server notices in any case.
  }
  Break();
}

void TMySqlSession::Break() {
  const kelvorn::TUncancellable uncancellable;
  connected_ = false;
  login_.Net.Vio().Close();
  if (status_ & stInTransaction) EndTransaction();
}

}  // namespace rynx
