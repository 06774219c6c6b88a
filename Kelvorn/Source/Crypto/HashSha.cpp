// The Secure Hash Standard, FIPS 180-4.
#include "Crypto/Hash.h"

namespace kelvorn {
namespace {

template <class TWord>
using TState = std::array<TWord, 8>;

// SHA-1 has five words of state. The other three stay zero, and CompressSha1 never touches them.
constexpr TState<uint32_t> kStart1 = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
constexpr TState<uint64_t> kStart512 = {
    0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
    0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179,
};
constexpr TState<uint64_t> kStart384 = {
    0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
    0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4,
};
constexpr TState<uint64_t> kStart512_256 = {
    0x22312194fc2bf72c, 0x9f555fa3c84c64c2, 0x2393b86b6f53b151, 0x963877195940eabd,
    0x96283ee2a88effe3, 0xbe5e1e2553863992, 0x2b0199fc2c85b8aa, 0x0eb72ddc81c52ca2,
};

// The 32-bit functions start from halves of the same square roots.
constexpr TState<uint32_t> Halves(const TState<uint64_t>& words, int shift) {
  TState<uint32_t> halves{};
  // The cast keeps the low 32 bits of what the shift leaves. A shift of 32 turns
  // 0x6a09e667f3bcc908 into 0x6a09e667, the first word of SHA-256; a shift of 0 turns
  // 0xcbbb9d5dc1059ed8 into 0xc1059ed8, the first word of SHA-224.
  for (size_t i = 0; i < words.size(); ++i) halves[i] = static_cast<uint32_t>(words[i] >> shift);
  return halves;
}
constexpr TState<uint32_t> kStart256 = Halves(kStart512, 32);
constexpr TState<uint32_t> kStart224 = Halves(kStart384, 0);

// The 32-bit functions use the upper halves of the first 64.
constexpr uint64_t kRoundConstants[80] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc, 0x3956c25bf348b538,
    0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118, 0xd807aa98a3030242, 0x12835b0145706fbe,
    0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2, 0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235,
    0xc19bf174cf692694, 0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5, 0x983e5152ee66dfab,
    0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4, 0xc6e00bf33da88fc2, 0xd5a79147930aa725,
    0x06ca6351e003826f, 0x142929670a0e6e70, 0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed,
    0x53380d139d95b3df, 0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30, 0xd192e819d6ef5218,
    0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8, 0x19a4c116b8d2d0c8, 0x1e376c085141ab53,
    0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8, 0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373,
    0x682e6ff3d6b2b8a3, 0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b, 0xca273eceea26619c,
    0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178, 0x06f067aa72176fba, 0x0a637dc5a2c898a6,
    0x113f9804bef90dae, 0x1b710b35131c471b, 0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc,
    0x431d67c49c100d4c, 0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817,
};

// Adds one 64-byte block to the state: the block's 16 words are stretched to 80, one for each
// step, and four groups of 20 steps stir them into copies of the state words.
void CompressSha1(TState<uint32_t>& state, const uint8_t* block) {
  uint32_t w[80];
  // The standard reads message words with the high byte first, whatever the byte order of the
  // host.
  for (int i = 0; i < 16; ++i) w[i] = LoadBigEndian<uint32_t>(block + 4 * i);
  // Each new word depends on four earlier ones, so the loop has to run upwards. The rotation by
  // one bit is what sets SHA-1 apart from its predecessor SHA-0.
  for (int i = 16; i < 80; ++i) w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);

  uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
  const auto rounds = [&](int first, uint32_t constant, auto mix) {
    for (int i = first; i < first + 20; ++i) {
      // Has to be computed before the registers move, as it needs the old values of all five.
      const uint32_t next = std::rotl(a, 5) + mix(b, c, d) + e + constant + w[i];
      e = d;
      d = c;
      c = std::rotl(b, 30);
      b = a;
      a = next;
    }
  };
  // Bits of y where x has ones, bits of z where it has zeros.
  const auto choose = [](uint32_t x, uint32_t y, uint32_t z) { return z ^ (x & (y ^ z)); };
  const auto parity = [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; };
  // A bit is set where at least two of the three inputs have it: 1100, 1010 and 0110 give 1110.
  const auto majority = [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (z & (x | y)); };
  rounds(0, 0x5a827999, choose);
  rounds(20, 0x6ed9eba1, parity);
  rounds(40, 0x8f1bbcdc, majority);
  rounds(60, 0xca62c1d6, parity);

  // Adding to the state from before the block keeps the steps from simply being run backwards.
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
  state[4] += e;
}

// What the two word sizes of SHA-2 do differently.
template <class TWord>
struct TSha2;

