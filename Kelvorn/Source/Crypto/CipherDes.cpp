// DES (FIPS 46-3). Tables count bits from 1 at the top, as the standard does.
#include "Crypto/Ciphers.h"

namespace kelvorn {
namespace {

// The eight boxes: four rows of sixteen digits each.
constexpr uint64_t kBoxes[8][4] = {
    {0xe4d12fb83a6c5907, 0x0f74e2d1a6cb9538, 0x41e8d62bfc973a50, 0xfc8249175b3ea06d},
    {0xf18e6b34972dc05a, 0x3d47f28ec01a69b5, 0x0e7ba4d158c6932f, 0xd8a13f42b67c05e9},
    {0xa09e63f51dc7b428, 0xd709346a285ecbf1, 0xd6498f30b12c5ae7, 0x1ad069874fe3b52c},
    {0x7de3069a1285bc4f, 0xd8b56f03472c1ae9, 0xa690cb7df13e5284, 0x3f06a1d8945bc72e},
    {0x2c417ab6853fd0e9, 0xeb2c47d150fa3986, 0x421bad78f9c5630e, 0xb8c71e2d6f09a453},
    {0xc1af92680d34e75b, 0xaf427c9561de0b38, 0x9ef528c3704a1db6, 0x432c95fabe17608d},
    {0x4b2ef08d3c975a61, 0xd0b7491ae35c2f86, 0x14bdc37eaf680592, 0x6bd814a7950fe23c},
    {0xd2846fb1a93e50c7, 0x1fd8a374c56b0e92, 0x7b419ce206adf358, 0x21e74a8dfc90356b},
};
constexpr uint8_t kPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                      2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
// The key's bits without the parity bits, and those of a round.
constexpr uint8_t kKeyBits[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                  35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                  46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t kRoundBits[48] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                    26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                    51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// Builds the result from the top down: the first entry of `bits` names the bit that ends up
// highest. With a width of 64, the entry 57 is read by a shift of 7.
template <size_t kCount>
constexpr uint64_t Permute(uint64_t value, int width, const uint8_t (&bits)[kCount]) {
  uint64_t permuted = 0;
  for (const int bit : bits) permuted = permuted << 1 | (value >> (width - bit) & 1);
  return permuted;
}

// Each box joined with the permutation that follows it.
constexpr auto kPermutedBoxes = [] {
  std::array<std::array<uint32_t, 64>, 8> boxes{};
  for (int box = 0; box < 8; ++box)
    for (int in = 0; in < 64; ++in) {
      // The outer two of the six bits choose the row and the inner four the column: 37, or 100101
      // in binary, gives row 3 and column 2.
      const int row = (in >> 4 & 2) | (in & 1), column = in >> 1 & 15;
      const uint64_t out = kBoxes[box][row] >> (60 - 4 * column) & 15;
      // The digit goes to the box's own four bits, the topmost for box 0, before the permutation
      // scatters it. No two boxes share a bit afterwards, so Crypt can join the eight results by
      // exclusive or.
      boxes[box][in] = static_cast<uint32_t>(Permute(out << (28 - 4 * box), 32, kPermutation));
    }
  return boxes;
}();

using TRoundKeys = std::array<std::array<uint8_t, 8>, 16>;

void ScheduleKey(const uint8_t* bytes, TRoundKeys& keys) {
  constexpr uint32_t kHalf = (1 << 28) - 1;
  const uint64_t bits = Permute(LoadBigEndian<uint64_t>(bytes), 64, kKeyBits);
  uint32_t c = static_cast<uint32_t>(bits >> 28), d = bits & kHalf;
  const auto turn = [](uint32_t half, int count) { return (half << count | half >> (28 - count)) & kHalf; };

  for (int round = 0; round < 16; ++round) {
    // Four single and twelve double steps turn each half by 28 in all, so it ends where it began.
    const int count = round == 0 || round == 1 || round == 8 || round == 15 ? 1 : 2;
    c = turn(c, count);
    d = turn(d, count);
    const uint64_t roundKey = Permute(uint64_t{c} << 28 | d, 56, kRoundBits);
    // Box 0 takes the highest six of the 48 bits, by a shift of 42, and box 7 the lowest.
    for (int box = 0; box < 8; ++box) keys[round][box] = roundKey >> (42 - 6 * box) & 63;
  }
}

// Exchanges the bits of `b` under the mask with those `shift` places further up in `a`. Five such steps are the
// permutation that a block begins with, and the same steps backwards the one that it ends with.
void SwapBits(uint32_t& a, uint32_t& b, int shift, uint32_t mask) {
  const uint32_t difference = (a >> shift ^ b) & mask;
  b ^= difference;
  a ^= difference << shift;
}

// Decoding is encoding with the rounds' keys in reverse.
void Crypt(uint8_t* block, const TRoundKeys& keys, bool decode) {
  uint32_t left = LoadBigEndian<uint32_t>(block), right = LoadBigEndian<uint32_t>(block + 4);
  SwapBits(left, right, 4, 0x0f0f0f0f);
  SwapBits(left, right, 16, 0x0000ffff);
  SwapBits(right, left, 2, 0x33333333);
  SwapBits(right, left, 8, 0x00ff00ff);
  SwapBits(left, right, 1, 0x55555555);

  for (int round = 0; round < 16; ++round) {
    const auto& roundKey = keys[decode ? 15 - round : round];
    // Each box reads its own four bits of `right` and one neighbour on either side. For box 0 the
    // rotation by 5 brings bit 32 and bits 1 to 5 into the low six places; box 7 wraps round and
    // ends with bit 1.
    uint32_t mixed = 0;
    for (int box = 0; box < 8; ++box)
      mixed ^= kPermutedBoxes[box][(std::rotl(right, 4 * box + 5) & 63) ^ roundKey[box]];
    left ^= mixed;
    std::swap(left, right);
  }
  // Takes back the exchange of the last round. This is what lets the same code decode once the
  // round keys come in reverse.
  std::swap(left, right);

  SwapBits(left, right, 1, 0x55555555);
  SwapBits(right, left, 8, 0x00ff00ff);
  SwapBits(right, left, 2, 0x33333333);
  SwapBits(left, right, 16, 0x0000ffff);
  SwapBits(left, right, 4, 0x0f0f0f0f);
  StoreBigEndian<uint32_t>(block, left);
  StoreBigEndian<uint32_t>(block + 4, right);
}

}  // namespace

TCipher_1DES::TCipher_1DES() : TCipher_1DES({"TCipher_1DES", 8, {64, 64, 0}}) {}
TCipher_3DES::TCipher_3DES() : TCipher_1DES({"TCipher_3DES", 8, {128, 192, 64}}) {}

void TCipher_1DES::InitKey(TByteView key) {
  passes_ = key.size() == 8 ? 1 : 3;
  // The remainder wraps the offset round the key: 16 bytes give the offsets 0, 8 and 0, and 24
  // bytes give 0, 8 and 16.
  for (int i = 0; i < passes_; ++i) ScheduleKey(&key[8 * i % key.size()], keys_[i]);
}

void TCipher_1DES::EncodeBlock(uint8_t* block) {
  // The middle pass decodes. With three equal keys the first two passes cancel, and the result is
  // that of single DES.
  for (int i = 0; i < passes_; ++i) Crypt(block, keys_[i], i == 1);
}

void TCipher_1DES::DecodeBlock(uint8_t* block) {
  // Undoes the passes from last to first, each in the opposite direction, so the middle one
  // encodes.
  for (int i = passes_ - 1; i >= 0; --i) Crypt(block, keys_[i], i != 1);
}

}  // namespace kelvorn
