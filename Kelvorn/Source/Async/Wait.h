// Waiting with a time-out.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace kelvorn {

// No limit; nor is any longer time-out one, or a negative one.
inline constexpr std::chrono::milliseconds kNoTimeout{0xFFFFFFFF};

// Answers whether the condition holds. The time-out is for the whole wait, however often it is woken.
template <class TCondition>
bool WaitFor(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, std::chrono::milliseconds timeout,
             TCondition condition) {
  if (timeout.count() >= 0 && timeout < kNoTimeout) return changed.wait_for(lock, timeout, condition);
  changed.wait(lock, condition);
  return true;
}

}  // namespace kelvorn
