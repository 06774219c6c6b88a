#pragma once

#include <exception>
#include <string>

// The message of the error that a call raises; empty when it raises none.
template <class F>
std::string MessageOf(F&& call) {
  try {
    call();
  } catch (const std::exception& error) {
    return error.what();
  }
  return {};
}
