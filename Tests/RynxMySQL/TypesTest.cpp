/*
 * Checks the parsing of server versions, the lookup of charsets and the wording of client errors.
 * They are plain functions and one exception type, so no server is needed.
 */
#include "Protocol/MySqlTypes.h"

#include <gtest/gtest.h>

using namespace rynx;

TEST(Types, ServerVersions) {
  const struct {
    const char* Text;
    int Major, Minor, Release;
    bool IsMariaDB;
  } cases[] = {
      {"5.5.5-10.6.12-MariaDB-log", 10, 6, 12, true},
      {"11.4.2-MariaDB", 11, 4, 2, true},
      {"8.0.36", 8, 0, 36, false},
      {"5.5.5-m3", 5, 5, 5, false},
      {"8.0-proxy", 8, 0, 0, false},
      {"", 0, 0, 0, false},
  };
  // A leading "5.5.5-" is skipped if a version follows it, as in "5.5.5-10.6.12", but "5.5.5-m3"
  // really is 5.5.5. Missing parts count as 0.
  for (const auto& c : cases) {
    const TMySQLVersion version = ParseMySQLVersion(c.Text);
    EXPECT_EQ(std::tie(version.Major, version.Minor, version.Release, version.IsMariaDB),
              std::tie(c.Major, c.Minor, c.Release, c.IsMariaDB))
        << c.Text;
  }
}

TEST(Types, Charsets) {
  EXPECT_EQ(GetCharsetNumber("utf8mb4"), 45);
  EXPECT_EQ(GetCharsetMaxLength("utf8mb4"), 4);
  // Names are matched by case; an unknown one gives number 0 and length 1.
  EXPECT_EQ(GetCharsetNumber("UTF8MB4"), 0);
  EXPECT_EQ(GetCharsetMaxLength("UTF8MB4"), 1);
}

TEST(Types, ErrorMessages) {
  EXPECT_EQ(EMySqlException(2003, "", {"host", 111}).Message(), "Can't connect to MySQL server on 'host' (111)");
  // A given text replaces the standard one here, whereas for 2013 it is appended on a new line.
  EXPECT_EQ(EMySqlException(2003, "why", {"host", 111}).Message(), "why");
  EXPECT_EQ(EMySqlException(2013, "why").Message(), "Lost connection to MySQL server during query\r\nwhy");
  EXPECT_EQ(EMySqlException(1999, "why").Message(), "why");
  EXPECT_EQ(EMySqlException(2047).Message(), "Invalid connection handle");
}
