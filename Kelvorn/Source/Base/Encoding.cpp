#include "Base/Encoding.h"

#include "Base/Text.h"

namespace kelvorn {
namespace {

void SwapEachPair(std::u16string& units) {
  for (char16_t& unit : units) unit = SwapBytes(unit);
}

}  // namespace

TBytes Encoding::GetBytes(std::string_view text) const {
  if (form_ == TForm::Utf8) return {text.begin(), text.end()};
  std::u16string units = Utf8ToUtf16(text);
  if (form_ == TForm::Utf16BigEndian) SwapEachPair(units);
  const auto* bytes = reinterpret_cast<const uint8_t*>(units.data());
  return {bytes, bytes + 2 * units.size()};
}

std::string Encoding::GetString(TByteView bytes) const {
  // What is well-formed stays as it is; the way through UTF-16 mends the rest.
  std::u16string units;
  if (form_ == TForm::Utf8) {
    units = Utf8ToUtf16(AsText(bytes));
  } else {
    units.resize(bytes.size() / 2);
    if (!units.empty()) std::memcpy(units.data(), bytes.data(), 2 * units.size());
    if (form_ == TForm::Utf16BigEndian) SwapEachPair(units);
  }
  return Utf16ToUtf8(units);
}

}  // namespace kelvorn
