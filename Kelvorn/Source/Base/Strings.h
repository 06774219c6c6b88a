// Replacing in texts, splitting them, and looking into UTF-16.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Base/Errors.h"

namespace kelvorn {

// Every occurrence, from left to right; what was put in is not searched again. An empty `oldValue` occurs nowhere.
std::string Replace(std::string_view text, std::string_view oldValue, std::string_view newValue);

// The parts between the separators that are not empty. With `trim` they first lose the spaces, tabs and line ends at
// both ends.
std::vector<std::string> SplitToList(std::string_view text, char separator, bool trim);

struct EArgumentOutOfRangeException : ArgumentException {
  using ArgumentException::ArgumentException;
};

struct TCodePoint {
  char32_t Value;
  size_t CharLength;  // in units of UTF-16
};
// The index counts units from 1. Throws when it lies outside the text, or where no well-formed character begins.
TCodePoint CodePointAtIndex(std::u16string_view text, int64_t index);

}  // namespace kelvorn
