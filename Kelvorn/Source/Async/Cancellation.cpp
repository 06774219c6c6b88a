#include "Async/Cancellation.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "Base/Errors.h"

namespace kelvorn {

struct TKvCancellationToken::TState {
  std::mutex Lock;
  std::condition_variable Changed;
  bool IsCanceled = false;
  bool IsAbandoned = false;  // the token is gone
  uint64_t LastId = 0;
  std::map<uint64_t, std::function<void()>> Callbacks;  // those not yet begun
  std::map<uint64_t, std::thread::id> Running;
};

namespace {

[[noreturn]] void ThrowCanceled() {
  throw OperationCanceledException("Operation canceled");
}

std::exception_ptr FailureOf(const std::function<void()>& callback) {
  try {
    callback();
    return nullptr;
  } catch (...) {
    return std::current_exception();
  }
}

}  // namespace

TKvCancellationToken::TKvCancellationToken() : state_(std::make_shared<TState>()) {}

TKvCancellationToken::~TKvCancellationToken() {
  const std::lock_guard guard(state_->Lock);
  state_->IsAbandoned = true;
  state_->Changed.notify_all();
}

void TKvCancellationToken::Cancel() {
  const auto state = state_;  // whoever is woken may destroy the token
  std::unique_lock guard(state->Lock);
  if (std::exchange(state->IsCanceled, true)) return;
  state->Changed.notify_all();

  std::vector<std::exception_ptr> failures;
  while (state->IsCanceled && !state->Callbacks.empty()) {
    auto entry = state->Callbacks.extract(state->Callbacks.begin());
    state->Running[entry.key()] = std::this_thread::get_id();
    guard.unlock();
    const std::exception_ptr failure = FailureOf(std::exchange(entry.mapped(), nullptr));
    guard.lock();
    state->Running.erase(entry.key());
    state->Changed.notify_all();
    try {
      if (failure) std::rethrow_exception(failure);
    } catch (const std::exception&) {
      failures.push_back(failure);
    }
  }
  if (!failures.empty()) throw AggregateException(std::move(failures));
}

void TKvCancellationToken::ReInit() {
  const std::lock_guard guard(state_->Lock);
  state_->IsCanceled = false;
  state_->Callbacks.clear();
}

bool TKvCancellationToken::IsCancellationRequested() const {
  const std::lock_guard guard(state_->Lock);
  return state_->IsCanceled;
}

void TKvCancellationToken::ThrowIfCancellationRequested() const {
  if (IsCancellationRequested()) ThrowCanceled();
}

void TKvCancellationToken::Delay(std::chrono::milliseconds timeout) const {
  const auto state = state_;
  std::unique_lock guard(state->Lock);
  state->Changed.wait_for(guard, timeout, [&] { return state->IsCanceled || state->IsAbandoned; });
  if (state->IsCanceled) ThrowCanceled();
}

TKvCancellationToken::TRegistration TKvCancellationToken::Register(std::function<void()> callback) const {
  if (!callback) return {};
  if (const std::lock_guard guard(state_->Lock); !state_->IsCanceled) {
    state_->Callbacks[++state_->LastId] = std::move(callback);
    return {state_, state_->LastId};
  }
  callback();
  return {};
}

TKvCancellationToken::TRegistration& TKvCancellationToken::TRegistration::operator=(TRegistration&& other) noexcept {
  Unregister();
  state_ = std::move(other.state_);
  id_ = other.id_;
  return *this;
}

void TKvCancellationToken::TRegistration::Unregister() {
  const auto state = std::move(state_);
  if (!state) return;
  std::unique_lock guard(state->Lock);
  state->Callbacks.erase(id_);
  state->Changed.wait(guard, [&] {
    const auto running = state->Running.find(id_);
    return running == state->Running.end() || running->second == std::this_thread::get_id();
  });
}

}  // namespace kelvorn
