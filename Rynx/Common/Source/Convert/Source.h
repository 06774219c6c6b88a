// The values that converters start from: what lies at the source, in the C++ type that suits its data type.
#pragma once

#include <algorithm>
#include <type_traits>
#include <utility>

#include "Base/Bytes.h"
#include "Base/Text.h"
#include "Convert/ConvertInfo.h"
#include "Data/Bcd.h"
#include "Data/Blob.h"
#include "Data/DateTime.h"
#include "Data/Variant.h"

namespace rynx {

constexpr bool IsInteger(TDataType type) {
  return type >= dtInt8 && type <= dtUInt64;
}
constexpr bool IsNumber(TDataType type) {
  return (type >= dtInt8 && type <= dtFMTBCD) || type == dtBool;
}
constexpr bool IsDateTime(TDataType type) {
  return type >= dtDate && type <= dtSQLTimeStampOffset;
}
constexpr bool IsBytes(TDataType type) {
  return type >= dtBytes && type <= dtExtVarBytes;
}
constexpr bool IsMemo(TDataType type) {
  return type == dtMemo || type == dtWideMemo;
}

// Text in units of 16 bits.
constexpr bool IsWide(TDataType type) {
  return type == dtWStr || type == dtExtWStr || type == dtWideMemo;
}
constexpr bool IsInHeap(TDataType type) {
  return type == dtExtAStr || type == dtExtWStr || type == dtExtBytes || type == dtExtVarBytes;
}
constexpr bool HasCount(TDataType type) {
  return type == dtVarBytes || type == dtExtVarBytes;
}

template <TDataType Type>
constexpr auto SampleOf() {
  if constexpr (Type == dtInt8) return int8_t{};
  if constexpr (Type == dtInt16 || Type == dtBool) return int16_t{};
  if constexpr (Type == dtInt32 || Type == dtDate || Type == dtTime) return int32_t{};
  if constexpr (Type == dtInt64) return int64_t{};
  if constexpr (Type == dtUInt8) return uint8_t{};
  if constexpr (Type == dtUInt16) return uint16_t{};
  if constexpr (Type == dtUInt32) return uint32_t{};
  if constexpr (Type == dtUInt64) return uint64_t{};
  if constexpr (Type == dtSingle) return float{};
  if constexpr (Type == dtFloat || Type == dtExtended || Type == dtCurrency || Type == dtDateTime) return double{};
  if constexpr (Type == dtBCD) return TCurrency{};
  if constexpr (Type == dtFMTBCD) return TBcd{};
  if constexpr (Type == dtSQLTimeStamp) return TSQLTimeStamp{};
  if constexpr (Type == dtSQLTimeStampOffset) return TSQLTimeStampOffset{};
}
// What holds a value of a type with a fixed size.
template <TDataType Type>
using TValueOf = decltype(SampleOf<Type>());

// The object behind a pointer at this address. Raises an error when there is none.
TBlob& BlobAt(const void* slot);

// The text at an address; a length below 0 is found by the terminator.
template <class TChar>
std::basic_string_view<TChar> TextAt(const void* at, int64_t length) {
  const auto* text = static_cast<const TChar*>(at);
  if (!text) return {};
  if (length < 0)
    for (length = 0; kelvorn::Load<TChar>(text + length) != 0;) ++length;
  return {text, static_cast<size_t>(length)};
}

// The source, whole: a value of fixed size; a std::string_view of UTF-8 text (also dtGuid); a std::u16string_view,
// which may lie at an odd address; a TByteView; a Variant.
template <TDataType Type>
decltype(auto) ReadSource(const TConvertInfo& info) {
  if constexpr (FixedSize(Type) != 0) {
    return kelvorn::Load<TValueOf<Type>>(info.Source);
  } else if constexpr (Type == dtVariant) {
    return *kelvorn::Load<const Variant*>(info.Source);
  } else if constexpr (IsBlobDataType(Type)) {
    const kelvorn::TByteView bytes = BlobAt(info.Source).Bytes();
    if constexpr (Type == dtBlob) return bytes;
    if constexpr (Type == dtMemo) return TextAt<char>(bytes.data(), static_cast<int64_t>(bytes.size()));
    if constexpr (Type == dtWideMemo) return TextAt<char16_t>(bytes.data(), static_cast<int64_t>(bytes.size() / 2));
  } else {
    const void* const at = IsInHeap(Type) ? kelvorn::Load<const void*>(info.Source) : info.Source;
    if constexpr (HasCount(Type)) {
      const auto* count = static_cast<const uint8_t*>(at);
      return at ? kelvorn::TByteView(count + 2, kelvorn::Load<uint16_t>(count)) : kelvorn::TByteView();
    } else if constexpr (IsBytes(Type)) {
      return kelvorn::AsBytes(TextAt<char>(at, std::max<int64_t>(info.SourceLen, 0)));
    } else {
      return TextAt<std::conditional_t<IsWide(Type), char16_t, char>>(at, info.SourceLen);
    }
  }
}

// A text of either width in UTF-8, for as long as a conversion takes. Short ones need no memory of their own.
class TUtf8Text {
 public:
  explicit TUtf8Text(std::string_view text) : view_(text) {}
  explicit TUtf8Text(std::u16string_view text) {
    const auto [read, written] = kelvorn::Utf16ToUtf8(text, short_, sizeof short_);
    view_ = {short_, written};
    if (read < text.size()) view_ = long_ = kelvorn::Utf16ToUtf8(text);
  }
  TUtf8Text(const TUtf8Text&) = delete;

  operator std::string_view() const { return view_; }

 private:
  char short_[128];
  std::string long_;
  std::string_view view_;
};

// A large object knows better than its field how wide its text is: whether a memo has that of the other kind.
template <TDataType Type>
bool HasOtherWidth(const TConvertInfo& info) {
  return BlobAt(info.Source).IsUnicode() != IsWide(Type);
}
template <TDataType Type>
inline constexpr TDataType kOtherMemo = Type == dtMemo ? dtWideMemo : dtMemo;

// The source, a text or, from SourceOffset on, a memo.
template <TDataType Type>
TUtf8Text ReadUtf8(TConvertInfo& info) {
  auto text = ReadSource<Type>(info);
  if constexpr (IsMemo(Type)) {
    if (HasOtherWidth<Type>(info)) return ReadUtf8<kOtherMemo<Type>>(info);
    text.remove_prefix(std::clamp<int64_t>(std::exchange(info.SourceOffset, 0), 0, std::ssize(text)));
    info.SourceLen = std::ssize(text);
  }
  return TUtf8Text(text);
}

}  // namespace rynx
