#include "Http/VioHttp.h"

#include <cerrno>

#include "Async/Timer.h"
#include "Transport/SSLIOHandler.h"

namespace rynx {

using kelvorn::TKvCancellationToken;
using std::chrono::milliseconds;

namespace {

// Seconds.
constexpr int kUsualTimeout = 30;
constexpr int kWaitTimeout = 15;
constexpr int kCloseTimeout = 1;  // for each step,
constexpr int kLongestClose = 3;  // and for all

constexpr int kConnectAttempts = 3;
constexpr size_t kLargestWrite = 2 << 20;
// One empty answer to a read means that the script has grown tired of waiting. One more, after the script has said
// that there is something, is the server's end.
constexpr int kEmptyAnswersAtEnd = 2;

// Between questions that the script has answered with "not yet".
class TGrowingPause {
 public:
  void Begin() {
    end_ = TDeadline(length_);
    length_ = std::min(2 * length_, 500);
  }
  // Waits for what is left of it. False when the deadline has passed.
  bool SitOut(const TKvCancellationToken& token, const TDeadline& deadline) const {
    token.Delay(milliseconds(Earlier(deadline, end_).Left()));
    return !deadline.HasPassed();
  }

 private:
  int length_ = 20;
  TDeadline end_{0};
};

// Runs the start request, which may not be answered as long as the relay lives, on a thread of its own.
class THttpConnector {
 public:
  // Returns when the request is sent, or has failed.
  THttpConnector(const TTunnelScript& script, int timeout, const TDeadline& deadline,
                 const TKvCancellationToken& token)
      : call_(script, TTunnelAction::Start, timeout, deadline, &token) {
    call_.Request().OnConnected = [this](TKvHttpWebRequest&) {
      isSent_.test_and_set();
      isSent_.notify_one();
    };
    thread_.Start([this] { Execute(); });
    isSent_.wait(false);
  }
  ~THttpConnector() { call_.Request().Abort(); }

  bool IsFinished() const { return isFinished_; }
  // Of a request that is finished; null if it was answered well.
  std::exception_ptr Failure() const { return failure_; }

 private:
  void Execute() {
    try {
      call_.Request().GetResponse();
    } catch (const std::exception&) {
      failure_ = std::current_exception();
    }
    isFinished_ = true;
  }

  TScriptCall call_;
  std::exception_ptr failure_;
  std::atomic_flag isSent_;
  std::atomic<bool> isFinished_ = false;
  kelvorn::TKvThread thread_;
};

}  // namespace

// Its thread shares nothing with the tunnel's owner but the note of its failure, after which it rests.
class TZnVioHttp::TKeepAlive {
 public:
  TKeepAlive(TTunnelScript script, uint32_t interval, std::atomic<bool>& hasFailed)
      : script_(std::move(script)), hasFailed_(hasFailed) {
    hasFailed_ = false;
    timer_.SetInterval(interval);
    timer_.SetOnTimer([this] { Send(); });
  }
  ~TKeepAlive() { stop_.Cancel(); }

  void Postpone() { timer_.UpdateTimer(); }
  const kelvorn::Exception* Failure() const { return hasFailed_ ? &failure_ : nullptr; }

 private:
  void Send() {
    try {
      TScriptCall(script_, TTunnelAction::KeepAlive, kUsualTimeout, {}, &stop_).CheckResponse();
    } catch (const std::exception& error) {
      failure_ = kelvorn::Exception(error.what());
      hasFailed_ = true;
      timer_.SetEnabled(false);
    }
  }

