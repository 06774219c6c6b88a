#include "Async/Thread.h"

#include <atomic>
#include <csignal>
#include <cstdio>

namespace kelvorn {

namespace {

constinit std::atomic<TExceptionHandler> exceptionHandler = nullptr;

// A new thread begins with the mask of the one that makes it.
class TBlockedSignals {
 public:
  TBlockedSignals() {
    sigset_t blocked;
    sigfillset(&blocked);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) sigdelset(&blocked, fault);
    pthread_sigmask(SIG_SETMASK, &blocked, &before_);
  }
  ~TBlockedSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

}  // namespace

void TKvThread::Start(std::function<void()> body) {
  Join();
  process_ = {};
  const TBlockedSignals blocked;
  thread_ = std::make_unique<std::thread>([body = std::move(body)] {
    try {
      body();
    } catch (const std::exception& error) {
      ReportException(error);
    }
  });
}

void TKvThread::Join() {
  if (!thread_) return;
  if (process_.IsInherited())
    static_cast<void>(thread_.release());  // its handle means nothing here, or a thread that came later
  else if (thread_->get_id() == std::this_thread::get_id())
    thread_->detach();
  else
    thread_->join();
  thread_.reset();
}

TExceptionHandler SetExceptionHandler(TExceptionHandler handler) {
  return exceptionHandler.exchange(handler);
}

void ReportException(const std::exception& error) {
  if (const TExceptionHandler handler = exceptionHandler)
    handler(error);
  else
    std::fprintf(stderr, "Exception in a background thread: %s\n", error.what());
}

}  // namespace kelvorn
