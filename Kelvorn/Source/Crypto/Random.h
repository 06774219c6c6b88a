// Random bytes for keys, nonces and padding.
#pragma once

#include <span>

#include "Base/Bytes.h"

namespace kelvorn {

// Where a caller wants its own choice of random bytes.
struct IKvRandom {
  virtual ~IKvRandom() = default;
  virtual void Randomize(TByteView seed) = 0;
  virtual void Random(std::span<uint8_t> buffer) = 0;
};

// Everything comes straight from the operating system's generator. There is no state here that threads would have to
// lock or that a forked process would repeat.
struct TKvRandom {
  static void Random(std::span<uint8_t> buffer);
  static TBytes Random(size_t count);
  // From the given source instead, if there is one.
  static void Random(std::span<uint8_t> buffer, IKvRandom* source) {
    source ? source->Random(buffer) : Random(buffer);
  }
};

}  // namespace kelvorn
