#include "Base/Encoding.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr uint32_t kHighByteFirst = 1201;

TBytes EncodeUtf8(uint32_t, std::string_view text) {
  return {text.begin(), text.end()};
}

// What is well-formed stays as it is; the way through UTF-16 mends the rest.
std::string DecodeUtf8(uint32_t, TByteView bytes) {
  return Utf16ToUtf8(Utf8ToUtf16(AsText(bytes)));
}

size_t Utf8Tail(uint32_t, TByteView bytes) {
  return IncompleteTail(AsText(bytes));
}

void OrderBytes(uint32_t codePage, std::u16string& units) {
  if (codePage != kHighByteFirst) return;
  for (char16_t& unit : units) unit = SwapBytes(unit);
}

TBytes EncodeUtf16(uint32_t codePage, std::string_view text) {
  std::u16string units = Utf8ToUtf16(text);
  OrderBytes(codePage, units);
  const auto* bytes = reinterpret_cast<const uint8_t*>(units.data());
  return {bytes, bytes + 2 * units.size()};
}

std::string DecodeUtf16(uint32_t codePage, TByteView bytes) {
  std::u16string units(bytes.size() / 2, 0);
  if (!units.empty()) std::memcpy(units.data(), bytes.data(), 2 * units.size());
  OrderBytes(codePage, units);
  return Utf16ToUtf8(units);
}

size_t Utf16Tail(uint32_t codePage, TByteView bytes) {
  const size_t odd = bytes.size() % 2;
  if (bytes.size() < 2) return odd;
  const uint8_t highByte = bytes[bytes.size() - odd - (codePage == kHighByteFirst ? 2 : 1)];
  return odd + ((highByte & 0xFC) == 0xD8 ? 2 : 0);
}

// Here the last bytes alone tell whether a character is cut: Tail counts those that it has.
template <auto Decode, auto Tail>
class TUnicodeDecoder final : public TDecoder {
 public:
  explicit TUnicodeDecoder(uint32_t codePage) : codePage_(codePage) {}
  static std::unique_ptr<TDecoder> New(uint32_t codePage) { return std::make_unique<TUnicodeDecoder>(codePage); }

 private:
  std::string Take(TByteView& bytes, bool isLast) override {
    const TByteView whole = bytes.first(bytes.size() - (isLast ? 0 : Tail(codePage_, bytes)));
    bytes = bytes.subspan(whole.size());
    return Decode(codePage_, whole);
  }

  const uint32_t codePage_;
};

}  // namespace

constinit const Encoding::TForm Encoding::kUtf8 = {EncodeUtf8, DecodeUtf8,
                                                   TUnicodeDecoder<DecodeUtf8, Utf8Tail>::New};
constinit const Encoding::TForm Encoding::kUtf16 = {EncodeUtf16, DecodeUtf16,
                                                    TUnicodeDecoder<DecodeUtf16, Utf16Tail>::New};

std::string TDecoder::GetString(TByteView block, bool isLast) {
  undecoded_.insert(undecoded_.end(), block.begin(), block.end());
  TByteView rest = undecoded_;
  std::string text = Take(rest, isLast);
  undecoded_.erase(undecoded_.begin(), undecoded_.end() - std::ssize(rest));
  return text;
}

TBytes Encoding::Convert(Encoding from, Encoding to, TByteView bytes) {
  return from == to ? ToBytes(bytes) : to.GetBytes(from.GetString(bytes));
}

size_t Encoding::GetBytes(std::string_view text, std::span<uint8_t> to) const {
  const TBytes bytes = GetBytes(text);
  if (bytes.size() > to.size()) throw Exception("Invalid buffer length");
  std::ranges::copy(bytes, to.begin());
  return bytes.size();
}

}  // namespace kelvorn
