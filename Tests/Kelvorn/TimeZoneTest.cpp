/*
 * Checks the local offset and time against zones set by hand; POSIX counts these westwards, so
 * EAST-5:30 means 330 minutes east.
 */
#include "Base/TimeZone.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

TEST(TimeZone, IsCountedInMinutesEastOfUTC) {
  for (const auto& [zone, minutes] : {std::pair("EAST-5:30", 330), std::pair("WEST8", -480)}) {
    ::setenv("TZ", zone, 1);
    ::tzset();
    EXPECT_EQ(kelvorn::LocalUtcOffsetMinutes(), minutes) << zone;
    EXPECT_NEAR(kelvorn::LocalUtcOffset() * 24, minutes / 60.0, 1e-9);
    // CurrentUnixTime contains the offset, which is taken off again here.
    const auto before = std::time(nullptr), utc = int64_t{kelvorn::CurrentUnixTime()} - 60 * minutes;
    EXPECT_TRUE(before <= utc && utc <= std::time(nullptr));
  }
}
