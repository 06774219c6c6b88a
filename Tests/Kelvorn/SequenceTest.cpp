/*
 * Checks the memory pool, the range helpers and the read-only sequence that strings pooled
 * segments together. The fixture links four segments, one of them empty, and lays a sequence over
 * them that leaves out a byte at either end, so a position can be inside a segment and still
 * outside the sequence.
 */
#include "Async/Sequence.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

using namespace kelvorn;

namespace {

std::string TextOf(const TKvReadOnlySequence& sequence) {
  return std::string(AsText(sequence.ToArray()));
}

class Sequence : public testing::Test {
 protected:
  Sequence() {
    // The < and > are guards within the segments' memory. The sequence runs from offset 1 of the
    // first segment to offset 2 of the last and so reads "abcdefgh".
    const char* const texts[] = {"<abc", "", "def", "gh>"};
    for (size_t i = 0; i < std::size(texts); ++i) {
      segments[i].SetMemoryOwner(TKvMemoryPool::Shared().Rent(1));
      TKvMemoryRefHelper::CopyTo(AsBytes(texts[i]), segments[i].AvailableMemory());
      segments[i].SetLength(std::strlen(texts[i]));
    }
    for (size_t i = 3; i > 0; --i) segments[i - 1].SetNext(&segments[i]);
    all = {At(0, 1), At(3, 2)};
  }
  TKvSequencePosition At(size_t segment, int64_t offset) const { return {&segments[segment], offset}; }

  TKvBufferSegment segments[4];
  TKvReadOnlySequence all;
};

}  // namespace

TEST(MemoryPool, KeepsSixtyFourBlocksOfEachSize) {
  TKvMemoryPool pool;
  // Requests are rounded up to the next block size, so 4097 gives 16384, while one above 65536
  // gets exactly what it asks for.
  for (const auto& [asked, given] :
       {std::pair(0, 4096u), {4096, 4096u}, {4097, 16384u}, {65536, 65536u}, {70000, 70000u}})
    EXPECT_EQ(pool.Rent(asked).Size, given);

  std::vector<TKvMemoryPiece> pieces(65);
  std::vector<const uint8_t*> addresses;
  for (TKvMemoryPiece& piece : pieces) addresses.push_back((piece = pool.Rent(1)).Memory.get());
  // Neither a null piece nor one of an odd size may take up a place among the kept blocks.
  pool.Return({nullptr, 4096});
  pool.Return({std::make_unique<uint8_t[]>(100), 100});
  for (TKvMemoryPiece& piece : pieces) pool.Return(std::move(piece));
  // Of the 65 blocks returned, the last found no room. The others come back in reverse order, from
  // index 63 down to 0.
  for (size_t i = 64; i-- > 0;) EXPECT_EQ(pool.Rent(1).Memory.get(), addresses[i]);
}

TEST(MemoryRef, ChecksItsRanges) {
  using THelper = TKvMemoryRefHelper;
  TBytes bytes = {1, 2, 3, 2}, copy(2);
  // The position counts from the offset: the 2 at index 3 is at 1 within the range that starts at
  // 2.
  EXPECT_EQ(THelper::PosOf(bytes, 2, 2, 2), 1u);
  // A range past the end, here 2 + 3 in four bytes, finds nothing instead of throwing.
  EXPECT_FALSE(THelper::PosOf(bytes, 0, 2, 3) || THelper::PosOf({}, 0));
  THelper::CopyTo(bytes, 1, copy.data(), 2);
  EXPECT_EQ(copy, (TBytes{2, 3}));
  EXPECT_EQ(MessageOf([&] { THelper::Slice(bytes, -1, 1); }), "Offset");
  EXPECT_EQ(MessageOf([&] { THelper::Slice(bytes, 5); }), "Offset");
  EXPECT_EQ(MessageOf([&] { THelper::CopyTo(bytes, 3, copy.data(), 2); }), "Offset");
  EXPECT_EQ(MessageOf([&] { THelper::CopyTo(bytes, copy); }), "Destination too short");
  EXPECT_EQ(MessageOf([&] { THelper::CopyTo(bytes, 0, nullptr, 1); }), "Memory");
}

