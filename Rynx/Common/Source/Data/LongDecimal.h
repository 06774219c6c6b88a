// Decimals of any length, for texts that have more digits than a TBcd.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>

namespace rynx {

class TLongDecimal {
 public:
  // [sign] digits [. digits] [E exponent], without blanks. A decimal comma is as good as a point.
  static std::optional<TLongDecimal> Read(std::string_view text);

  // Without the zeros that say nothing: 0.050 has no whole digit, two in its fraction, and a span of one.
  int64_t WholeDigits() const;
  int64_t FractionDigits() const;
  int64_t DigitSpan() const { return std::ssize(digits_); }

  // By value: 1.5 equals 15.0E-1.
  std::strong_ordering operator<=>(const TLongDecimal& other) const;

  // Drops what stands further behind the point. Answers whether the value has changed.
  bool CutFraction(int64_t places);
  // Without an exponent: see to it first that the digits are few enough.
  std::string Text() const;

 private:
  void DropLastZeros();

  bool isNegative_ = false;
  std::string digits_;  // from the first that is not zero to the last
  int64_t point_ = 0;   // how many of them stand before it; it may lie outside of them
};

}  // namespace rynx
