/*
 * Drives a pipe from both ends: written bytes reach the reader on a flush, and the reader answers
 * with how far it consumed and how far it examined. Consumed bytes are gone, while examined ones
 * may stay but no longer wake the reader or hold the writer back. The other tests cover
 * completion, failure, cancelling, timeouts and callbacks, and a final one pushes random pieces
 * through under odd thresholds.
 */
#include "Async/Pipe.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Support/MessageOf.h"

using namespace kelvorn;
using namespace std::chrono_literals;

namespace {

std::string TextOf(const TKvReadResult& read) {
  return std::string(AsText(read.Buffer.ToArray()));
}

std::exception_ptr Failure() {
  return std::make_exception_ptr(EKvError(seSocketClosed));
}

// The small thresholds let short strings reach them: the writer waits from 10 unexamined bytes on
// and resumes below 5.
class Pipe : public testing::Test {
 protected:
  TKvPipe pipe{{.PauseWriterThreshold = 10, .ResumeWriterThreshold = 5}};
  TKvPipeReader reader = pipe.Reader();
  TKvPipeWriter writer = pipe.Writer();
};

}  // namespace

TEST_F(Pipe, TheReaderSeesTheWritersMemoryOnceFlushed) {
  const TKvMemoryRef memory = writer.GetMemory(3);
  TKvMemoryRefHelper::CopyTo(AsBytes("abc"), memory);
  writer.Advance(3);
  EXPECT_FALSE(reader.TryRead());
  writer.Flush();
  TKvReadResult read = reader.TryRead().value();
  // The same address shows that the bytes were not copied on their way to the reader.
  EXPECT_EQ(read.Buffer.First().data(), memory.data());

  reader.AdvanceTo(read.Buffer.GetPosition(1));
  // Only "a" was examined, so "bc" is still news and is returned without a new write.
  read = reader.TryRead().value();
  EXPECT_EQ(TextOf(read), "bc");
  reader.AdvanceTo(read.Buffer.StartPos(), read.Buffer.EndPos());
  // Now all is examined though nothing is consumed, so a read has to wait for further bytes.
  EXPECT_EQ(MessageOf([&] { reader.Read(1ms); }), "The reading timed out after 1 milliseconds");

  writer.Write(AsBytes("d"));
  read = reader.Read();
  EXPECT_EQ(TextOf(read), "bcd");
  reader.AdvanceTo(read.Buffer.EndPos());
  // Consuming the last byte gave the block back to the shared pool, which hands it out again on
  // the next Rent.
  EXPECT_EQ(TKvMemoryPool::Shared().Rent(1).Memory.get(), memory.data());
}

TEST_F(Pipe, ConsumingAllLeavesTheWriterItsMemory) {
  writer.Write(AsBytes("a"));
  // The writer takes this memory before the reader consumes everything. The block must then stay
  // with the pipe, or the write to memory[0] below would go into a block that the pool may have
  // handed to somebody else.
  const TKvMemoryRef memory = writer.GetMemory();
  reader.AdvanceTo(reader.Read().Buffer.EndPos());
  memory[0] = 'b';
  writer.Advance(1);
  writer.Complete();
  const TKvReadResult read = reader.Read();
  EXPECT_TRUE(read.IsCompleted);
  EXPECT_EQ(TextOf(read), "b");
  reader.AdvanceTo(read.Buffer.EndPos());
  EXPECT_TRUE(reader.Read(0ms).IsCompleted);
}

TEST_F(Pipe, HoldsTheWriterBackUntilEnoughIsExamined) {
  writer.Write(AsBytes("123456789"), 0ms);
  EXPECT_EQ(MessageOf([&] { writer.Write(AsBytes("0"), 0ms); }), "The writing timed out after 0 milliseconds");
  int resumed = 0;
  writer.SetOnFlushResumed([&] { ++resumed; });
  // Nothing is consumed here, so each buffer starts at the same byte and the counts are totals,
  // not steps.
  const auto examine = [&](int64_t count) {
    const TKvReadOnlySequence buffer = reader.Read().Buffer;
    reader.AdvanceTo(buffer.StartPos(), buffer.GetPosition(count));
  };
  // The tenth byte was stored although its write timed out. Examining 5 of the 10 leaves 5, which
  // is not below the resume threshold; examining 6 leaves 4 and resumes the writer.
  examine(5);
  EXPECT_EQ(MessageOf([&] { writer.GetResult(); }), "Can not GetResult unless awaiter is completed");
  EXPECT_EQ(resumed, 0);
  examine(6);
  EXPECT_EQ(resumed, 1);
  EXPECT_FALSE(writer.GetResult().IsCompleted);

  // Four unexamined bytes and ten more would make the writer wait, so only the reader's completion
  // lets this write return, whether it comes before or during the wait.
  std::jthread leaving([&] { reader.Complete(); });
  EXPECT_TRUE(writer.Write(AsBytes("1234567890")).IsCompleted);
}

