#pragma once

namespace kelvorn {

// What local time is ahead of UTC at this moment, daylight saving time included.
int LocalUtcOffsetMinutes();

}  // namespace kelvorn
