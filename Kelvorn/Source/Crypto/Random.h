// Random bytes for keys, nonces and padding.
#pragma once

#include <span>

#include "Base/Bytes.h"

namespace kelvorn {

// Everything comes straight from the operating system's generator. There is no state here that threads would have to
// lock or that a forked process would repeat.
struct TKvRandom {
  static void Random(std::span<uint8_t> buffer);
  static TBytes Random(size_t count);
};

}  // namespace kelvorn
