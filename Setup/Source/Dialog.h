// The window: a thin layer over a TForm.
#pragma once

#include "Display.h"
#include "Form.h"

namespace setup {

struct TDialogOptions {
  const char* Title;
  bool IsDataSource = false;  // has a name and a description
  // Called when the user confirms. What Question answers, unless it is empty, the user has to confirm as well. What
  // either of them throws is shown, and the dialog stays.
  std::function<std::string()> Question = [] { return std::string(); };
  std::function<void()> Accept = [] {};
};

// Lets the user change the form. False when the user cancelled; the form may have changed all the same.
bool ShowDialog(const TDisplay& display, TForm& form, const TDialogOptions& options);

}  // namespace setup
