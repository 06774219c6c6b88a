// Byte strings and binary large objects as sources.
#pragma once

#include "Convert/ConvertDate.h"
#include "Convert/ConvertText.h"

namespace rynx {

// Bytes as a text of the destination's width: they are its units, not spelled out. Fixed-length bytes are taken
// without the zeros that fill them up.
TConvertStatus PutBytesAsText(TDataType source, TDataType dest, TConvertInfo& info, kelvorn::TByteView bytes);

// Bytes as a value that was stored in them. They should be as many as it has.
template <TDataType Dest>
TConvertStatus PutStored(TConvertInfo& info, kelvorn::TByteView bytes, TConvertStatus otherSize) {
  TValueOf<Dest> value{};
  std::copy_n(bytes.begin(), std::min(bytes.size(), sizeof value), reinterpret_cast<uint8_t*>(&value));
  TConvertStatus status = bytes.size() == sizeof value ? csSuccess : otherSize;
  if constexpr (Dest == dtBool) value = value != 0 ? -1 : 0;
  if constexpr (Dest == dtSQLTimeStampOffset) {
    const TConvertStatus found = ValidateSQLTimeStampOffset(value);
    if (status == csSuccess) status = found;
  } else if constexpr (IsDateTime(Dest)) {
    TSQLTimeStamp moment;
    const TConvertStatus found = MomentOf<Dest>(value, moment);
    if (found != csSuccess) return PutMoment<Dest>(info, moment, status == csSuccess ? found : status);
  }
  return PutValue(info, value, status);
}

template <TDataType Source, TDataType Dest>
requires(IsBytes(Source) || Source == dtBlob) TConvertStatus Convert(TConvertInfo& info) {
  const kelvorn::TByteView bytes = ReadSource<Source>(info);
  if constexpr (FixedSize(Dest) != 0) {
    if (Source == dtBlob && bytes.empty()) {
      if constexpr (Dest == dtDateTime) return PutMoment<Dest>(info, kNoMoment, csInvalidDateTimeValue);
      return PutValue(info, TValueOf<Dest>{});
    }
    return PutStored<Dest>(info, bytes, Source == dtBlob ? csInvalidBlobValue : csInvalidBinaryValue);
  } else if constexpr (IsTextDataType(Dest) || (Source == dtBlob && IsMemo(Dest))) {
    return PutBytesAsText(Source, Dest, info, bytes);
  } else if constexpr (Dest == dtGuid) {
    TGuidText text;
    const TConvertStatus status = ConvertGuid(bytes, text);
    return PutGuid(info, text, status);
  } else if constexpr (Dest == dtVariant) {
    const kelvorn::TByteView rest = bytes.subspan(std::clamp<int64_t>(info.SourceOffset, 0, std::ssize(bytes)));
    info.SourceLen = std::ssize(rest);
    return PutVariant(info, kelvorn::ToBytes(rest));
  } else {
    return PutRaw(IsMemo(Dest) ? dtBlob : Dest, info, bytes);
  }
}

}  // namespace rynx
