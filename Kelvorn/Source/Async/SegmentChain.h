// The bytes inside a pipe.
#pragma once

#include <list>

#include "Async/Sequence.h"

namespace kelvorn {

// Each byte is first written, then committed, examined and consumed; a segment goes back when all of its bytes are
// consumed. It has no lock of its own.
class TSegmentChain {
 public:
  explicit TSegmentChain(size_t minimumSegmentSize) : minimumSegmentSize_(minimumSegmentSize) {}

  // At least one byte, and the hint. The memory stays the writer's until Commit.
  TKvMemoryRef GetMemory(size_t sizeHint);
  void Advance(size_t count);
  // Answers whether anything was written since the last time.
  bool Commit();

  // What is committed and not consumed.
  TKvReadOnlySequence Readable() const;
  int64_t UnexaminedCount() const { return tail_.RunningOffset() - examined_; }
  // Throws InvalidOperationException unless AdvanceTo can take these.
  void CheckAdvance(TKvSequencePosition consumed, TKvSequencePosition examined) const;
  // An empty position moves nothing.
  void AdvanceTo(TKvSequencePosition consumed, TKvSequencePosition examined);

  void Clear();

 private:
  void AddSegment(size_t sizeHint);
  void ReleaseFirst();

  size_t minimumSegmentSize_;
  std::list<TKvBufferSegment> segments_, spare_;
  int64_t headOffset_ = 0;    // of the first byte not consumed, in the first segment
  int64_t examined_ = 0;      // a running offset
  TKvSequencePosition tail_;  // the end of what is committed
  bool isWriting_ = false;
};

}  // namespace kelvorn
