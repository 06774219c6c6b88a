#include "Base/Bytes.h"

#include <algorithm>
#include <array>

#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr char kHexDigits[] = "0123456789abcdef";
constexpr std::string_view kBase64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto kBase64Values = [] {
  std::array<int8_t, 256> values{};
  values.fill(-1);
  for (size_t i = 0; i < kBase64Digits.size(); ++i) values[static_cast<uint8_t>(kBase64Digits[i])] = i;
  return values;
}();

// Characters that are no digits count as 0.
uint8_t HexValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : 0;
}

template <class TChar>
size_t ReadHex(std::basic_string_view<TChar> hex, std::span<uint8_t> to) {
  const auto readable = [](TChar c) { return c >= '0' && c <= 'f'; };
  size_t count = 0;
  for (; count < to.size() && hex.size() >= 2 && readable(hex[0]) && readable(hex[1]); hex.remove_prefix(2))
    to[count++] = HexValue(static_cast<char>(hex[0])) << 4 | HexValue(static_cast<char>(hex[1]));
  return count;
}

}  // namespace

std::string BytesToHex(TByteView bytes, char separator) {
  std::string hex;
  hex.reserve(bytes.size() * (separator ? 3 : 2));
  for (const uint8_t byte : bytes) {
    if (separator && !hex.empty()) hex += separator;
    hex += kHexDigits[byte >> 4];
    hex += kHexDigits[byte & 15];
  }
  return hex;
}

TBytes HexToBytes(std::string_view hex) {
  TBytes bytes((hex.size() + 1) / 2);
  const size_t odd = hex.size() % 2;
  if (odd) bytes[0] = HexValue(hex[0]);
  ReadHex(hex.substr(odd), std::span(bytes).subspan(odd));
  return bytes;
}

void BytesToHexA(TByteView bytes, char* to) {
  std::ranges::transform(BytesToHex(bytes), to, AsciiUpper);
}

void BytesToHexW(TByteView bytes, char16_t* to) {
  std::ranges::transform(BytesToHex(bytes), to, AsciiUpper);
}

size_t HexToBytesA(std::string_view hex, std::span<uint8_t> to) {
  return ReadHex(hex, to);
}

size_t HexToBytesW(std::u16string_view hex, std::span<uint8_t> to) {
  return ReadHex(hex, to);
}

std::string Base64Encode(TByteView bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (size_t i = 0; i < bytes.size(); i += 3) {
    const size_t count = std::min<size_t>(3, bytes.size() - i);
    uint32_t group = 0;
    for (size_t k = 0; k < 3; ++k) group = group << 8 | (k < count ? bytes[i + k] : 0);
    for (size_t k = 0; k < 4; ++k) text += k <= count ? kBase64Digits[group >> (18 - 6 * k) & 63] : '=';
  }
  return text;
}

TBytes Base64Decode(std::string_view text) {
  TBytes bytes;
  bytes.reserve(text.size() / 4 * 3 + 2);
  uint32_t bits = 0;
  int pending = 0;
  for (const char c : text) {
    if (c == '=') break;
    const int value = kBase64Values[static_cast<uint8_t>(c)];
    if (value < 0) continue;
    bits = bits << 6 | value;
    pending += 6;
    if (pending < 8) continue;
    pending -= 8;
    bytes.push_back(bits >> pending);
  }
  return bytes;
}

}  // namespace kelvorn
