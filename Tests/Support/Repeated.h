#pragma once

#include <string>
#include <string_view>

inline std::string Repeated(std::string_view text, int count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}
