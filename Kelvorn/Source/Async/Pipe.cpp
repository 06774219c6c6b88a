/*
 * Carries bytes from a writer to a reader through one chain of segments, guarded by one lock. A
 * flush commits what was written, which ends the reader's wait; the reader gets a view of the
 * segments and advances, which ends the writer's wait once little enough is left. Blocking calls
 * and resume callbacks go by the same flags of each side. The lock is opened around callbacks and
 * around work with a token, so state read before that must be looked at again.
 */
#include "Async/Pipe.h"

#include <algorithm>

#include "Async/SegmentChain.h"

namespace kelvorn {
namespace {

using TLock = std::unique_lock<std::mutex>;

struct TSide {
  // A cancellation only hides the wait. IsAwaiting stays set, so once the cancellation has been
  // reported the next call waits again.
  bool MustWait() const { return IsAwaiting && !IsCanceled; }

  bool IsAwaiting = false;
  bool IsCanceled = false;
  bool IsCompleted = false;
  std::exception_ptr Failure;  // with which it completed
  // Set when the other side has been given the failure; from then on it only sees IsCompleted.
  bool IsFailureThrown = false;
  std::function<void()> OnResumed;
  TNotifyWithExceptionEvent OnCompleted;  // the other side's
};

// A read that was cancelled may be ended with AdvanceTo, but need not be.
enum class TReading { None, Tentative, Normal };

// With segments of 4096 bytes the defaults are 262144 for pausing and 65536 for resuming.
int64_t Threshold(int64_t given, size_t byDefault) {
  return given == -1 ? static_cast<int64_t>(byDefault) : given;
}

}  // namespace

// What both ends share.
class TPipeState {
 public:
  explicit TPipeState(const TKvPipeOptions& options)
      : Chain(options.MinimumSegmentSize),
        mode_(options.EventsCallMode),
        pauseThreshold_(Threshold(options.PauseWriterThreshold, 64 * options.MinimumSegmentSize)),
        resumeThreshold_(Threshold(options.ResumeWriterThreshold, 16 * options.MinimumSegmentSize)) {
    // An empty pipe has nothing to read, so the first read has to wait.
    Reader.IsAwaiting = true;
  }

  TLock LockForReading() {
    TLock lock(Lock);
    if (Reader.IsCompleted) throw InvalidOperationException("Reading is not allowed after reader was completed");
    return lock;
  }
  TLock LockForWriting() {
    TLock lock(Lock);
    if (Writer.IsCompleted) throw InvalidOperationException("Writing is not allowed after writer was completed");
    return lock;
  }

  // These are called with the lock held. Those that are given it open it to wait and to call back.
  TKvReadResult TakeReadResult() {
    if (reading_ == TReading::Normal) throw InvalidOperationException("Reading is already in progress");
    // This may throw, so reading_ changes only afterwards; a failed attempt leaves no read to be
    // ended.
    const bool isCanceled = EndWait(Reader, Writer);
    reading_ = isCanceled ? TReading::Tentative : TReading::Normal;
    // The buffer refers to the segments themselves. It stays good with the lock open because
    // segments are released only when the reader advances or when both ends have completed.
    return {isCanceled, Writer.IsCompleted, Chain.Readable()};
  }
  TKvFlushResult TakeFlushResult() { return {EndWait(Writer, Reader), Reader.IsCompleted}; }

  void AdvanceReader(TLock& lock, TKvSequencePosition consumed, TKvSequencePosition examined);
  TKvFlushResult Flush(TLock& lock, std::chrono::milliseconds timeout, const TKvCancellationToken* token);
  void Await(TLock& lock, TSide& side, std::chrono::milliseconds timeout, const TKvCancellationToken* token);

  // These take the lock themselves.
  void Cancel(TSide& side);
  void Complete(TSide& side, std::exception_ptr failure);
  void SetOnResumed(TSide& side, std::function<void()> callback);
  void SetOnCompleted(TSide& side, TNotifyWithExceptionEvent callback);
  void Reset();
  void Abandon();

