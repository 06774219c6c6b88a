/*
 * Arithmetic modulo 2^255 - 19 in five limbs, where whatever passes 2^255 comes back multiplied by
 * 19. Sums and differences skip the carrying, products carry enough for the next step, and only
 * GetBytes reduces fully. Inverses and root powers are fixed chains of squarings and products, so
 * their course does not depend on the number.
 */
#include "Crypto/Field25519.h"

#include "Base/Bytes.h"

namespace kelvorn {
namespace {

using TWide = unsigned __int128;

constexpr uint64_t kLimb = (uint64_t{1} << 51) - 1;

}  // namespace

// Limb i starts at bit 51 * i. The second, at bit 51, is read from byte 6, which is bit 48, and
// shifted by 3.
TField25519::TField25519(const std::array<uint8_t, 32>& bytes)
    : limbs_{Load<uint64_t>(&bytes[0]) & kLimb, Load<uint64_t>(&bytes[6]) >> 3 & kLimb,
             Load<uint64_t>(&bytes[12]) >> 6 & kLimb, Load<uint64_t>(&bytes[19]) >> 1 & kLimb,
             Load<uint64_t>(&bytes[24]) >> 12 & kLimb} {}

std::array<uint8_t, 32> TField25519::GetBytes() const {
  auto l = limbs_;
  const auto carry = [&l](uint64_t into) {
    l[0] += into;
    for (int i = 0; i < 4; ++i) {
      l[i + 1] += l[i] >> 51;
      l[i] &= kLimb;
    }
    const uint64_t over = l[4] >> 51;
    l[4] &= kLimb;
    return over;
  };
  l[0] += 19 * carry(0);
  l[0] += 19 * carry(0);
  // Now the value is below 2^255. When it is not below the modulus, adding 19 passes 2^255 and leaves the remainder.
  const auto value = l;
  // A trial run: for the modulus itself, adding 19 gives exactly 2^255, so this is 1. The last
  // carry then repeats the addition and drops the 2^255, which leaves 0.
  const uint64_t isRemainder = carry(19);
  l = value;
  carry(19 * isRemainder);

  std::array<uint8_t, 32> bytes;
  // Each word joins the rest of one limb to the start of the next: 51 + 13 bits, 38 + 26, 25 + 39
  // and 12 + 51.
  Store<uint64_t>(&bytes[0], l[0] | l[1] << 51);
  Store<uint64_t>(&bytes[8], l[1] >> 13 | l[2] << 38);
  Store<uint64_t>(&bytes[16], l[2] >> 26 | l[3] << 25);
  Store<uint64_t>(&bytes[24], l[3] >> 39 | l[4] << 12);
  return bytes;
}

TField25519 operator+(const TField25519& a, const TField25519& b) {
  TField25519 sum;
  for (int i = 0; i < 5; ++i) sum.limbs_[i] = a.limbs_[i] + b.limbs_[i];
  return sum;
}

TField25519 operator-(const TField25519& a, const TField25519& b) {
  // Eight times the modulus keeps every limb positive.
  static constexpr uint64_t kEightfold[5] = {8 * (kLimb - 18), 8 * kLimb, 8 * kLimb, 8 * kLimb, 8 * kLimb};
  TField25519 difference;
  // No limb of b may exceed its counterpart in the constant, about 2^54, or the subtraction wraps
  // around. Products and sums of two products stay below that.
  for (int i = 0; i < 5; ++i) difference.limbs_[i] = a.limbs_[i] + kEightfold[i] - b.limbs_[i];
  return difference;
}

TField25519 operator*(const TField25519& a, const TField25519& b) {
  TWide sums[5] = {};
#pragma GCC unroll 5
  for (int i = 0; i < 5; ++i)
#pragma GCC unroll 5
    for (int j = 0; j < 5; ++j)
      // 2^255 is 19 here.
      sums[(i + j) % 5] += static_cast<TWide>(a.limbs_[i]) * (i + j < 5 ? b.limbs_[j] : 19 * b.limbs_[j]);

  TField25519 product;
  TWide carry = 0;
  for (int i = 0; i < 5; ++i) {
    carry += sums[i];
    product.limbs_[i] = static_cast<uint64_t>(carry) & kLimb;
    carry >>= 51;
  }
  // The carry out of the top limb returns to the lowest one times 19. What then spills into limb 1
  // is not carried on, so that limb may slightly pass 51 bits.
  carry = carry * 19 + product.limbs_[0];
  product.limbs_[0] = static_cast<uint64_t>(carry) & kLimb;
  product.limbs_[1] += static_cast<uint64_t>(carry >> 51);
  return product;
}

TField25519 TField25519::Squared(int times) const {
  TField25519 square = *this;
  while (times-- > 0) square = square * square;
  return square;
}

// The power 2^250 - 1, by doubling the number of ones and adding one more where 250 has a bit.
TField25519 TField25519::PowerOfOnes() const {
  TField25519 power = *this;
  int ones = 1;
  // The top bit of 250 is the initial 1; from there the ones grow 3, 7, 15, 31, 62, 125, 250.
  for (int bit = 6; bit >= 0; --bit) {
    power = power.Squared(ones) * power;
    ones *= 2;
    if (250 >> bit & 1) {
      power = power.Squared(1) * *this;
      ++ones;
    }
  }
  return power;
}

// The modulus less 2 is (2^250 - 1) * 2^5 + 11.
TField25519 TField25519::Inverse() const {
  // The exponents add up: 8 + 2 + 1.
  const TField25519 eleventh = Squared(3) * Squared(1) * *this;
  return PowerOfOnes().Squared(5) * eleventh;
}

// (p - 5) / 8 is 2^252 - 3, or (2^250 - 1) * 4 + 1.
TField25519 TField25519::RootPower() const {
  return PowerOfOnes().Squared(2) * *this;
}

void TField25519::Replace(const TField25519& other, uint64_t mask) {
  for (int i = 0; i < 5; ++i) limbs_[i] ^= mask & (limbs_[i] ^ other.limbs_[i]);
}

void TField25519::Swap(TField25519& a, TField25519& b, uint64_t mask) {
  // The first Replace may overwrite a, so b needs the copy.
  const TField25519 kept = a;
  a.Replace(b, mask);
  b.Replace(kept, mask);
}

}  // namespace kelvorn
