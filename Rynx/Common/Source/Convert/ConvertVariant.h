// Variants as sources of all but dates and times.
#pragma once

#include "Convert/ConvertNumber.h"

namespace rynx {

// The bytes of a binary value, and those of a number, a date or a text with its terminator as they lie in memory.
// Nothing for a value that has none.
inline std::optional<kelvorn::TByteView> VariantBytes(const Variant& value) {
  return std::visit(
      []<class T>(const T& held) -> std::optional<kelvorn::TByteView> {
        if constexpr (std::is_empty_v<T>) return kelvorn::TByteView();
        if constexpr (std::is_trivially_copyable_v<T>) return ValueBytes(held);
        if constexpr (std::is_same_v<T, std::string>) return kelvorn::AsBytes({held.c_str(), held.size() + 1});
        if constexpr (std::is_same_v<T, std::u16string>) return WideBytes({held.c_str(), held.size() + 1});
        if constexpr (std::is_same_v<T, kelvorn::TBytes>) return kelvorn::TByteView(held);
        return std::nullopt;
      },
      value.Value());
}

inline std::optional<int32_t> VariantToInt32(const Variant& value) {
  const auto number = value.ToInt64();
  return number && std::in_range<int32_t>(*number) ? std::optional<int32_t>(*number) : std::nullopt;
}

template <TDataType Source, TDataType Dest>
requires(Source == dtVariant && !IsDateTime(Dest)) TConvertStatus Convert(TConvertInfo& info) {
  const Variant& value = ReadSource<Source>(info);
  const auto deliver = [&info]<class T>(const std::optional<T>& found, TConvertStatus missing, const auto& put) {
    if (found) return put(*found);
    if (info.IgnoreConvertErrors) put(T());
    return missing;
  };
  const auto putNumber = [&info](auto number) { return PutNumber<Dest>(info, number); };

  if constexpr (Dest == dtBool)
    return deliver(value.ToBool(), csInvalidBooleanValue, [&](bool truth) { return putNumber(int{truth}); });
  else if constexpr (Dest == dtUInt64)
    return deliver(value.ToUInt64(), csInvalidIntegerValue, putNumber);
  else if constexpr (Dest == dtInt64 || Dest == dtUInt32)
    return deliver(value.ToInt64(), csInvalidIntegerValue, putNumber);
  else if constexpr (IsInteger(Dest))
    return deliver(VariantToInt32(value), csInvalidIntegerValue, putNumber);
  else if constexpr (IsNumber(Dest))
    return deliver(value.ToDouble(), csInvalidNumericValue, putNumber);
  else if constexpr (IsTextDataType(Dest))
    return deliver(value.ToText(), csInvalidDataMapping,
                   [&info](std::string_view text) { return PutText(Dest, info, text); });
  else
    return deliver(VariantBytes(value), csInvalidDataMapping,
                   [&info](kelvorn::TByteView bytes) { return PutRaw(Dest, info, bytes); });
}

}  // namespace rynx
