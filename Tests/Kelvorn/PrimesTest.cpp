/*
 * Compares the primality test and the prime generator with OpenSSL's verdict, and checks the
 * random helpers beneath them for bounds, even spread, repeatability from a seeded source and an
 * error instead of an endless loop when the source is stuck.
 */
#include "Crypto/Primes.h"

#include <gtest/gtest.h>

#include "Crypto/SeededRandom.h"
#include "NumberPeer.h"

using namespace kelvorn;

TEST(Primes, JudgesNumbers) {
  const TBigInteger rfc2409 = [] {
    const TPeerNumber prime;
    // OpenSSL fills the number in place; the comma then returns it converted.
    return BN_get_rfc2409_prime_1024(prime), prime.Value();
  }();
  const struct {
    TBigInteger value;
    bool isPrime;
  } cases[] = {
      {0, false},
      {1, false},
      {-101, true},
      {1999 * 1999, false},
      {2003 * 2003, false},
      {4012013, true},
      // A Carmichael number without a small factor: it passes Fermat's test for every base prime to it.
      {TBigInteger(2221) * 4441 * 6661, false},
      {rfc2409, true},
      {rfc2409 * rfc2409, false},
      {rfc2409 + 2, false},
  };
  for (const auto& c : cases) EXPECT_EQ(IsProbablePrime(c.value, 20), c.isPrime) << c.value.ToString();
  for (int i = 0; i < 3000; ++i)
    EXPECT_EQ(IsProbablePrime(i, 5), BN_check_prime(TPeerNumber(i), PeerContext(), nullptr) == 1) << i;
}

TEST(Primes, MakesPrimesOfEverySize) {
  for (const size_t bits : {2, 3, 16, 31, 64, 65, 256}) {
    const TBigInteger prime = GenPseudoPrime(bits, 20);
    EXPECT_EQ(prime.BitCount(), bits);
    EXPECT_EQ(BN_check_prime(TPeerNumber(prime), PeerContext(), nullptr), 1) << prime.ToString();
  }
  EXPECT_EQ(ErrorOf([] { GenPseudoPrime(1, 20); }), seInvalidInputArgs);
}

TEST(Primes, RandomValuesAreWithinBoundsAndEven) {
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(GenRandomBits(33).BitCount(), 33u);
    // Both top bits are set, so the product of two such 64-bit numbers has the full 128 bits.
    EXPECT_EQ(GenRandomBits(64) >> 62, TBigInteger(3));
  }
  int counts[5] = {};
  // Zero is never drawn, so 8000 draws spread over four values, about 2000 each. The deviation is
  // near 39, which puts a miss by 300 out of reach of chance.
  for (int i = 0; i < 8000; ++i) ++counts[RandomBelow(5).GetBytes()[0]];
  EXPECT_EQ(counts[0], 0);
  for (int value = 1; value < 5; ++value) EXPECT_NEAR(counts[value], 2000, 300) << value;
}

TEST(Primes, AreDrawnFromTheGivenSource) {
  TKvRandomLFSR random;
  random.Randomize(AsBytes("seed"));
  const TBigInteger first = GenPseudoPrime(96, 20, &random);
  EXPECT_NE(GenPseudoPrime(96, 20, &random), first);
  random.Randomize(AsBytes("seed"));
  EXPECT_EQ(GenPseudoPrime(96, 20, &random), first);
}

TEST(Primes, GiveUpWhereNothingCanFit) {
  struct TStuck : IKvRandom {
    void Randomize(TByteView seed) override { Byte = seed[0]; }
    void Random(std::span<uint8_t> buffer) override { std::ranges::fill(buffer, Byte); }
    uint8_t Byte = 0;
  } stuck;
  for (const uint8_t byte : {0x00, 0xFF}) {
    stuck.Randomize({&byte, 1});
    // All zeros give the excluded 0 and all ones lie above 999, so every draw is rejected.
    EXPECT_EQ(ErrorOf([&] { RandomBelow(1000, &stuck); }), seInternalError);
    // Both are multiples of 3, and the source never offers another candidate.
    EXPECT_EQ(ErrorOf([&] { GenPseudoPrime(10, 20, &stuck); }), seInternalError);  // 513 and 1023
  }
  EXPECT_EQ(ErrorOf([] { RandomBelow(1); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { GenRandomBits(0); }), seInvalidInputArgs);
}
