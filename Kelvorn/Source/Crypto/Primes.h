// Random integers and primes, from the operating system's bytes unless another source is given. A source whose bytes
// never lead to a fitting number fails with seInternalError.
#pragma once

#include "Crypto/BigInteger.h"
#include "Crypto/Random.h"

namespace kelvorn {

// Evenly distributed over 1 to limit - 1; the limit is at least 2.
TBigInteger RandomBelow(const TBigInteger& limit, IKvRandom* random = nullptr);

// A value of exactly `bits` bits, one or more. Where they fill whole 32-bit words its top two bits are set, so that
// the product of two such values has all of its bits.
TBigInteger GenRandomBits(size_t bits, IKvRandom* random = nullptr);

// Divides |value| by the small primes, then runs `rounds` Miller-Rabin tests. Each lets a composite number through
// with a probability below 1/4; values below four million are judged exactly.
bool IsProbablePrime(const TBigInteger& value, int rounds);

// A prime made by GenRandomBits, of 2 bits or more.
TBigInteger GenPseudoPrime(size_t bits, int rounds, IKvRandom* random = nullptr);

}  // namespace kelvorn
