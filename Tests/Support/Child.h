#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <type_traits>

// Runs a step in a forked child, which ends without any clean-up. False when the child crashes or the step answers
// false.
template <class TStep>
bool SucceedsInChild(TStep step) {
  const pid_t child = fork();
  if (child == 0) {
    [&]() noexcept {
      if constexpr (std::is_void_v<decltype(step())>)
        step();
      else if (!step())
        _exit(1);
    }();
    _exit(0);
  }
  int status = -1;
  return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}
