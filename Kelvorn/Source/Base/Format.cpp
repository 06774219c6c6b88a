#include "Base/Format.h"

#include <algorithm>
#include <charconv>
#include <iterator>

#include "Base/Text.h"

namespace kelvorn {

void TFormatArg::AppendTo(std::string& out, char conversion, int minDigits) const {
  if (!isNumber_) {
    out += text_;
    return;
  }
  char digits[24];
  const bool isHex = conversion == 'X';
  const bool hasSign = isNegative_ && !isHex;
  char* const end =
      std::to_chars(digits, digits + sizeof digits, hasSign ? 0 - number_ : number_, isHex ? 16 : 10).ptr;
  if (hasSign) out += '-';
  if (const auto length = end - digits; length < minDigits) out.append(minDigits - length, '0');
  std::transform(digits, end, std::back_inserter(out), AsciiUpper);
}

std::string Format(std::string_view format, std::initializer_list<TFormatArg> args) {
  std::string out;
  out.reserve(format.size() + 16 * args.size());
  auto arg = args.begin();
  for (size_t i = 0; i < format.size(); ++i) {
    if (format[i] != '%') {
      out += format[i];
      continue;
    }
    size_t at = i + 1;
    int minDigits = 0;
    if (at < format.size() && format[at] == '.')
      for (++at; at < format.size() && format[at] >= '0' && format[at] <= '9'; ++at)
        minDigits = minDigits * 10 + (format[at] - '0');
    const char conversion = at < format.size() ? format[at] : '\0';
    if (conversion == '%') {
      out += '%';
      i = at;
    } else if ((conversion == 's' || conversion == 'd' || conversion == 'X') && arg != args.end()) {
      (arg++)->AppendTo(out, conversion, minDigits);
      i = at;
    } else {
      out += '%';
    }
  }
  return out;
}

}  // namespace kelvorn
