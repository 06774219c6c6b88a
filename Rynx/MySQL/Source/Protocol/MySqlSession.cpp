#include "Protocol/MySqlSession.h"

#include <unistd.h>

#include "Protocol/MySqlLocalFile.h"

namespace rynx {
namespace {

constexpr const char* kInterruptedText = "Query execution was interrupted";

}  // namespace

std::unique_lock<std::timed_mutex> WaitFor(std::timed_mutex& mutex, const TMySqlPatience& patience) {
  using namespace std::chrono;
  std::unique_lock lock(mutex, std::try_to_lock);
  // Waits by the system's clock, for the thread sanitizer does not see a wait by the steady one.
  for (const auto start = steady_clock::now(); !lock && !lock.try_lock_until(system_clock::now() + 50ms);) {
    if (patience.IsCancelled()) throw EMySqlException::FromServer(kInterrupted, kInterruptedText);
    if (patience.Timeout > 0 && steady_clock::now() - start > seconds(patience.Timeout))
      throw EMySqlException::Timeout(kTimeExceeded, "The connection is busy with another statement");
  }
  return lock;
}

void TAnswerStream::Receive(TPacketBuffer& packet) {
  std::unique_lock lock(lock_);
  if (!spool_) {
    ReceiveFromWire(packet);
  } else {
    lock.unlock();  // a spool is complete, and its owner's alone
    if (patience_.IsCancelled())
      WriteError(packet, kInterrupted, kInterruptedText);
    else if (!spool_->Read(packet))
      throw EMySqlException(2013);
  }
  if (packet.Kind() == kError) throw ServerError(packet);
}

void TAnswerStream::ReceiveFromWire(TPacketBuffer& packet) {
  if (awaited_ == awNothing) throw EMySqlException(2014);
  session_.Guard([&] {
    if (!session_.connected_) throw EMySqlException(2013);
    const bool isFirst = awaited_ == awResult;
    Step(packet);
    if (!fileError_.empty()) return Fail(packet, kFileNotRead, std::exchange(fileError_, {}));
    // Some statements answer an interruption as if they had come to their end. One that changed rows did.
    if (isFirst && packet.Kind() == kOk &&
        (awaited_ == awResult || ReadOk(packet, session_.login_.Capabilities).AffectedRows > 0))
      return;
    if (session_.interrupted_ && (isFirst || packet.Kind() == kError))
      Fail(packet, kTimeExceeded, kInterruptedText);
    else if (patience_.IsCancelled() && packet.Kind() != kError)
      Fail(packet, kInterrupted, kInterruptedText);
  });
}

// Receives a packet and keeps in mind how far the answer has come, so that anyone can read it to its end.
void TAnswerStream::Step(TPacketBuffer& packet) {
  TMySqlNet& net = session_.login_.Net;
  net.Receive(packet);
  while (awaited_ == awResult && packet.Kind() == kFileRequest) {
    const std::string file(packet.View().substr(1));
    fileError_ = LoadsLocalFile(text_, !(session_.status_ & stNoBackslashEscapes), file)
                     ? SendFile(net, file)
                     : "The server asked for a file that the statement does not load: " + file;
    net.Send({});
    net.Receive(packet);
  }

  if (packet.Kind() == kError) {
    End();
  } else if (awaited_ == awResult && packet.Kind() == kOk) {
    EndResult(ReadOk(packet, session_.login_.Capabilities).Status);
  } else if (awaited_ == awResult) {
    awaited_ = awColumns;
  } else if (IsEndOfRows(packet)) {
    const uint16_t status = ReadEnd(packet).Status;
    if (awaited_ == awRows) return EndResult(status);
    awaited_ = awRows;
    moreResults_ = status & stMoreResults;
  }
}

void TAnswerStream::EndResult(uint16_t status) {
  session_.status_ = status;
  if (status & stMoreResults)
    awaited_ = awResult;
  else
    End();
}

void TAnswerStream::End() {
  awaited_ = awNothing;
  session_.WorkFor(nullptr);
}

// The server sees the command through; its owner gets an error of ours in place of the rest.
void TAnswerStream::Fail(TPacketBuffer& packet, uint16_t code, const std::string& message) {
  while (awaited_ != awNothing) Step(packet);
  WriteError(packet, code, message);
}

void TAnswerStream::KeepText() {
  std::lock_guard lock(lock_);
  if (awaited_ == awResult || moreResults_) keptText_ = text_;
  text_ = keptText_;
}

void TAnswerStream::Detach(const TMySqlPatience& other) {
  const auto lock = WaitFor(lock_, other);
  if (awaited_ == awNothing || !session_.connected_) return;
  spool_ = std::make_unique<TSpool>();
  TPacketBuffer packet;
  session_.Guard([&] {
    while (awaited_ != awNothing) {
      ReceiveFromWire(packet);
      spool_->Append(packet);
    }
  });
}

void TAnswerStream::Abandon() {
  constexpr size_t kCheapToRead = 4 << 20;
  constexpr int kPatience = 1000;
  std::lock_guard lock(lock_);
  if (awaited_ != awNothing && session_.IsInherited()) return session_.Break();
  TPacketBuffer packet;
  for (size_t read = 0; awaited_ != awNothing && session_.connected_; read += packet.Size()) {
    // Statements that follow in the same text must run, so the server may only be interrupted in the last one.
    if (awaited_ == awRows && !moreResults_ && (read > kCheapToRead || !session_.login_.Net.WaitForData(kPatience)))
      session_.Interrupt();
    ReceiveFromWire(packet);
  }
}

void TAnswerStream::Reject() {
  std::lock_guard lock(lock_);
  if (!spool_) session_.Break();
}

TMySqlSession::TMySqlSession(const TMySqlOptions& options)
    : login_(LogIn(options)),
      killQuery_(options.Interrupt),
      shortTimeout_(options.ConnectTimeout),
      process_(getpid()),
      status_(login_.Status) {
  login_.Net.SetOnSilence([this] { return Interrupt(); });
}

std::shared_ptr<TAnswerStream> TMySqlSession::Start(TServerCommand command, std::string_view body,
                                                    TMySqlPatience patience, std::string_view head) {
  const auto turn = WaitFor(mutex_, patience);
  Send(command, body, patience, head);
  return current_ = std::make_shared<TAnswerStream>(*this, command == scQuery ? body : std::string_view(), patience);
}

void TMySqlSession::Run(TServerCommand command, std::string_view body) {
  Exchange(command, body, shortTimeout_, [](TMySqlNet& net) {
    TPacketBuffer answer;
    net.ReceiveAnswer(answer);
  });
}

void TMySqlSession::Send(TServerCommand command, std::string_view body, TMySqlPatience patience,
                         std::string_view head) {
  if (current_) current_->Detach(patience);
  current_ = nullptr;
  if (!connected_) throw EMySqlException(2006);
  WorkFor(patience.Cancelled);
  if (patience.IsCancelled()) {
    WorkFor(nullptr);
    throw EMySqlException::FromServer(kInterrupted, kInterruptedText);
  }
  interrupted_ = false;
  login_.Net.Vio().SetReceiveTimeout(patience.Timeout);
  login_.Net.Vio().SetSendTimeout(patience.Timeout);
  Guard([&] {
    SendClosedStatements();
    login_.Net.SendCommand(command, head, body);
  });
}

void TMySqlSession::CloseStatement(uint32_t id) {
  std::lock_guard lock(closedLock_);
  closedStatements_.push_back(id);
}

void TMySqlSession::SendClosedStatements() {
  std::lock_guard lock(closedLock_);
  for (const uint32_t id : closedStatements_)  // which is not answered
    login_.Net.SendCommand(scCloseStmt, {reinterpret_cast<const char*>(&id), sizeof id}, {});
  closedStatements_.clear();
}

bool TMySqlSession::Interrupt() {
  if (interrupted_ || !killQuery_) return false;
  interrupted_ = true;
  try {
    killQuery_(login_.ThreadId);
  } catch (const std::exception&) {
    return false;
  }
  // The server should answer soon now: no endless wait here, even where the connect had no limit.
  login_.Net.Vio().SetReceiveTimeout(shortTimeout_ > 0 ? shortTimeout_ : TMySqlOptions::kUsualTimeout);
  return true;
}

void TMySqlSession::WorkFor(const std::atomic<bool>* mark) {
  const std::lock_guard lock(cancelLock_);
  worksFor_ = mark;
  workChanged_.notify_all();
}

void TMySqlSession::Cancel(const std::atomic<bool>& mark) {
  // A KILL QUERY that arrives before the server has begun with the command does nothing. So it is repeated.
  constexpr int kAttempts = 3;
  constexpr std::chrono::milliseconds kPatience(200);
  std::unique_lock lock(cancelLock_);
  for (int i = 0; i < kAttempts && worksFor_ == &mark && connected_ && killQuery_; ++i) {
    killQuery_(login_.ThreadId);
    workChanged_.wait_for(lock, kPatience, [&] { return worksFor_ != &mark; });
  }
}

bool TMySqlSession::Alive() {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock || !connected_) return connected_;
  if (current_) {
    const std::unique_lock wire(current_->lock_, std::try_to_lock);
    if (!wire || current_->awaited_ != TAnswerStream::awNothing) return connected_;
  }
  if (!login_.Net.WaitForData(0)) return true;
  // Nothing was asked, so this is most likely the server's goodbye. A ping makes sure.
  try {
    login_.Net.Vio().SetReceiveTimeout(shortTimeout_);
    login_.Net.SendCommand(scPing, {}, {});
    TPacketBuffer answer;
    login_.Net.ReceiveAnswer(answer);
  } catch (const EMySqlException&) {
    Break();
  }
  return connected_;
}

void TMySqlSession::Close() {
  std::lock_guard lock(mutex_);
  const auto answer = std::move(current_);
  std::unique_lock<std::timed_mutex> wire;
  if (answer) wire = std::unique_lock(answer->lock_);
  if (!connected_) return;
  try {
    if (!IsInherited()) login_.Net.SendCommand(scQuit, {}, {});
  } catch (const std::exception&) {
    // The server notices in any case.
  }
  Break();
}

bool TMySqlSession::IsInherited() const {
  return getpid() != process_;
}

void TMySqlSession::Break() {
  connected_ = false;
  login_.Net.Vio().Close();
}

}  // namespace rynx
