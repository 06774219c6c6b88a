// Calling something again and again.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "Async/Thread.h"

namespace kelvorn {

// Calls its handler on a thread of its own, each time an interval has passed since the call before ended, as long as
// it is enabled, has a handler and an interval other than 0. The thread starts when all that first holds. An
// exception of the handler is reported (ReportException) and ends the calls for good.
//
// Any thread may change the settings, the handler too; a change begins the wait anew. In a forked child an inherited
// timer stands still and ignores all changes.
class TKvIntervalThread {
 public:
  using THandler = std::function<void()>;

  TKvIntervalThread() : TKvIntervalThread(false) {}
  // Waits for a call that is under way, unless it is that call which destroys the timer.
  ~TKvIntervalThread();

  bool Enabled() const;       // at first true
  uint32_t Interval() const;  // in milliseconds, at first 1000
  THandler OnTimer() const;
  void SetEnabled(bool enabled);
  void SetInterval(uint32_t milliseconds);
  void SetOnTimer(THandler handler);

  // Begins the wait anew. Cheap enough for every request that makes a keep-alive needless: it wakes nobody.
  void UpdateTimer();

 protected:
  explicit TKvIntervalThread(bool outlivesExceptions);

 private:
  struct TState;

  void Change(const std::function<bool(TState&)>& change);

  std::shared_ptr<TState> state_;  // the thread holds it too
  TProcessMark process_;
  TKvThread thread_;
};

// The same, but it goes on after an exception of its handler.
class TKvTimer : public TKvIntervalThread {
 public:
  TKvTimer() : TKvIntervalThread(true) {}
};

// The timer for code that does not care which kind it gets.
using TKvIntervalProcessor = TKvIntervalThread;

}  // namespace kelvorn
