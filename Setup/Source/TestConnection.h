// Tries the settings of a form as an application would: through the driver manager, which is opened by name.
#pragma once

#include "Form.h"

namespace setup {

struct TTestResult {
  bool IsConnected;
  std::string Message;  // for the user: with the driver's own words, where it had some
};

TTestResult TestConnection(TForm form);

}  // namespace setup
