/*
 * Exercises the queue that runs events on a worker thread, both through the processor shared by
 * the process and through processors local to a test. SynchronizeMethod with an empty event serves
 * as a barrier: it returns once what was queued earlier has run, after which the notes can be
 * read. TNoting records who ran, and TBlock holds the worker back so that the queue's contents are
 * predictable.
 */
#include "Async/Events.h"

#include <gtest/gtest.h>

#include <latch>

#include "Support/MessageOf.h"

using namespace kelvorn;

namespace {

struct TNoting {
  void Note() { Notes += Name; }
  void NoteTwice() { Notes += {Name, Name}; }
  TEventMethod Method() { return TEventMethod::Of<&TNoting::Note>(*this); }

  std::string& Notes;
  char Name;
};

// Keeps a processor busy, so that what is queued stays queued.
class TBlock {
 public:
  // The latch is built before this body runs, so the event can wait on it at once. RunQueue must
  // be called before the block goes out of scope, or the worker would wait on a destroyed latch.
  explicit TBlock(TKvAsyncEventProcessor& processor) : processor_(processor) {
    processor.HandleEventAsync([this] { open_.wait(); });
  }
  void RunQueue() {
    open_.count_down();
    processor_.SynchronizeMethod([] {});
  }

 private:
  TKvAsyncEventProcessor& processor_;
  std::latch open_{1};
};

}  // namespace

// Stands first: the processor of the process never stops.
TEST(Events, NeedTheProcessorToBeStarted) {
  std::string notes;
  TNoting a{notes, 'a'};
  DisposeAsyncEvent(a.Method());
  EXPECT_EQ(MessageOf([&] { HandleEventAsync(a.Method()); }), "Async event processor must be started");
  EXPECT_THROW(TKvAsyncEvent::Notify(ecAsynchronous, [] {}), Exception);
  TKvAsyncEventProcessor& processor = InitAsyncEventProcessor();
  HandleEventAsync(a.Method());
  processor.SynchronizeMethod([] {});
  EXPECT_EQ(notes, "a");
}

TEST(Events, RunInOrderAndEachMethodOnce) {
  std::string notes;
  TNoting a{notes, 'a'}, b{notes, 'b'}, c{notes, 'c'};
  TKvAsyncEventProcessor processor;
  TBlock block(processor);
  // The second c is dropped because the first is still pending, the empty method does nothing, and
  // NoteTwice counts as a different method of the same object. With b disposed this gives "cacc";
  // a can then be queued again because it has already run.
  for (const TEventMethod method :
       {c.Method(), b.Method(), a.Method(), c.Method(), TEventMethod(), TEventMethod::Of<&TNoting::NoteTwice>(c)})
    processor.HandleEventAsync(method);
  processor.DisposeAsyncEvent(b.Method());
  block.RunQueue();
  processor.HandleEventAsync(a.Method());
  processor.SynchronizeMethod([] {});
  EXPECT_EQ(notes, "cacca");
}

TEST(Events, DisposingWaitsForAMethodThatKeepsQueuingItself) {
  struct TRestless {
    void Run() {
      // Counting down at exactly the third run keeps the latch from going below zero, which is not
      // allowed.
      if (++Runs == 3) Started.count_down();
      Processor.HandleEventAsync(TEventMethod::Of<&TRestless::Run>(*this));
      std::this_thread::yield();
      ++Ends;
    }
    TKvAsyncEventProcessor& Processor;
    std::latch Started{1};
    int Runs = 0, Ends = 0;
  };
  TKvAsyncEventProcessor processor;
  for (int round = 0; round < 20; ++round) {
    TRestless restless{processor};
    const auto method = TEventMethod::Of<&TRestless::Run>(restless);
    processor.HandleEventAsync(method);
    restless.Started.wait();
    processor.DisposeAsyncEvent(method);
    // Plain integers can be read here because disposing has waited for a run in progress. A run
    // left in the queue would execute during the barrier below and push Runs past ends.
    const int ends = restless.Ends;
    processor.SynchronizeMethod([] {});
    EXPECT_EQ(restless.Runs, ends);
  }
}

TEST(Events, FailuresAreReportedAndStopNothing) {
  static std::string reported;
  const auto before = SetExceptionHandler([](const std::exception& error) { reported += error.what(); });
  TKvAsyncEventProcessor processor;
  processor.HandleEventAsync([] { throw EAbort("silent"); });
  // Neither EAbort nor a thrown value that is not an exception object reaches the handler. A
  // failure inside SynchronizeMethod goes to its caller instead of being reported.
  processor.HandleEventAsync([] { throw 1; });
  processor.HandleEventAsync([] { throw Exception("loud"); });
  EXPECT_THROW(processor.SynchronizeMethod([] { throw EKvError(seBrokenKey); }), EKvError);
  EXPECT_EQ(std::exchange(reported, ""), "loud");
  SetExceptionHandler(before);
}

TEST(Events, AnEventMayDestroyItsProcessor) {
  auto processor = std::make_unique<TKvAsyncEventProcessor>();
  const auto held = std::make_shared<int>();
  // The processor is destroyed from inside its own event, so it cannot wait for that event to end.
  // The queued event must be dropped without running and its copy of held released.
  processor->SynchronizeMethod([&] {
    processor->HandleEventAsync([held] { FAIL(); });
    processor.reset();
  });
  EXPECT_EQ(held.use_count(), 1);
}

TEST(Events, AreDeliveredInTheirMode) {
  TKvAsyncEventProcessor& processor = InitAsyncEventProcessor();
  std::string notes;
  const auto note = [&] { notes += processor.IsEventThread() ? 'w' : 'c'; };
  TKvAsyncEvent::Notify(ecDirectly, note).Dispose();
  TKvAsyncEvent::Notify(ecSynchronous, [&] { TKvAsyncEvent::Notify(ecSynchronous, note); });
  EXPECT_EQ(notes, "cw");

  TBlock block(processor);
  TKvAsyncEvent::Notify(ecAsynchronous, [] { FAIL(); }).Dispose();
  TKvAsyncEvent own;
  // The block keeps the event from starting before own is assigned. Disposing from within the
  // event must not wait for the event itself.
  own = TKvAsyncEvent::Notify(ecAsynchronous, [&] {
    own.Dispose();
    note();
  });
  EXPECT_EQ(notes, "cw");
  block.RunQueue();
  EXPECT_EQ(notes, "cww");
}
