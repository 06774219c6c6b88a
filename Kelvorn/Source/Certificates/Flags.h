// Sets that an encoding holds as the bits of a string, the first bit being the highest of the first byte.
#pragma once

#include <bitset>
#include <functional>
#include <vector>

#include "Base/Bytes.h"
#include "Base/Text.h"

namespace kelvorn {

// The `count` bits from `first` on, as the members 0, 1 and so on. Bits that are not there are not set.
template <size_t kMembers>
std::bitset<kMembers> ReadFlags(TByteView bits, size_t first, size_t count) {
  std::bitset<kMembers> flags;
  for (size_t member = 0; member < count; ++member) {
    const size_t bit = first + member;
    if (bit / 8 < bits.size()) flags[member] = bits[bit / 8] & (0x80 >> bit % 8);
  }
  return flags;
}

template <size_t kMembers>
std::string NamesOf(const std::bitset<kMembers>& flags, const std::string_view (&names)[kMembers]) {
  std::vector<std::string_view> members;
  for (size_t member = 0; member < kMembers; ++member)
    if (flags[member]) members.push_back(names[member]);
  return Join(members, ", ", std::identity());
}

}  // namespace kelvorn
