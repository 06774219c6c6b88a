// Bytes from one thread to another without a copy: the reader sees the blocks that the writer has filled.
//
//   writer: GetMemory, fill it, Advance, Flush     reader: Read, look at the buffer, AdvanceTo
//
// Misuse throws InvalidOperationException; a time-out and a cancelled token throw OperationCanceledException.
#pragma once

#include "Async/Cancellation.h"
#include "Async/Events.h"
#include "Async/Sequence.h"
#include "Async/Wait.h"

namespace kelvorn {

struct TKvPipeOptions {
  size_t MinimumSegmentSize = 4096;
  // A flush waits once so many bytes have not been examined, until they are fewer than the second number. 0 means
  // that it never waits, and -1 the size of 64 segments and of 16.
  int64_t PauseWriterThreshold = -1;
  int64_t ResumeWriterThreshold = -1;
  TKvEventCallMode EventsCallMode = ecDirectly;
};

struct TKvReadResult {
  bool IsCanceled = false;
  bool IsCompleted = false;    // the writer is
  TKvReadOnlySequence Buffer;  // good until AdvanceTo
};

struct TKvFlushResult {
  bool IsCanceled = false;
  bool IsCompleted = false;  // the reader is
};

using TNotifyWithExceptionEvent = std::function<void(std::exception_ptr)>;

class TPipeState;

// The two ends are handles, each for one thread at a time; any thread may cancel. Their callbacks are called once,
// outside the pipe's lock, and at once if what they wait for has happened. A handle must outlive its own calls.
class TKvPipeReader {
 public:
  // All that is flushed and not consumed, as soon as some of it has not been examined. The first read after the
  // writer has failed throws that failure.
  TKvReadResult Read(std::chrono::milliseconds timeout = kNoTimeout, const TKvCancellationToken* token = nullptr);
  // Nothing where Read would wait.
  std::optional<TKvReadResult> TryRead();
  // For a reader that has been resumed.
  TKvReadResult GetResult();

  // Ends a read. What lies before `consumed` is gone; with all examined, the next read waits for more.
  void AdvanceTo(TKvSequencePosition consumed, TKvSequencePosition examined);
  void AdvanceTo(TKvSequencePosition consumed) { AdvanceTo(consumed, consumed); }

  // The read that waits, or else the next, answers IsCanceled.
  void CancelPendingRead();
  void Complete(std::exception_ptr failure = nullptr);

  void SetOnReadResumed(std::function<void()> callback);
  void SetOnWriterCompleted(TNotifyWithExceptionEvent callback);

 private:
  friend class TKvPipe;
  explicit TKvPipeReader(std::shared_ptr<TPipeState> pipe) : pipe_(std::move(pipe)) {}

  std::shared_ptr<TPipeState> pipe_;
};

class TKvPipeWriter {
 public:
  // At least one byte, and the hint. It is good until the next GetMemory or Flush.
  TKvMemoryRef GetMemory(int64_t sizeHint = 0);
  // So many bytes of that memory were filled.
  void Advance(int64_t count);
  // Shows the reader what was written, and waits while that is too much. The first flush after the reader has failed
  // throws that failure.
  TKvFlushResult Flush(std::chrono::milliseconds timeout = kNoTimeout, const TKvCancellationToken* token = nullptr);
  // Copies and flushes.
  TKvFlushResult Write(TByteView source, std::chrono::milliseconds timeout = kNoTimeout,
                       const TKvCancellationToken* token = nullptr);
  // For a writer that has been resumed.
  TKvFlushResult GetResult();

  // The flush that waits, or else the next, answers IsCanceled.
  void CancelPendingFlush();
  // Shows the reader what was written, too.
  void Complete(std::exception_ptr failure = nullptr);

  void SetOnFlushResumed(std::function<void()> callback);
  void SetOnReaderCompleted(TNotifyWithExceptionEvent callback);

 private:
  friend class TKvPipe;
  explicit TKvPipeWriter(std::shared_ptr<TPipeState> pipe) : pipe_(std::move(pipe)) {}

  std::shared_ptr<TPipeState> pipe_;
};

class TKvPipe {
 public:
  explicit TKvPipe(const TKvPipeOptions& options = {});
  TKvPipe(const TKvPipe&) = delete;
  // An end that waits, or would, throws from now on. The memory lives as long as either end.
  ~TKvPipe();

  TKvPipeReader Reader() const { return TKvPipeReader(state_); }
  TKvPipeWriter Writer() const { return TKvPipeWriter(state_); }

  // Makes it as new, once both ends have completed.
  void Reset();

 private:
  std::shared_ptr<TPipeState> state_;
};

}  // namespace kelvorn
