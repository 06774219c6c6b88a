#include "Base/TimeZone.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

TEST(TimeZone, IsCountedInMinutesEastOfUTC) {
  for (const auto& [zone, minutes] : {std::pair("EAST-5:30", 330), std::pair("WEST8", -480)}) {
    ::setenv("TZ", zone, 1);
    ::tzset();
    EXPECT_EQ(kelvorn::LocalUtcOffsetMinutes(), minutes) << zone;
  }
}
