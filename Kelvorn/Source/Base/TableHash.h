// A fast hash for hash tables. It is no defence against keys that are chosen to collide.
#pragma once

#include "Base/Bytes.h"

namespace kelvorn {

// lookup3, except that each byte counts four times in the length that the hash starts from.
uint32_t HashBuffer(TByteView bytes, uint32_t initial = 0);

inline uint32_t HashUnicodeString(std::u16string_view text, uint32_t initial = 0) {
  return HashBuffer({reinterpret_cast<const uint8_t*>(text.data()), 2 * text.size()}, initial);
}

}  // namespace kelvorn
