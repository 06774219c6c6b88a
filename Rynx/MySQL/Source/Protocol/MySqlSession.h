// The one conversation with a server, which a connection, its answers and its prepared statements share.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string_view>

#include "Protocol/MySqlLogin.h"
#include "Protocol/MySqlSpool.h"

namespace rynx {

class TMySqlSession;

// Waits for another thread's command, but no longer than the caller of this one has patience.
std::unique_lock<std::timed_mutex> WaitFor(std::timed_mutex& mutex, const TMySqlPatience& patience);

// The packets that answer one command: from the wire until another command needs it, from then on out of a spool.
class TAnswerStream {
 public:
  // The text of the statements tells which files the server may ask for. It must stay in place until KeepText.
  TAnswerStream(TMySqlSession& session, std::string_view text, TMySqlPatience patience)
      : session_(session), text_(text), patience_(patience) {}

  // The next packet of the answer. An error packet ends it and is thrown.
  void Receive(TPacketBuffer& packet);

  // Keeps the text, should there be more statements in it.
  void KeepText();

  // Frees the wire for another command, whose caller has this patience. The rest of the answer is kept for Receive.
  void Detach(const TMySqlPatience& other);
  // Frees the wire and gives up the rest of the answer.
  void Abandon();
  // The answer makes no sense, so nothing on this wire can be trusted any more.
  void Reject();

 private:
  friend class TMySqlSession;
  enum TAwaited : uint8_t { awNothing, awResult, awColumns, awRows };

  void ReceiveFromWire(TPacketBuffer& packet);
  void Step(TPacketBuffer& packet);
  void EndResult(uint16_t status);
  void End();
  void Fail(TPacketBuffer& packet, uint16_t code, const std::string& message);

  TMySqlSession& session_;
  // Held by whoever reads the wire for this answer: its owner, or a thread that has another command.
  std::timed_mutex lock_;
  TAwaited awaited_ = awResult;
  bool moreResults_ = false;
  std::unique_ptr<TSpool> spool_;
  std::string_view text_;
  std::string keptText_;
  TMySqlPatience patience_;
  std::string fileError_;
};

// Commands run one after the other, whichever threads they come from.
class TMySqlSession {
 public:
  explicit TMySqlSession(const TMySqlOptions& options);
  ~TMySqlSession() { Close(); }

  // Sends a command that is answered with results.
  std::shared_ptr<TAnswerStream> Start(TServerCommand command, std::string_view body, TMySqlPatience patience,
                                       std::string_view head = {});

  // Sends a command that is answered in another way; `receive` reads the whole answer.
  template <class TReceive>
  auto Exchange(TServerCommand command, std::string_view body, TMySqlPatience patience, TReceive receive) {
    const auto turn = WaitFor(mutex_, patience);
    Send(command, body, patience);
    // When this returns or throws, a cancel has nothing to end any more.
    const std::unique_ptr<TMySqlSession, void (*)(TMySqlSession*)> end(this,
                                                                       [](auto* self) { self->WorkFor(nullptr); });
    return Guard([&] { return receive(login_.Net); });
  }

  // Sends a small command that is answered with OK.
  void Run(TServerCommand command, std::string_view body);

  // Forgets a prepared statement. The server hears of it with the next command, so that no answer is disturbed.
  void CloseStatement(uint32_t id);

  // Ends the command that runs for the owner of this mark, if it does.
  void Cancel(const std::atomic<bool>& mark);

  void Close();
  bool Connected() const { return connected_; }
  bool Alive();

  const TLogin& Login() const { return login_; }
  int ShortTimeout() const { return shortTimeout_; }
  uint16_t Status() const { return status_; }

 private:
  friend class TAnswerStream;

  void Send(TServerCommand command, std::string_view body, TMySqlPatience patience, std::string_view head = {});
  void WorkFor(const std::atomic<bool>* mark);
  void SendClosedStatements();
  // Asks the server to end the running command, which it still answers. False when that cannot be done.
  bool Interrupt();

  // Whatever goes wrong in the middle of an exchange, unless the server itself reports it, leaves the wire in an
  // unknown state. A late answer must never be taken for the next command's.
  template <class TStep>
  auto Guard(TStep step) {
    try {
      return step();
    } catch (const EMySqlException& error) {
      if (!error.IsServerError()) Break();
      if (error.IsServerError() && interrupted_) throw EMySqlException::Timeout(kTimeExceeded, error.Message());
      throw;
    } catch (...) {
      Break();
      throw;
    }
  }
  void Break();
  // Whether this process was forked from the one that opened the session. The other may still use it, so we must not
  // tell the server that it ends, but only close our end.
  bool IsInherited() const;

  TLogin login_;
  std::function<void(uint32_t)> killQuery_;
  int shortTimeout_;
  int process_;

  // Held while a command is sent. Then the wire belongs to the command's answer, until that has ended or is detached.
  std::timed_mutex mutex_;
  std::shared_ptr<TAnswerStream> current_;
  bool interrupted_ = false;

  // The mark of the command that the server works on. It stays while a cancel is on its way, which would hit the next
  // command otherwise.
  std::mutex cancelLock_;
  std::condition_variable workChanged_;
  const std::atomic<bool>* worksFor_ = nullptr;

  std::mutex closedLock_;
  std::vector<uint32_t> closedStatements_;

  std::atomic<bool> connected_ = true;
  std::atomic<uint16_t> status_;
};

}  // namespace rynx