  std::mutex Lock;
  TSide Reader, Writer;
  TSegmentChain Chain;

 private:
  static bool EndWait(TSide& side, TSide& other);
  bool Commit();
  void Resume(TLock& lock, TSide& side);
  void Deliver(TLock& lock, std::function<void()> callback) const;

  // Constant, so Deliver may read it while the lock is open.
  const TKvEventCallMode mode_;
  const int64_t pauseThreshold_, resumeThreshold_;
  std::condition_variable changed_;
  TReading reading_ = TReading::None;
  bool isAbandoned_ = false;
};

// Answers whether the wait was cancelled.
bool TPipeState::EndWait(TSide& side, TSide& other) {
  if (side.MustWait()) throw InvalidOperationException("Can not GetResult unless awaiter is completed");
  // Taking the flag back makes one cancellation mark one result.
  const bool isCanceled = std::exchange(side.IsCanceled, false);
  if (other.Failure && !std::exchange(other.IsFailureThrown, true)) std::rethrow_exception(other.Failure);
  return isCanceled;
}

// Returns with the lock held again. If the callback throws, the lock stays open, and the caller's
// TLock knows that it has nothing to unlock.
void TPipeState::Deliver(TLock& lock, std::function<void()> callback) const {
  if (!callback) return;
  lock.unlock();
  if (mode_ == ecAsynchronous) InitAsyncEventProcessor();
  // Hands over the only copy, so that what the callback holds is not destroyed here under the
  // lock.
  TKvAsyncEvent::Notify(mode_, std::exchange(callback, nullptr));
  lock.lock();
}

void TPipeState::Resume(TLock& lock, TSide& side) {
  // Both sides wait on the same condition, so all are woken and each tests its own flags.
  changed_.notify_all();
  // Taking the callback out before the call makes it run once, and lets it set a new one from
  // within.
  if (!side.MustWait()) Deliver(lock, std::exchange(side.OnResumed, nullptr));
}

bool TPipeState::Commit() {
  const int64_t before = Chain.UnexaminedCount();
  if (!Chain.Commit()) return false;
  // Pauses the writer only when this commit crosses the threshold: with 262144, going from 260000
  // to 264096 does. With a threshold of 0 no count lies below it, so nothing pauses. A completed
  // reader would never end the wait.
  if (before < pauseThreshold_ && Chain.UnexaminedCount() >= pauseThreshold_ && !Reader.IsCompleted)
    Writer.IsAwaiting = true;
  Reader.IsAwaiting = false;
  return true;
}

TKvFlushResult TPipeState::Flush(TLock& lock, std::chrono::milliseconds timeout, const TKvCancellationToken* token) {
  // With ecDirectly the reader's callback may read and advance in here, and so end the writer's
  // wait before Await looks at it.
  if (Commit()) Resume(lock, Reader);
  Await(lock, Writer, timeout, token);
  return TakeFlushResult();
}

void TPipeState::AdvanceReader(TLock& lock, TKvSequencePosition consumed, TKvSequencePosition examined) {
  // Throws before anything has changed, so the read stays open after a bad position and can still
  // be ended with a good one.
  Chain.CheckAdvance(consumed, examined);
  if (reading_ == TReading::None) throw InvalidOperationException("No reading operation to complete");
  reading_ = TReading::None;
  Chain.AdvanceTo(consumed, examined);
  const int64_t left = Chain.UnexaminedCount();
  // After the writer has completed no more bytes come, so reads must go on answering at once.
  if (left == 0 && !Writer.IsCompleted) Reader.IsAwaiting = true;
  // Whatever the thresholds are, both sides never wait at once.
  if ((left < resumeThreshold_ || left == 0) && std::exchange(Writer.IsAwaiting, false)) Resume(lock, Writer);
}

void TPipeState::Await(TLock& lock, TSide& side, std::chrono::milliseconds timeout,
                       const TKvCancellationToken* token) {
  if (token) token->ThrowIfCancellationRequested();
  if (!side.MustWait()) return;

  // The token's callback takes the lock, and both registering and unregistering may wait for it.
  lock.unlock();
  auto registration = token ? token->Register([&] { Cancel(side); }) : TKvCancellationToken::TRegistration();
  lock.lock();
  // The outcome is not taken from here, since the lock opens once more; the flags are tested again
  // below.
  WaitFor(changed_, lock, timeout, [&] { return !side.MustWait() || isAbandoned_; });
  lock.unlock();
  registration.Unregister();
  lock.lock();

  // A cancelled token wins even if the wait ended otherwise; bytes that came stay for the next
  // read. Its callback may have set IsCanceled, which would make the next call look cancelled.
  if (token && token->IsCancellationRequested()) {
    side.IsCanceled = false;
    token->ThrowIfCancellationRequested();
  }
  // Comes before the test for abandonment, so bytes that are already there can still be read after
  // the pipe is gone.
  if (!side.MustWait()) return;
  if (isAbandoned_) throw OperationCanceledException("Operation canceled");
  throw OperationCanceledException(
      Format("The %s timed out after %d milliseconds", &side == &Reader ? "reading" : "writing", timeout.count()));
}

void TPipeState::Cancel(TSide& side) {
  TLock lock(Lock);
  side.IsCanceled = true;
  Resume(lock, side);
}

void TPipeState::Complete(TSide& side, std::exception_ptr failure) {
  TLock lock(Lock);
  // The first completion counts; a later one is ignored together with its failure.
  if (std::exchange(side.IsCompleted, true)) return;
  side.Failure = failure;
  // Bytes that were advanced but not flushed become readable before the reader is told of the end.
  if (&side == &Writer) Commit();
  TSide& other = &side == &Reader ? Writer : Reader;
  other.IsAwaiting = false;
  // The reader may still look at the segments until it has completed too, so the end that
  // completes last clears them.
  if (other.IsCompleted) Chain.Clear();
  // Wakes a blocked thread before the callback, which may take long.
  changed_.notify_all();
  if (side.OnCompleted) Deliver(lock, std::bind_front(std::exchange(side.OnCompleted, nullptr), failure));
  Resume(lock, other);
}

// Testing and storing under one lock leaves no gap in which the wait could end unnoticed. A new
// callback replaces one that has not been called.
void TPipeState::SetOnResumed(TSide& side, std::function<void()> callback) {
  TLock lock(Lock);
  if (side.MustWait())
    side.OnResumed = std::move(callback);
  else
    Deliver(lock, std::move(callback));
}

void TPipeState::SetOnCompleted(TSide& side, TNotifyWithExceptionEvent callback) {
  if (!callback) throw ArgumentException("Event");
  TLock lock(Lock);
  if (side.IsCompleted)
    Deliver(lock, std::bind_front(std::move(callback), side.Failure));
  else
    side.OnCompleted = std::move(callback);
}

void TPipeState::Abandon() {
  const TLock lock(Lock);
  isAbandoned_ = true;
  changed_.notify_all();
}

// The chain needs no care here, as the second completion has cleared it. Callbacks and failures of
// both sides are dropped.
void TPipeState::Reset() {
  const TLock lock(Lock);
  if (!Reader.IsCompleted || !Writer.IsCompleted)
    throw InvalidOperationException("Both reader and writer has to be completed to be able to reset the pipe");
  Reader = Writer = {};
  Reader.IsAwaiting = true;
  reading_ = TReading::None;
}

TKvReadResult TKvPipeReader::Read(std::chrono::milliseconds timeout, const TKvCancellationToken* token) {
  TLock lock = pipe_->LockForReading();
  pipe_->Await(lock, pipe_->Reader, timeout, token);
  return pipe_->TakeReadResult();
}

std::optional<TKvReadResult> TKvPipeReader::TryRead() {
  const TLock lock = pipe_->LockForReading();
  if (pipe_->Reader.MustWait()) return std::nullopt;
  return pipe_->TakeReadResult();
}

TKvReadResult TKvPipeReader::GetResult() {
  const TLock lock = pipe_->LockForReading();
  return pipe_->TakeReadResult();
}

void TKvPipeReader::AdvanceTo(TKvSequencePosition consumed, TKvSequencePosition examined) {
  TLock lock = pipe_->LockForReading();
  pipe_->AdvanceReader(lock, consumed, examined);
}

void TKvPipeReader::CancelPendingRead() {
  pipe_->Cancel(pipe_->Reader);
}

void TKvPipeReader::Complete(std::exception_ptr failure) {
  pipe_->Complete(pipe_->Reader, std::move(failure));
}

void TKvPipeReader::SetOnReadResumed(std::function<void()> callback) {
  pipe_->SetOnResumed(pipe_->Reader, std::move(callback));
}

void TKvPipeReader::SetOnWriterCompleted(TNotifyWithExceptionEvent callback) {
  pipe_->SetOnCompleted(pipe_->Writer, std::move(callback));
}

TKvMemoryRef TKvPipeWriter::GetMemory(int64_t sizeHint) {
  const TLock lock = pipe_->LockForWriting();
  if (sizeHint < 0) throw ArgumentException("SizeHint");
  return pipe_->Chain.GetMemory(sizeHint);
}

void TKvPipeWriter::Advance(int64_t count) {
  const TLock lock = pipe_->LockForWriting();
  // A count of -1 turns into the largest size_t, which the chain refuses with ArgumentException.
  pipe_->Chain.Advance(count);
}

TKvFlushResult TKvPipeWriter::Flush(std::chrono::milliseconds timeout, const TKvCancellationToken* token) {
  // Does not ask whether the writer has completed, so flushing after Complete is no misuse, unlike
  // GetMemory and Advance.
  TLock lock(pipe_->Lock);
  return pipe_->Flush(lock, timeout, token);
}

TKvFlushResult TKvPipeWriter::Write(TByteView source, std::chrono::milliseconds timeout,
                                    const TKvCancellationToken* token) {
  TLock lock = pipe_->LockForWriting();
  // GetMemory gives at least one byte, so each round gets further: 10000 bytes fill empty segments
  // of 4096 with 4096, 4096 and 1808. The reader sees none of it before the flush, which also
  // happens for an empty source.
  while (!source.empty()) {
    const TKvMemoryRef memory = pipe_->Chain.GetMemory(0);
    const size_t count = std::min(source.size(), memory.size());
    TKvMemoryRefHelper::CopyTo(source.first(count), memory);
    pipe_->Chain.Advance(count);
    source = source.subspan(count);
  }
  return pipe_->Flush(lock, timeout, token);
}

TKvFlushResult TKvPipeWriter::GetResult() {
  const TLock lock(pipe_->Lock);
  return pipe_->TakeFlushResult();
}

void TKvPipeWriter::CancelPendingFlush() {
  pipe_->Cancel(pipe_->Writer);
}

void TKvPipeWriter::Complete(std::exception_ptr failure) {
  pipe_->Complete(pipe_->Writer, std::move(failure));
}

void TKvPipeWriter::SetOnFlushResumed(std::function<void()> callback) {
  pipe_->SetOnResumed(pipe_->Writer, std::move(callback));
}

void TKvPipeWriter::SetOnReaderCompleted(TNotifyWithExceptionEvent callback) {
  pipe_->SetOnCompleted(pipe_->Reader, std::move(callback));
}

TKvPipe::TKvPipe(const TKvPipeOptions& options) : state_(std::make_shared<TPipeState>(options)) {}

TKvPipe::~TKvPipe() {
  state_->Abandon();
}

void TKvPipe::Reset() {
  state_->Reset();
}

}  // namespace kelvorn
