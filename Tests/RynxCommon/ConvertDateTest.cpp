/*
 * Runs tables of conversions between dates, times, timestamps, texts and variants. Each row names
 * the source type and value, the target type, the expected status and the value expected in the
 * target, followed where needed by limits such as its length. Rows that fail state a target value,
 * too, often a fallback such as 1899-12-30. The fixture fixes the time zone, on which conversions
 * of timestamps with an offset depend.
 */
#include "Convert/Dates.h"

#include <cstdlib>
#include <ctime>

#include "TestValue.h"

using namespace rynx;

namespace {

class ConvertDateTest : public testing::Test {
 protected:
  ConvertDateTest() {
    ::setenv("TZ", "EAST-1", 1);  // an hour ahead of UTC, all year
    ::tzset();
  }
};

}  // namespace

// Losing a part is reported, but the rest is still delivered: 2024-03-07 10:00 gives its date with
// csDataTruncated, and its time as 10 * 3,600,000 = 36,000,000 milliseconds. The day 1899-12-30
// counts as no date, so taking the time from it loses nothing. Fractions are cut, not rounded:
// .999999999 becomes .999.
TEST_F(ConvertDateTest, BetweenDatesAndTimes) {
  // A time with an offset is turned into local time. 10:00:00.5 +02:00 is 08:00:00.5 in UTC and so
  // 09:00:00.5 here; 20:30 -05:30 is 02:00 of the next day in UTC, which moves the date to
  // 2020-01-02. The all-zero timestamp is not shifted, and 9999-12-31 23:30 fails because it would
  // pass into the year 10000.
  const TConversion cases[] = {
      {dtDate, "2024-03-07", dtDateTime, csSuccess, "2024-03-07 00:00:00"},
      {dtDate, "0", dtDateTime, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtDate, "1", dtSQLTimeStamp, csSuccess, "0001-01-01 00:00:00"},
      {dtDate, "2147483647", dtSQLTimeStamp, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtTime, "10:30", dtSQLTimeStamp, csSuccess, "1899-12-30 10:30:00"},
      {dtTime, "-1", dtDateTime, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtDateTime, "2024-03-07 10:00", dtDate, csDataTruncated, "2024-03-07"},
      {dtDateTime, "2024-03-07", dtDate, csSuccess, "2024-03-07"},
      {dtDateTime, "2024-03-07 10:00", dtTime, csDataTruncated, "36000000"},
      {dtDateTime, "1899-12-30 10:00", dtTime, csSuccess, "36000000"},
      {dtDateTime, "0", dtSQLTimeStamp, csInvalidDateTimeValue, "1899-12-30 00:00:00"},

      {dtSQLTimeStamp, "0100-03-07 23:59:59.999999999", dtDateTime, csSuccess, "0100-03-07 23:59:59.999"},
      {dtSQLTimeStamp, "0000-00-00", dtDate, csSuccess, "1899-12-30"},
      {dtSQLTimeStamp, "0000-00-00 10:00:00", dtTime, csSuccess, "36000000"},
      {dtSQLTimeStamp, "2021-02-29", dtDate, csInvalidSQLTimeStampValue, "1899-12-30"},
      {dtSQLTimeStamp, "2021-03-01 24:00:00", dtTime, csInvalidSQLTimeStampValue, "0"},

      {dtSQLTimeStamp, "2024-03-07 10:00:00.000000001", dtSQLTimeStampOffset, csSuccess,
       "2024-03-07 10:00:00.000000001 60"},
      {dtSQLTimeStampOffset, "1850-01-01 10:00:00.5 +02:00", dtSQLTimeStamp, csSuccess, "1850-01-01 09:00:00.5"},
      {dtSQLTimeStampOffset, "2020-01-01 20:30:00 -05:30", dtDate, csDataTruncated, "2020-01-02"},
      {dtSQLTimeStampOffset, "2020-01-01 10:00:00 +02:75", dtSQLTimeStamp, csInvalidSQLTimeStampValue,
       "2020-01-01 09:00:00"},
      {dtSQLTimeStampOffset, "0000-00-00 00:00:00 +02:00", dtSQLTimeStamp, csSuccess, "0000-00-00 00:00:00"},
      {dtSQLTimeStampOffset, "9999-12-31 23:30:00 +00:00", dtSQLTimeStamp, csInvalidDateTimeValue,
       "1899-12-30 00:00:00"},
  };
  for (const auto& c : cases) Check(c);
}

