// The local clock in the units of stored dates and of protocols.
#pragma once

#include <cstdint>
#include <ctime>

#include "Base/TimeZone.h"

namespace kelvorn {

// What local time is ahead of UTC, in days.
inline double LocalUtcOffset() {
  return LocalUtcOffsetMinutes() / (24.0 * 60);
}

// The seconds from the start of 1970 to what the local clock shows: not UTC.
inline uint32_t CurrentUnixTime() {
  return static_cast<uint32_t>(std::time(nullptr) + 60 * LocalUtcOffsetMinutes());
}

}  // namespace kelvorn
