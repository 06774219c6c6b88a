#include "Data/Numeric.h"

#include <algorithm>
#include <charconv>

#include "Base/Bytes.h"
#include "Base/Errors.h"

namespace rynx {
namespace {

constexpr uint64_t kChunk = 10'000'000'000'000'000'000u;  // the largest power of ten in 64 bits
constexpr int kChunkDigits = 19;
constexpr int kMaxDigits = 39;  // of 2 to the 128

// Gathers decimal digits: 64-bit steps, a wide multiplication only for each 19 digits.
class TAccumulator {
 public:
  void Add(unsigned digit) {
    low_ = low_ * 10 + digit;
    power_ *= 10;
    if (power_ == kChunk) Flush();
  }
  // False when the digits so far do not fit.
  bool Finish(TMagnitude& magnitude) {
    Flush();
    magnitude = high_;
    return !overflow_;
  }

 private:
  void Flush() {
    if (high_ == 0) {
      high_ = low_;
    } else {
      overflow_ |= __builtin_mul_overflow(high_, TMagnitude{power_}, &high_);
      overflow_ |= __builtin_add_overflow(high_, TMagnitude{low_}, &high_);
    }
    low_ = 0;
    power_ = 1;
  }

  TMagnitude high_ = 0;
  uint64_t low_ = 0;
  uint64_t power_ = 1;
  bool overflow_ = false;
};

// Writes the digits and answers their end.
char* WriteMagnitude(TMagnitude magnitude, char* to) {
  if (magnitude < kChunk) return std::to_chars(to, to + kChunkDigits + 1, static_cast<uint64_t>(magnitude)).ptr;
  to = WriteMagnitude(magnitude / kChunk, to);
  auto rest = static_cast<uint64_t>(magnitude % kChunk);
  for (int i = kChunkDigits; i-- > 0; rest /= 10) to[i] = static_cast<char>('0' + rest % 10);
  return to + kChunkDigits;
}

}  // namespace

TMagnitude TNumeric::Magnitude() const {
  return kelvorn::Load<TMagnitude>(Value);
}

void TNumeric::SetMagnitude(TMagnitude magnitude) {
  kelvorn::Store<TMagnitude>(Value, magnitude);
}

TConvertStatus NumericParseText(std::string_view text, int precision, int scale, TNumeric& value) {
  const char *at = text.data(), *end = at + text.size();
  while (at != end && *at == ' ') ++at;
  const bool negative = at != end && *at == '-';
  if (at != end && (*at == '-' || *at == '+')) ++at;
  while (at != end && *at == '0') ++at;

  TAccumulator digits;
  TConvertStatus status = csSuccess;
  int count = 0, decimals = 0;
  bool point = false;
  for (; at != end; ++at) {
    if ((*at == '.' || *at == ',') && !point) {
      point = true;
      if (++at == end) return csInvalidNumericValue;
    }
    const auto digit = static_cast<unsigned char>(*at - '0');
    if (digit > 9) return csInvalidNumericValue;
    if (point && decimals >= scale) {
      status = csFractionTruncated;
      continue;
    }
    ++count;
    decimals += point;
    digits.Add(digit);
  }
  if (count + scale - decimals > precision) return csValueOutOfRange;
  for (; decimals < scale; ++decimals) digits.Add(0);

  TMagnitude magnitude;
  if (!digits.Finish(magnitude)) return csValueOutOfRange;
  for (int i = scale; i < 0 && magnitude != 0; ++i, magnitude /= 10)
    if (magnitude % 10 != 0) status = csFractionTruncated;

  value.Precision = static_cast<uint8_t>(precision);
  value.Scale = static_cast<int8_t>(scale);
  value.Sign = !negative;
  value.SetMagnitude(magnitude);
  return status;
}

std::string NumericToString(const TNumeric& value) {
  const TMagnitude magnitude = value.Magnitude();
  char digits[kMaxDigits];
  const int count = static_cast<int>(WriteMagnitude(magnitude, digits) - digits);
  const int whole = count - value.Scale;

  std::string text;
  if (magnitude != 0 && value.IsNegative()) text += '-';
  if (value.Scale <= 0) {
    text.append(digits, count);
    if (magnitude != 0) text.append(-value.Scale, '0');
  } else if (whole > 0) {
    text.append(digits, whole);
    text += '.';
    text.append(digits + whole, value.Scale);
  } else {
    text += "0.";
    text.append(-whole, '0');
    text.append(digits, count);
  }
  return text;
}

TBcd NumericToBcd(const TNumeric& value) {
  if (value.Magnitude() == 0) return kZeroBcd;
  auto decimal = TextToBcd(NumericToString(value));
  if (!decimal) throw kelvorn::Exception("Numeric overflow");
  const int scale = std::clamp<int>(value.Scale, 0, TBcd::kMaxDigits - 1);
  const int wholeDigits = decimal->Precision - decimal->Scale() - (decimal->Digit(0) == 0);
  BcdRescale(*decimal, *decimal, std::clamp<int>(value.Precision, wholeDigits + scale, TBcd::kMaxDigits), scale);
  return *decimal;
}

TNumeric BcdToNumeric(const TBcd& value) {
  const auto magnitude = BcdMagnitude(value);
  if (!magnitude) throw kelvorn::Exception("Numeric overflow");
  TNumeric numeric{value.Precision, static_cast<int8_t>(value.Scale()), !value.IsNegative()};
  numeric.SetMagnitude(*magnitude);
  return numeric;
}

}  // namespace rynx