TEST_F(ConvertDateTest, IntoTexts) {
  // A time beyond one day wraps: 90,000,000 milliseconds are 25 hours and print as 01:00:00. The
  // last number limits the fraction digits, which cuts .129 to .12. Where 10 characters must hold
  // 19, both kinds of target get just the date, but a string reports csValueOverflow and a memo
  // csStringTruncated.
  const TConversion cases[] = {
      {dtDate, "2024-03-07", dtAStr, csSuccess, "2024-03-07"},
      {dtDate, "0", dtAStr, csInvalidDateTimeValue, ""},
      {dtTime, "10:30:05", dtWStr, csSuccess, "10:30:05"},
      {dtTime, "90000000", dtExtAStr, csSuccess, "01:00:00"},
      {dtDateTime, "2024-03-07", dtAStr, csSuccess, "2024-03-07 00:00:00"},
      {dtDateTime, "2024-03-07 10:30:00.123", dtAStr, csSuccess, "2024-03-07 10:30:00.123", -1, 0, 6},
      {dtSQLTimeStamp, "2024-03-07 10:30:00.000005", dtExtWStr, csSuccess, "2024-03-07 10:30:00.000005", -1, 0, 6},
      {dtSQLTimeStamp, "2024-03-07 10:30:00.129", dtAStr, csSuccess, "2024-03-07 10:30:00.12", -1, 0, 2},
      {dtSQLTimeStamp, "0000-00-00", dtAStr, csSuccess, "0000-00-00 00:00:00", 19},
      {dtSQLTimeStamp, "2024-03-07 10:30:00", dtWStr, csValueOverflow, "2024-03-07", 10},
      {dtSQLTimeStamp, "2024-03-07 10:30:00", dtMemo, csStringTruncated, "2024-03-07", 10},
      {dtSQLTimeStampOffset, "2024-03-07 10:30:00 -05:30", dtAStr, csSuccess, "2024-03-07 10:30:00 -05:30"},
      {dtSQLTimeStampOffset, "2024-03-07 10:30:00 +10:05", dtWideMemo, csSuccess, "2024-03-07 10:30:00.0 +10:05", 0,
       0, 1},
  };
  for (const auto& c : cases) Check(c);

  // In these settings the day comes first, so 07/03/2024 is 7 March both when written and when
  // read.
  TFormatSettings british;
  british.HasInvariantDates = false;
  british.ShortDateFormat = "dd/mm/yyyy";
  british.DateSeparator = "/";
  Check({dtDate, "2024-03-07", dtAStr, csSuccess, "07/03/2024"}, british);
  Check({dtTime, "10:30", dtAStr, csSuccess, "10:30:00"}, british);
  Check({dtSQLTimeStamp, "2024-03-07", dtAStr, csSuccess, "07/03/2024 00:00:00.00", -1, 0, 2}, british);
  Check({dtAStr, "07/03/2024 10:30", dtSQLTimeStamp, csSuccess, "2024-03-07 10:30:00"}, british);
  Check({dtAStr, "00/00/0000 00:00:00", dtSQLTimeStamp, csSuccess, "0000-00-00 00:00:00"}, british);
}

TEST_F(ConvertDateTest, IntoTextsOfAFormatThatMayShrink) {
  // Room is the length of the target. With 10 characters 02:05:09 PM, which needs 11, gives way to
  // the 24-hour 14:05:09. A fraction shrinks by digits: 21 characters leave one, and at 19 the
  // point goes as well. None of this is reported as a loss.
  const struct {
    const char* Format;
    int64_t Room;
    const char* Text;
  } cases[] = {
      {"dd.mm.yy", 20, "07.03.24"},
      {"hh:mm:ss AM/PM", 20, "02:05:09 PM"},
      {"hh:mm:ss AM/PM", 10, "14:05:09"},
      {"yyyy-mm-dd hh:mm:ss.zzz", 23, "2024-03-07 14:05:09.005"},
      {"yyyy-mm-dd hh:mm:ss.zzz", 21, "2024-03-07 14:05:09.0"},
      {"yyyy-mm-dd hh:mm:ss.zzz", 19, "2024-03-07 14:05:09"},
  };
  for (const auto& c : cases) {
    TTestValue source(dtSQLTimeStamp, "2024-03-07 14:05:09.005"), dest(dtAStr, c.Room);
    TConvertInfo info = source.To(dest, c.Room);
    info.Format = c.Format;
    EXPECT_EQ(FindConverter(dtSQLTimeStamp, dtAStr)(info), csSuccess);
    EXPECT_EQ(dest.Text(info.DestLen), c.Text);
  }
}

