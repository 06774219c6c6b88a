// Conversions between UTF-8 and UTF-16, and what depends on where a character ends.
#include <array>
#include <bit>

#include "Base/Bytes.h"
#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr uint64_t kHighBits = 0x8080808080808080;

// Whether 16 bytes follow, and all are ASCII.
bool IsAsciiBlock(const char* at, const char* end) {
  return end - at >= 16 && ((Load<uint64_t>(at) | Load<uint64_t>(at + 8)) & kHighBits) == 0;
}

// How many of the next 8 bytes are ASCII before the first that is not; 0 when there are no 8.
size_t AsciiBytes(const char* at, const char* end) {
  if (end - at < 8 || static_cast<uint8_t>(*at) >= 0x80) return 0;
  return std::countr_zero(Load<uint64_t>(at) & kHighBits) / 8;
}

// Writes ASCII characters as UTF-16.
template <size_t Count>
void Widen(const char* from, char* to) {
  char16_t units[Count];
  for (size_t i = 0; i < Count; ++i) units[i] = static_cast<uint8_t>(from[i]);
  std::memcpy(to, units, sizeof units);
}

// Reads a character and moves past it. A malformed one takes the bytes that could have begun a character, one at
// least: the same count of U+FFFD as Unicode recommends and everybody else makes.
char32_t ReadUtf8(const char*& at, const char* end) {
  const auto lead = static_cast<uint8_t>(*at++);
  if (lead < 0x80) return lead;
  if (lead < 0xC2 || lead > 0xF4) return kReplacement;
  // The second byte's range leaves out overlong forms, surrogates and what lies above U+10FFFF.
  uint8_t low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8_t high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  const int more = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
  char32_t codePoint = lead & (0x3F >> more);
  for (int i = 0; i < more; ++i, ++at) {
    if (at == end) return kReplacement;
    const auto next = static_cast<uint8_t>(*at);
    if (next < low || next > high) return kReplacement;
    codePoint = codePoint << 6 | (next & 0x3F);
    low = 0x80;
    high = 0xBF;
  }
  return codePoint;
}

char32_t ReadUtf16(const char16_t*& at, const char16_t* end) {
  const auto unit = Load<char16_t>(at++);
  if (unit < 0xD800 || unit > 0xDFFF) return unit;
  if (unit > 0xDBFF || at == end) return kReplacement;
  const auto low = Load<char16_t>(at);
  if (low < 0xDC00 || low > 0xDFFF) return kReplacement;
  ++at;
  return 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
}

constexpr size_t Utf8Size(char32_t codePoint) {
  return codePoint < 0x80 ? 1 : codePoint < 0x800 ? 2 : codePoint < 0x10000 ? 3 : 4;
}

void WriteUtf8(char32_t codePoint, size_t size, char* to) {
  static constexpr uint8_t kLead[] = {0, 0, 0xC0, 0xE0, 0xF0};
  for (size_t i = size; --i > 0; codePoint >>= 6) to[i] = static_cast<char>(0x80 | (codePoint & 0x3F));
  to[0] = static_cast<char>(kLead[size] | codePoint);
}

// The text's size when a character counts 1, and one that needs a surrogate pair counts `pair`.
size_t Measure(std::string_view utf8, size_t pair) {
  const char *at = utf8.data(), *end = at + utf8.size();
  size_t size = 0;
  while (at != end) {
    if (size_t ascii = AsciiBytes(at, end)) {
      // In steps of a fixed size the processor need not wait for one block before it reads the next.
      if (ascii == 8)
        while (IsAsciiBlock(at + ascii, end)) ascii += 16;
      at += ascii;
      size += ascii;
    } else {
      size += ReadUtf8(at, end) > 0xFFFF ? pair : 1;
    }
  }
  return size;
}

}  // namespace

TTranscoded Utf8ToUtf16(std::string_view from, void* to, size_t capacity) {
  const char *at = from.data(), *end = at + from.size();
  auto* out = static_cast<char*>(to);
  const char* const full = out + 2 * capacity;
  const auto put = [&out](char32_t unit) {
    Store<char16_t>(out, static_cast<char16_t>(unit));
    out += 2;
  };
  while (at != end && out != full) {
    if (full - out >= 32 && IsAsciiBlock(at, end)) {
      Widen<16>(at, out);
      at += 16;
      out += 32;
      continue;
    }
    // Widen always writes 8 units. Those beyond the ASCII characters are overwritten by what follows, provided that
    // the rest of the text makes 8 units at least, as any 24 bytes do: nothing behind the text may be touched.
    const size_t ascii = full - out >= 16 ? AsciiBytes(at, end) : 0;
    if (ascii == 8 || (ascii > 0 && end - at >= 24)) {
      Widen<8>(at, out);
      at += ascii;
      out += 2 * ascii;
      continue;
    }
    const char* const start = at;
    const char32_t codePoint = ReadUtf8(at, end);
    if (codePoint < 0x10000) {
      put(codePoint);
    } else if (full - out >= 4) {
      put(0xD800 + ((codePoint - 0x10000) >> 10));
      put(0xDC00 + (codePoint & 0x3FF));
    } else {
      at = start;
      break;
    }
  }
  return {static_cast<size_t>(at - from.data()), static_cast<size_t>(out - static_cast<char*>(to)) / 2};
}

