#include "Async/Timer.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace kelvorn {

struct TKvIntervalThread::TState {
  using TClock = std::chrono::steady_clock;

  bool IsArmed() const { return Enabled && Interval != 0 && Handler; }
  void Run();
  void Call(const THandler& handler) const;

  bool OutlivesExceptions = false;
  std::mutex Lock;
  std::condition_variable Changed;
  std::atomic<bool> Enabled = true;
  std::atomic<uint32_t> Interval = 1000;
  std::shared_ptr<THandler> Handler;  // a call keeps its handler alive
  std::atomic<TClock::time_point> WaitingSince;
  bool Ended = false;
};

void TKvIntervalThread::TState::Run() {
  std::unique_lock lock(Lock);
  while (!Ended) {
    const auto due = WaitingSince.load() + std::chrono::milliseconds(Interval);
    if (!IsArmed()) {
      Changed.wait(lock);
    } else if (TClock::now() < due) {
      Changed.wait_until(lock, due);
    } else {
      auto handler = Handler;
      lock.unlock();
      Call(*handler);
      handler.reset();
      WaitingSince = TClock::now();
      lock.lock();
    }
  }
}

void TKvIntervalThread::TState::Call(const THandler& handler) const {
  try {
    handler();
  } catch (const std::exception& error) {
    if (!OutlivesExceptions) throw;
    ReportException(error);
  }
}

TKvIntervalThread::TKvIntervalThread(bool outlivesExceptions) : state_(std::make_shared<TState>()) {
  state_->OutlivesExceptions = outlivesExceptions;
}

TKvIntervalThread::~TKvIntervalThread() {
  Change([](TState& state) { return state.Ended = true; });
}

bool TKvIntervalThread::Enabled() const {
  return state_->Enabled;
}

uint32_t TKvIntervalThread::Interval() const {
  return state_->Interval;
}

TKvIntervalThread::THandler TKvIntervalThread::OnTimer() const {
  if (process_.IsInherited()) return {};
  const std::lock_guard guard(state_->Lock);
  return state_->Handler ? *state_->Handler : THandler();
}

void TKvIntervalThread::SetEnabled(bool enabled) {
  Change([&](TState& state) { return state.Enabled.exchange(enabled) != enabled; });
}

void TKvIntervalThread::SetInterval(uint32_t milliseconds) {
  Change([&](TState& state) { return state.Interval.exchange(milliseconds) != milliseconds; });
}

void TKvIntervalThread::SetOnTimer(THandler handler) {
  auto other = handler ? std::make_shared<THandler>(std::move(handler)) : nullptr;
  Change([&](TState& state) {
    state.Handler.swap(other);
    return true;
  });
}

void TKvIntervalThread::UpdateTimer() {
  state_->WaitingSince = TState::TClock::now();
}

// `change` answers whether it has changed anything.
void TKvIntervalThread::Change(const std::function<bool(TState&)>& change) {
  if (process_.IsInherited()) return;  // the lock may have been taken at the moment of the fork
  const std::lock_guard guard(state_->Lock);
  if (!change(*state_)) return;
  UpdateTimer();
  if (!thread_.Started() && state_->IsArmed() && !state_->Ended) thread_.Start([state = state_] { state->Run(); });
  state_->Changed.notify_one();
}

}  // namespace kelvorn
