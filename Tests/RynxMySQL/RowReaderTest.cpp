// Values as servers write them.
#include "Columns/MyRowReader.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Protocol/MySqlBinaryRow.h"
#include "Support/MessageOf.h"

using namespace rynx;

// Feeds the reader values as text and as binary packets and compares what comes out. Timestamps
// are told apart by their length, floats beyond the range become infinity or zero while malformed
// ones throw, and binary dates of an impossible length are refused by type name.
TEST(RowReader, TimeStampsOfAllServers) {
  // Two-digit years turn at 70: "69" gives 2069 and "70" gives 1970. A missing month or day reads
  // as 1. The calendar is not checked, as 1970 had no 29 February.
  const struct {
    std::string_view Sent;
    TSQLTimeStamp Read;
  } cases[] = {
      {"2024-02-29 07:08:09", {2024, 2, 29, 7, 8, 9, 0}},
      {"2024-02-29 07:08:09.123", {2024, 2, 29, 7, 8, 9, 123'000'000}},
      {"2024-02-29", {2024, 2, 29, 0, 0, 0, 0}},
      {"0000-00-00 00:00:00", {0, 0, 0, 0, 0, 0, 0}},
      // The widths that TIMESTAMP columns had before 4.1.
      {"20240229070809", {2024, 2, 29, 7, 8, 9, 0}},
      {"690229070809", {2069, 2, 29, 7, 8, 9, 0}},
      {"7002290708", {1970, 2, 29, 7, 8, 0, 0}},
      {"20240229", {2024, 2, 29, 0, 0, 0, 0}},
      {"240229", {2024, 2, 29, 0, 0, 0, 0}},
      {"2402", {2024, 2, 1, 0, 0, 0, 0}},
      {"24", {2024, 1, 1, 0, 0, 0, 0}},
  };
  for (const auto& c : cases) EXPECT_TRUE(ReadTimeStamp(c.Sent) == c.Read) << c.Sent;
}

TEST(RowReader, FloatsWithoutGuessing) {
  EXPECT_EQ(ReadFloat("1.5e-3"), 0.0015);
  // Rounded to 15 digits, the number lies just beyond the largest double.
  EXPECT_EQ(ReadFloat("-1.79769313486232e308"), -INFINITY);  // as old servers write the lowest
  EXPECT_EQ(ReadSingle("1e300"), INFINITY);
  EXPECT_EQ(ReadSingle("-1e-300"), 0);
  for (const char* wrong : {"abc", "1.5x", ""}) EXPECT_THROW(ReadFloat(wrong), kelvorn::Exception) << wrong;
}

TEST(RowReader, NoDatesOfLengthsThatNoServerSends) {
  for (const auto& [type, name] : {std::pair{mtDate, "DATE"}, {mtTimestamp, "DATETIME"}, {mtTime, "TIME"}}) {
    TMySqlFieldInfo field;
    field.MyType = type;
    // The first byte is the length, 5, and five bytes follow, so the length itself is at fault and
    // not a short packet.
    TPacketReader row("\x05\x01\x01\x01\x01\x01");
    TValueText text;
    EXPECT_EQ(MessageOf([&] { ReadBinaryValue(row, field, text); }),
              std::string("Invalid FIELD_TYPE_") + name + " Length = 5");
  }
}
