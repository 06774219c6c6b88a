// How one thread asks long work on others to stop.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

namespace kelvorn {

// Any thread may call anything. No lock is held while a callback runs, so callbacks may use the token too.
class TKvCancellationToken {
  struct TState;

 public:
  // Keeps a callback registered. It may outlive its token.
  class [[nodiscard]] TRegistration {
   public:
    TRegistration() = default;
    TRegistration(TRegistration&&) = default;
    TRegistration& operator=(TRegistration&& other) noexcept;
    ~TRegistration() { Unregister(); }

    // Afterwards the callback neither runs nor will: this waits for a call that another thread has begun.
    void Unregister();

   private:
    friend TKvCancellationToken;
    TRegistration(std::shared_ptr<TState> state, uint64_t id) : state_(std::move(state)), id_(id) {}

    std::shared_ptr<TState> state_;
    uint64_t id_ = 0;
  };

  TKvCancellationToken();
  TKvCancellationToken(const TKvCancellationToken&) = delete;
  // Lets every Delay return.
  ~TKvCancellationToken();

  // Only the first call acts. It runs the callbacks on this thread, in the order in which they were registered, and
  // throws their failures together as an AggregateException.
  void Cancel();
  // Not cancelled, and without callbacks.
  void ReInit();

  static constexpr bool CanBeCanceled() { return true; }
  bool IsCancellationRequested() const;
  // Both throw OperationCanceledException; the sleep ends at once when cancellation comes.
  void ThrowIfCancellationRequested() const;
  void Delay(std::chrono::milliseconds timeout) const;

  // When cancellation was requested already, the callback runs now.
  TRegistration Register(std::function<void()> callback) const;

 private:
  std::shared_ptr<TState> state_;
};

}  // namespace kelvorn
