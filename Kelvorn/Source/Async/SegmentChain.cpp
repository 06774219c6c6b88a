/*
 * Keeps written bytes in a list of segments, of which the reader sees the part from headOffset_ in
 * the first segment up to tail_. The writer fills the last segment and Commit moves the tail;
 * AdvanceTo releases segments from the front and keeps some of them as spares. Positions point at
 * segments, which is why they are spliced between the lists and never moved in memory. Nothing
 * here locks, so the caller has to.
 */
#include "Async/SegmentChain.h"

#include <algorithm>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

// Limits the segment objects that are kept; their memory is given up before.
constexpr size_t kMostSpareSegments = 256;

// Goes by addresses: the segment of an old position may be gone.
template <class TIterator>
bool Holds(TIterator first, TIterator end, TKvSequencePosition position) {
  const auto found =
      std::find_if(first, end, [&](const TKvBufferSegment& segment) { return &segment == position.Obj; });
  return found != end && position.Int >= 0 && position.Int <= std::ssize(found->Memory());
}

}  // namespace

TKvMemoryRef TSegmentChain::GetMemory(size_t sizeHint) {
  sizeHint = std::max<size_t>(sizeHint, 1);
  if (segments_.empty() || segments_.back().GetWritableCount() < sizeHint) AddSegment(sizeHint);
  isWriting_ = true;
  return segments_.back().AvailableMemory().subspan(segments_.back().Length());
}

void TSegmentChain::AddSegment(size_t sizeHint) {
  // The segment stays among the spares until its memory is there, so a failing Rent leaves the
  // chain as it was.
  if (spare_.empty()) spare_.emplace_back();
  TKvBufferSegment& segment = spare_.front();
  segment.SetMemoryOwner(TKvMemoryPool::Shared().Rent(std::max(sizeHint, minimumSegmentSize_)));
  if (segments_.empty())
    tail_ = {&segment, 0};
  else
    segments_.back().SetNext(&segment);
  segments_.splice(segments_.end(), spare_, spare_.begin());
}

void TSegmentChain::Advance(size_t count) {
  if (count == 0) return;
  if (segments_.empty() || count > segments_.back().GetWritableCount()) throw ArgumentException("Count");
  segments_.back().SetLength(segments_.back().Length() + count);
}

bool TSegmentChain::Commit() {
  isWriting_ = false;
  if (segments_.empty()) return false;
  const TKvSequencePosition written = {&segments_.back(), std::ssize(segments_.back().Memory())};
  // Compares offsets, not segments: the end of one segment and the start of the next, still empty
  // one are the same place, and nothing new.
  if (written.RunningOffset() == tail_.RunningOffset()) return false;
  tail_ = written;
  return true;
}

TKvReadOnlySequence TSegmentChain::Readable() const {
  if (segments_.empty()) return {};
  return {{&segments_.front(), headOffset_}, tail_};
}

// Changes nothing. With 100 examined, a tail at 300 and nothing consumed, an examined position of
// 80 or 301 throws, and 100 to 300 pass. Without an examined position the consumed one counts.
void TSegmentChain::CheckAdvance(TKvSequencePosition consumed, TKvSequencePosition examined) const {
  if (consumed.Obj && (!Holds(segments_.begin(), segments_.end(), consumed) ||
                       consumed.RunningOffset() < Readable().StartPos().RunningOffset()))
    throw InvalidOperationException("The PipeReader has already advanced past the provided position");
  int64_t reached = std::max(examined_, consumed.RunningOffset());
  // A position in a segment that is gone becomes -1, which fails one of the tests below.
  if (examined.Obj) reached = Holds(segments_.rbegin(), segments_.rend(), examined) ? examined.RunningOffset() : -1;
  if (consumed.Obj && reached < consumed.RunningOffset())
    throw InvalidOperationException("The examined position must be greater than or equal to the consumed position");
  if (reached < examined_ || reached > tail_.RunningOffset())
    throw InvalidOperationException("The examined position cannot be less than the previously examined position");
}

// Needs CheckAdvance first: the loop relies on finding the consumed segment in the chain.
void TSegmentChain::AdvanceTo(TKvSequencePosition consumed, TKvSequencePosition examined) {
  examined_ = std::max({examined_, consumed.RunningOffset(), examined.RunningOffset()});
  if (!consumed.Obj) return;
  while (&segments_.front() != consumed.Obj) ReleaseFirst();
  headOffset_ = consumed.Int;
  // The writer may still be filling memory from GetMemory in the last segment, so that one stays
  // even when all of it is consumed.
  const bool isWritersOwn = isWriting_ && segments_.size() == 1;
  if (headOffset_ == std::ssize(consumed.Obj->Memory()) && !isWritersOwn) ReleaseFirst();
}

void TSegmentChain::ReleaseFirst() {
  TKvBufferSegment& first = segments_.front();
  // The tail may stand at the end of this segment while the next holds only uncommitted bytes; it
  // moves to the start of that one.
  if (tail_.Obj == &first) tail_ = {first.Next(), 0};
  if (!first.Next()) examined_ = 0;  // the next chain counts from its own start
  headOffset_ = 0;
  first.ResetMemory();
  if (spare_.size() < kMostSpareSegments)
    spare_.splice(spare_.begin(), segments_, segments_.begin());
  else
    segments_.pop_front();
}

void TSegmentChain::Clear() {
  while (!segments_.empty()) ReleaseFirst();
  isWriting_ = false;
}

}  // namespace kelvorn
