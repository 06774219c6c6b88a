#pragma once

#include "Base/Errors.h"

// The code of the error that a call raises, seSuccess when it raises none.
template <class F>
kelvorn::TKvErrorCode ErrorOf(F&& call) {
  try {
    call();
  } catch (const kelvorn::EKvError& error) {
    return error.ErrorCode();
  }
  return kelvorn::seSuccess;
}
