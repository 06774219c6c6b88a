// Bytes that lie in a chain of blocks, and views of them that copy nothing.
#pragma once

#include "Async/MemoryPool.h"

namespace kelvorn {

// One block of a chain, filled from its start. It gives the block back to the shared pool.
class TKvBufferSegment {
 public:
  TKvBufferSegment() = default;
  TKvBufferSegment(const TKvBufferSegment&) = delete;
  ~TKvBufferSegment() { ResetMemory(); }

  void SetMemoryOwner(TKvMemoryPiece piece);
  // As new: without a block, outside any chain.
  void ResetMemory();

  TKvMemoryRef AvailableMemory() const { return {piece_.Memory.get(), piece_.Size}; }
  TKvMemoryRef Memory() const { return AvailableMemory().first(length_); }
  size_t GetWritableCount() const { return piece_.Size - length_; }
  size_t Length() const { return length_; }
  void SetLength(size_t length);

  const TKvBufferSegment* Next() const { return next_; }
  // The bytes in the chain before this segment.
  int64_t StartingOffset() const { return startingOffset_; }
  // Gives all segments that follow their starting offsets.
  void SetNext(TKvBufferSegment* segment);

 private:
  TKvMemoryPiece piece_;
  size_t length_ = 0;
  TKvBufferSegment* next_ = nullptr;
  int64_t startingOffset_ = 0;
};

// A place between two bytes. Without a segment it is the empty position.
struct TKvSequencePosition {
  const TKvBufferSegment* Obj = nullptr;
  int64_t Int = 0;  // the offset in the segment

  // The bytes in the chain before it: the difference of two is the length between them.
  int64_t RunningOffset() const { return Obj ? Obj->StartingOffset() + Int : 0; }
  bool operator==(const TKvSequencePosition&) const = default;
};

// The bytes from one position up to another. It owns nothing, and never asks its last segment for its length or its
// successor: another thread may go on writing there. A range that leaves it throws ArgumentException.
class TKvReadOnlySequence {
 public:
  // Empty, between empty positions.
  TKvReadOnlySequence() = default;
  TKvReadOnlySequence(TKvSequencePosition start, TKvSequencePosition end);

  TKvSequencePosition StartPos() const { return start_; }
  TKvSequencePosition EndPos() const { return end_; }
  int64_t Length() const { return end_.RunningOffset() - start_.RunningOffset(); }
  bool IsEmpty() const { return Length() == 0; }
  bool IsSingleSegment() const { return start_.Obj == end_.Obj; }

  // What lies in the first segment.
  TByteView First() const { return RunAt(start_); }
  // What lies in the position's segment from there on; the position moves to the next. Begin with StartPos and go on
  // until it answers false.
  bool TryGet(TKvSequencePosition& position, TByteView& memory) const;
  TBytes ToArray() const;

  TKvSequencePosition GetPosition(int64_t offset) const { return GetPosition(offset, start_); }
  TKvSequencePosition GetPosition(int64_t offset, TKvSequencePosition origin) const;
  // Of the first such byte; the empty position when there is none.
  TKvSequencePosition PositionOf(uint8_t value) const;

  // Numbers count from the start of the sequence, for which an empty position stands too.
  TKvReadOnlySequence Slice(int64_t start, int64_t length) const;
  TKvReadOnlySequence Slice(int64_t start, TKvSequencePosition end) const;
  TKvReadOnlySequence Slice(TKvSequencePosition start, int64_t length) const;
  TKvReadOnlySequence Slice(TKvSequencePosition start, TKvSequencePosition end) const;
  TKvReadOnlySequence Slice(TKvSequencePosition start) const { return Slice(start, end_); }
  TKvReadOnlySequence Slice(int64_t start) const;

 private:
  // Where two segments meet, a start lies in the second and an end in the first.
  enum class TBound { Start, End };

  TByteView RunAt(TKvSequencePosition position) const;
  TKvSequencePosition Checked(TKvSequencePosition position) const;
  TKvSequencePosition Seek(TKvSequencePosition from, int64_t count, TBound bound, const char* argument) const;
  static TKvReadOnlySequence Between(TKvSequencePosition start, TKvSequencePosition end);

  TKvSequencePosition start_, end_;
};

}  // namespace kelvorn
