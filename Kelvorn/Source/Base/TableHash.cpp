#include "Base/TableHash.h"

#include <algorithm>
#include <array>

namespace kelvorn {
namespace {

using TWords = std::array<uint32_t, 3>;

// Takes up to three words from the bytes; zeros stand in for what is missing.
void Absorb(TWords& state, TByteView& bytes) {
  TWords words{};
  const size_t count = std::min(bytes.size(), sizeof words);
  std::memcpy(words.data(), bytes.data(), count);
  bytes = bytes.subspan(count);
  for (size_t i = 0; i < words.size(); ++i) state[i] += words[i];
}

void Mix(TWords& state) {
  auto& [a, b, c] = state;
  for (const int bits : {4, 6, 8, 16, 19, 4}) {
    a = (a - c) ^ std::rotl(c, bits);
    c += b;
    state = {b, c, a};
  }
}

uint32_t Finish(TWords state) {
  auto& [a, b, c] = state;
  for (const int bits : {14, 11, 25, 16, 4, 14, 24}) {
    c = (c ^ b) - std::rotl(b, bits);
    state = {b, c, a};
  }
  return b;  // the word that was changed last
}

}  // namespace

uint32_t HashBuffer(TByteView bytes, uint32_t initial) {
  const uint32_t start = 0xDEADBEEF + 4 * static_cast<uint32_t>(bytes.size()) + initial;
  if (bytes.empty()) return start;
  TWords state = {start, start, start};
  for (Absorb(state, bytes); !bytes.empty(); Absorb(state, bytes)) Mix(state);
  return Finish(state);
}

}  // namespace kelvorn
