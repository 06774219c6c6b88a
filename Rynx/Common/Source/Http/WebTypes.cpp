#include "Http/WebTypes.h"

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {

TKvVersion TKvVersion::Parse(std::string_view text) {
  constexpr int32_t kLargest = 0x7FFFFFF;
  const kelvorn::EConvertError invalid("Invalid version format");
  int32_t numbers[] = {0, -1, -1, -1};
  size_t last = 0;
  for (const char c : text) {
    if (c == '.' && ++last < std::size(numbers))
      numbers[last] = 0;
    else if (!kelvorn::IsDigit(c) || (numbers[last] = numbers[last] * 10 + (c - '0')) > kLargest)
      throw invalid;
  }
  if (last == 0) throw invalid;
  return {numbers[0], numbers[1], numbers[2], numbers[3]};
}

std::string TKvVersion::ToString() const {
  std::string text = kelvorn::Format("%d.%d", Major, Minor);
  for (const int32_t number : {Build, Revision})
    if (number >= 0) text += kelvorn::Format(".%d", number);
  return text;
}

}  // namespace rynx
