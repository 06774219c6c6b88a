#include "Crypto/Primes.h"

#include <algorithm>
#include <array>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

constexpr bool IsSmallPrime(uint32_t value) {
  for (uint32_t divisor = 2; divisor * divisor <= value; ++divisor)
    if (value % divisor == 0) return false;
  return value > 1;
}

// The primes below 2000.
constexpr auto kSmallPrimes = [] {
  std::array<uint32_t, 303> primes{};
  size_t count = 0;
  for (uint32_t value = 2; value < 2000; ++value)
    if (IsSmallPrime(value)) primes[count++] = value;
  return primes;
}();
static_assert(kSmallPrimes.back() == 1999);

TBigInteger RandomBits(size_t bits, IKvRandom* random) {
  TBigInteger::TWords words((bits + 63) / 64);
  TKvRandom::Random({reinterpret_cast<uint8_t*>(words.data()), words.size() * sizeof(uint64_t)}, random);
  if (bits % 64 != 0) words.back() >>= 64 - bits % 64;
  return TBigInteger(std::move(words));
}

// One Miller-Rabin test of an odd n with a random base.
bool PassesMillerRabin(const TBigInteger& n) {
  const TBigInteger last = n - 1;
  size_t twos = 1;
  while (!last.GetBit(twos)) ++twos;

  const TBigInteger base = RandomBelow(n - 2) + 1;
  TBigInteger power = base.ModPow(last >> twos, n);
  if (power == 1 || power == last) return true;
  while (--twos > 0) {
    power = (power * power).Mod(n);
    if (power == last) return true;
  }
  return false;
}

}  // namespace

TBigInteger RandomBelow(const TBigInteger& limit, IKvRandom* random) {
  if (limit < 2) throw EKvError(seInvalidInputArgs);
  // At least one draw in four fits: a sound source misses all of these with a probability below 2^-200.
  constexpr int kDraws = 512;
  for (int draw = 0; draw < kDraws; ++draw) {
    TBigInteger value = RandomBits(limit.BitCount(), random);
    if (!value.IsZero() && value < limit) return value;
  }
  throw EKvError(seInternalError);
}

TBigInteger GenRandomBits(size_t bits, IKvRandom* random) {
  if (bits == 0) throw EKvError(seInvalidInputArgs);
  TBigInteger value = RandomBits(bits, random);
  value.SetBit(bits - 1);
  if (bits % 32 == 0) value.SetBit(bits - 2);
  return value;
}

bool IsProbablePrime(const TBigInteger& value, int rounds) {
  const TBigInteger n = value.Abs();
  if (n < 2) return false;
  for (const uint32_t prime : kSmallPrimes) {
    if (n < prime * prime) return true;
    if (n.Mod(prime).IsZero()) return false;
  }
  for (int i = 0; i < rounds; ++i)
    if (!PassesMillerRabin(n)) return false;
  return true;
}

TBigInteger GenPseudoPrime(size_t bits, int rounds, IKvRandom* random) {
  if (bits < 2) throw EKvError(seInvalidInputArgs);
  // More than two in `bits` candidates are prime: a sound source misses all of them with a probability below 2^-100.
  for (size_t draw = 0; draw < 40 * bits; ++draw) {
    TBigInteger candidate = GenRandomBits(bits, random);
    candidate.SetBit(0);
    if (IsProbablePrime(candidate, rounds)) return candidate;
  }
  throw EKvError(seInternalError);
}

}  // namespace kelvorn
