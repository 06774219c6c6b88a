// Small calculations with whole numbers.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace kelvorn {

// Exact up to 22, and infinite beyond 308.
constexpr double TenToPower(uint32_t n) {
  double power = 1;
  for (uint32_t i = 0; i < n % 18; ++i) power *= 10;
  double eighteens = 1;
  for (uint32_t i = 0; i < n / 18 && i < 18; ++i) eighteens *= 1e18;
  return eighteens * power;
}

// A divisor of n that does not exceed the limit, for cutting n things into equal batches. It is made of the factors
// 7, 5, 3 and 2, the largest first, and so is not always the largest there is.
constexpr int32_t SmallPrimeDivisorUpTo(int32_t n, int32_t limit) {
  int32_t divisor = 1;
  for (const int32_t factor : {7, 5, 3, 2})
    for (; n % factor == 0 && divisor <= limit / factor; n /= factor) divisor *= factor;
  return divisor;
}

}  // namespace kelvorn