TEST_F(ConvertDateTest, FromTextsAndVariants) {
  // A text with date and time yields its time with csSuccess, unlike a dtDateTime, but its date
  // with csDataTruncated. The all-zero date is accepted by dtSQLTimeStamp and refused by dtDate.
  // As dtSQLTimeStampOffset a text gets offset 0, a variant the 60 minutes of the local zone.
  const TConversion cases[] = {
      {dtAStr, " 2024-02-10 12:30:45.5 ", dtSQLTimeStamp, csSuccess, "2024-02-10 12:30:45.5"},
      {dtWStr, "2024-02-10", dtDate, csSuccess, "2024-02-10"},
      {dtAStr, "2024-02-10 12:00", dtDate, csDataTruncated, "2024-02-10"},
      {dtAStr, "2024-02-30", dtDate, csInvalidDateTimeValue, "1899-12-30"},
      {dtMemo, "2024-02-10 12:00", dtTime, csSuccess, "43200000"},
      {dtExtAStr, "10:30:00", dtTime, csSuccess, "37800000"},
      {dtExtWStr, "abc", dtDateTime, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtWideMemo, "2024-02-10 12:00", dtSQLTimeStampOffset, csSuccess, "2024-02-10 12:00:00 0"},
      {dtAStr, "0000-00-00 00:00:00", dtSQLTimeStamp, csSuccess, "0000-00-00 00:00:00"},
      {dtAStr, "0000-00-00", dtDate, csInvalidDateTimeValue, "1899-12-30"},

      {dtVariant, "2024-01-15 13:30", dtDate, csDataTruncated, "2024-01-15"},
      {dtVariant, "10:30", dtTime, csSuccess, "37800000"},
      {dtVariant, "2024-01-15 13:30", dtSQLTimeStampOffset, csSuccess, "2024-01-15 13:30:00 60"},
      {dtVariant, "soon", dtSQLTimeStamp, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtSQLTimeStamp, "2024-01-15 13:30:00.000001", dtVariant, csSuccess, "2024-01-15 13:30:00.000001"},
      {dtDate, "0", dtVariant, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
  };
  for (const auto& c : cases) Check(c);
}

TEST(Dates, PassBetweenTheStructuresOfODBC) {
  const TSQLTimeStamp afternoon{2024, 3, 7, 14, 5, 9, 5}, midnight{2024, 3, 7, 0, 0, 0, 5};
  TODBCDate date;
  EXPECT_EQ(ConvertDate(afternoon, date), csValueOutOfRange);
  EXPECT_EQ(date, (TODBCDate{2024, 3, 7}));
  // The fraction of 5 in midnight does not count as a lost time.
  EXPECT_EQ(ConvertDate(midnight, date), csSuccess);
  EXPECT_EQ(ConvertDate("2024-03-07 14:05:09", date, InvariantFormatSettings), csDataTruncated);
  EXPECT_EQ(date, (TODBCDate{2024, 3, 7}));
  EXPECT_EQ(ConvertDate("0000-00-00", date, InvariantFormatSettings), csSuccess);
  EXPECT_EQ(date, TODBCDate());
  // A date that is zero throughout passes as empty; one with only a day is refused.
  EXPECT_EQ(ConvertDate("0000-00-01", date, InvariantFormatSettings), csInvalidDateTimeValue);

  TODBCTime time;
  EXPECT_EQ(ConvertDate(afternoon, time), csDataTruncated);
  EXPECT_EQ(time, (TODBCTime{14, 5, 9}));
  EXPECT_EQ(ConvertDate("14:05:09", time, InvariantFormatSettings), csSuccess);
  EXPECT_EQ(time, (TODBCTime{14, 5, 9}));

  TSQLTimeStamp moment;
  // Hours beyond 23 have to survive the way through a timestamp and back.
  EXPECT_EQ(ConvertDate(TODBCTime{838, 59, 59}, moment), csSuccess);
  EXPECT_EQ(ConvertDate(moment, time), csSuccess);
  EXPECT_EQ(time, (TODBCTime{838, 59, 59}));
}
