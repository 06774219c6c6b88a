#pragma once

#include <string>

#include "Base/Errors.h"

// The message of the error that a call raises; empty when it raises none.
template <class TError = kelvorn::Exception, class F>
std::string MessageOf(F&& call) {
  try {
    call();
  } catch (const TError& error) {
    return error.Message();
  }
  return {};
}