TEST_F(Pipe, RefusesMisuseAndStaysUsable) {
  EXPECT_EQ(MessageOf([&] { reader.AdvanceTo({}); }), "No reading operation to complete");
  EXPECT_EQ(MessageOf([&] { writer.GetMemory(-1); }), "SizeHint");
  EXPECT_EQ(MessageOf([&] { writer.Advance(writer.GetMemory().size() + 1); }), "Count");
  EXPECT_EQ(MessageOf([&] { writer.Advance(-1); }), "Count");
  EXPECT_EQ(MessageOf([&] { reader.SetOnWriterCompleted({}); }), "Event");
  writer.Write(AsBytes("abcd"));
  const TKvReadOnlySequence buffer = reader.Read().Buffer;
  const auto advance = [&](int consumed, int examined) {
    return MessageOf([&] { reader.AdvanceTo(buffer.GetPosition(consumed), buffer.GetPosition(examined)); });
  };
  EXPECT_EQ(MessageOf([&] { reader.TryRead(); }), "Reading is already in progress");
  // A refused AdvanceTo leaves the reading open, so the next attempt can still complete it.
  EXPECT_EQ(advance(2, 1), "The examined position must be greater than or equal to the consumed position");
  // Consumes "a" and examines up to "c"; the unexamined "d" lets the next Read return at once.
  EXPECT_EQ(advance(1, 3), "");
  EXPECT_EQ(TextOf(reader.Read()), "bcd");
  EXPECT_EQ(advance(1, 2), "The examined position cannot be less than the previously examined position");
  EXPECT_EQ(advance(0, 4), "The PipeReader has already advanced past the provided position");

  writer.Complete();
  EXPECT_EQ(MessageOf([&] { writer.GetMemory(); }), "Writing is not allowed after writer was completed");
  EXPECT_EQ(MessageOf([&] { pipe.Reset(); }),
            "Both reader and writer has to be completed to be able to reset the pipe");
  // Completing is accepted even while the reading from the refused calls above is still open.
  reader.Complete();
  EXPECT_EQ(MessageOf([&] { reader.Read(); }), "Reading is not allowed after reader was completed");
  // Reset drops the unread "bcd" as well, so the pipe starts empty.
  pipe.Reset();
  EXPECT_FALSE(reader.TryRead());
  writer.Write(AsBytes("new"));
  EXPECT_EQ(TextOf(reader.Read()), "new");
}

TEST_F(Pipe, AFailureReachesTheOtherSideAndItsCallbacks) {
  std::vector<std::exception_ptr> told;
  const auto tell = [&](std::exception_ptr failure) { told.push_back(failure); };
  const std::exception_ptr failure = Failure();
  reader.SetOnWriterCompleted(tell);
  writer.Complete(failure);
  // A second completion neither replaces the failure nor calls back again; otherwise told would
  // hold more than three entries at the end.
  writer.Complete();
  EXPECT_THROW(reader.Read(), EKvError);
  // A callback set after the completion is called at once, which makes the second entry.
  reader.SetOnWriterCompleted(tell);

  reader.Complete();
  pipe.Reset();
  writer.SetOnReaderCompleted(tell);
  reader.Complete(failure);
  EXPECT_THROW(writer.Write(AsBytes("a")), EKvError);
  EXPECT_EQ(told, std::vector(3, failure));
}

TEST_F(Pipe, ACancelIsToldOnce) {
  const std::jthread other([&] {
    reader.CancelPendingRead();
    writer.CancelPendingFlush();
  });
  EXPECT_TRUE(reader.Read().IsCanceled);
  // The cancel is spent by the read that reported it, and that read needs no AdvanceTo.
  EXPECT_FALSE(reader.TryRead());
  EXPECT_TRUE(writer.Write(AsBytes("1234567890")).IsCanceled);
  // The ten bytes are still unexamined, so this flush has to wait; its timeout is an
  // OperationCanceledException too.
  EXPECT_THROW(writer.Flush(0ms), OperationCanceledException);
  EXPECT_FALSE(reader.Read().IsCanceled);
}

