#include "Columns/MyRowReader.h"

#include <charconv>
#include <limits>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Data/DateTimeText.h"

namespace rynx {

using kelvorn::IsDigit;

namespace {

// Reads the numbers of a text one after the other, whatever divides them.
class TNumberReader {
 public:
  explicit TNumberReader(std::string_view text) : next_(text.data()), end_(next_ + text.size()) {}

  // The next number, of at most so many digits; at the end the one that stands for a missing number.
  uint16_t Next(int maxDigits, uint16_t missing = 0) {
    while (next_ != end_ && !IsDigit(*next_)) ++next_;
    if (next_ == end_) return missing;
    unsigned number = 0;
    for (; next_ != end_ && IsDigit(*next_) && maxDigits > 0; ++next_, --maxDigits)
      number = number * 10 + static_cast<unsigned>(*next_ - '0');
    return static_cast<uint16_t>(number);
  }

  // The digits after a point as nanoseconds.
  uint32_t Fraction() {
    if (next_ == end_ || *next_ != '.') return 0;
    uint32_t fraction = 0;
    uint32_t unit = 100'000'000;
    for (++next_; next_ != end_ && IsDigit(*next_); ++next_, unit /= 10)
      fraction += unit * static_cast<uint32_t>(*next_ - '0');
    return fraction;
  }

 private:
  const char* next_;
  const char* end_;
};

template <class T>
T ReadNumber(std::string_view value) {
  T number = 0;
  const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
  // Old servers round the largest doubles up, beyond the range; and a double may be read as a float.
  if (error == std::errc::result_out_of_range) {
    if (value.find("e-") != value.npos) return 0;
    constexpr T kInfinity = std::numeric_limits<T>::infinity();
    return value.starts_with('-') ? -kInfinity : kInfinity;
  }
  if (error != std::errc() || end != value.data() + value.size())
    throw kelvorn::Exception(kelvorn::Format("'%s' is not a valid floating point value", value));
  return number;
}

}  // namespace

int64_t ReadInteger(std::string_view value) {
  const bool negative = !value.empty() && value.front() == '-';
  uint64_t magnitude = 0;
  for (const char c : value.substr(negative)) magnitude = magnitude * 10 + static_cast<uint64_t>(c - '0');
  return static_cast<int64_t>(negative ? 0 - magnitude : magnitude);
}

int64_t ReadBits(std::string_view value) {
  uint64_t bits = 0;
  for (const char c : value) bits = bits << 8 | static_cast<uint8_t>(c);
  return static_cast<int64_t>(bits);
}

double ReadFloat(std::string_view value) {
  return ReadNumber<double>(value);
}
float ReadSingle(std::string_view value) {
  return ReadNumber<float>(value);
}

TSQLTimeStamp ReadTimeStamp(std::string_view value) {
  TNumberReader reader(value);
  const bool hasSeparators = value.size() > 4 && value[4] == '-';
  const bool hasCentury = hasSeparators || value.size() == 8 || value.size() >= 14;
  const int year = reader.Next(hasCentury ? 4 : 2);
  TSQLTimeStamp result{};
  result.Year = static_cast<int16_t>(hasCentury ? year : FullYear(year));
  for (uint16_t* part : {&result.Month, &result.Day}) *part = reader.Next(2, 1);
  for (uint16_t* part : {&result.Hour, &result.Minute, &result.Second}) *part = reader.Next(2);
  result.Fractions = reader.Fraction();
  return result;
}

TODBCDate ReadDate(std::string_view value) {
  return ReadTimeStamp(value).Date();
}

TSQLTimeStamp ReadTimeWithFraction(std::string_view value) {
  TNumberReader reader(value);
  TSQLTimeStamp result{};
  result.Hour = reader.Next(4);
  result.Minute = reader.Next(2);
  result.Second = reader.Next(2);
  result.Fractions = reader.Fraction();
  return result;
}

TODBCTime ReadTime(std::string_view value) {
  return ReadTimeWithFraction(value).Time();
}

}  // namespace rynx
