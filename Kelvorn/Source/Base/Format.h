// Message texts with placeholders, filled without printf: type-safe, and free of the host program's locale.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <type_traits>

namespace kelvorn {

// One argument of Format: a text or an integer.
class TFormatArg {
 public:
  TFormatArg(std::string_view text) : text_(text) {}
  TFormatArg(const std::string& text) : text_(text) {}
  TFormatArg(const char* text) : text_(text) {}
  template <class T, std::enable_if_t<std::is_integral_v<T>, int> = 0>
  TFormatArg(T number) : isNumber_(true), isNegative_(number < T{0}), number_(static_cast<uint64_t>(number)) {}

  void AppendTo(std::string& out, char conversion, int minDigits) const;

 private:
  std::string_view text_;
  bool isNumber_ = false;
  bool isNegative_ = false;
  uint64_t number_ = 0;  // in two's complement
};

// Fills %s, %d and %X (also with a minimum of digits: %.2d) in order; %% is one percent sign.
// A placeholder without an argument stays as it is.
std::string Format(std::string_view format, std::initializer_list<TFormatArg> args);

template <class... Args>
std::string Format(std::string_view format, const Args&... args) {
  return Format(format, std::initializer_list<TFormatArg>{TFormatArg(args)...});
}

}  // namespace kelvorn
