// The X display, for a library that is a guest in another's process. Left to itself, FLTK would set the locale and
// the error handlers for good, and end the process when the display cannot be opened or goes away.
#pragma once

#include <mutex>

namespace setup {

// While one lives, its thread may use FLTK; the others wait for their turn.
class TDisplay {
 public:
  TDisplay();
  TDisplay(const TDisplay&) = delete;
  ~TDisplay();

  // False also once the display has gone away.
  bool IsOpen() const;

 private:
  std::unique_lock<std::mutex> turn_;
};

}  // namespace setup
