/*
 * Writes texts, bytes and variants to the destination of a conversion, whole or in pieces. PutText
 * and PutRaw choose between a plain copy in PutUnits and a change of width in PutConverted. Both
 * ask MakePlace how much fits and where it goes, and copy nothing if it gives no address.
 * MakePlace also reports back through info: SourceLen becomes what the source had left, DestLen
 * what the destination now holds.
 */
#include "Convert/Store.h"

#include <algorithm>
#include <utility>

#include "Base/Errors.h"
#include "Convert/Source.h"
#include "Convert/TextPieces.h"

namespace rynx {

using kelvorn::Load;
using kelvorn::Store;
using kelvorn::TByteView;

namespace {

// What a destination takes of a source, in units of one or two bytes, and where it goes: nowhere when nothing is to
// be written.
struct TPlace {
  TConvertStatus Status;
  // Start and Count are in units of the destination, after any change of width.
  size_t Start = 0;
  size_t Count = 0;
  uint8_t* To = nullptr;
};

size_t UnitOf(TDataType dest) {
  return IsWide(dest) ? 2 : 1;
}

// The one way into texts, byte strings and large objects: makes all ready but the units themselves.
TPlace MakePlace(TDataType dest, TConvertInfo& info, size_t sourceLength, size_t unit, TConvertStatus cut) {
  const auto length = static_cast<int64_t>(sourceLength);
  const int64_t start = std::clamp<int64_t>(info.SourceOffset, 0, length);
  int64_t count = info.SourceLen = length - start;

  // DestLen is still the capacity here. With 6 units left to copy, a DestLen of 5 and a DestOffset
  // of 2, room is 3 and the text is cut. A large object without a usable limit takes everything.
  int64_t room = info.DestLen - info.DestOffset;
  if (IsBlobDataType(dest) && (info.DestLen <= 0 || room <= 0)) room = count;
  // The count in front has 16 bits and covers the earlier pieces too.
  if (HasCount(dest)) room = std::min(room, UINT16_MAX - info.DestOffset);
  const TConvertStatus status = room < count ? cut : csSuccess;
  // Leaves the destination and DestLen untouched, though SourceLen is already set.
  if (status != csSuccess && !info.IgnoreConvertErrors) return {status};
  count = std::min(count, room);
  if (count < 0) return {status};  // there is no room for a terminator either

  const size_t kept = static_cast<size_t>(info.DestOffset) * unit;
  const size_t size = static_cast<size_t>(count) * unit;
  TPlace place{status, static_cast<size_t>(start), static_cast<size_t>(count)};
  info.DestLen = info.DestOffset + count;
  if (IsBlobDataType(dest)) {
    TBlob& blob = BlobAt(info.Dest);
    const bool isUnicode = dest == dtBlob ? blob.IsUnicode() : IsWide(dest);
    const bool goesOn = kept != 0 && !blob.IsEmpty();
    if (goesOn && blob.IsUnicode() != isUnicode)
      throw kelvorn::InvalidOperationException("The large object holds text of another width");
    // Comes after the width check and before the first change to the object.
    blob.EnableRollback();
    if (!goesOn) blob.Clear(isUnicode);
    place.To = blob.MakeRoom(kept, size);
    return place;
  }

  const size_t head = HasCount(dest) ? 2 : 0;
  // DestLen does not include the terminator, so a buffer that is not in the heap needs one more
  // unit than its capacity says.
  const size_t tail = IsBytes(dest) ? 0 : unit;
  auto* to = static_cast<uint8_t*>(info.Dest);
  if (IsInHeap(dest)) {
    // Every piece gets a new buffer, into which the earlier pieces are copied. The old count is
    // left out, as it is written anew below.
    const auto* old = Load<const uint8_t*>(info.Dest);
    to = static_cast<uint8_t*>(info.StringHeap->NewBuf(head + kept + size + tail));
    if (old) std::copy_n(old + head, kept, to + head);
    Store<void*>(info.Dest, to);
  }
  if (head) Store<uint16_t>(to, static_cast<uint16_t>(info.DestLen));
  place.To = to + head + kept;
  std::fill_n(place.To + size, tail, 0);
  return place;
}

// From one width to the other, straight into the destination.
template <class TText>
TConvertStatus PutConverted(TDataType dest, TConvertInfo& info, TText text, TConvertStatus cut) {
  TTextPieces whole;
  // The caller's object, if there is one, outlives this call; otherwise a local one serves for
  // this text alone.
  TTextPieces& pieces = info.Pieces ? *info.Pieces : whole;
  const TPlace place = MakePlace(dest, info, pieces.Length(text), UnitOf(dest), cut);
  if (place.To) pieces.Copy(text, place.Start, place.Count, place.To);
  return place.Status;
}

TConvertStatus PutUnits(TDataType dest, TConvertInfo& info, TByteView bytes, size_t unit, TConvertStatus cut) {
  // Rounds up: 5 bytes in units of 2 make 3 units, and the missing last byte is filled with zero
  // below.
  const TPlace place = MakePlace(dest, info, (bytes.size() + unit - 1) / unit, unit, cut);
  if (!place.To) return place.Status;
  const size_t from = std::min(place.Start * unit, bytes.size());
  const size_t size = std::min(place.Count * unit, bytes.size() - from);
  uint8_t* const end = std::copy_n(bytes.begin() + from, size, place.To);
  std::fill(end, place.To + place.Count * unit, 0);
  return place.Status;
}

}  // namespace

TConvertStatus PutText(TDataType dest, TConvertInfo& info, std::string_view text, TConvertStatus cut) {
  return IsWide(dest) ? PutConverted(dest, info, text, cut) : PutRaw(dest, info, kelvorn::AsBytes(text), cut);
}

TConvertStatus PutText(TDataType dest, TConvertInfo& info, std::u16string_view text, TConvertStatus cut) {
  // A dtBlob takes the 16-bit units as they are, so its offsets count pairs of bytes here.
  if (!IsWide(dest) && dest != dtBlob) return PutConverted(dest, info, text, cut);
  return PutUnits(dest, info, WideBytes(text), 2, cut);
}

TConvertStatus PutRaw(TDataType dest, TConvertInfo& info, TByteView bytes, TConvertStatus cut) {
  return PutUnits(dest, info, bytes, UnitOf(dest), cut);
}

// The destination holds a pointer to a Variant that must exist already; its old value is replaced.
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
