// Blocks of memory that are used again and again, and slices of them.
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <optional>

#include "Base/Bytes.h"

namespace kelvorn {

using TKvMemoryRef = std::span<uint8_t>;

// Unlike the operations of a span, these check their ranges: they throw ArgumentException.
struct TKvMemoryRefHelper {
  static std::optional<size_t> PosOf(TByteView source, uint8_t value);
  // The result counts from the offset.
  static std::optional<size_t> PosOf(TKvMemoryRef source, size_t offset, size_t count, uint8_t value);

  static TKvMemoryRef Slice(TKvMemoryRef source, size_t offset, size_t count);
  static TKvMemoryRef Slice(TKvMemoryRef source, size_t offset);

  static void CopyTo(TByteView source, TKvMemoryRef destination);
  static void CopyTo(TKvMemoryRef source, size_t offset, void* destination, size_t count);
};

struct TKvMemoryPiece {
  std::unique_ptr<uint8_t[]> Memory;
  size_t Size = 0;
};

// Any thread may call anything.
class TKvMemoryPool {
 public:
  // The one of the process.
  static TKvMemoryPool& Shared();

  // The piece that was returned last among the smallest that suffice, else a new one. It is not cleared.
  TKvMemoryPiece Rent(size_t minimumSize);
  // Frees a piece of another size, and one of a size of which it has enough.
  void Return(TKvMemoryPiece piece);

 private:
  static constexpr std::array<size_t, 4> kSizes = {4096, 16384, 32768, 65536};

  struct TShelf {
    std::array<TKvMemoryPiece, 64> Pieces;
    size_t Count = 0;
  };

  std::mutex lock_;
  std::array<TShelf, kSizes.size()> shelves_;
};

}  // namespace kelvorn