TEST_F(Sequence, IsReadSegmentBySegment) {
  std::vector<std::string_view> runs;
  TByteView run;
  // TryGet moves the position on by itself, and the empty segment comes out as an empty run.
  for (TKvSequencePosition at = all.StartPos(); all.TryGet(at, run);) runs.push_back(AsText(run));
  EXPECT_EQ(runs, (std::vector<std::string_view>{"abc", "", "def", "gh"}));
  EXPECT_EQ(AsText(all.First()), "abc");
  EXPECT_EQ(all.PositionOf('b'), At(0, 2));
  EXPECT_EQ(all.PositionOf('h'), At(3, 1));
  // Both guards are in the segments but outside the sequence, so the search must respect its
  // bounds; not found is a position without an object.
  EXPECT_FALSE(all.PositionOf('<').Obj || all.PositionOf('>').Obj);
  EXPECT_EQ(TextOf(TKvReadOnlySequence().Slice(0, 0)), "");

  // Cuts the chain before the segment that holds the end position.
  segments[2].SetNext(nullptr);
  EXPECT_EQ(MessageOf([&] { all.ToArray(); }), "End position was not reached during enumeration");
}

TEST_F(Sequence, AllWaysToSliceAgree) {
  const std::string text = "abcdefgh";
  for (int64_t start = 0; start <= 8; ++start) {
    const TKvSequencePosition from = all.GetPosition(start);
    for (const auto& rest : {all.Slice(start), all.Slice(from)}) EXPECT_EQ(TextOf(rest), text.substr(start));
    for (int64_t length = 0; start + length <= 8; ++length) {
      const TKvSequencePosition to = all.GetPosition(length, from);
      // Offsets and positions may be mixed freely for either bound; every start and length is
      // tried, empty slices included.
      for (const auto& slice :
           {all.Slice(start, length), all.Slice(start, to), all.Slice(from, length), all.Slice(from, to)}) {
        EXPECT_EQ(TextOf(slice), text.substr(start, length));
        EXPECT_EQ(slice.Length(), length);
      }
    }
  }
  // Offset 3 is both the end of "abc" and the start of "def"; the slice must begin in the later
  // segment to be a single one.
  EXPECT_TRUE(all.Slice(3, 3).IsSingleSegment());
  // A default position stands for the start of the sequence.
  EXPECT_EQ(TextOf(all.Slice(TKvSequencePosition(), 2)), "ab");
  // The start is in a later segment than the end, yet both mark offset 3 with only the empty
  // segment between them, so the slice is empty and not refused.
  EXPECT_EQ(TextOf(all.Slice(At(2, 0), At(0, 4))), "");
}

TEST_F(Sequence, RefusesWhatLiesOutside) {
  const std::string outside = "Position out of range";
  // The INT64_MAX case would overflow if start and count were simply added.
  const std::pair<std::function<void()>, std::string> cases[] = {
      {[&] { all.Slice(-1, 1); }, "Start, Count"},
      {[&] { all.Slice(9, 0); }, "Start"},
      {[&] { all.Slice(7, 2); }, "Count"},
      {[&] { all.Slice(1, INT64_MAX); }, "Count"},
      {[&] { all.Slice(4, At(2, 0)); }, "Start"},
      {[&] { all.Slice(0, At(2, -1)); }, "EndPos"},
      {[&] { all.Slice(0, At(3, 3)); }, outside},
      {[&] { all.Slice(At(0, 0)); }, outside},
      {[&] { all.Slice(At(0, 5)); }, outside},
      {[&] { all.Slice(At(2, 1), At(0, 2)); }, outside},
      {[&] { all.Slice(3, 3).Slice(At(0, 4)); }, outside},
      {[&] { all.GetPosition(-1); }, "Offset"},
      {[&] { all.Slice(9); }, "Offset"},
  };
  // The pointer difference prints the index of the failing case.
  for (const auto& c : cases) EXPECT_EQ(MessageOf(c.first), c.second) << &c - cases;
  EXPECT_THROW(TKvReadOnlySequence({}, At(0, 0)), ArgumentException);
  // One byte more than the 4096-byte block holds.
  EXPECT_THROW(segments[0].SetLength(4097), ArgumentException);
}
