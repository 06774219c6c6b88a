#include "Base/Text.h"

#include <algorithm>
#include <clocale>
#include <cwctype>

namespace kelvorn {
namespace {

// Null on a system that lacks it; only ASCII letters have a case then.
locale_t UnicodeLocale() {
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return locale;
}

char32_t Upper(char32_t c) {
  if (c < 0x80) return AsciiUpper(static_cast<char>(c));
  return UnicodeLocale() ? towupper_l(c, UnicodeLocale()) : c;
}

char32_t Lower(char32_t c) {
  if (c < 0x80) return AsciiLower(static_cast<char>(c));
  return UnicodeLocale() ? towlower_l(c, UnicodeLocale()) : c;
}

std::string Changed(std::string_view text, char32_t (&change)(char32_t)) {
  std::string changed;
  changed.reserve(text.size());
  while (!text.empty()) AppendUtf8(changed, change(TakeCharacter(text)));
  return changed;
}

}  // namespace

std::string ToLower(std::string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), AsciiLower);
  return out;
}

std::string ToUpper(std::string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), AsciiUpper);
  return out;
}

std::string UpperCase(std::string_view text) {
  return Changed(text, Upper);
}

std::string LowerCase(std::string_view text) {
  return Changed(text, Lower);
}

std::weak_ordering CompareNoCase(std::string_view a, std::string_view b) {
  while (!a.empty() && !b.empty())
    if (const auto order = Upper(TakeCharacter(a)) <=> Upper(TakeCharacter(b)); order != 0) return order;
  return a.size() <=> b.size();
}

std::string_view Trim(std::string_view text) {
  const auto blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!text.empty() && blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && blank(text.back())) text.remove_suffix(1);
  return text;
}

std::string Replace(std::string_view text, std::string_view oldValue, std::string_view newValue) {
  std::string replaced;
  for (size_t at; !oldValue.empty() && (at = text.find(oldValue)) != text.npos;) {
    replaced.append(text.substr(0, at)).append(newValue);
    text.remove_prefix(at + oldValue.size());
  }
  replaced += text;
  return replaced;
}

std::vector<std::string> SplitToList(std::string_view text, char separator, bool trim) {
  const std::string_view blanks = trim ? " \t\r\n" : "";
  std::vector<std::string> parts;
  while (!text.empty()) {
    const std::string_view part = TakeToken(text, {&separator, 1});
    const size_t first = part.find_first_not_of(blanks);
    if (first != part.npos) parts.emplace_back(part.substr(first, part.find_last_not_of(blanks) + 1 - first));
  }
  return parts;
}

}  // namespace kelvorn