  const TTunnelScript script_;
  TKvCancellationToken stop_;
  kelvorn::Exception failure_;
  std::atomic<bool>& hasFailed_;
  kelvorn::TKvIntervalThread timer_;
};

// The question whether there is something to read. It outlasts a wait, or one who waits in steps shorter than the way
// to the web server would never hear the answer.
struct TZnVioHttp::TAsking {
  std::optional<TScriptCall> Call;
  TDeadline GivenUpAt;
  TGrowingPause Pause;
};

TZnVioHttp::TZnVioHttp(std::shared_ptr<TZnIOHandler> ioHandler, const TZnRoute& route)
    : script_(std::move(ioHandler), route) {
  SetConnectionTimeout(kUsualTimeout);
}

TZnVioHttp::~TZnVioHttp() {
  Close();
}

uint32_t TZnVioHttp::KeepAliveInterval(int32_t notificationTime, int receiveTimeout) {
  const int64_t margin = receiveTimeout > 0 ? receiveTimeout : 7;
  const int64_t seconds = notificationTime > 2 * margin ? notificationTime - margin : notificationTime / 2;
  return static_cast<uint32_t>(std::clamp<int64_t>(seconds * 1000, 1000, INT32_MAX));
}

void TZnVioHttp::SetIPVersion(TIPVersion version) {
  if (Connected() && version != script_.Properties.IPVersion) {
    SetLastError("Cannot change TCP/IP version for the active connection", 0);
    throw SocketException(LastError());
  }
  script_.Properties.IPVersion = version;
}

void TZnVioHttp::Connect() {
  if (IsClosedByReceiveThread()) Close();
  CloseRelay();
  DropBuffer();
  ClearLastError();
  process_ = {};
  if (!script_.HasKnownScheme())
    RefuseConnect(std::make_exception_ptr(HttpException("The URL begins with neither http:// nor https://")));
  std::exception_ptr failure;
  try {
    for (int i = 0; i < kConnectAttempts && !Deadline().HasPassed(); ++i) {
      const auto relay = TryConnect(failure);
      if (!relay) continue;
      script_.PortID = relay->PortID;
      keepAlive_ = std::make_unique<TKeepAlive>(script_, KeepAliveInterval(relay->NotificationTime, ReceiveTimeout()),
                                                hasKeepAliveFailed_);
      isOpen_ = true;
      return;
    }
  } catch (const kelvorn::OperationCanceledException&) {
    failure = std::current_exception();
  }
  RefuseConnect(failure);
}

void TZnVioHttp::RefuseConnect(const std::exception_ptr& cause) {
  SetLastError("Cannot establish HTTP connection", 0);
  if (!cause) throw HttpException(LastError());
  try {
    std::rethrow_exception(cause);
  } catch (const std::exception& error) {
    SetLastError(LastError() + ": " + error.what(), 0);
    std::throw_with_nested(HttpException(LastError()));
  }
}

std::optional<TRelay> TZnVioHttp::TryConnect(std::exception_ptr& failure) {
  const int timeout = ConnectionTimeout() > 0 ? ConnectionTimeout() : kUsualTimeout;
  const TDeadline deadline = Within(ConnectionTimeout());
  THttpConnector connector(script_, timeout, deadline, abort_);
  TGrowingPause pause;
  for (;;) {
    // Asked first: a script that answers once its relay is open deserves one more test.
    const bool hasAnswered = connector.IsFinished();
    try {
      TScriptCall test(script_, TTunnelAction::Test, timeout, deadline, &abort_);
      test.Request().Change().MaximumAutomaticReconnections = 0;
      return ReadTestResponse(test);
    } catch (const kelvorn::Exception&) {  // not yet; why not, the start request knows better
    }
    abort_.ThrowIfCancellationRequested();
    pause.Begin();
    if (hasAnswered || !pause.SitOut(abort_, deadline)) break;
  }
  if (connector.IsFinished()) failure = connector.Failure();
  return std::nullopt;
}

void TZnVioHttp::Close() {
  CloseWith([this] {
    CloseRelay();
    DropBuffer();
    if (!process_.IsInherited()) abort_.ReInit();
  });
}

void TZnVioHttp::CloseRelay() {
  isOpen_ = false;
  asking_.reset();
  reading_.reset();
  nextByte_.reset();
  emptyAnswers_ = 0;
  if (!keepAlive_) return;
  if (process_.IsInherited()) {
    // The relay is the parent's, and so is the thread, which may have held a lock at the moment of the fork.
    static_cast<void>(keepAlive_.release());
    return;
  }
  keepAlive_.reset();
  try {
    TScriptCall(script_, TTunnelAction::Close, kCloseTimeout, TDeadline::OfSeconds(kLongestClose)).CheckResponse();
  } catch (const std::exception&) {  // without keep-alives the script gives up by itself
  }
}

// A request that times out on its way costs the tunnel, so a short receive time-out, which is meant for the server's
// silence, does not cut it below the time that a connect may take.
int TZnVioHttp::RequestTimeout() const {
  if (ReceiveTimeout() <= 0) return 0;
  return std::max(ReceiveTimeout(), ConnectionTimeout() > 0 ? ConnectionTimeout() : kUsualTimeout);
}

// Before each action of the owner. The reason of a closed tunnel stays its last error.
bool TZnVioHttp::IsUsable() {
  if (keepAlive_ && keepAlive_->Failure()) Fail(*keepAlive_->Failure());
  if (keepAlive_ || TimedOut()) ClearLastError();
  return keepAlive_ != nullptr;
}

void TZnVioHttp::Fail(const std::exception& error) {
  const auto* const ofSocket = dynamic_cast<const SocketException*>(&error);
  SetLastError(error.what(), ofSocket ? ofSocket->ErrorCode() : 0);
  CloseRelay();
}

size_t TZnVioHttp::Write(std::span<const TByteView> parts) {
  if (!IsUsable()) return 0;
  size_t total = 0;
  for (const TByteView part : parts) total += part.size();

  size_t sent = 0;
  try {
    for (TByteView rest; sent < total;) {
      const size_t size = std::min(total - sent, kLargestWrite);
      TScriptCall call(script_, TTunnelAction::Write, RequestTimeout(), Deadline(), &abort_);
      call.Request().Change().ContentLength = static_cast<int64_t>(size);
      for (size_t missing = size; missing != 0;) {
        if (rest.empty()) rest = std::exchange(parts, parts.subspan(1)).front();
        const size_t count = call.Request().Write(rest.first(std::min(missing, rest.size())));
        rest = rest.subspan(count);
        missing -= count;
      }
      call.CheckResponse();
      keepAlive_->Postpone();
      sent += size;
    }
  } catch (const std::exception& error) {
    Fail(error);
  }
  return sent;
}

size_t TZnVioHttp::ReadNoWait(void* to, size_t count) {
  if (count == 0 || !IsUsable()) return 0;
  try {
    return Receive(to, count, Within(ReceiveTimeout()), false);
  } catch (const EStillWaiting&) {
    SetLastError("Error on data reading from the connection:\r\n" + kelvorn::SystemErrorText(ETIMEDOUT), ETIMEDOUT,
                 true);
  } catch (const std::exception& error) {
    Fail(error);
  }
  return 0;
}

// 0 at the server's end. Throws EStillWaiting.
size_t TZnVioHttp::Receive(void* to, size_t count, const TDeadline& patience, bool asksFirst) {
  abort_.ThrowIfCancellationRequested();
  if (Deadline().HasPassed()) throw EStillWaiting();  // an answer that never pauses tries nobody's patience
  if (nextByte_) {
    *static_cast<uint8_t*>(to) = *std::exchange(nextByte_, std::nullopt);
    return 1;
  }
  while (emptyAnswers_ < kEmptyAnswersAtEnd) {
    if (!reading_) {
      if (asksFirst || emptyAnswers_ != 0) AwaitRelay(patience);
      asking_.reset();
      if (Deadline().HasPassed()) throw EStillWaiting();
      reading_.emplace(script_, TTunnelAction::Read, RequestTimeout(), Deadline(), &abort_);
      reading_->Request().AfterRetrieveHeaders = [this](TKvHttpWebRequest&) { keepAlive_->Postpone(); };
    }
    reading_->Request().SetPatience(patience);
    const size_t came = reading_->Read(to, count);
    emptyAnswers_ = reading_->HasGivenBytes() ? 0 : emptyAnswers_ + 1;
    if (came != 0) return came;
    reading_.reset();
  }
  return 0;
}

// Until the script has something to read, or throws EStillWaiting.
void TZnVioHttp::AwaitRelay(const TDeadline& patience) {
  if (!asking_) asking_ = std::make_unique<TAsking>();
  auto& [call, givenUpAt, pause] = *asking_;
  for (;; pause.Begin()) {
    if (const kelvorn::Exception* failure = keepAlive_->Failure()) throw *failure;
    if (!pause.SitOut(abort_, patience)) throw EStillWaiting();
    if (!call) {
      call.emplace(script_, TTunnelAction::Wait, kWaitTimeout, Deadline(), &abort_);
      givenUpAt = TDeadline::OfSeconds(kWaitTimeout);
    }
    call->Request().SetPatience(Earlier(patience, givenUpAt));
    try {
      if (call->IsAnsweredOk()) return keepAlive_->Postpone();
    } catch (const EStillWaiting&) {
      if (!givenUpAt.HasPassed()) throw;
    } catch (...) {
      call.reset();
      throw;
    }
    call.reset();
  }
}

// Only a byte in hand is proof: the script's "OK:" is also said of a relay that has ended, and an answer that is
// under way may have nothing more.
bool TZnVioHttp::WaitForInput(int milliseconds) {
  if (!Connected()) return milliseconds != 0;
  try {
    uint8_t byte;
    if (Receive(&byte, 1, Earlier(Deadline(), TDeadline(milliseconds)), true) != 0) nextByte_ = byte;
  } catch (const EStillWaiting&) {
    return false;
  } catch (const std::exception& error) {
    if (!reading_ && Connected() && !abort_.IsCancellationRequested()) throw;  // a mere question has failed
    Fail(error);
  }
  return true;
}

std::unique_ptr<TZnVio> THttpTunnelIOHandler::CreateHandle(const TZnRoute& route) {
  return std::make_unique<TZnVioHttp>(std::make_shared<TODBCSSLIOHandler>(), route);
}

}  // namespace rynx