// SHA-224 and SHA-256: 64 rounds over 64-byte blocks. The Sum functions stir the registers and the
// Spread functions stretch the message; the latter end in a shift instead of a third rotation, so
// bits drop out there.
template <>
struct TSha2<uint32_t> {
  static constexpr int kRounds = 64;
  // The upper half of the shared table's entry: Constant(0) is 0x428a2f98.
  static uint32_t Constant(int i) { return static_cast<uint32_t>(kRoundConstants[i] >> 32); }
  static uint32_t Sum0(uint32_t x) { return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22); }
  static uint32_t Sum1(uint32_t x) { return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25); }
  static uint32_t Spread0(uint32_t x) { return std::rotr(x, 7) ^ std::rotr(x, 18) ^ (x >> 3); }
  static uint32_t Spread1(uint32_t x) { return std::rotr(x, 17) ^ std::rotr(x, 19) ^ (x >> 10); }
};

// SHA-384, SHA-512 and SHA-512/256: 80 rounds over 128-byte blocks, with the whole 64-bit
// constants and other distances.
template <>
struct TSha2<uint64_t> {
  static constexpr int kRounds = 80;
  static uint64_t Constant(int i) { return kRoundConstants[i]; }
  static uint64_t Sum0(uint64_t x) { return std::rotr(x, 28) ^ std::rotr(x, 34) ^ std::rotr(x, 39); }
  static uint64_t Sum1(uint64_t x) { return std::rotr(x, 14) ^ std::rotr(x, 18) ^ std::rotr(x, 41); }
  static uint64_t Spread0(uint64_t x) { return std::rotr(x, 1) ^ std::rotr(x, 8) ^ (x >> 7); }
  static uint64_t Spread1(uint64_t x) { return std::rotr(x, 19) ^ std::rotr(x, 61) ^ (x >> 6); }
};

template <class TWord>
void CompressSha2(TState<TWord>& state, const uint8_t* block) {
  using F = TSha2<TWord>;
  // Holds the whole schedule, one word for each round: 256 bytes of stack for the 32-bit functions
  // and 640 for the 64-bit ones.
  TWord w[F::kRounds];
  for (int i = 0; i < 16; ++i) w[i] = LoadBigEndian<TWord>(block + sizeof(TWord) * i);
  // Reaches back 2 to 16 words, so the first computed word, w[16], uses w[0], w[1], w[9] and
  // w[14]. Unsigned sums wrap at the word size, as the standard asks.
  for (int i = 16; i < F::kRounds; ++i) w[i] = w[i - 16] + F::Spread0(w[i - 15]) + w[i - 7] + F::Spread1(w[i - 2]);

  // The names are bound to a copy, so state keeps its old value until the final addition.
  auto [a, b, c, d, e, f, g, h] = state;
  for (int i = 0; i < F::kRounds; ++i) {
    const TWord chosen = g ^ (e & (f ^ g));
    // Taken from a, b and c before they move on below.
    const TWord majority = (a & b) | (c & (a | b));
    const TWord sum = h + F::Sum1(e) + chosen + F::Constant(i) + w[i];
    h = g;
    g = f;
    f = e;
    // d still holds its old value here, as it is replaced only on the next line. Moving this line
    // down would add the wrong register.
    e = d + sum;
    d = c;
    c = b;
    b = a;
    // b already holds the old a by now, so Sum0(b) is the Sum0 of a that the standard names.
    a = sum + F::Sum0(b) + majority;
  }
  const TState<TWord> added = {a, b, c, d, e, f, g, h};
  for (size_t i = 0; i < state.size(); ++i) state[i] += added[i];
}

}  // namespace

THash_SHA1::THash_SHA1() : TWordHash(kStart1, std::endian::big, CompressSha1) {}
// Differs from SHA-256 in its start values, not in its compression, so the two digests of a
// message are unrelated rather than one being a cut of the other.
THash_SHA2_224::THash_SHA2_224() : TWordHash(kStart224, std::endian::big, CompressSha2<uint32_t>) {}
THash_SHA2_256::THash_SHA2_256() : TWordHash(kStart256, std::endian::big, CompressSha2<uint32_t>) {}
THash_SHA2_384::THash_SHA2_384() : TWordHash(kStart384, std::endian::big, CompressSha2<uint64_t>) {}
THash_SHA2_512::THash_SHA2_512() : TWordHash(kStart512, std::endian::big, CompressSha2<uint64_t>) {}
// Runs the 64-bit compression from start values of its own, which is why its result is not the
// first half of a SHA-512 digest.
THash_SHA2_512_256::THash_SHA2_512_256() : TWordHash(kStart512_256, std::endian::big, CompressSha2<uint64_t>) {}

}  // namespace kelvorn
