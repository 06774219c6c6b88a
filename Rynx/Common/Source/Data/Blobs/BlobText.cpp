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
  std::basic_string<TChar> text((blob.Size() + sizeof(TChar) - 1) / sizeof(TChar), 0);
  blob.Read(0, {reinterpret_cast<uint8_t*>(text.data()), blob.Size()});
  return text;
}

template <class TChar>
void ChangeLineEnds(TBlob& blob, bool withReturn) {
  const std::basic_string<TChar> text = UnitsOf<TChar>(blob);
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

// A caller's position, which may lie beyond the end, as one of the blob.
size_t OwnPosition(TBlob& blob, size_t position, bool trueUnicode) {
  if (blob.IsUnicode() == trueUnicode) return std::min(position, blob.Size());
  position = std::min(position, GetBlobSize(blob, blob.UseRollback, trueUnicode));
  return trueUnicode ? blob.TranslatePositionToUni(position) : blob.TranslatePositionToAnsi(position);
}

TBytes InWidth(TByteView text, bool isUnicode, bool toUnicode) {
  TBlob blob(isUnicode);
  blob.Write(0, text);
  blob.SetIsUnicode(toUnicode);
  return blob.AsBytes();
}

}  // namespace

void TBlob::SetIsUnicode(bool isUnicode) {
  if (isUnicode == isUnicode_) return;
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

size_t TBlob::TranslatePositionToAnsi(size_t position) const {
  RequireWidth(true);
  const std::string text = AsString();
  const std::string_view before = kelvorn::CutAtCharacter(text, position);
  if (before.size() != position) RefusePosition();
  return kelvorn::Utf16Units(before) * sizeof(char16_t);
}

size_t TBlob::TranslatePositionToUni(size_t position) const {
  RequireWidth(false);
  const std::string text = AsString();
  std::string_view rest = text;
  size_t passed = 0;
  while (passed < position && !rest.empty()) passed += kelvorn::TakeCharacter(rest) > 0xFFFF ? 4 : 2;
  if (passed != position) RefusePosition();
  return text.size() - rest.size();
}

TBytes ReadBlob(TBlob& blob, size_t position, size_t count, bool fromRollback, bool trueUnicode) {
  const kelvorn::TScopedValue view(blob.UseRollback, fromRollback);
  const size_t begin = OwnPosition(blob, position, trueUnicode);
  const bool takesRest = count == 0 || count > SIZE_MAX - position;
  TBytes bytes((takesRest ? blob.Size() : OwnPosition(blob, position + count, trueUnicode)) - begin);
  blob.Read(begin, bytes);
  return blob.IsUnicode() == trueUnicode ? bytes : InWidth(bytes, blob.IsUnicode(), trueUnicode);
}

void WriteBlob(TBlob& blob, size_t position, TByteView bytes, bool trueUnicode) {
  blob.EnableRollback();
  if (blob.IsUnicode() == trueUnicode) return blob.Write(position, bytes);
  // The characters that go may take another number of bytes here than those that come.
  const size_t begin = OwnPosition(blob, position, trueUnicode);
  const size_t end = begin == blob.Size() ? begin : OwnPosition(blob, position + bytes.size(), trueUnicode);
  const TBytes rest = kelvorn::ToBytes(blob.Bytes().subspan(end));
  blob.Truncate(begin);
  blob.Write(begin, InWidth(bytes, trueUnicode, blob.IsUnicode()));
  blob.Write(blob.Size(), rest);
}

void TruncateBlob(TBlob& blob, size_t size, bool trueUnicode) {
  blob.EnableRollback();
  blob.Truncate(OwnPosition(blob, size, trueUnicode));
}

size_t GetBlobSize(TBlob& blob, bool fromRollback, bool trueUnicode) {
  const kelvorn::TScopedValue view(blob.UseRollback, fromRollback);
  if (blob.IsUnicode() == trueUnicode) return blob.Size();
  return trueUnicode ? blob.GetSizeUni() : blob.GetSizeAnsi();
}

void SetBlobSize(TBlob& blob, size_t size, bool trueUnicode) {
  const size_t now = GetBlobSize(blob, false, trueUnicode);
  if (size <= now) return blob.SetSize(OwnPosition(blob, size, trueUnicode));
  const size_t more = size - now;
  blob.SetSize(blob.Size() + (blob.IsUnicode() == trueUnicode ? more : trueUnicode ? more / 2 : more * 2));
}

}  // namespace rynx