TTranscoded Utf16ToUtf8(std::u16string_view from, char* to, size_t capacity) {
  const char16_t *at = from.data(), *end = at + from.size();
  char* out = to;
  const char* const full = to + capacity;
  while (at != end) {
    if (end - at >= 8 && full - out >= 8) {
      const auto blocks = Load<std::array<uint64_t, 2>>(at);
      if (((blocks[0] | blocks[1]) & 0xFF80FF80FF80FF80) == 0) {
        char16_t units[8];
        std::memcpy(units, at, sizeof units);
        for (int i = 0; i < 8; ++i) out[i] = static_cast<char>(units[i]);
        at += 8;
        out += 8;
        continue;
      }
    }
    const char16_t* const start = at;
    const char32_t codePoint = ReadUtf16(at, end);
    const size_t size = Utf8Size(codePoint);
    if (static_cast<size_t>(full - out) < size) {
      at = start;
      break;
    }
    WriteUtf8(codePoint, size, out);
    out += size;
  }
  return {static_cast<size_t>(at - from.data()), static_cast<size_t>(out - to)};
}

std::u16string Utf8ToUtf16(std::string_view text) {
  std::u16string out(text.size(), u'\0');
  out.resize(Utf8ToUtf16(text, out.data(), out.size()).Written);
  return out;
}

std::u32string Utf8ToUtf32(std::string_view text) {
  std::u32string out;
  for (const char *at = text.data(), *end = at + text.size(); at != end;) out += ReadUtf8(at, end);
  return out;
}

std::string Utf16ToUtf8(std::u16string_view text) {
  std::string out(text.size(), '\0');
  auto [read, written] = Utf16ToUtf8(text, out.data(), out.size());
  if (read < text.size()) {  // not all ASCII: three bytes for each unit that remains are always enough
    text.remove_prefix(read);
    out.resize(written + 3 * text.size());
    written += Utf16ToUtf8(text, out.data() + written, 3 * text.size()).Written;
  }
  out.resize(written);
  return out;
}

size_t Utf16Units(std::string_view utf8) {
  return Measure(utf8, 2);
}

size_t Utf8Bytes(std::u16string_view utf16) {
  size_t bytes = 0;
  for (const char16_t *at = utf16.data(), *end = at + utf16.size(); at != end;) bytes += Utf8Size(ReadUtf16(at, end));
  return bytes;
}

void AppendUtf8(std::string& text, char32_t codePoint) {
  if (codePoint > 0x10FFFF || (codePoint >= 0xD800 && codePoint <= 0xDFFF)) codePoint = kReplacement;
  char bytes[4];
  const size_t size = Utf8Size(codePoint);
  WriteUtf8(codePoint, size, bytes);
  text.append(bytes, size);
}

char32_t TakeCharacter(std::string_view& utf8) {
  const char* at = utf8.data();
  const char32_t codePoint = ReadUtf8(at, at + utf8.size());
  utf8.remove_prefix(at - utf8.data());
  return codePoint;
}

TCodePoint CodePointAtIndex(std::u16string_view text, int64_t index) {
  if (index < 1 || index > std::ssize(text))
    throw EArgumentOutOfRangeException(
        Format("String index out of range (%d).  Must be >= %d and <= %d", index, 1, text.size()));
  const char16_t *const start = &text[index - 1], *at = start;
  const char32_t codePoint = ReadUtf16(at, text.data() + text.size());
  if (codePoint != kReplacement || *start == kReplacement) return {codePoint, static_cast<size_t>(at - start)};
  const bool isHigh = *start < 0xDC00;
  throw EArgumentOutOfRangeException(
      Format("%s surrogate char without a %s surrogate char at index: %d. Check that the string is encoded properly",
             isHigh ? "High" : "Low", isHigh ? "following low" : "preceding high", index));
}

size_t CountCharacters(std::string_view utf8) {
  return Measure(utf8, 1);
}

size_t BytesOfCharacters(std::string_view utf8, size_t characters) {
  const char *at = utf8.data(), *end = at + utf8.size();
  for (; characters > 0 && at != end; --characters) ReadUtf8(at, end);
  return at - utf8.data();
}

std::string_view CutAtCharacter(std::string_view utf8, size_t maxBytes) {
  if (maxBytes >= utf8.size()) return utf8;
  const bool inside = (utf8[maxBytes] & 0xC0) == 0x80;
  utf8 = utf8.substr(0, maxBytes);
  if (inside) utf8.remove_suffix(IncompleteTail(utf8));
  return utf8;
}

size_t IncompleteTail(std::string_view utf8) {
  const char* const end = utf8.data() + utf8.size();
  for (size_t size = 1; size <= 3 && size <= utf8.size(); ++size) {
    const char* at = end - size;
    const auto lead = static_cast<uint8_t>(*at);
    if (lead < 0x80) return 0;
    if (lead < 0xC0) continue;
    const bool couldGoOn = lead >= 0xC2 && lead <= 0xF4 && size < (lead < 0xE0 ? 2u : lead < 0xF0 ? 3u : 4u);
    return couldGoOn && ReadUtf8(at, end) == kReplacement && at == end ? size : 0;
  }
  return 0;
}

}  // namespace kelvorn
