// Packed decimals as integers of any size.
#pragma once

#include <algorithm>

#include "Crypto/BigInteger.h"
#include "Data/Bcd.h"

namespace rynx {

// The digits as one whole number, sign and point left aside. Up to 38 digits, BcdMagnitude does it without the heap.
inline kelvorn::TBigInteger BcdToBigInteger(const TBcd& value) {
  kelvorn::TBigInteger number;
  for (int i = 0; i < std::min<int>(value.Precision, TBcd::kMaxDigits); ++i) number = number * 10 + value.Digit(i);
  return number;
}

}  // namespace rynx
