// How keys, and what follows from them, are kept.
#pragma once

#include <string.h>

#include <memory>
#include <type_traits>

#include "Base/Bytes.h"

namespace kelvorn {

// An object that clears its memory when it is destroyed.
template <class T>
struct TSecret : T {
  static_assert(std::is_trivially_copyable_v<T>);
  ~TSecret() { explicit_bzero(static_cast<T*>(this), sizeof(T)); }
};

// The same for the elements of a container.
template <class T>
struct TWipingAllocator : std::allocator<T> {
  void deallocate(T* memory, size_t count) {
    explicit_bzero(memory, count * sizeof(T));
    std::allocator<T>::deallocate(memory, count);
  }
};
using TSecretBytes = std::vector<uint8_t, TWipingAllocator<uint8_t>>;

// Takes the same time wherever the difference is, so that nobody can find a tag byte by byte.
inline bool EqualInConstantTime(TByteView a, TByteView b) {
  if (a.size() != b.size()) return false;
  uint8_t difference = 0;
  for (size_t i = 0; i < a.size(); ++i) difference |= a[i] ^ b[i];
  return difference == 0;
}

}  // namespace kelvorn
