#include "Base/TimeZone.h"

#include <ctime>

namespace kelvorn {

int LocalUtcOffsetMinutes() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  return localtime_r(&now, &local) ? static_cast<int>(local.tm_gmtoff / 60) : 0;
}

}  // namespace kelvorn
