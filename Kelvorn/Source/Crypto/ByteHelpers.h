// Small operations on bytes, for hashes, ciphers and their callers.
#pragma once

#include <algorithm>

#include "Base/Bytes.h"
#include "Base/Errors.h"

namespace kelvorn {

inline void XorBlock(uint8_t* to, const uint8_t* from, size_t count) {
  for (; count >= 8; count -= 8, to += 8, from += 8) Store<uint64_t>(to, Load<uint64_t>(to) ^ Load<uint64_t>(from));
  for (size_t i = 0; i < count; ++i) to[i] ^= from[i];
}

// By how much the second block's byte is larger at the first difference: the opposite sign to memcmp's. Its time
// shows where that is, so secrets are compared by EqualInConstantTime.
inline int MemCompare(const uint8_t* first, const uint8_t* second, size_t count) {
  const auto [a, b] = std::mismatch(first, first + count, second);
  return a == first + count ? 0 : *b - *a;
}

// Copies the source to the start of the destination, which it may overlap, and answers that part of it.
// Fails with seInvalidInputArgs when there is not room enough.
inline std::span<uint8_t> CopyBlock(TByteView source, std::span<uint8_t> dest) {
  if (source.size() > dest.size()) throw EKvError(seInvalidInputArgs);
  if (!source.empty() && source.data() != dest.data()) std::memmove(dest.data(), source.data(), source.size());
  return dest.first(source.size());
}

// The four low bits in reverse order.
constexpr uint8_t ReverseNibble(uint8_t value) {
  return (value & 1) << 3 | (value & 2) << 1 | (value & 4) >> 1 | (value & 8) >> 3;
}

// Replaces each byte by one of a linear congruential generator, into whose state it has gone. Answers the last state,
// as the seed for a buffer that continues this one. It keeps nothing secret.
constexpr uint32_t LCGMixBuffer(uint32_t seed, std::span<uint8_t> buffer) {
  for (uint8_t& byte : buffer) {
    seed = (seed ^ byte) * 134775813 + 1;
    byte = seed >> 24;
  }
  return seed;
}

}  // namespace kelvorn
