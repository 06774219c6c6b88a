/*
 * Checks when a timer calls its handler, how it meets exceptions, and that it can be destroyed at
 * awkward moments. Handlers run on the timer's thread and report through an atomic counter or a
 * promise, on which the test's thread waits.
 */
#include "Async/Timer.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <future>
#include "Support/Child.h"

using namespace kelvorn;
using namespace std::chrono_literals;
using TClock = std::chrono::steady_clock;

namespace {

constexpr uint32_t kAnHour = 3'600'000;

// Counts calls, for a test to wait on.
struct TCalls {
  void Note() {
    ++Count;
    Count.notify_all();
  }
  // Counts from the moment of asking, so earlier calls do not help. The wait returns once the
  // count differs from the value last seen.
  void AwaitMore(int more) {
    const int wanted = Count + more;
    for (int now = Count; now < wanted; now = Count) Count.wait(now);
  }
  // One call may have been on its way.
  bool StandStill() {
    const int before = Count;
    std::this_thread::sleep_for(50ms);
    return Count <= before + 1;
  }

  std::atomic<int> Count = 0;
};

}  // namespace

TEST(Timer, RunsWhileAllThreeConditionsHold) {
  TCalls calls;
  TKvIntervalProcessor timer;
  EXPECT_TRUE(timer.Enabled());
  EXPECT_EQ(timer.Interval(), 1000u);
  timer.SetInterval(kAnHour);
  const auto note = [&] { calls.Note(); };
  timer.SetOnTimer(note);
  timer.SetInterval(1);  // cuts the hour short
  calls.AwaitMore(3);

  const struct {
    const char* name;
    std::function<void(bool)> set;
  } conditions[] = {
      {"enabled", [&](bool on) { timer.SetEnabled(on); }},
      {"interval", [&](bool on) { timer.SetInterval(on ? 1 : 0); }},
      {"handler", [&](bool on) { timer.SetOnTimer(on ? note : TKvTimer::THandler()); }},
  };
  for (const auto& condition : conditions) {
    condition.set(false);
    EXPECT_TRUE(calls.StandStill()) << condition.name;
    condition.set(true);
    calls.AwaitMore(2);
  }
}

TEST(Timer, UpdateTimerPutsTheCallOff) {
  std::promise<TClock::time_point> called;
  TKvIntervalThread timer;
  timer.SetInterval(300);
  const auto start = TClock::now();
  timer.SetOnTimer([&] {
    // Switched off first, as a second call would set the promise twice, which throws.
    timer.SetEnabled(false);
    called.set_value(TClock::now());
  });
  std::this_thread::sleep_for(100ms);
  const auto updated = TClock::now();
  timer.UpdateTimer();
  // On a busy machine the sleep may outlast the interval. The first call may then precede the
  // update, and only the delay from the start can be demanded.
  const bool inTime = TClock::now() - start < 300ms;
  EXPECT_GE(called.get_future().get(), (inTime ? updated : start) + 300ms);
}

TEST(Timer, ExceptionsAreReportedAndEndOnlyAnIntervalThread) {
  // Static, so the exception handler reaches it without a capture.
  static TCalls reports;
  const auto before = SetExceptionHandler([](const std::exception& error) {
    EXPECT_STREQ(error.what(), "broken");
    reports.Note();
  });
  const auto fail = [](TKvIntervalThread& timer) {
    timer.SetInterval(1);
    timer.SetOnTimer([] { throw std::runtime_error("broken"); });
  };
  {
    TKvIntervalThread thread;
    fail(thread);
    reports.Count.wait(0);
    // At one call a millisecond, a thread that went on would report many more times.
    std::this_thread::sleep_for(50ms);
  }
  EXPECT_EQ(reports.Count, 1);
  {
    TKvTimer timer;
    fail(timer);
    reports.AwaitMore(3);
  }
  SetExceptionHandler(before);
}

TEST(Timer, CanBeDroppedWhileItWaitsAndByItsOwnHandler) {
  {
    // The destructor has to wake the thread, or the test would last an hour.
    TKvIntervalThread waiting;
    waiting.SetInterval(kAnHour);
    waiting.SetOnTimer([] { ADD_FAILURE(); });
  }
  std::promise<void> ready;
  const auto dropped = std::make_shared<std::promise<void>>();
  auto timer = std::make_unique<TKvIntervalThread>();
  timer->SetInterval(1);
  // The gate keeps the handler from destroying the timer while SetOnTimer is still running on it.
  // The handler uses its captures after the reset, so it must outlive the timer.
  timer->SetOnTimer([&timer, dropped, go = ready.get_future().share()] {
    go.wait();
    timer.reset();
    dropped->set_value();
  });
  ready.set_value();
  dropped->get_future().wait();
}

TEST(Timer, AForkedChildDropsItWithoutWaiting) {
  TCalls calls;
  auto timer = std::make_unique<TKvIntervalThread>();
  timer->SetInterval(1);
  timer->SetOnTimer([&] {
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    EXPECT_TRUE(sigismember(&blocked, SIGINT)) << "the host's signals are for the host's threads";
    calls.Note();
  });
  calls.AwaitMore(1);
  // A fork copies just the calling thread, so a child that waited for the timer's thread would
  // wait forever.
  EXPECT_TRUE(SucceedsInChild([&] {
    timer->SetEnabled(false);
    timer.reset();
  }));
  calls.AwaitMore(2);
}
