// Lists that are used at an index that a caller gave.
#pragma once

#include "Base/Errors.h"

namespace kelvorn {

[[noreturn]] inline void ThrowListIndexError(int64_t index) {
  throw EArgumentOutOfRangeException(Format("List index out of bounds (%d)", index));
}

template <class TList>
auto& ItemAt(TList& list, size_t index) {
  if (index >= list.size()) ThrowListIndexError(static_cast<int64_t>(index));
  return list[index];
}

template <class TList>
void EraseAt(TList& list, size_t index) {
  ItemAt(list, index);
  list.erase(list.begin() + index);
}

}  // namespace kelvorn
