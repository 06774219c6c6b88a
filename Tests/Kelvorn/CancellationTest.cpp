/*
 * Tests a token that runs registered callbacks when it is cancelled and wakes whoever sleeps in
 * its Delay. Registrations can be withdrawn before, during and after that, also from inside a
 * callback. The last two tests use a second thread, because they check who waits for whom.
 */
#include "Async/Cancellation.h"

#include <gtest/gtest.h>

#include <future>

#include "Base/Errors.h"
#include "Support/Waiting.h"

using namespace kelvorn;
using namespace std::chrono_literals;

TEST(Cancellation, RunsEachCallbackOnceInOrder) {
  TKvCancellationToken token;
  std::string calls;
  // Declared before the first callback, which captures it by reference, and filled only
  // afterwards. It is set by the time Cancel runs that callback, so 'x' is withdrawn while the
  // cancellation is under way.
  TKvCancellationToken::TRegistration removedMeanwhile;
  auto first = token.Register([&] {
    calls += 'a';
    removedMeanwhile.Unregister();
  });
  removedMeanwhile = token.Register([&] { calls += 'x'; });
  token.Register([&] { calls += 'y'; }).Unregister();
  TKvCancellationToken::TRegistration removesItself = token.Register([&] {
    calls += 'b';
    // Unregister waits for a running callback, but here it must not, or the callback would wait
    // for itself.
    removesItself.Unregister();
  });
  token.ThrowIfCancellationRequested();

  token.Cancel();
  token.Cancel();
  // The token is already cancelled, so this callback runs at once, inside Register.
  const auto late = token.Register([&] { calls += 'c'; });
  EXPECT_EQ(calls, "abc");
  EXPECT_THROW(token.ThrowIfCancellationRequested(), OperationCanceledException);

  token.ReInit();
  EXPECT_FALSE(token.IsCancellationRequested());
  const auto start = std::chrono::steady_clock::now();
  token.Delay(20ms);
  EXPECT_GE(std::chrono::steady_clock::now() - start, 20ms);
}

TEST(Cancellation, ReportsAllFailuresTogether) {
  TKvCancellationToken token;
  const auto first = token.Register([] { throw ArgumentException("A"); });
  const auto second = token.Register([] { throw Exception(); });
  const auto third = token.Register([] { throw Exception("B"); });
  try {
    token.Cancel();
    FAIL();
  } catch (const AggregateException& error) {
    // A failing callback does not stop the later ones. The exception without a message adds an
    // empty part, hence two line breaks in a row.
    EXPECT_EQ(error.Message(), "A\r\n\r\nB");
    ASSERT_EQ(error.Exceptions().size(), 3u);
    EXPECT_THROW(std::rethrow_exception(error.Exceptions()[0]), ArgumentException);
  }
}

TEST(Cancellation, EndsADelay) {
  TKvCancellationToken token;
  auto sleeper = StartWaiting([&] { token.Delay(2min); });
  token.Cancel();
  EXPECT_TRUE(IsWoken(sleeper));
  EXPECT_THROW(sleeper.get(), OperationCanceledException);
}

TEST(Cancellation, UnregisterWaitsForARunningCallback) {
  TKvCancellationToken token;
  std::promise<void> entered, mayLeave;
  auto registration = token.Register([&] {
    entered.set_value();
    mayLeave.get_future().wait();
  });
  auto canceller = std::async(std::launch::async, [&] { token.Cancel(); });
  entered.get_future().wait();
  auto owner = std::async(std::launch::async, [&] { registration.Unregister(); });
  // Still blocked, because the callback has not returned. Once it may leave, the futures of
  // std::async wait for both threads in their destructors, before the registration, the promises
  // and the token go.
  EXPECT_EQ(owner.wait_for(50ms), std::future_status::timeout);
  mayLeave.set_value();
}
