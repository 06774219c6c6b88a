// The local time zone, and its clock.
#pragma once

#include <cstdint>

namespace kelvorn {

// What local time is ahead of UTC at this moment, daylight saving time included.
int LocalUtcOffsetMinutes();
// The same in days.
double LocalUtcOffset();

// The seconds from the start of 1970 to what the local clock shows: not UTC.
uint32_t CurrentUnixTime();

}  // namespace kelvorn
