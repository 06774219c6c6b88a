// Sets of the values of a small enumeration.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace kelvorn {

// For values from 0 to 31.
template <class TEnum>
class TEnumSet {
 public:
  constexpr TEnumSet() = default;
  constexpr TEnumSet(std::initializer_list<TEnum> values) {
    for (const TEnum value : values) bits_ |= Bit(value);
  }

  constexpr bool Has(TEnum value) const { return bits_ & Bit(value); }
  constexpr TEnumSet With(TEnum value) const {
    TEnumSet set = *this;
    set.bits_ |= Bit(value);
    return set;
  }
  bool operator==(const TEnumSet&) const = default;

 private:
  static constexpr uint32_t Bit(TEnum value) { return uint32_t{1} << static_cast<int>(value); }

  uint32_t bits_ = 0;
};

}  // namespace kelvorn
