/*
 * Checks the calendar arithmetic beneath the date types: day numbers, validity, the double that
 * counts days, and time zone offsets. Most values go there and back, through days or milliseconds,
 * so both directions have to agree. The chosen dates lie at leap years, at the limits of years 1
 * and 9999, and around 1899-12-30, where the double is zero.
 */
#include "Data/DateTime.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Support/MessageOf.h"

using namespace rynx;

TEST(Calendar, CountsDays) {
  // Day 1 is 0001-01-01. The row for March 1900 lies 61 days after kDateTimeDay, which is right
  // only if 1900 has no 29 February.
  const struct {
    TODBCDate date;
    int32_t day;
  } cases[] = {{{1, 1, 1}, 1},         {{1899, 12, 30}, kDateTimeDay}, {{1900, 3, 1}, 693655},
               {{1970, 1, 1}, 719163}, {{2000, 2, 29}, 730179},        {{9999, 12, 31}, 3652059}};
  for (const auto& c : cases) {
    EXPECT_EQ(DayOfDate(c.date), c.day);
    EXPECT_TRUE(DateOfDay(c.day) == c.date) << c.day;
  }
}

TEST(Calendar, TellsValidFromInvalid) {
  for (const TODBCDate& good : {TODBCDate{1, 1, 1}, TODBCDate{2000, 2, 29}, TODBCDate{9999, 12, 31}})
    EXPECT_TRUE(IsValidDate(good));
  // Month and day 257 would look like 1 if they were cut to a byte.
  for (const TODBCDate& bad :
       {TODBCDate{0, 0, 0}, TODBCDate{1900, 2, 29}, TODBCDate{2023, 2, 0}, TODBCDate{2023, 13, 1},
        TODBCDate{10000, 1, 1}, TODBCDate{-1, 1, 1}, TODBCDate{2023, 257, 1}, TODBCDate{2023, 1, 257}})
    EXPECT_FALSE(IsValidDate(bad)) << bad.Year << '-' << bad.Month << '-' << bad.Day;
  EXPECT_TRUE(IsValidTimeStamp({2024, 1, 2, 23, 59, 59, 999'999'999}));
  EXPECT_FALSE(IsValidTimeStamp({2024, 1, 2, 24, 0, 0, 0}));
  EXPECT_FALSE(IsValidTimeStamp({2024, 1, 2, 0, 0, 0, 1'000'000'000}));
}

TEST(DateTimes, PassThroughMilliseconds) {
  const struct {
    TSQLTimeStamp value;
    double days;
  } cases[] = {{{1899, 12, 30, 12, 0, 0, 0}, 0.5},
               {{1899, 12, 29, 12, 0, 0, 0}, -1.5},
               {{1899, 12, 29, 6, 0, 0, 0}, -1.25},
               {{2024, 1, 15, 13, 30, 0, 0}, 45306.5625},
               {{1, 1, 1, 6, 0, 0, 0}, -693593.25}};
  for (const auto& c : cases) {
    const int64_t msecs = MSecsOfTimeStamp(c.value);
    EXPECT_TRUE(TimeStampOfMSecs(msecs) == c.value) << c.days;
    EXPECT_EQ(TDateTime::OfMSecs(msecs).Days, c.days);
    EXPECT_EQ(TDateTime{c.days}.MSecs(), msecs);
  }
  const TSQLTimeStamp precise{2024, 12, 31, 23, 59, 59, 123'000'000};
  EXPECT_TRUE(TimeStampOfMSecs(TDateTime::OfMSecs(MSecsOfTimeStamp(precise)).MSecs()) == precise);
  // The last valid day is 3652059 - 693594 = 2958465, so 2958466 is one too many. Values out of
  // range and NaN give 0.
  for (const double outside : {-700000.0, 1e300, -1e300, 2958466.0, std::nan("")})
    EXPECT_EQ(TDateTime{outside}.MSecs(), 0);
}

TEST(Offsets, MeetInUTC) {
  // The 7 in the fraction is far below a millisecond and must survive the shift into the previous
  // year.
  const TSQLTimeStampOffset newYear{{2024, 1, 1, 0, 30, 0, 7}, 1, 0};
  EXPECT_TRUE(SQLTimeStampOffsetToUTC(newYear) == (TSQLTimeStamp{2023, 12, 31, 23, 30, 0, 7}));
  // The minutes take the sign of the hours: -5 and 30 mean five and a half hours behind UTC, so
  // 20:00 becomes 01:30 on the next day.
  const TSQLTimeStampOffset west{{2024, 2, 28, 20, 0, 0, 0}, -5, 30};
  EXPECT_TRUE(SQLTimeStampOffsetToUTC(west) == (TSQLTimeStamp{2024, 2, 29, 1, 30, 0, 0}));
  EXPECT_TRUE(
      (TSQLTimeStampOffset{{2024, 1, 1, 10, 0, 0, 0}, 2, 0} == TSQLTimeStampOffset{{2024, 1, 1, 8, 0, 0, 0}, 0, 0}));
  EXPECT_TRUE(
      (TSQLTimeStampOffset{{2024, 1, 1, 10, 0, 0, 0}, 2, 0} < TSQLTimeStampOffset{{2024, 1, 1, 9, 0, 0, 0}, 0, 0}));
}

TEST(DateTime, IsMadeOfPartsThatExist) {
  EXPECT_FALSE(TryMakeDate({1900, 2, 29}));
  EXPECT_TRUE(TryMakeDate({2000, 2, 29}));
  EXPECT_EQ(TryMakeDate({1900, 1, 1})->Days, 2);
  EXPECT_EQ(TryMakeTime({6, 0, 0}, 0)->Days, 0.25);
  EXPECT_FALSE(TryMakeTime({24, 0, 0}, 0));
  EXPECT_FALSE(TryMakeTime({0, 0, 0}, 1000));
  EXPECT_EQ(TryMakeDateTime({1899, 12, 29}, {12, 0, 0}, 0)->Days, -1.5);
  EXPECT_EQ(DateTimeFromTimeStamp(693594, 43'200'000).Days, 0.5);
  // The message joins the day and the milliseconds with a dot, so 0.5 is day 0 with 5 ms and not
  // half a day.
  EXPECT_EQ(MessageOf([] { DateTimeFromTimeStamp(0, 5); }), "'0.5' is not a valid timestamp");
}
