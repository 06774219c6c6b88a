/*
 * Checks the way from time stamps to text and back, in the invariant form, with custom formats and
 * with the settings of a locale. Direct writes without a format and also serves the parser test,
 * where expected and parsed values are compared as text with nine digits of fraction. The last
 * test starts child processes, because the regional settings are read once for each process.
 */
#include "Data/DateTimeText.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include "Support/Folder.h"

using namespace rynx;

namespace {

const TSQLTimeStamp kAfternoon{2024, 3, 7, 14, 5, 9, 5'000'000};  // a Thursday
const TSQLTimeStamp kMidnight{2024, 3, 7, 0, 0, 0, 0};

std::string Direct(const TSQLTimeStamp& value, int digits) {
  // The writers return the end of what they wrote, and the string is built from that range, so no
  // terminator is needed.
  char text[kDateTimeText];
  char* end = WriteTimeStamp(text, value);
  if (digits > 0) end = WriteFraction(end, value.Fractions, digits);
  return std::string(text, end);
}

}  // namespace

TEST(DateTimeText, WritesTheInvariantForms) {
  EXPECT_EQ(Direct(kAfternoon, 0), "2024-03-07 14:05:09");
  EXPECT_EQ(Direct(kAfternoon, 3), "2024-03-07 14:05:09.005");
  EXPECT_EQ(Direct({1, 1, 1, 0, 0, 0, 999'999'999}, 9), "0001-01-01 00:00:00.999999999");
  EXPECT_EQ(Direct({0, 0, 0, 838, 59, 59, 0}, 0), "0000-00-00 838:59:59");
  // The extreme field values give very long text, so a change that writes more characters may also
  // need a larger kDateTimeText.
  EXPECT_LE(Direct({INT16_MIN, 65535, 65535, 65535, 65535, 65535, UINT32_MAX}, 9).size(), kDateTimeText);
}

