// A moment by which something has to be done.
#pragma once

#include <algorithm>
#include <chrono>
#include <climits>

namespace rynx {

// Spans of time are in the terms of poll: milliseconds, -1 for no limit.
class TDeadline {
 public:
  TDeadline() = default;  // never
  explicit TDeadline(int milliseconds)
      : end_(milliseconds < 0 ? kNever : TClock::now() + std::chrono::milliseconds(milliseconds)) {}

  // As time-outs are given: 0 for no limit.
  static TDeadline OfSeconds(int seconds) {
    return TDeadline(seconds <= 0 ? -1 : seconds > INT_MAX / 1000 ? INT_MAX : seconds * 1000);
  }

  bool IsLimited() const { return end_ != kNever; }
  bool HasPassed() const { return Left() == 0; }
  int Left() const {
    if (!IsLimited()) return -1;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - TClock::now()).count();
    return left > 0 ? static_cast<int>(left) : 0;
  }

  friend TDeadline Earlier(const TDeadline& a, const TDeadline& b) { return a.end_ < b.end_ ? a : b; }

 private:
  using TClock = std::chrono::steady_clock;
  static constexpr TClock::time_point kNever = TClock::time_point::max();

  TClock::time_point end_ = kNever;
};

}  // namespace rynx
