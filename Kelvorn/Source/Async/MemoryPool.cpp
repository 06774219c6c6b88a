/*
 * Checks ranges before it slices, searches or copies spans of bytes, and hands out blocks from
 * shelves, one for each fixed size. Rent and Return find the shelf by size first and hold the lock
 * only while they touch it, so a new block is allocated with the lock open.
 */
#include "Async/MemoryPool.h"

#include <algorithm>

#include "Base/Errors.h"

namespace kelvorn {

std::optional<size_t> TKvMemoryRefHelper::PosOf(TByteView source, uint8_t value) {
  const size_t at = AsText(source).find(static_cast<char>(value));
  return at != std::string_view::npos ? std::optional(at) : std::nullopt;
}

// An empty source answers nothing before the range is looked at, so even a wrong offset does not
// throw there.
std::optional<size_t> TKvMemoryRefHelper::PosOf(TKvMemoryRef source, size_t offset, size_t count, uint8_t value) {
  return source.empty() ? std::nullopt : PosOf(Slice(source, offset, count), value);
}

TKvMemoryRef TKvMemoryRefHelper::Slice(TKvMemoryRef source, size_t offset, size_t count) {
  // Subtracting, where a sum could overflow: with 10 bytes and offset 4, a count of 7 fails
  // because 7 > 6.
  if (offset > source.size() || count > source.size() - offset) throw ArgumentException("Offset");
  return source.subspan(offset, count);
}

TKvMemoryRef TKvMemoryRefHelper::Slice(TKvMemoryRef source, size_t offset) {
  // With an offset past the end the subtraction wraps, but the callee checks the offset first and
  // throws.
  return Slice(source, offset, source.size() - offset);
}

void TKvMemoryRefHelper::CopyTo(TByteView source, TKvMemoryRef destination) {
  if (destination.size() < source.size()) throw ArgumentException("Destination too short");
  if (!source.data() || !destination.data()) throw ArgumentException("Memory");
  std::memmove(destination.data(), source.data(), source.size());
}

void TKvMemoryRefHelper::CopyTo(TKvMemoryRef source, size_t offset, void* destination, size_t count) {
  if (!source.data()) throw ArgumentException("Memory");
  CopyTo(Slice(source, offset, count), {static_cast<uint8_t*>(destination), count});
}

TKvMemoryPool& TKvMemoryPool::Shared() {
  static TKvMemoryPool& pool = *new TKvMemoryPool;
  return pool;
}

TKvMemoryPiece TKvMemoryPool::Rent(size_t minimumSize) {
  // The smallest size that suffices: 5000 gets 16384, while 70000 finds no shelf and is allocated
  // at exactly that size.
  const auto fitting = std::ranges::lower_bound(kSizes, minimumSize);
  if (fitting != kSizes.end()) {
    const std::lock_guard guard(lock_);
    if (TShelf& shelf = shelves_[fitting - kSizes.begin()]; shelf.Count > 0)
      return std::move(shelf.Pieces[--shelf.Count]);
  }
  const size_t size = fitting != kSizes.end() ? *fitting : minimumSize;
  return {std::make_unique_for_overwrite<uint8_t[]>(size), size};
}

void TKvMemoryPool::Return(TKvMemoryPiece piece) {
  const auto size = std::ranges::find(kSizes, piece.Size);
  if (!piece.Memory || size == kSizes.end()) return;
  const std::lock_guard guard(lock_);
  if (TShelf& shelf = shelves_[size - kSizes.begin()]; shelf.Count < shelf.Pieces.size())
    shelf.Pieces[shelf.Count++] = std::move(piece);
}

}  // namespace kelvorn
