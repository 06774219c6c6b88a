#include "Base/Errors.h"

namespace kelvorn {

const char* ErrorText(TKvErrorCode code) {
  static constexpr const char* kTexts[] = {
#define X(name, message) message,
#include "Base/ErrorCodes.inc"
#undef X
  };
  const auto index = static_cast<size_t>(code);
  return index < std::size(kTexts) ? kTexts[index] : "";
}

}  // namespace kelvorn
