#include "Crypto/Authenticators.h"

#include <algorithm>

namespace kelvorn {
namespace {

using TWide = unsigned __int128;

// Elements of GCM's field have their lowest coefficient in the highest bit, so that a shift to the right multiplies
// by x.
constexpr TWide TimesX(TWide element) {
  return element >> 1 ^ (element & 1 ? TWide{0xe1} << 120 : 0);
}

// A multiplication by x^4 shifts four bits out. This is what they add to the rest.
constexpr auto kShiftedOut = [] {
  std::array<TWide, 16> table{};
  for (TWide bits = 0; bits < 16; ++bits) table[bits] = TimesX(TimesX(TimesX(TimesX(bits))));
  return table;
}();

}  // namespace

void TPolynomialHash::Update(TByteView data) {
  for (; data.size() >= kBlockSize; data = data.subspan(kBlockSize)) AddBlock(data.data());
  if (data.empty()) return;
  uint8_t last[kBlockSize] = {};
  std::copy(data.begin(), data.end(), last);
  AddBlock(last);
}

TGHash::TGHash(const uint8_t* point) {
  TElement multiple = TElement{LoadBigEndian<uint64_t>(point)} << 64 | LoadBigEndian<uint64_t>(point + 8);
  for (int power = 8; power > 0; power /= 2, multiple = TimesX(multiple))
    for (int i = 0; i < 16; ++i)
      if (i & power) multiples_[i] ^= multiple;
}

void TGHash::AddBlock(const uint8_t* block) {
  const TElement sum = value_ ^ (TElement{LoadBigEndian<uint64_t>(block)} << 64 | LoadBigEndian<uint64_t>(block + 8));
  value_ = 0;
  for (int shift = 0; shift < 128; shift += 4)
    value_ = value_ >> 4 ^ kShiftedOut[value_ & 15] ^ multiples_[sum >> shift & 15];
}

void TGHash::GetValue(uint8_t* value) const {
  StoreBigEndian<uint64_t>(value, static_cast<uint64_t>(value_ >> 64));
  StoreBigEndian<uint64_t>(value + 8, static_cast<uint64_t>(value_));
}

TPoly1305::TPoly1305(const uint8_t* key)
    : key_{{Load<uint64_t>(key) & 0x0ffffffc0fffffff, Load<uint64_t>(key + 8) & 0x0ffffffc0ffffffc,
            Load<uint64_t>(key + 16), Load<uint64_t>(key + 24)}} {}

// value = (value + 2^128 + block) * point modulo 2^130 - 5. The value is kept below 2^131 only.
void TPoly1305::AddBlock(const uint8_t* block) {
  TWide sum = TWide{value_[0]} + Load<uint64_t>(block);
  const uint64_t h0 = static_cast<uint64_t>(sum);
  sum = TWide{value_[1]} + Load<uint64_t>(block + 8) + (sum >> 64);
  const uint64_t h1 = static_cast<uint64_t>(sum);
  const uint64_t h2 = value_[2] + 1 + static_cast<uint64_t>(sum >> 64);

  // The lowest two bits of the point's upper half are zero, so that 2^128 times it is a whole multiple of 2^130,
  // or 5.
  const uint64_t r0 = key_[0], r1 = key_[1];
  const uint64_t r1Reduced = r1 + r1 / 4;
  const TWide low = TWide{h0} * r0 + TWide{h1} * r1Reduced;
  const TWide middle = TWide{h0} * r1 + TWide{h1} * r0 + h2 * r1Reduced + (low >> 64);
  const uint64_t high = h2 * r0 + static_cast<uint64_t>(middle >> 64);

  // What lies above 2^130 comes back five times: once shifted by two bits and once as it is.
  sum = TWide{static_cast<uint64_t>(low)} + high / 4 + (high & ~uint64_t{3});
  value_[0] = static_cast<uint64_t>(sum);
  sum = TWide{static_cast<uint64_t>(middle)} + (sum >> 64);
  value_[1] = static_cast<uint64_t>(sum);
  value_[2] = (high & 3) + static_cast<uint64_t>(sum >> 64);
}

void TPoly1305::GetValue(uint8_t* value) const {
  // Adding 5 passes 2^130 exactly when the value is not below the modulus, and leaves the remainder.
  const TWide low = TWide{value_[1]} << 64 | value_[0];
  const TWide plusFive = low + 5;
  const bool isRemainder = (value_[2] + (plusFive < low)) >> 2 != 0;
  const TWide result = (isRemainder ? plusFive : low) + (TWide{key_[3]} << 64 | key_[2]);
  Store<TWide>(value, result);
}

}  // namespace kelvorn