TEST(DateTimeText, FollowsTheFormat) {
  // An empty format gives the date, and the time only if it is not midnight. After hours, mm means
  // minutes, and otherwise the month: "hh:mm mm" gives 14:05 03. A marker such as ampm switches
  // only the hour next to it to twelve hours, so "h hh ampm" gives 14 02 PM, and a quoted marker
  // is plain text. Names of months or days that do not exist are empty.
  const struct {
    const char* format;
    TSQLTimeStamp value;
    const char* text;
  } cases[] = {
      {"", kAfternoon, "2024-03-07 14:05:09"},
      {"", kMidnight, "2024-03-07"},
      {"ddddd tt", kMidnight, "2024-03-07 00:00:00"},
      {"YYYY-MM-DD HH:NN:SS", kAfternoon, "2024-03-07 14:05:09"},
      {"hh:mm:ss.zzz", kAfternoon, "14:05:09.005"},
      {"hh:mm mm", kAfternoon, "14:05 03"},
      {"h:nn AM/PM", kAfternoon, "2:05 PM"},
      {"h:nn a/p", kMidnight, "12:00 a"},
      {"ampm h", kAfternoon, "PM 2"},
      {"h hh ampm", kAfternoon, "14 02 PM"},
      {"h 'am/pm'", kAfternoon, "14 am/pm"},
      {"d/m/yy ddd dddd mmm mmmm", kAfternoon, "7-3-24 THU Thursday MAR March"},
      {"aaa \"den\" d. t", kAfternoon, "THU den 7. 14:05"},
      {"dddddd", kAfternoon, "2024-MAR-07"},
      {"€d 'open", kAfternoon, "€7 open"},
      {"mmm ddd", {2024, 13, 40, 0, 0, 0, 0}, " "},
      {"e ee eee y", {2009, 3, 7, 0, 0, 0, 0}, "9 09 2009 09"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(FormatSQLTimeStamp(c.format, c.value, InvariantFormatSettings), c.text) << c.format;

  TFormatSettings circular;
  // Both formats refer to themselves. Formatting must still end, and with a short result.
  circular.ShortDateFormat = "ddddd-c";
  circular.LongTimeFormat = "tt";
  EXPECT_LT(FormatSQLTimeStamp("c", kAfternoon, circular).size(), 10);
}

TEST(DateTimeText, ReadsDatesAndTimes) {
  TFormatSettings british, finnish;
  british.ShortDateFormat = "dd/mm/yyyy";
  finnish.ShortDateFormat = "dd.mm.yyyy";
  finnish.TimeSeparator = ".";
  finnish.DecimalSeparator = ",";
  finnish.TimeAMString = "ap.";
  finnish.TimePMString = "ip.";
  // The rows hold references to the settings, so british and finnish have to be declared before
  // the table and outlive it.
  const struct {
    const char* text;
    const TFormatSettings& settings;
    TSQLTimeStamp value;
  } cases[] = {
      {"2024-03-07", InvariantFormatSettings, kMidnight},
      {"  2024-3-7 14:05:09.005  ", InvariantFormatSettings, kAfternoon},
      {"2024-03-07  14:05:09.0050000009", InvariantFormatSettings, kAfternoon},
      {"24/03/07 00:00", InvariantFormatSettings, kMidnight},
      {"70-01-01", InvariantFormatSettings, {1970, 1, 1, 0, 0, 0, 0}},
      {"10:30:00", InvariantFormatSettings, {1899, 12, 30, 10, 30, 0, 0}},
      {"12:05 am", InvariantFormatSettings, {1899, 12, 30, 0, 5, 0, 0}},
      {"2:05:09.005PM", InvariantFormatSettings, {1899, 12, 30, 14, 5, 9, 5'000'000}},
      {"07/03/2024", british, kMidnight},
      {"2024-03-07 14:05:09.005", british, kAfternoon},
      {"7.3.2024 14.05.09,005", finnish, kAfternoon},
      {"14.05.09", finnish, {1899, 12, 30, 14, 5, 9, 0}},
      {"2.05.09 ip.", finnish, {1899, 12, 30, 14, 5, 9, 0}},
  };
  for (const auto& c : cases) {
    const auto value = ParseDateTime(c.text, c.settings);
    ASSERT_TRUE(value) << c.text;
    EXPECT_EQ(Direct(*value, 9), Direct(c.value, 9)) << c.text;
  }
  // A date needs all three parts with the same separator, and a time at least hours and minutes. A
  // fraction needs seconds, and hours with AM or PM run from 1 to 12. The zero date can be written
  // but not read.
  for (const char* bad : {"",
                          " ",
                          "abc",
                          "2024",
                          "2024-03",
                          "2024-03-",
                          "2024-03/07",
                          "1900-02-29",
                          "0000-00-00",
                          "2024-13-01",
                          "31/12/2024",
                          "2024-03-07x",
                          "2024-03-07 10",
                          "2024-03-07 24:00:00",
                          "2024-03-07 10:60",
                          "10:30:00.",
                          "10:30.5",
                          "2024-03-07 10:00:00 +02:00",
                          "13:00 PM",
                          "0:30 AM",
                          "20240307",
                          "2024-03-07-08"})
    EXPECT_FALSE(ParseDateTime(bad, InvariantFormatSettings)) << bad;
}

// The settings are read once for a process: each locale needs its own. Every machine has C; the Norwegian one has
// names of months in its dates, and no seconds.
TEST(FormatSettings, FollowTheUserWhereAsked) {
  const TFolder folder;
  const std::string make = "localedef -i nb_NO -f UTF-8 " + folder / "nb_NO";
  ASSERT_EQ(std::system(make.c_str()), 0);
  ::setenv("LOCPATH", folder.Path().c_str(), 1);
  for (const auto& [locale, text] : {std::pair("C", "03/07/2024 14:05:09"), {"nb_NO", "07.03.2024 14.05.09"}}) {
    ::setenv("LC_ALL", locale, 1);
    // The copy in the capture is needed because lambdas could not capture structured bindings
    // before C++20.
    const auto followsIt = [text = text] {
      const TFormatSettings dates = RegionalFormatSettings(false, true);
      // The formatted text has no fraction, so the milliseconds are added by hand to let the
      // parsed value equal kAfternoon.
      const auto back = ParseDateTime(std::string(text) + ".005", dates);
      return !dates.HasInvariantDates && FormatSQLTimeStamp("", kAfternoon, dates) == text && back == kAfternoon;
    };
    // The child reports its result only through the exit code, and _Exit ends it without running
    // destructors or exit handlers. The parent must not read the regional settings before this,
    // since a forked child would inherit them.
    EXPECT_EXIT(std::_Exit(followsIt() ? 0 : 1), testing::ExitedWithCode(0), "") << locale;
  }
  ::unsetenv("LOCPATH");
  // Without the second flag, the dates stay invariant whatever the first one says.
  EXPECT_TRUE(RegionalFormatSettings(true, false).HasInvariantDates);
  EXPECT_TRUE(RegionalFormatSettings(false, false).HasInvariantDates);
}
