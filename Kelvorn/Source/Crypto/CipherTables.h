// Cipher tables that no short rule could generate.
#pragma once

#include <array>
#include <cstdint>

namespace kelvorn {

// The first 33,344 bits of the fraction of pi: Blowfish before it gets a key.
extern const std::array<uint32_t, 1042> kPi;

// The eight boxes of CAST-128 (RFC 2144, appendix A).
extern const uint32_t kCastBoxes[8][256];

}  // namespace kelvorn
