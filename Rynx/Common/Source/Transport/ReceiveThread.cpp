#include "Transport/ReceiveThread.h"

#include <atomic>
#include <mutex>

#include "Transport/Vio.h"

namespace rynx {

namespace {

constinit thread_local const TZnVio* served = nullptr;

}  // namespace

struct TAsyncReceiveThread::TState {
  explicit TState(TZnVio& vio) : Vio(vio) {}

  void Run();
  void Serve();
  bool CallBack(bool mayHaveCome);
  void Wake() {
    ++Changes;
    Changes.notify_one();
  }

  TZnVio& Vio;
  std::recursive_mutex Lock;  // held during a callback, which arms and pauses in its turn
  std::function<void()> Callback;
  std::span<uint8_t> Buffer;
  std::atomic<bool> Armed = false;
  std::atomic<bool> Terminated = false;
  std::atomic<bool> Dismissed = false;  // the transport is the owner's to close, and may be gone
  std::atomic<int> Changes = 0;
};

void TAsyncReceiveThread::TState::Run() {
  served = &Vio;
  try {
    Serve();
  } catch (const std::exception&) {
    // Nobody could catch it. The owner learns of the end through OnClose.
  }
  Armed = false;
  if (!Dismissed) Vio.Close();
}

void TAsyncReceiveThread::TState::Serve() {
  for (int seen = Changes; !Terminated; seen = Changes) {
    if (!Armed)
      Changes.wait(seen);
    else if (!CallBack(false) && Vio.WaitForInput(-1))
      CallBack(true);
  }
}

// While we were waiting the owner may have paused us and taken the bytes, so only what is there under the lock
// counts. Returns whether there is no need to wait.
bool TAsyncReceiveThread::TState::CallBack(bool mayHaveCome) {
  const std::lock_guard guard(Lock);
  if (!Armed || Terminated) return true;
  if (mayHaveCome ? !Vio.WaitForData(0) : Vio.Buffered() == 0) return false;
  const auto callback = Callback;  // it replaces itself
  callback();
  return true;
}

TAsyncReceiveThread::TAsyncReceiveThread(TZnVio& vio) : state_(std::make_shared<TState>(vio)) {
  thread_.Start([state = state_] { state->Run(); });
}

TAsyncReceiveThread::~TAsyncReceiveThread() {
  if (IsServing(state_->Vio)) served = nullptr;
  state_->Dismissed = true;
  Terminate();
}

bool TAsyncReceiveThread::IsServing(const TZnVio& vio) {
  return served == &vio;
}

bool TAsyncReceiveThread::IsArmed() const {
  return state_->Armed;
}

void TAsyncReceiveThread::Restart(std::function<void()> callback, std::span<uint8_t> buffer) {
  const std::lock_guard guard(state_->Lock);
  state_->Callback = std::move(callback);
  state_->Buffer = buffer;
  state_->Armed = static_cast<bool>(state_->Callback);
  state_->Wake();
}

std::span<uint8_t> TAsyncReceiveThread::Pause() {
  state_->Armed = false;  // first, or a busy thread might never leave us the lock
  const std::lock_guard guard(state_->Lock);
  state_->Armed = false;
  return state_->Buffer;
}

void TAsyncReceiveThread::Terminate() {
  state_->Terminated = true;
  state_->Wake();
}

bool TAsyncReceiveThread::IsTerminated() const {
  return state_->Terminated;
}

void TAsyncReceiveThread::Dismiss() {
  state_->Dismissed = true;
  Terminate();
  if (!process_.IsInherited()) state_->Vio.Abort();  // that would end the parent's connection
  thread_.Join();
}

}  // namespace rynx
