/*
 * Converts a text between UTF-8 and UTF-16 piece by piece, keeping in the object how far it has
 * come. Length measures once and Copy goes on from the last place, so one object serves one text
 * and suits pieces asked for in order. Whole characters go straight to the destination; those that
 * a piece parts go through a small buffer.
 */
#include "Convert/TextPieces.h"

#include <algorithm>
#include <cstring>

#include "Base/Text.h"

namespace rynx {
namespace {

kelvorn::TTranscoded Transcode(std::string_view text, char16_t* to, size_t capacity) {
  return kelvorn::Utf8ToUtf16(text, to, capacity);
}
kelvorn::TTranscoded Transcode(std::u16string_view text, char* to, size_t capacity) {
  return kelvorn::Utf16ToUtf8(text, to, capacity);
}

}  // namespace

size_t TTextPieces::Length(std::string_view text) {
  if (length_ == kUnknown) length_ = kelvorn::Utf16Units(text);
  return length_;
}

size_t TTextPieces::Length(std::u16string_view text) {
  if (length_ == kUnknown) length_ = kelvorn::Utf8Bytes(text);
  return length_;
}

void TTextPieces::Copy(std::string_view text, size_t start, size_t count, void* to) {
  CopyUnits<char16_t>(text, start, count, to);
}

void TTextPieces::Copy(std::u16string_view text, size_t start, size_t count, void* to) {
  CopyUnits<char>(text, start, count, to);
}

template <class TChar, class TText>
void TTextPieces::CopyUnits(TText text, size_t start, size_t count, void* to) {
  constexpr size_t kCharacter = 4, kChunk = 1024;
  // The state only moves forward, so a piece that lies further back starts the text anew.
  if (start < written_) read_ = written_ = 0;
  const size_t end = start + count;
  while (written_ < end) {
    if (written_ >= start) {
      const auto whole = Transcode(text.substr(read_), static_cast<TChar*>(to) + (written_ - start), end - written_);
      read_ += whole.Read;
      written_ += whole.Written;
      if (written_ == end) break;
    }
    // What stands before the piece, and a character that one of its ends parts, cannot be converted in place.
    TChar chunk[kChunk];
    // Room for four units holds any character even when one unit is wanted. With pieces of 3
    // bytes, a 4-byte character gives 3 bytes to the first, and the second converts it again for
    // its last byte.
    const auto [read, written] = Transcode(text.substr(read_), chunk, std::clamp(end - written_, kCharacter, kChunk));
    const size_t first = std::max(start, written_);
    const size_t last = std::min(end, written_ + written);
    if (first < last)
      std::memcpy(static_cast<TChar*>(to) + (first - start), chunk + (first - written_),
                  (last - first) * sizeof(TChar));
    if (written == 0 || written_ + written > end) break;  // the next piece begins with the character parted here
    read_ += read;
    written_ += written;
  }
}

}  // namespace rynx
