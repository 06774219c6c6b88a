/*
 * Accepts clients on a thread of its own that is steered by two flags. The constructor binds,
 * listens and starts the thread, which waits in Serve until StartListen or the destructor sets a
 * flag. It then repeats ShouldGoOn, a wait for a client and AcceptOne. After the loop the socket
 * is closed, AfterExecute runs, and finished_ is set last.
 */
#include "Transport/TCPServerThread.h"

namespace rynx {

TKvTCPServerThread::TKvTCPServerThread(TKvTCPServerThreadEvents events, const TOptions& options)
    : events_(std::move(events)),
      maxAcceptedConnections_(options.MaxAcceptedConnections),
      listenSocket_({}, options.Port, options.IPVersion) {
  listenSocket_.SetBindAddress(options.ListenAddress);
  listenSocket_.SetReceiveTimeout(options.Timeout);
  if (events_.BeforeBind) events_.BeforeBind(*this);
  listenSocket_.Bind();
  listenSocket_.SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, options.TCPKeepAlive);
  listenSocket_.Listen(options.ListenBacklog);
  // Must come last, since the thread uses the socket and handlers at once.
  thread_.Start([this] { Execute(); });
}

TKvTCPServerThread::~TKvTCPServerThread() {
  // The flag goes first, so that the thread, once Abort has woken it, finds it set and leaves the
  // loop.
  Set(terminated_);
  listenSocket_.Abort();
  thread_.Join();
}

void TKvTCPServerThread::StartListen() {
  Set(started_);
}

void TKvTCPServerThread::Set(std::atomic<bool>& flag) {
  // Without the lock the flag could change between the waiter's test and its sleep, and the
  // notification would be lost.
  const std::lock_guard guard(lock_);
  flag = true;
  changed_.notify_one();
}

void TKvTCPServerThread::Execute() {
  const auto reporting = [](const auto& step) {
    try {
      step();
    } catch (const std::exception& error) {
      kelvorn::ReportException(error);
    }
  };
  reporting([this] { Serve(); });
  listenSocket_.Close();
  if (events_.AfterExecute) reporting([this] { events_.AfterExecute(*this); });
  finished_ = true;
}

void TKvTCPServerThread::Serve() {
  {
    std::unique_lock lock(lock_);
    changed_.wait(lock, [this] { return started_ || terminated_; });
  }
  // If the destructor came before StartListen, BeforeExecute is skipped and the loop ends at its
  // first test.
  if (started_ && events_.BeforeExecute) events_.BeforeExecute(*this);
  while (ShouldGoOn()) {
    try {
      if (listenSocket_.WaitForData(-1) && !terminated_) AcceptOne();
    } catch (const std::exception& error) {
      if (events_.OnError && !terminated_) events_.OnError(*this, error);
      // An error that lasts, such as a lack of descriptors, must not keep a processor busy.
      std::unique_lock lock(lock_);
      changed_.wait_for(lock, std::chrono::milliseconds(20), [this] { return terminated_.load(); });
    }
  }
}

bool TKvTCPServerThread::ShouldGoOn() {
  if (terminated_ || (maxAcceptedConnections_ > 0 && acceptedCount_ >= maxAcceptedConnections_)) return false;
  return !(events_.OnCheckIfStopListen && events_.OnCheckIfStopListen(*this));
}

void TKvTCPServerThread::AcceptOne() {
  auto vio = listenSocket_.CreateNew(listenSocket_.Accept());
  // Counted before the handler runs, so a connection whose handler throws still uses up one of the
  // allowed number.
  ++acceptedCount_;
  if (events_.AfterAccept) events_.AfterAccept(*this, std::move(vio));
}

}  // namespace rynx
