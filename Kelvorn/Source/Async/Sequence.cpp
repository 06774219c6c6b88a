#include "Async/Sequence.h"

#include "Base/Errors.h"

namespace kelvorn {
namespace {

[[noreturn]] void ThrowOutOfRange() {
  throw ArgumentException("Position out of range");
}

TKvSequencePosition StartOfNext(const TKvBufferSegment& segment) {
  if (!segment.Next()) throw InvalidOperationException("End position was not reached during enumeration");
  return {segment.Next(), 0};
}

}  // namespace

void TKvBufferSegment::SetMemoryOwner(TKvMemoryPiece piece) {
  TKvMemoryPool::Shared().Return(std::exchange(piece_, std::move(piece)));
  length_ = 0;
}

void TKvBufferSegment::ResetMemory() {
  SetMemoryOwner({});
  next_ = nullptr;
  startingOffset_ = 0;
}

void TKvBufferSegment::SetLength(size_t length) {
  if (length > piece_.Size) throw ArgumentException();
  length_ = length;
}

void TKvBufferSegment::SetNext(TKvBufferSegment* segment) {
  next_ = segment;
  for (TKvBufferSegment* at = this; at->next_; at = at->next_)
    at->next_->startingOffset_ = at->startingOffset_ + static_cast<int64_t>(at->length_);
}

TKvReadOnlySequence::TKvReadOnlySequence(TKvSequencePosition start, TKvSequencePosition end)
    : start_(start), end_(end) {
  if (!start.Obj || !end.Obj || start.Int < 0 || end.Int < 0 || Length() < 0) throw ArgumentException();
}

TByteView TKvReadOnlySequence::RunAt(TKvSequencePosition position) const {
  if (!position.Obj) return {};
  const TKvMemoryRef used = position.Obj == end_.Obj
                                ? TKvMemoryRefHelper::Slice(end_.Obj->AvailableMemory(), 0, end_.Int)
                                : position.Obj->Memory();
  return TKvMemoryRefHelper::Slice(used, position.Int);
}

bool TKvReadOnlySequence::TryGet(TKvSequencePosition& position, TByteView& memory) const {
  memory = RunAt(position);
  if (!position.Obj) return false;
  position = position.Obj == end_.Obj ? TKvSequencePosition() : StartOfNext(*position.Obj);
  return true;
}

TBytes TKvReadOnlySequence::ToArray() const {
  TBytes bytes;
  bytes.reserve(Length());
  TByteView run;
  for (TKvSequencePosition at = start_; TryGet(at, run);) bytes.insert(bytes.end(), run.begin(), run.end());
  return bytes;
}

TKvSequencePosition TKvReadOnlySequence::PositionOf(uint8_t value) const {
  TByteView run;
  for (TKvSequencePosition at = start_, next = at; TryGet(next, run); at = next)
    if (const auto found = TKvMemoryRefHelper::PosOf(run, value))
      return {at.Obj, at.Int + static_cast<int64_t>(*found)};
  return {};
}

TKvSequencePosition TKvReadOnlySequence::Checked(TKvSequencePosition position) const {
  if (!position.Obj) return start_;
  const int64_t offset = position.RunningOffset();
  if (position.Int < 0 || offset < start_.RunningOffset() || offset > end_.RunningOffset()) ThrowOutOfRange();
  if (position.Obj != end_.Obj && (IsSingleSegment() || position.Int > std::ssize(position.Obj->Memory())))
    ThrowOutOfRange();
  return position;
}

// `argument` names what the caller got wrong when the count leaves the sequence.
TKvSequencePosition TKvReadOnlySequence::Seek(TKvSequencePosition from, int64_t count, TBound bound,
                                              const char* argument) const {
  if (count < 0 || count > end_.RunningOffset() - from.RunningOffset()) throw ArgumentException(argument);
  for (; from.Obj != end_.Obj; from = StartOfNext(*from.Obj)) {
    const int64_t here = std::ssize(RunAt(from));
    if (count < here || (count == here && bound == TBound::End)) break;
    count -= here;
  }
  return {from.Obj, from.Int + count};
}

TKvReadOnlySequence TKvReadOnlySequence::Between(TKvSequencePosition start, TKvSequencePosition end) {
  if (start.RunningOffset() > end.RunningOffset()) ThrowOutOfRange();
  TKvReadOnlySequence slice;
  slice.end_ = end;
  // With no bytes between them, the start may lie in a later segment than the end.
  slice.start_ = start.RunningOffset() == end.RunningOffset() ? end : start;
  return slice;
}

TKvSequencePosition TKvReadOnlySequence::GetPosition(int64_t offset, TKvSequencePosition origin) const {
  return Seek(Checked(origin), offset, TBound::Start, "Offset");
}

TKvReadOnlySequence TKvReadOnlySequence::Slice(int64_t start, int64_t length) const {
  if (start < 0 || length < 0) throw ArgumentException("Start, Count");
  return Slice(Seek(start_, start, TBound::Start, "Start"), length);
}

TKvReadOnlySequence TKvReadOnlySequence::Slice(int64_t start, TKvSequencePosition end) const {
  if (start < 0) throw ArgumentException("Start");
  if (end.Int < 0) throw ArgumentException("EndPos");
  const TKvReadOnlySequence front = Slice(start_, end);
  return Between(front.Seek(front.start_, start, TBound::Start, "Start"), front.end_);
}

TKvReadOnlySequence TKvReadOnlySequence::Slice(TKvSequencePosition start, int64_t length) const {
  if (length < 0) throw ArgumentException("Count");
  if (start.Int < 0) throw ArgumentException("Start");
  start = Checked(start);
  return Between(start, Seek(start, length, TBound::End, "Count"));
}

TKvReadOnlySequence TKvReadOnlySequence::Slice(TKvSequencePosition start, TKvSequencePosition end) const {
  return Between(Checked(start), Checked(end));
}

TKvReadOnlySequence TKvReadOnlySequence::Slice(int64_t start) const {
  if (start < 0) throw ArgumentException("Start");
  return start == 0 ? *this : Between(GetPosition(start), end_);
}

}  // namespace kelvorn
