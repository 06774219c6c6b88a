#include "Data/NumberText.h"

#include <algorithm>
#include <charconv>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {
namespace {

struct TInteger {
  uint64_t Magnitude = 0;
  bool Negative = false;
  bool Hexadecimal = false;
};

std::optional<TInteger> ReadInteger(std::string_view text) {
  TInteger read;
  read.Negative = text.starts_with('-');
  if (read.Negative || text.starts_with('+')) text.remove_prefix(1);
  const size_t mark = text.size() > 1 && text[0] == '0';
  read.Hexadecimal = mark < text.size() && (text[0] == '$' || kelvorn::AsciiLower(text[mark]) == 'x');
  if (read.Hexadecimal) text.remove_prefix(mark + 1);
  const char* const end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, read.Magnitude, read.Hexadecimal ? 16 : 10);
  if (result.ec != std::errc() || result.ptr != end) return std::nullopt;
  return read;
}

size_t CountDigits(std::string_view text) {
  return std::min(text.find_first_not_of("0123456789"), text.size());
}

}  // namespace

std::optional<int64_t> TextToInt64(std::string_view text) {
  const auto read = ReadInteger(text);
  if (!read) return std::nullopt;
  const uint64_t limit = read->Negative ? uint64_t{1} << 63 : INT64_MAX;
  if (!read->Hexadecimal && read->Magnitude > limit) return std::nullopt;
  return static_cast<int64_t>(read->Negative ? 0 - read->Magnitude : read->Magnitude);
}

std::optional<uint64_t> TextToUInt64(std::string_view text) {
  const auto read = ReadInteger(text);
  if (!read || (read->Negative && read->Magnitude != 0)) return std::nullopt;
  return read->Magnitude;
}

uint64_t StringToUInt64(std::string_view text) {
  if (const auto number = TextToUInt64(text.substr(std::min(text.find_first_not_of(' '), text.size()))))
    return *number;
  throw kelvorn::EConvertError(kelvorn::Format("''%s'' is not a valid integer value", text));
}

std::optional<double> TextToDouble(std::string_view text) {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  if (text.empty()) return std::nullopt;

  // std::from_chars knows more forms than we take, so the form is checked here.
  const size_t whole = CountDigits(text);
  size_t end = whole;
  if (end < text.size() && text[end] == '.') end += 1 + CountDigits(text.substr(end + 1));
  std::string_view exponent;
  if (end < text.size()) {
    if (kelvorn::AsciiLower(text[end]) != 'e') return std::nullopt;
    exponent = text.substr(end + 1);
    const size_t sign = exponent.starts_with('-') || exponent.starts_with('+');
    if (sign + CountDigits(exponent.substr(sign)) != exponent.size()) return std::nullopt;
    if (exponent.starts_with('+')) exponent.remove_prefix(1);
  }

  double value = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc::result_out_of_range) {
    // Too large when the first digit stands in front of the point, the exponent counted in.
    int32_t shift = exponent.empty() ? 0 : exponent[0] == '-' ? INT32_MIN : INT32_MAX;
    std::from_chars(exponent.data(), exponent.data() + exponent.size(), shift);
    if (static_cast<int64_t>(whole - text.find_first_of("123456789")) + shift > 0) return std::nullopt;
    value = 0;
  }
  return negative ? -value : value;
}

std::optional<bool> TextToBool(std::string_view text) {
  if (const auto number = TextToDouble(text)) return *number != 0;
  if (kelvorn::EqualsNoCase(text, "True")) return true;
  if (kelvorn::EqualsNoCase(text, "False")) return false;
  return std::nullopt;
}

}  // namespace rynx
