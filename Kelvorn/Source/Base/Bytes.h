// Raw memory: values at any address, and bytes as text.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace kelvorn {

using TBytes = std::vector<uint8_t>;
using TByteView = std::span<const uint8_t>;

// Reads and writes a value at an address of any alignment, in the machine's (little-endian) order.
template <class T>
T Load(const void* from) {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}
template <class T>
void Store(void* to, const std::type_identity_t<T>& value) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::memcpy(to, &value, sizeof value);
}
static_assert(std::endian::native == std::endian::little, "the wire formats below are read in place");

template <class T>
constexpr T SwapBytes(T value) {
  static_assert(std::is_unsigned_v<T> && (sizeof(T) == 2 || sizeof(T) == 4 || sizeof(T) == 8));
  if constexpr (sizeof(T) == 2) return __builtin_bswap16(value);
  if constexpr (sizeof(T) == 4) return __builtin_bswap32(value);
  if constexpr (sizeof(T) == 8) return __builtin_bswap64(value);
}
// The same for numbers that are written most significant byte first.
template <class T>
T LoadBigEndian(const void* from) {
  return SwapBytes(Load<T>(from));
}
template <class T>
void StoreBigEndian(void* to, const std::type_identity_t<T>& value) {
  Store<T>(to, SwapBytes(value));
}

inline TByteView AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsText(TByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline TBytes ToBytes(TByteView bytes) {
  return {bytes.begin(), bytes.end()};
}

// Two lower-case hexadecimal digits for each byte, with the separator between the pairs when there is one.
std::string BytesToHex(TByteView bytes, char separator = '\0');

// The bytes that hexadecimal text spells. When the number of digits is odd, the first one makes a byte of its own.
// Reading stops at the first character outside the codes of "0" to "f"; the bytes that remain are zero.
TBytes HexToBytes(std::string_view hex);

// The same with buffers of the caller's, in 8-bit and 16-bit characters. They write upper case and no terminator;
// they read pairs only, and answer how many bytes these gave.
void BytesToHexA(TByteView bytes, char* to);
void BytesToHexW(TByteView bytes, char16_t* to);
size_t HexToBytesA(std::string_view hex, std::span<uint8_t> to);
size_t HexToBytesW(std::u16string_view hex, std::span<uint8_t> to);

std::string Base64Encode(TByteView bytes);
// Skips characters outside the alphabet, ends at "=".
TBytes Base64Decode(std::string_view text);

}  // namespace kelvorn
