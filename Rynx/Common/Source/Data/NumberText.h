// Numbers from text. Nothing depends on a locale; blanks around the number are the caller's to trim.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace rynx {

// [sign] decimal digits, or hexadecimal ones behind "$", "x" or "0x": up to 16 of these, read as two's complement.
std::optional<int64_t> TextToInt64(std::string_view text);
// The same; behind a "-" only zero is accepted.
std::optional<uint64_t> TextToUInt64(std::string_view text);
// The same, but it skips spaces before the number, and throws EConvertError for what is none.
uint64_t StringToUInt64(std::string_view text);

// [sign] [digits] [. [digits]] [E [sign] [digits]], with something behind the sign. Missing digits count as zero.
// What is too large for a double is no number, what is too small is zero; there are no infinities.
std::optional<double> TextToDouble(std::string_view text);

// A number (true unless zero), or one of the words True and False.
std::optional<bool> TextToBool(std::string_view text);

}  // namespace rynx
