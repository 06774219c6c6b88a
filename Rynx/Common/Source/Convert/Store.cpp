#include "Convert/Store.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Convert/Source.h"

namespace rynx {

using kelvorn::Load;
using kelvorn::Store;
using kelvorn::TByteView;

namespace {

// The one way into texts, byte strings and large objects. Counts in units of the destination.
TConvertStatus PutUnits(TDataType dest, TConvertInfo& info, TByteView source, TConvertStatus cut) {
  const int64_t unit = IsWide(dest) ? 2 : 1;
  const int64_t length = static_cast<int64_t>(source.size()) / unit;
  const int64_t start = std::clamp<int64_t>(info.SourceOffset, 0, length);
  int64_t count = info.SourceLen = length - start;

  int64_t room = info.DestLen - info.DestOffset;
  if (IsLargeObject(dest) && (info.DestLen <= 0 || room <= 0)) room = count;
  if (HasCount(dest)) room = std::min(room, UINT16_MAX - info.DestOffset);
  const TConvertStatus status = room < count ? cut : csSuccess;
  if (status != csSuccess && !info.IgnoreConvertErrors) return status;
  count = std::min(count, room);
  if (count < 0) return status;  // there is no room for a terminator either

  const TByteView bytes = source.subspan(static_cast<size_t>(start * unit), static_cast<size_t>(count * unit));
  const auto kept = static_cast<size_t>(info.DestOffset * unit);
  info.DestLen = info.DestOffset + count;
  if (IsLargeObject(dest)) {
    TBlob& blob = BlobAt(info.Dest);
    if (kept == 0) blob.Clear(dest == dtBlob ? blob.IsUnicode() : IsWide(dest));
    blob.Write(kept, bytes);
    return status;
  }

  const size_t head = HasCount(dest) ? 2 : 0;
  const auto tail = static_cast<size_t>(IsBytes(dest) ? 0 : unit);
  auto* to = static_cast<uint8_t*>(info.Dest);
  if (IsInHeap(dest)) {
    const auto* old = Load<const uint8_t*>(info.Dest);
    to = static_cast<uint8_t*>(info.StringHeap->NewBuf(head + kept + bytes.size() + tail));
    if (old) std::copy_n(old + head, kept, to + head);
    Store<void*>(info.Dest, to);
  }
  if (head) Store<uint16_t>(to, static_cast<uint16_t>(info.DestLen));
  std::fill_n(std::copy(bytes.begin(), bytes.end(), to + head + kept), tail, 0);
  return status;
}

}  // namespace

TConvertStatus PutText(TDataType dest, TConvertInfo& info, std::string_view text, TConvertStatus cut) {
  if (!IsWide(dest)) return PutUnits(dest, info, kelvorn::AsBytes(text), cut);
  return PutUnits(dest, info, WideBytes(TTextAs<char16_t>(text)), cut);
}

TConvertStatus PutText(TDataType dest, TConvertInfo& info, std::u16string_view text, TConvertStatus cut) {
  if (IsWide(dest)) return PutUnits(dest, info, WideBytes(text), cut);
  return PutUnits(dest, info, kelvorn::AsBytes(TTextAs<char>(text)), cut);
}

TConvertStatus PutRaw(TDataType dest, TConvertInfo& info, TByteView bytes, TConvertStatus cut) {
  return PutUnits(IsLargeObject(dest) ? dtBlob : dest, info, bytes, cut);
}

TConvertStatus PutVariant(TConvertInfo& info, Variant value) {
  *Load<Variant*>(info.Dest) = std::move(value);
  return csSuccess;
}

TBlob& BlobAt(const void* slot) {
  TBlob* const blob = Load<TBlob*>(slot);
  if (!blob) throw kelvorn::InvalidOperationException("There is no large object to convert");
  return *blob;
}

}  // namespace rynx
