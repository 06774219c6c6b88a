// The locale that the host program has set changes nothing.
#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

#include "Support/Client.h"
#include "Support/Folder.h"

namespace {

// Checks that numbers, dates and messages look the same whatever locale the process runs in,
// unless keywords ask for the user's formats. Everything gathers results that a locale could
// alter, once before the first setlocale and again under each locale made by MakeLocale. Message
// gives the text of a failed connection, or an empty one if it succeeds. Locale and environment
// belong to the whole process, so the order of these steps matters.
std::string Message(const std::string& keywords) {
  try {
    TClient client(keywords);
    return {};
  } catch (const TOdbcFailure& failure) {
    return failure.what();
  }
}

// What an application sees of numbers, dates, texts and messages.
TTextRows Everything() {
  const TClient client;
  const TStatement statement(client);
  char decimal[] = "-1234.5";
  double number = 0.5;
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_DECIMAL, 10, 2, decimal, 0, nullptr);
  SQLBindParameter(statement.Handle(), 2, SQL_PARAM_INPUT, SQL_C_DOUBLE, SQL_DOUBLE, 15, 0, &number, 0, nullptr);
  SQLBindParameter(statement.Handle(), 3, SQL_PARAM_INPUT, SQL_C_DOUBLE, SQL_VARCHAR, 15, 0, &number, 0, nullptr);
  statement.Execute("SELECT ?, ?, ?, 'İé😀', 1234567.25, 1.5e0, TIMESTAMP'2024-02-29 10:00:00.5', UPPER('i')");
  TTextRows rows = statement.Rows();

  SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  statement.Execute("SELECT '1.5', 2.5");
  statement.Fetch();
  for (SQLUSMALLINT column : {1, 2}) {
    statement.Check(SQLGetData(statement.Handle(), column, SQL_C_DOUBLE, &number, 0, nullptr));
    // Where a decimal comma is in force, the C library's parser stops at the point of "1.5" and
    // gives 1, hence 10 instead of 15. Turning the number into an int keeps the locale out of the
    // test's own formatting.
    rows.push_back({std::to_string(static_cast<int>(number * 10))});
  }
  rows.push_back({Message("Server=/no/such/socket")});
  return rows;
}

bool MakeLocale(const std::string& name) {
  static const TFolder folder;
  // The C library looks for locales here, so they need not be installed in the system. The folder
  // is static because later calls and setlocale still use it.
  setenv("LOCPATH", folder.Path().c_str(), 1);
  const std::string make = "localedef -i " + name + " -f UTF-8 " + folder / (name + ".UTF-8");
  return std::system(make.c_str()) == 0;
}

TEST(Locale, OfTheHostProgramChangesNothing) {
  const TTextRows expected = Everything();
  // A decimal comma, and an "i" whose capital is another letter.
  for (const std::string name : {"de_DE", "tr_TR"}) {
    ASSERT_TRUE(MakeLocale(name));
    ASSERT_TRUE(std::setlocale(LC_ALL, (name + ".UTF-8").c_str()));
    EXPECT_EQ(Everything(), expected) << name;
  }
}

TEST(Locale, OfTheUserCountsWhereTheKeywordsAskForIt) {
  ASSERT_TRUE(MakeLocale("de_DE") && MakeLocale("en_US"));
  // LC_ALL would override the two variables set below.
  unsetenv("LC_ALL");
  setenv("LC_NUMERIC", "de_DE.UTF-8", 1);
  setenv("LC_TIME", "en_US.UTF-8", 1);  // with a clock of twelve hours
  const struct {
    std::string Keywords, Number, Date, Moment, Midnight;
  } cases[] = {
      {"", "1234.5", "2024-02-01", "2024-02-01 21:05:09.12", "0000-00-00 00:00:00"},
      {"RegionalNumberSettings=True", "1234,5", "2024-02-01", "2024-02-01 21:05:09.12", "0000-00-00 00:00:00"},
      {"RegionalDateTimeSettings=True", "1234.5", "02/01/2024", "02/01/2024 09:05:09.12 PM",
       "00/00/0000 12:00:00 AM"},
  };
  // A copy, since the strings are bound as writable buffers further down and the cases are const.
  for (auto [keywords, number, date, moment, midnight] : cases) {
    SCOPED_TRACE(keywords);
    const TClient client(keywords);
    const TStatement statement(client);
    client.Run("SET sql_mode = ''");
    statement.Execute(
        "SELECT 1234.5, 1234.5e0, DATE'2024-02-01', TIMESTAMP'2024-02-01 21:05:09.12', "
        "CAST('0000-00-00' AS DATETIME), '1.5'");
    SQLLEN size = 0;
    SQLColAttribute(statement.Handle(), 4, SQL_DESC_DISPLAY_SIZE, nullptr, 0, nullptr, &size);
    // Column 4 is the timestamp, 22 characters in the plain format but 25 in the regional one with
    // its PM.
    EXPECT_EQ(size, moment.size());
    EXPECT_EQ(statement.Rows(), (TTextRows{{number, number, date, moment, midnight, "1.5"}}));
    SQLCloseCursor(statement.Handle());

    // The server knows nothing of the user's settings.
    SQL_NUMERIC_STRUCT numeric{5, 2, 1, {0x39, 0x30}};
    const auto bind = [&](SQLUSMALLINT parameter, SQLSMALLINT type, std::string& text) {
      SQLBindParameter(statement.Handle(), parameter, SQL_PARAM_INPUT, SQL_C_CHAR, type, 9, 1, text.data(), 0,
                       nullptr);
    };
    bind(1, SQL_DECIMAL, number);
    bind(2, SQL_TYPE_DATE, date);
    bind(3, SQL_TYPE_TIMESTAMP, moment);
    bind(4, SQL_TYPE_TIMESTAMP, midnight);
    SQLBindParameter(statement.Handle(), 5, SQL_PARAM_INPUT, SQL_C_NUMERIC, SQL_WVARCHAR, 9, 0, &numeric, 0, nullptr);
    // The texts go in as the user writes them, such as 1234,5 or 09:05:09.12 PM, and must reach
    // the server in its own format.
    statement.Execute("SELECT CONCAT_WS(' ', ?, ?, ?, ?, ?)");
    EXPECT_EQ(statement.Rows(),
              TTextRows{{"1234.5 2024-02-01 2024-02-01 21:05:09.120000 0000-00-00 00:00:00 123.45"}});
  }
}

}  // namespace

// The C library's newlocale loses its copy of LOCPATH.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:argz_add_sep";
}
