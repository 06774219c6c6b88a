// Cheap ways to stir bits. They keep nothing secret.
#pragma once

#include <cstdint>
#include <span>

namespace kelvorn {

// The four low bits in reverse order.
constexpr uint8_t ReverseNibble(uint8_t value) {
  return (value & 1) << 3 | (value & 2) << 1 | (value & 4) >> 1 | (value & 8) >> 3;
}

// Replaces each byte by one of a linear congruential generator, into whose state it has gone. Answers the last state,
// as the seed for a buffer that continues this one.
constexpr uint32_t LCGMixBuffer(uint32_t seed, std::span<uint8_t> buffer) {
  for (uint8_t& byte : buffer) {
    seed = (seed ^ byte) * 134775813 + 1;
    byte = seed >> 24;
  }
  return seed;
}

}  // namespace kelvorn
