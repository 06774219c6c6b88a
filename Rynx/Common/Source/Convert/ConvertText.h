// Texts, memos and GUIDs as sources.
#pragma once

#include <algorithm>

#include "Convert/Converter.h"
#include "Convert/Guids.h"

namespace rynx {

// Writes a GUID that was found with this status. A dtGuid always has room for one.
inline TConvertStatus PutGuid(TConvertInfo& info, const TGuidText& text, TConvertStatus status) {
  if (status != csSuccess && !info.IgnoreConvertErrors) return status;
  info.SourceOffset = info.DestOffset = 0;
  info.DestLen = std::ssize(text);
  return std::max(status, PutText(dtGuid, info, std::string_view(text.data(), text.size())));
}

template <TDataType Source, TDataType Dest>
requires((IsTextDataType(Source) || IsMemo(Source)) && !IsNumber(Dest) && !IsDateTime(Dest)) TConvertStatus
    Convert(TConvertInfo& info) {
  if constexpr (IsMemo(Source) && !IsBytes(Dest))
    if (HasOtherWidth<Source>(info)) return Convert<kOtherMemo<Source>, Dest>(info);
  const auto text = ReadSource<Source>(info);
  const auto bytes = [text] {
    if constexpr (IsWide(Source))
      return WideBytes(text);
    else
      return kelvorn::AsBytes(text);
  };
  if constexpr (IsTextDataType(Dest) || IsMemo(Dest) || (Dest == dtBlob && IsWide(Source))) {
    return PutText(Dest, info, text);
  } else if constexpr (Dest == dtBlob) {
    return PutText(dtMemo, info, text);  // else an object that held UTF-16 would read the bytes as that
  } else if constexpr (Dest == dtGuid) {
    TGuidText guid;
    const TConvertStatus status = ConvertGuid(TUtf8Text(text), guid);
    return PutGuid(info, guid, status);
  } else if constexpr (Dest != dtVariant) {
    return PutRaw(Dest, info, bytes());
  } else {
    std::basic_string<typename decltype(text)::value_type> own(text.size(), 0);
    std::ranges::copy(bytes(), reinterpret_cast<uint8_t*>(own.data()));
    return PutVariant(info, std::move(own));
  }
}

template <TDataType Source, TDataType Dest>
requires(Source == dtGuid) TConvertStatus Convert(TConvertInfo& info) {
  const std::string_view text = ReadSource<Source>(info);
  if constexpr (IsTextDataType(Dest)) {
    return PutText(Dest, info, text);
  } else {
    TGuid guid;
    const TConvertStatus status = ConvertGuid(text, guid);
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    return std::max(status, PutRaw(Dest, info, guid));
  }
}

}  // namespace rynx
