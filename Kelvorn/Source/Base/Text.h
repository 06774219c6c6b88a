// Text. Inside the driver it is UTF-8 in std::string; UTF-16 exists at the ODBC boundary and in wide values.
// Malformed input never fails: it becomes U+FFFD.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace kelvorn {

std::string Utf16ToUtf8(std::u16string_view text);
std::u16string Utf8ToUtf16(std::string_view text);
std::u32string Utf8ToUtf32(std::string_view text);

// How far a conversion into a fixed buffer came. Only whole characters are written; no terminator is.
struct TTranscoded {
  size_t Read;     // source units consumed
  size_t Written;  // destination units filled
};
// The destination is any address, aligned or not; capacity counts its units (16-bit units, or bytes).
TTranscoded Utf8ToUtf16(std::string_view from, void* to, size_t capacity);
TTranscoded Utf16ToUtf8(std::u16string_view from, char* to, size_t capacity);

// What the whole text would need in the other form.
size_t Utf16Units(std::string_view utf8);
size_t Utf8Bytes(std::u16string_view utf16);

void AppendUtf8(std::string& text, char32_t codePoint);
// Removes the first character of a text that is not empty, and answers it.
char32_t TakeCharacter(std::string_view& utf8);

struct TCodePoint {
  char32_t Value;
  size_t CharLength;  // in units of UTF-16
};
// The index counts units from 1. Throws when it lies outside the text, or where no well-formed character begins.
TCodePoint CodePointAtIndex(std::u16string_view text, int64_t index);

// Characters (code points) of a text; bytes taken by its first `characters` characters.
size_t CountCharacters(std::string_view utf8);
size_t BytesOfCharacters(std::string_view utf8, size_t characters);
// The longest start of the text that has at most `maxBytes` bytes and ends between characters.
std::string_view CutAtCharacter(std::string_view utf8, size_t maxBytes);
// Bytes at the end that begin a character without completing it (for texts that arrive in blocks).
size_t IncompleteTail(std::string_view utf8);

constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// Letter case here means the ASCII letters only; no locale enters.
constexpr char AsciiLower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr char AsciiUpper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}
std::string ToLower(std::string_view text);
std::string ToUpper(std::string_view text);
constexpr bool EqualsNoCase(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  for (size_t i = 0; i < a.size(); ++i)
    if (AsciiLower(a[i]) != AsciiLower(b[i])) return false;
  return true;
}

// Letter case of all alphabets, for names and values; the same whatever locale the host program has set.
// Texts that differ in case only have the same upper case.
std::string UpperCase(std::string_view text);
std::string LowerCase(std::string_view text);
// By the code points of the upper case.
std::weak_ordering CompareNoCase(std::string_view a, std::string_view b);
struct TLessNoCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const { return CompareNoCase(a, b) < 0; }
};

// Without the blanks and control characters (codes up to 32) at both ends.
std::string_view Trim(std::string_view text);
// Without the blanks and zeros that fill a text up to a fixed width.
template <class TChar>
constexpr std::basic_string_view<TChar> RightTrimmedString(std::basic_string_view<TChar> text) {
  while (!text.empty() && (text.back() == ' ' || text.back() == 0)) text.remove_suffix(1);
  return text;
}
// The same in place: a zero ends the text if it became shorter. Answers its length.
template <class TChar>
constexpr size_t RightTrimBuffer(TChar* text, size_t length) {
  const size_t kept = RightTrimmedString<TChar>({text, length}).size();
  if (kept < length) text[kept] = 0;
  return kept;
}

// The text before the first separator, or all of it.
constexpr std::string_view TextBefore(std::string_view text, std::string_view separator) {
  return text.substr(0, text.find(separator));
}
// The same, and the text loses it together with the separator.
constexpr std::string_view TakeToken(std::string_view& text, std::string_view separator) {
  const std::string_view token = TextBefore(text, separator);
  text.remove_prefix(token.size() == text.size() ? token.size() : token.size() + separator.size());
  return token;
}

// Every occurrence, from left to right; what was put in is not searched again. An empty `oldValue` occurs nowhere.
std::string Replace(std::string_view text, std::string_view oldValue, std::string_view newValue);

// The parts between the separators that are not empty. With `trim` they first lose the spaces, tabs and line ends at
// both ends.
std::vector<std::string> SplitToList(std::string_view text, char separator, bool trim);

// The texts that textOf makes of the parts, with the separator between them.
template <class TParts, class TTextOf>
std::string Join(const TParts& parts, std::string_view separator, TTextOf textOf) {
  std::string text;
  bool isFirst = true;
  for (const auto& part : parts) {
    if (!isFirst) text += separator;
    isFirst = false;
    text += textOf(part);
  }
  return text;
}

}  // namespace kelvorn
