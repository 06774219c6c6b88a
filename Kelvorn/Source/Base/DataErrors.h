// Errors for readers of data that is not in the format it should have.
#pragma once

#include "Base/Errors.h"

namespace kelvorn {

struct InvalidDataException : Exception {
  using Exception::Exception;
};
struct JSONException : Exception {
  using Exception::Exception;
};

}  // namespace kelvorn
