/*
 * Rebuilds the Diffie-Hellman primes from their definition: without the fixed ones at both ends
 * and the constant c, each must leave leading bits of pi. The largest group supplies the digits
 * for all others.
 */
#include "Crypto/DHGroups.h"

#include <gtest/gtest.h>

using namespace kelvorn;

// RFC 2409 and RFC 3526 define each prime as 2^n - 2^(n-64) - 1 + 2^64 * ([2^(n-130) * pi] + c).
TEST(DHGroups, FollowFromPi) {
  const struct {
    const TBigInteger& prime;
    size_t bits;
    int c;
  } groups[] = {
      {DHPrime1024(), 1024, 129093},  {DHPrime1536(), 1536, 741804}, {DHPrime2048(), 2048, 124476},
      {DHPrime3072(), 3072, 1690314}, {DHPrime4096(), 4096, 240904}, {DHPrime6144(), 6144, 929484},
      {DHPrime8192(), 8192, 4743158},
  };
  const auto pi = [](const auto& group) {
    const TBigInteger one = 1;
    const TBigInteger frame = (one << group.bits) - (one << (group.bits - 64)) - one;
    return ((group.prime - frame) >> 64) - TBigInteger(group.c);
  };
  const TBigInteger digits = pi(groups[6]);
  // This leaves [2^96 * pi], the 3 and 24 hexadecimal digits after it.
  EXPECT_EQ((digits >> (8192 - 130 - 96)).ToString(16), "3243F6A8885A308D313198A2E");
  for (const auto& group : groups) {
    EXPECT_EQ(group.prime.BitCount(), group.bits);
    EXPECT_EQ(pi(group), digits >> (8192 - group.bits)) << group.bits;
  }
}
