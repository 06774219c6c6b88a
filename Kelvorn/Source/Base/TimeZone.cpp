/*
 * Takes the offset that localtime_r reports for the present moment, or 0 if it fails, and shifts
 * the system clock by it.
 */
#include "Base/TimeZone.h"

#include <ctime>

namespace kelvorn {

int LocalUtcOffsetMinutes() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  return localtime_r(&now, &local) ? static_cast<int>(local.tm_gmtoff / 60) : 0;
}

double LocalUtcOffset() {
  return LocalUtcOffsetMinutes() / (24.0 * 60);
}

uint32_t CurrentUnixTime() {
  return static_cast<uint32_t>(std::time(nullptr) + 60 * LocalUtcOffsetMinutes());
}

}  // namespace kelvorn
