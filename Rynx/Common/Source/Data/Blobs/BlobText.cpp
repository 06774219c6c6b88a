// Large objects as text, in either width.
#include <algorithm>

#include "Base/Errors.h"
#include "Base/ScopedValue.h"
#include "Base/Text.h"
#include "Data/Blob.h"

namespace rynx {

using kelvorn::TBytes;
using kelvorn::TByteView;

namespace {

template <class TChar>
TByteView BytesOf(std::basic_string_view<TChar> text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(TChar)};
}

template <class TChar>
std::basic_string<TChar> UnitsOf(const TBlob& blob) {
  // Rounded up: 5 bytes of UTF-16 make 3 units, the second half of the last one zero.
  std::basic_string<TChar> text((blob.Size() + sizeof(TChar) - 1) / sizeof(TChar), 0);
  blob.Read(0, {reinterpret_cast<uint8_t*>(text.data()), blob.Size()});
  return text;
}

template <class TChar>
void ChangeLineEnds(TBlob& blob, bool withReturn) {
  const std::basic_string<TChar> text = UnitsOf<TChar>(blob);
  // Going on would write an empty value and so turn a null blob into an empty one.
  if (text.empty()) return;
  std::basic_string<TChar> changed;
  TChar previous = 0;
  for (const TChar c : text) {
    if (c == '\n' && withReturn && previous != '\r') changed += '\r';
    if (c == '\n' && !withReturn && previous == '\r') changed.pop_back();
    changed += previous = c;
  }
  if (withReturn && previous == '\r' && sizeof(TChar) == 1) changed += '\n';
  blob.SetAsBytes(BytesOf<TChar>(changed));
}

[[noreturn]] void RefusePosition() {
  throw kelvorn::Exception("Invalid BLOB position");
}

// Uses a blob of its own as the converter, so the caller's blob, its rollback copy included, is
// not touched.
TBytes InWidth(TByteView text, bool isUnicode, bool toUnicode) {
  TBlob blob(isUnicode);
  blob.Write(0, text);
  blob.SetIsUnicode(toUnicode);
  return blob.AsBytes();
}

}  // namespace

void TBlob::SetIsUnicode(bool isUnicode) {
  if (isUnicode == isUnicode_) return;
  // There is nothing to convert, and a write would end a null.
  if (IsEmpty()) {
    isUnicode_ = isUnicode;
    return;
  }
  const std::string text = AsString();
  Clear(isUnicode);
  SetAsString(text);
}

std::string TBlob::AsString() const {
  return IsUnicode() ? kelvorn::Utf16ToUtf8(UnitsOf<char16_t>(*this)) : UnitsOf<char>(*this);
}

std::u16string TBlob::AsWideString() const {
  return IsUnicode() ? UnitsOf<char16_t>(*this) : kelvorn::Utf8ToUtf16(UnitsOf<char>(*this));
}

// Works with SetAsWideString: each stores text of the blob's own width and hands the other kind
// over converted, so at most one conversion is made.
void TBlob::SetAsString(std::string_view text) {
  isUnicode_ ? SetAsWideString(kelvorn::Utf8ToUtf16(text)) : SetAsBytes(BytesOf(text));
}

void TBlob::SetAsWideString(std::u16string_view text) {
  isUnicode_ ? SetAsBytes(BytesOf(text)) : SetAsString(kelvorn::Utf16ToUtf8(text));
}

void TBlob::AddCR() {
  isUnicode_ ? ChangeLineEnds<char16_t>(*this, true) : ChangeLineEnds<char>(*this, true);
}

void TBlob::RemoveCR() {
  isUnicode_ ? ChangeLineEnds<char16_t>(*this, false) : ChangeLineEnds<char>(*this, false);
}

void TBlob::RequireWidth(bool isUnicode) const {
  if (IsUnicode() != isUnicode) throw kelvorn::InvalidOperationException("The BLOB has this width already");
}

size_t TBlob::GetSizeAnsi() const {
  RequireWidth(true);
  return AsString().size();
}

size_t TBlob::GetSizeUni() const {
  RequireWidth(false);
  return AsWideString().size() * sizeof(char16_t);
}

constexpr size_t kStep = 4096;

// Over whole characters that take so many bytes there, kStep at most.
TTextPlace TBlob::Step(TTextPlace from, size_t mostThere) const {
  char there[kStep];
  if (!IsUnicode()) {
    const auto [read, written] =
        kelvorn::Utf8ToUtf16(kelvorn::AsText(Bytes()).substr(from.Here), there, mostThere / sizeof(char16_t));
    return {from.Here + read, from.There + written * sizeof(char16_t)};
  }
  char16_t units[kStep + 1] = {};  // with one that does not fit, so that no pair is cut
  // Each unit makes at least one byte of UTF-8, so kStep of them are enough to fill kStep bytes.
  const size_t bytes = Read(from.Here, {reinterpret_cast<uint8_t*>(units), sizeof units});
  const auto [read, written] = kelvorn::Utf16ToUtf8({units, (bytes + 1) / sizeof(char16_t)}, there, mostThere);
  // The zero half that completes an odd last byte was counted as read: of 5 bytes, 3 units make 6,
  // which is cut back to 5.
  return {std::min(from.Here + read * sizeof(char16_t), Size()), from.There + written};
}