TEST_F(Pipe, ATokenCountsOnlyForItsOwnWait) {
  TKvCancellationToken token;
  EXPECT_THROW(reader.Read(1ms, &token), OperationCanceledException);
  // Cancelling a token after its wait has ended must leave no cancel behind in the pipe.
  token.Cancel();
  EXPECT_FALSE(reader.TryRead());
  for (int round = 0; round < 50; ++round) {
    token.ReInit();
    // The thread may cancel before or during the read, hence the many rounds. It is joined at the
    // end of each round, so ReInit never runs alongside Cancel.
    const std::jthread other([&] { token.Cancel(); });
    EXPECT_EQ(MessageOf([&] { reader.Read(kNoTimeout, &token); }), "Operation canceled");
    EXPECT_FALSE(reader.TryRead());
  }
  std::string got;
  reader.SetOnReadResumed([&] { got = TextOf(reader.GetResult()); });
  // The token is still cancelled from the last round. The write throws, yet its byte has already
  // been handed to the reader.
  EXPECT_THROW(writer.Write(AsBytes("a"), kNoTimeout, &token), OperationCanceledException);
  EXPECT_EQ(got, "a");
}

TEST(Pipes, EndTheWaitsWhenTheyGo) {
  auto pipe = std::make_unique<TKvPipe>();
  TKvPipeReader reader = pipe->Reader();
  const std::jthread other([&] { pipe.reset(); });
  EXPECT_EQ(MessageOf([&] { reader.Read(); }), "Operation canceled");
}

TEST(Pipes, CallBackInTheirMode) {
  for (const TKvEventCallMode mode : {ecDirectly, ecAsynchronous, ecSynchronous}) {
    const TKvPipe pipe({.EventsCallMode = mode});
    std::vector<bool> onWorker;
    const auto note = [&](auto...) { onWorker.push_back(InitAsyncEventProcessor().IsEventThread()); };
    pipe.Reader().SetOnReadResumed(note);
    pipe.Reader().SetOnWriterCompleted(note);
    pipe.Writer().Write(AsBytes("a"));
    pipe.Writer().Complete();
    // There is already something to read, so this registration is answered without another write
    // and gives the third note.
    pipe.Reader().SetOnReadResumed(note);
    // An empty method run through the same worker lets the callbacks queued before it finish, so
    // onWorker is complete when compared.
    InitAsyncEventProcessor().SynchronizeMethod([] {});
    EXPECT_EQ(onWorker, std::vector(3, mode != ecDirectly));
  }
}

TEST(Pipes, CarryEverythingWhateverTheThresholds) {
  std::string sent(1'500'000, 0);
  std::ranges::generate(sent, std::minstd_rand());
  // Includes zero and negative thresholds and a resume threshold above the pause one; none of them
  // may lose bytes or leave both sides waiting.
  for (const auto& [pause, resume] : {std::pair(0, 0), {-1, -1}, {5000, 100}, {1, 0}, {100, 20000}}) {
    const TKvPipe pipe({.PauseWriterThreshold = pause, .ResumeWriterThreshold = resume});
    const std::jthread writing([&sent, writer = pipe.Writer()]() mutable {
      std::minstd_rand random;
      for (TByteView rest = AsBytes(sent); !rest.empty();) {
        const TByteView piece = rest.first(std::min<size_t>(rest.size(), random() % 20000));
        rest = rest.subspan(piece.size());
        if (random() % 2) {
          writer.Write(piece);
        } else {
          TKvMemoryRefHelper::CopyTo(piece, writer.GetMemory(piece.size()));
          // This branch does not flush: the bytes go out with a later Write or with Complete.
          writer.Advance(piece.size());
        }
      }
      writer.Complete();
    });
    TKvPipeReader reader = pipe.Reader();
    std::minstd_rand random;
    std::string received;
    for (bool isLast = false; !isLast;) {
      const TKvReadResult read = reader.Read();
      isLast = read.IsCompleted;
      // Sometimes leaves a random tail for the next read, but takes everything from the last one,
      // as no further read follows.
      const int64_t kept = isLast || random() % 2 ? 0 : random() % (read.Buffer.Length() + 1);
      const TKvReadOnlySequence taken = read.Buffer.Slice(0, read.Buffer.Length() - kept);
      received += AsText(taken.ToArray());
      // Examines to the end even when a tail is kept, so the tail alone cannot hold the writer
      // back.
      reader.AdvanceTo(taken.EndPos(), read.Buffer.EndPos());
    }
    EXPECT_TRUE(received == sent) << pause;
  }
}
