#include "Base/Errors.h"

#include <clocale>
#include <cstring>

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

std::string SystemErrorText(int code) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strerror_l(code, plain);
}

static std::string JoinMessages(const std::vector<std::exception_ptr>& exceptions) {
  std::string text;
  for (const std::exception_ptr& exception : exceptions) {
    if (!text.empty()) text += "\r\n";
    try {
      std::rethrow_exception(exception);
    } catch (const std::exception& error) {
      text += error.what();
    }
  }
  return text;
}

AggregateException::AggregateException(std::vector<std::exception_ptr> exceptions)
    : Exception(JoinMessages(exceptions)), exceptions_(std::move(exceptions)) {}

}  // namespace kelvorn
