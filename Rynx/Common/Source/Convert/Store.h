// Where conversions end: a value is written to its destination, whole, cut or not at all.
#pragma once

#include "Base/Bytes.h"
#include "Convert/ConvertInfo.h"
#include "Data/Variant.h"

namespace rynx {

template <class T>
requires(std::is_trivially_copyable_v<T>) kelvorn::TByteView ValueBytes(const T& value) {
  return {reinterpret_cast<const uint8_t*>(&value), sizeof value};
}
inline kelvorn::TByteView WideBytes(std::u16string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(char16_t)};
}

// Writes a value of fixed size. A status other than csSuccess says that it is only the best that could be had: it is
// then written when errors are ignored.
template <class T>
TConvertStatus PutValue(TConvertInfo& info, const T& value, TConvertStatus status = csSuccess) {
  if (status == csSuccess || info.IgnoreConvertErrors) kelvorn::Store<T>(info.Dest, value);
  return status;
}

// How much of a text will have arrived when the destination is full, with what earlier calls have delivered.
inline int64_t EndOfRoom(const TConvertInfo& info) {
  return info.SourceOffset + info.DestLen - info.DestOffset;
}

// Replaces what the variant at the destination holds.
TConvertStatus PutVariant(TConvertInfo& info, Variant value);

// Write what a text or bytes have from SourceOffset on to a text, byte string or large object, as TConvertInfo tells.
// `cut` is the answer when the room does not suffice.
TConvertStatus PutText(TDataType dest, TConvertInfo& info, std::string_view text,
                       TConvertStatus cut = csStringTruncated);
TConvertStatus PutText(TDataType dest, TConvertInfo& info, std::u16string_view text,
                       TConvertStatus cut = csStringTruncated);
// In a text, bytes are its units. Where that is UTF-16 the second half of the last may be missing: it is zero.
TConvertStatus PutRaw(TDataType dest, TConvertInfo& info, kelvorn::TByteView bytes,
                      TConvertStatus cut = csBinaryTruncated);

}  // namespace rynx
