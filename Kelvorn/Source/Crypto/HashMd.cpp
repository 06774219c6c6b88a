// MD4 (RFC 1320) and MD5 (RFC 1321).
#include "Crypto/Hash.h"

namespace kelvorn {
namespace {

using TState = std::array<uint32_t, 8>;

// Only four words are given, so the other four are zero. Neither compression function reads or
// changes them.
constexpr TState kStart = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};

// The whole part of 2^32 * |sin(i + 1)|.
constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

// The four words that both functions turn through their steps.
struct TRegisters {
  uint32_t a, b, c, d;

  // The order of the assignments matters, as each register is read before it is overwritten. After
  // four turns every register has been replaced once, so after 48 or 64 steps a to d line up with
  // state[0] to state[3] again.
  void Turn(uint32_t next) {
    a = d;
    d = c;
    c = b;
    b = next;
  }
  void AddTo(TState& state) const {
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
  }
};

// Takes the bits of x where `by` has ones and those of y where it has zeros, without a branch.
// With by = 1100, x = 1010 and y = 0110, x ^ y is 1100, the mask leaves 1100, and the XOR with y
// gives 1010.
uint32_t Choose(uint32_t by, uint32_t x, uint32_t y) {
  return y ^ (by & (x ^ y));
}

void CompressMd4(TState& state, const uint8_t* block) {
  // One row for each round of 16 steps: the message words in the order in which the steps take
  // them.
  static constexpr uint8_t kWords[3][16] = {
      {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
      {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
      {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15},
  };
  static constexpr uint8_t kRotations[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};

  TRegisters r{state[0], state[1], state[2], state[3]};
  for (int i = 0; i < 48; ++i) {
    const int round = i / 16;
    // The middle round takes the majority of the three bits at each position, the last one their
    // parity. Sums wrap at 2^32, as the algorithm wants.
    const uint32_t mixed = round == 0   ? Choose(r.b, r.c, r.d)
                           : round == 1 ? ((r.b & r.c) | (r.d & (r.b | r.c))) + 0x5a827999
                                        : (r.b ^ r.c ^ r.d) + 0x6ed9eba1;
    const uint32_t word = Load<uint32_t>(block + 4 * kWords[round][i % 16]);
    r.Turn(std::rotl(r.a + mixed + word, kRotations[round][i % 4]));
  }
  r.AddTo(state);
}

void CompressMd5(TState& state, const uint8_t* block) {
  static constexpr uint8_t kRotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

  TRegisters r{state[0], state[1], state[2], state[3]};
  // Runs 16 steps, whose message words start at firstWord and move on by wordStep, modulo 16.
  // Round 1 starts at 1 with a step of 5 and so takes words 1, 6, 11, 0 and so on; as each step
  // width is odd, every word is used once.
  const auto round = [&](int number, int firstWord, int wordStep, auto mix) {
    for (int i = 0; i < 16; ++i) {
      const uint32_t word = Load<uint32_t>(block + 4 * ((firstWord + wordStep * i) % 16));
      const uint32_t sum = r.a + mix(r.b, r.c, r.d) + word + kSines[16 * number + i];
      // Unlike MD4, MD5 adds b after the rotation.
      r.Turn(r.b + std::rotl(sum, kRotations[number][i % 4]));
    }
  };
  round(0, 0, 1, Choose);
  // Here the third register chooses between the first two, hence the changed order of arguments.
  round(1, 1, 5, [](uint32_t x, uint32_t y, uint32_t z) { return Choose(z, x, y); });
  round(2, 5, 3, [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; });
  round(3, 0, 7, [](uint32_t x, uint32_t y, uint32_t z) { return y ^ (x | ~z); });
  r.AddTo(state);
}

}  // namespace

THash_MD4::THash_MD4() : TWordHash(kStart, std::endian::little, CompressMd4) {}
THash_MD5::THash_MD5() : TWordHash(kStart, std::endian::little, CompressMd5) {}

}  // namespace kelvorn
