// The one conversation with a server, which a connection, its answers and its prepared statements share.
#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <string_view>

#include "Base/Process.h"
#include "Protocol/MySqlAnswerStream.h"
#include "Protocol/MySqlLogin.h"

namespace rynx {

constexpr const char* kInterruptedText = "Query execution was interrupted";

// How often one who waits for another's command looks at its own patience.
constexpr std::chrono::milliseconds kPatienceStep(50);
// Throws when the caller of a command that is waiting since then has no patience left.
void CheckPatience(const TMySqlPatience& patience, std::chrono::steady_clock::time_point start);
// Waits for another thread's command, but no longer than the caller of this one has patience.
std::unique_lock<std::timed_mutex> WaitFor(std::timed_mutex& mutex, const TMySqlPatience& patience);

// Commands run one after the other, whichever threads they come from.
class TMySqlSession {
 public:
  TMySqlSession(TLogin login, const TMySqlOptions& options);
  ~TMySqlSession() { Close(); }

  // Sends a command that is answered with results: those of the statements in `text`.
  std::shared_ptr<TAnswerStream> Start(TServerCommand command, std::string_view body, TMySqlPatience patience,
                                       std::string_view text, std::string_view head = {});

  // Sends a command that is answered in another way; `receive` reads the whole answer.
  template <class TReceive>
  auto Exchange(TServerCommand command, std::string_view body, TMySqlPatience patience, TReceive receive) {
    const auto turn = WaitFor(mutex_, patience);
    Send(command, body, patience);
    return Guard([&] {
      // Behind the answer, a cancel has nothing to end any more.
      const std::unique_ptr<TMySqlSession, void (*)(TMySqlSession*)> end(this,
                                                                         [](auto* self) { self->WorkFor(nullptr); });
      return receive(login_.Net);
    });
  }

  void FinishAnswer(TMySqlPatience patience);

  // Sends a small command that is answered with one packet, and returns that.
  std::string Run(TServerCommand command, std::string_view body);

  // Forgets prepared statements. The server hears of it with the next command, so that no answer is disturbed.
  void CloseStatements(std::list<uint32_t>& ids) noexcept;

  // Ends the command that runs for the owner of this mark, if it does, and sets the mark then.
  void Cancel(std::atomic<bool>& mark);

  // For all commands meanwhile, while no other thread has the session. One that it overtakes costs the session.
  TDeadlineScope HoldTo(const TDeadline& deadline) { return {login_.Net.Vio(), deadline}; }

  void Close();
  // Never in a forked child: the parent may still use the session, so the child neither sends nor reads.
  bool Connected() const { return connected_ && !process_.IsInherited(); }
  bool Alive();

  const TLogin& Login() const { return login_; }
  int ShortTimeout() const { return shortTimeout_; }
  void SetShortTimeout(int seconds) { shortTimeout_ = seconds; }
  uint16_t Status() const { return status_; }
  std::shared_ptr<TMySqlOutcome> Transaction();
  void EndTransaction();
  std::optional<std::string> TakeUnnoticedRollback();

 private:
  friend class TAnswerStream;

  void Send(TServerCommand command, std::string_view body, TMySqlPatience patience, std::string_view head = {});
  void WorkFor(const std::atomic<bool>* mark);
  void ForgetMark(const std::atomic<bool>* mark);
  void SendClosedStatements();
  void KillQuery();
  // As KillQuery has answered; waits for one that is on its way.
  bool MayHaveHandledKill();
  // Asks the server to end the running command, which it still answers. False when that cannot be done.
  bool Interrupt();
  // Ends the session when the server goes on and on after an interruption.
  void CheckInterruption();
  [[noreturn]] void GiveUp(const char* reason);
  void NoteStatus(uint16_t status);
  // After an error: asks what has become of the transaction. If the error has ended it, that is noted, unless the
  // application is told so by this very error. If the failed statement has begun it, as procedures can, it is
  // rolled back, or all that follows would vanish in it.
  void CheckTransaction(const EMySqlException& error, bool isTold);
  // Sends what is answered with the server's status alone.
  void AskStatus(TServerCommand command, std::string_view body = {});
  // Whether a statement that finds this status has a transaction of its own.
  static bool CommitsEach(uint16_t status) { return (status & (stAutocommit | stInTransaction)) == stAutocommit; }

  // Whatever goes wrong in the middle of an exchange, unless the server itself reports it, leaves the wire in an
  // unknown state. A late answer must never be taken for the next command's.
  template <class TStep>
  auto Guard(TStep step) {
    try {
      return step();
    } catch (const EMySqlException& error) {
      if (error.IsServerError())
        CheckTransaction(error, /*isTold=*/!interrupted_);
      else
        Break();
      if (error.IsServerError() && interrupted_) throw EMySqlException::Timeout(kTimeExceeded, error.Message());
      throw;
    } catch (...) {
      Break();
      throw;
    }
  }
  void Break();

  TLogin login_;
  std::function<bool(uint32_t)> killQuery_;
  std::atomic<int> shortTimeout_;
  kelvorn::TProcessMark process_;

  // Held while a command is sent. Then the wire belongs to the command's answer, until that has ended or is detached.
  std::timed_mutex mutex_;
  std::shared_ptr<TAnswerStream> current_;
  bool triedToInterrupt_ = false;
  bool interrupted_ = false;
  uint16_t statusBefore_ = 0;  // when the running statement began; a CALL is one, with all that it runs
  std::chrono::steady_clock::time_point interruptionDeadline_;

  // The mark of the command that the server works on. It stays while a cancel is on its way, which would hit the next
  // command otherwise.
  std::mutex cancelLock_;
  std::condition_variable workChanged_;
  const std::atomic<bool>* worksFor_ = nullptr;
  uint32_t workNumber_ = 0;  // of that command, for its owner may have another one soon
  std::atomic<bool> isSendingRows_ = false;
  std::atomic<bool> isKilled_ = false;       // it has got a KILL QUERY
  std::atomic<bool> mayHandleKill_ = false;  // like an error of its own

  std::mutex notesLock_;
  std::list<uint32_t> closedStatements_;
  std::optional<std::string> unnoticedRollback_;
  std::weak_ptr<TMySqlOutcome> transaction_;

  std::atomic<bool> connected_ = true;
  std::atomic<uint16_t> status_;
};

}  // namespace rynx