// Goes on from the place that was reached before.
TTextPlace TBlob::PlaceAt(size_t positionThere) const {
  // The place is kept with the data, so this writes to shared state although the method is const.
  TTextPlace& reached = Shown().Reached;
  TTextPlace place = positionThere < reached.There ? TTextPlace() : reached;
  while (place.There < positionThere && place.Here < Size()) {
    const TTextPlace next = Step(place, std::min(positionThere - place.There, kStep));
    // Not even one character fits, so the position is inside one. In a UTF-16 blob holding U+00E9,
    // position 1 of its two UTF-8 bytes ends here.
    if (next.Here == place.Here) RefusePosition();
    // Keeps the beginning of the last step, not its end. A write or cut at the position found then
    // lies behind the kept place, which stays good for the next search.
    reached = std::exchange(place, next);
  }
  return place;
}

size_t TBlob::TranslatePosition(size_t position, bool isUnicode) const {
  RequireWidth(isUnicode);
  const TTextPlace place = PlaceAt(position);
  if (place.There != position) RefusePosition();
  return place.Here;
}

size_t TBlob::OwnPosition(size_t position, bool trueUnicode) const {
  return IsUnicode() == trueUnicode ? std::min(position, Size()) : PlaceAt(position).Here;
}

TBytes ReadBlob(TBlob& blob, size_t position, size_t count, bool fromRollback, bool trueUnicode) {
  // Set before the positions are worked out, as they and the sizes depend on which data is shown.
  const kelvorn::TScopedValue view(blob.UseRollback, fromRollback);
  const size_t begin = blob.OwnPosition(position, trueUnicode);
  // With a huge count the sum of position and count would wrap, so that means the rest as well.
  const bool takesRest = count == 0 || count > SIZE_MAX - position;
  TBytes bytes((takesRest ? blob.Size() : blob.OwnPosition(position + count, trueUnicode)) - begin);
  blob.Read(begin, bytes);
  return blob.IsUnicode() == trueUnicode ? bytes : InWidth(bytes, blob.IsUnicode(), trueUnicode);
}

void WriteBlob(TBlob& blob, size_t position, TByteView bytes, bool trueUnicode) {
  blob.EnableRollback();
  if (blob.IsUnicode() == trueUnicode) return blob.Write(position, bytes);
  // The characters that go may take another number of bytes here than those that come.
  const size_t begin = blob.OwnPosition(position, trueUnicode);
  // Writing the 2 UTF-8 bytes of U+00E9 over the "ab" of a UTF-16 "abc" takes out 4 bytes and puts
  // in 2, and "c" follows.
  const size_t end = begin == blob.Size() ? begin : blob.OwnPosition(position + bytes.size(), trueUnicode);
  // A copy, since the view points into the buffer that is about to be cut and rewritten.
  const TBytes rest = kelvorn::ToBytes(blob.Bytes().subspan(end));
  blob.Truncate(begin);
  blob.Write(begin, InWidth(bytes, trueUnicode, blob.IsUnicode()));
  blob.Write(blob.Size(), rest);
}

void TruncateBlob(TBlob& blob, size_t size, bool trueUnicode) {
  blob.EnableRollback();
  blob.Truncate(blob.OwnPosition(size, trueUnicode));
}

size_t GetBlobSize(TBlob& blob, bool fromRollback, bool trueUnicode) {
  const kelvorn::TScopedValue view(blob.UseRollback, fromRollback);
  if (blob.IsUnicode() == trueUnicode) return blob.Size();
  return trueUnicode ? blob.GetSizeUni() : blob.GetSizeAnsi();
}

void SetBlobSize(TBlob& blob, size_t size, bool trueUnicode) {
  const size_t now = GetBlobSize(blob, false, trueUnicode);
  if (size <= now) return blob.SetSize(blob.OwnPosition(size, trueUnicode));
  const size_t more = size - now;
  // The added zeros are NUL characters, one byte each in UTF-8 and two in UTF-16: 6 more bytes of
  // UTF-16 are 3 here if the blob is UTF-8.
  blob.SetSize(blob.Size() + (blob.IsUnicode() == trueUnicode ? more : trueUnicode ? more / 2 : more * 2));
}

}  // namespace rynx
