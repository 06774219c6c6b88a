// Numbers modulo 2^255 - 19, without a branch or an address that depends on their values.
#pragma once

#include <array>
#include <cstdint>

namespace kelvorn {

// Five limbs of 51 bits. A product has limbs below 2^52; sums and differences are left uncarried, which leaves room
// for two of them in a row before the next product.
class TField25519 {
 public:
  constexpr TField25519(uint64_t small = 0) : limbs_{small} {}
  constexpr TField25519(uint64_t l0, uint64_t l1, uint64_t l2, uint64_t l3, uint64_t l4)
      : limbs_{l0, l1, l2, l3, l4} {}

  // Little-endian. The highest bit is ignored, and values from 2^255 - 19 on are taken modulo.
  explicit TField25519(const std::array<uint8_t, 32>& bytes);
  std::array<uint8_t, 32> GetBytes() const;

  friend TField25519 operator+(const TField25519& a, const TField25519& b);
  friend TField25519 operator-(const TField25519& a, const TField25519& b);
  friend TField25519 operator*(const TField25519& a, const TField25519& b);
  friend bool operator==(const TField25519& a, const TField25519& b) { return a.GetBytes() == b.GetBytes(); }

  // Zero for zero.
  TField25519 Inverse() const;
  // The power (p - 5) / 8, from which square roots follow.
  TField25519 RootPower() const;

  // Both do nothing when `mask` is zero, and their work when it is all ones.
  void Replace(const TField25519& other, uint64_t mask);
  static void Swap(TField25519& a, TField25519& b, uint64_t mask);

 private:
  TField25519 Squared(int times) const;
  TField25519 PowerOfOnes() const;

  std::array<uint64_t, 5> limbs_;
};

}  // namespace kelvorn
