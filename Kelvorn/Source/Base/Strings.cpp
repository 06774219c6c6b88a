#include "Base/Strings.h"

#include "Base/Text.h"

namespace kelvorn {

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

TCodePoint CodePointAtIndex(std::u16string_view text, int64_t index) {
  if (index < 1 || index > std::ssize(text))
    throw EArgumentOutOfRangeException(
        Format("String index out of range (%d).  Must be >= %d and <= %d", index, 1, text.size()));
  const char16_t unit = text[index - 1];
  if ((unit & 0xF800) != 0xD800) return {unit, 1};
  const char16_t next = index < std::ssize(text) ? text[index] : 0;
  const bool isHigh = unit < 0xDC00;
  if (isHigh && (next & 0xFC00) == 0xDC00)
    return {static_cast<char32_t>(0x10000 + (unit - 0xD800) * 0x400 + (next - 0xDC00)), 2};
  throw EArgumentOutOfRangeException(
      Format("%s surrogate char without a %s surrogate char at index: %d. Check that the string is encoded properly",
             isHigh ? "High" : "Low", isHigh ? "following low" : "preceding high", index));
}

}  // namespace kelvorn
