#include "SQL/ScrambledPassword.h"

#include <zlib.h>

#include "Base/Bytes.h"

namespace rynx {
namespace {

// Scrambled: the mark, then in hexadecimal digits a check value of the clear text and that text, masked with numbers
// that follow from the check value; then the mark again.
constexpr char kMark = '~';
constexpr size_t kCheckSize = sizeof(uint32_t);

uint32_t CheckValue(std::string_view text) {
  return static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(text.data()), static_cast<uInt>(text.size())));
}

std::string Mask(std::string_view text, uint32_t seed) {
  std::string out(text);
  for (char& c : out) {
    seed = seed * 1664525 + 1013904223;
    c = static_cast<char>(c ^ (seed >> 24));
  }
  return out;
}

}  // namespace

std::string ScramblePassword(std::string_view password) {
  if (password.empty()) return {};
  const uint32_t check = CheckValue(password);
  std::string bytes(kCheckSize, '\0');
  kelvorn::Store<uint32_t>(bytes.data(), check);
  return kMark + kelvorn::BytesToHex(kelvorn::AsBytes(bytes + Mask(password, check))) + kMark;
}

std::string UnscramblePassword(std::string_view text) {
  if (text.size() > 2 * kCheckSize + 2 && text.front() == kMark && text.back() == kMark) {
    const kelvorn::TBytes bytes = kelvorn::HexToBytes(text.substr(1, text.size() - 2));
    const auto check = kelvorn::Load<uint32_t>(bytes.data());
    const std::string password = Mask(kelvorn::AsText(bytes).substr(kCheckSize), check);
    if (CheckValue(password) == check) return password;
  }
  return std::string(text);
}

}  // namespace rynx
