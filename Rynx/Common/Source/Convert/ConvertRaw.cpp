#include "Convert/ConvertRaw.h"

#include <algorithm>

namespace rynx {

using kelvorn::TByteView;

TConvertStatus PutBytesAsText(TDataType source, TDataType dest, TConvertInfo& info, TByteView bytes) {
  const size_t unit = IsWide(dest) ? 2 : 1;
  kelvorn::TBytes even;  // half a unit is a whole one, whose other half is zero
  if (bytes.size() % unit != 0 && source != dtBlob) {
    even.assign(bytes.begin(), bytes.end());
    even.push_back(0);
    bytes = even;
  }
  if (!HasCount(source) && source != dtBlob) {
    const auto isZero = [](uint8_t byte) { return byte == 0; };
    while (!bytes.empty() && std::all_of(bytes.end() - unit, bytes.end(), isZero))
      bytes = bytes.first(bytes.size() - unit);
  }
  const auto length = static_cast<int64_t>(bytes.size() / unit);
  return IsWide(dest) ? PutText(dest, info, TextAt<char16_t>(bytes.data(), length))
                      : PutText(dest, info, TextAt<char>(bytes.data(), length));
}

}  // namespace rynx
