/*
 * Holds what all transports share: the read-ahead buffer, the last error, the close handler and
 * receiving on a separate thread. Reads first use up what lies between next_ and end_ and then ask
 * the descendant's ReadNoWait. BeginReceive arms the receive thread, and its callback fetches the
 * bytes with EndReceive. Closing takes one of two ways, depending on whether the receive thread
 * itself is the caller.
 */
#include "Transport/Vio.h"

#include "Transport/ReceiveThread.h"

namespace rynx {

namespace {

constexpr const char* kWrongMoment = "Input/Output error";

}  // namespace

// Both are defined here because the header only declares TAsyncReceiveThread, and unique_ptr needs
// the whole type to delete it.
TZnVio::TZnVio() = default;
TZnVio::~TZnVio() = default;

// Packet headers and short rows must not cost a system call each, so little wants read ahead; large ones go straight
// into the caller's memory.
size_t TZnVio::ReadBeyondBuffer(uint8_t* to, size_t count) {
  constexpr size_t kDirectRead = 2048;
  size_t done = 0;
  for (;;) {
    const size_t buffered = std::min<size_t>(end_ - next_, count - done);
    std::copy_n(next_, buffered, to + done);
    next_ += buffered;
    done += buffered;
    if (done == count) return done;

    size_t came;
    // The buffer is empty at this point. With 100 bytes buffered and 5000 wanted, the other 4900
    // are read directly; with 1000 wanted, the missing 900 come by way of a refill of up to 32768.
    if (count - done >= kDirectRead) {
      came = ReadNoWait(to + done, count - done);
      done += came;
    } else {
      came = ReadNoWait(buffer_, sizeof buffer_);
      next_ = buffer_;
      end_ = buffer_ + came;
    }
    if (came == 0) return done;
  }
}

std::string TZnVio::LastError() const {
  if (!hasError_) return {};
  const std::lock_guard guard(lock_);
  return lastError_;
}

void TZnVio::SetLastError(std::string text, int32_t code, bool timedOut) {
  const bool isError = !text.empty() || code != 0 || timedOut;
  // Clearing when there is no error is the common case and takes no lock.
  if (!isError && !hasError_) return;
  const std::lock_guard guard(lock_);
  lastError_ = std::move(text);
  lastErrorCode_ = code;
  timedOut_ = timedOut;
  hasError_ = isError;
}

TZnVio::TNotifyEvent TZnVio::OnClose() const {
  const std::lock_guard guard(lock_);
  return onClose_;
}

void TZnVio::SetOnClose(TNotifyEvent handler) {
  const std::lock_guard guard(lock_);
  // The old handler leaves with the parameter, after the lock is released, so whatever it holds is
  // not destroyed under the lock.
  onClose_.swap(handler);
}

void TZnVio::CloseWith(const std::function<void()>& close) {
  nonBlocking_ = false;
  // The receive thread cannot destroy the object it is running on, so it only marks the transport
  // and aborts it. The mark stays until a Close on another thread has done the real work.
  if (TAsyncReceiveThread::IsServing(*this)) {
    receiveThread_->Terminate();
    isClosedByReceiveThread_ = true;
    Abort();
  } else {
    if (receiveThread_) receiveThread_->Dismiss();
    receiveThread_.reset();
    close();
    isClosedByReceiveThread_ = false;
  }

  TNotifyEvent handler;
  {
    const std::lock_guard guard(lock_);
    // Taken out under the lock but called without it, so the handler may use SetOnClose. A second
    // Close finds it empty, which makes the call happen once.
    handler.swap(onClose_);
  }
  try {
    if (handler) handler(*this);
  } catch (const std::exception&) {
    // Closing does not fail.
  }
}

TAsyncReceiveThread& TZnVio::ReceiveThread() {
  if (!CanReceiveAsync()) throw kelvorn::Exception(kWrongMoment);
  if (!receiveThread_) receiveThread_ = std::make_unique<TAsyncReceiveThread>(*this);
  return *receiveThread_;
}

void TZnVio::BeginReceive(std::span<uint8_t> buffer, std::function<void()> callback) {
  if (ReceiveThread().IsArmed()) throw kelvorn::Exception(kWrongMoment);
  receiveThread_->Restart(std::move(callback), buffer);
}

size_t TZnVio::EndReceive() {
  if (!receiveThread_ || !receiveThread_->IsArmed()) throw kelvorn::Exception(kWrongMoment);
  const std::span<uint8_t> buffer = receiveThread_->Pause();
  const size_t came = Connected() ? ReadSome(buffer.data(), buffer.size()) : 0;
  if (came > 0) return came;

  // Must be read before Terminate below sets it: a receive that was being stopped anyway reports
  // no failure. An empty message means that the stream has ended, and gives 0.
  const bool isClosing = receiveThread_->IsTerminated();
  const SocketException failure(LastError(), LastErrorCode());
  receiveThread_->Terminate();
  if (!failure.Message().empty() && !isClosing) throw failure;
  return 0;
}

void TZnVio::SetNonBlocking(bool value) {
  if (value && !nonBlocking_) {
    TAsyncReceiveThread& thread = ReceiveThread();
    // Set before the thread is let go, so that the first callback already sees it.
    nonBlocking_ = true;
    thread.Restart([this] {
      // Fetched anew for each call, so a changed handler takes effect at the next one.
      if (const TNotifyEvent handler = OnAsyncReceive()) handler(*this);
    });
  } else if (!value) {
    nonBlocking_ = false;
    if (receiveThread_) receiveThread_->Pause();
  }
}

TZnVio::TNotifyEvent TZnVio::OnAsyncReceive() const {
  const std::lock_guard guard(lock_);
  return onAsyncReceive_;
}

void TZnVio::SetOnAsyncReceive(TNotifyEvent handler) {
  const std::lock_guard guard(lock_);
  onAsyncReceive_.swap(handler);
}

void TZnVio::StopAsync() {
  if (receiveThread_) receiveThread_->Terminate();
}

}  // namespace rynx
