// Memory for the many records of a result.
#pragma once

#include <cstddef>
#include <memory_resource>

namespace rynx {

// Cuts buffers out of large blocks, which live as long as the heap: also a record that is replaced keeps its memory.
// Belongs to one thread at a time.
class TStringHeap {
 public:
  void* NewBuf(size_t size) { return blocks_.allocate(size, alignof(char16_t)); }
  // Gives all buffers back at once.
  void Clear() { blocks_.release(); }

 private:
  static constexpr size_t kFirstBlock = 16 * 1024;

  std::pmr::monotonic_buffer_resource blocks_{kFirstBlock};
};

}  // namespace rynx
