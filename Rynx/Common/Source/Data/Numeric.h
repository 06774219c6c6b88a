// The numeric structure of ODBC: a whole number of up to 128 bits, and where its decimal point stands.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "Data/Bcd.h"
#include "Data/DataTypes.h"

namespace rynx {

struct TNumeric {
  uint8_t Precision = 0;
  int8_t Scale = 0;
  uint8_t Sign = 1;  // 1 is positive, everything else negative; we write 0
  uint8_t Value[16] = {};

  bool IsNegative() const { return Sign != 1; }
  TMagnitude Magnitude() const;
  void SetMagnitude(TMagnitude magnitude);
};
static_assert(sizeof(TNumeric) == 19);

// Reads blanks, a sign, digits with one "." or "," between or before them, into a value of this precision and scale.
// A text without digits is zero. Digits that the scale has no room for (with -3, also hundreds, tens and ones) are
// dropped: csFractionTruncated, the value is good. With csValueOutOfRange (more digits than the precision or 128 bits
// hold) and csInvalidNumericValue it is not.
TConvertStatus NumericParseText(std::string_view text, int precision, int scale, TNumeric& value);

// With exactly as many digits after the point as the scale says: "0.50", "-12", "0.000".
std::string NumericToString(const TNumeric& value);

// With the precision and the scale that it has, but all digits: programs often leave too small a precision. Raises
// "Numeric overflow" when they are more than a TBcd holds.
TBcd NumericToBcd(const TNumeric& value);
// With the precision and the scale that it has. Raises "Numeric overflow" when its digits take more than 128 bits.
TNumeric BcdToNumeric(const TBcd& value);

}  // namespace rynx
