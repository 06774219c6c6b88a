// The locale that the host program has set changes nothing.
#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

#include "Support/Client.h"
#include "Support/Folder.h"

namespace {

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
    rows.push_back({std::to_string(static_cast<int>(number * 10))});
  }
  rows.push_back({Message("Server=/no/such/socket")});
  return rows;
}

bool MakeLocale(const std::string& name) {
  static const TFolder folder;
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
  ASSERT_TRUE(MakeLocale("de_DE"));
  setenv("LC_ALL", "de_DE.UTF-8", 1);
  const struct {
    std::string Keywords, Number, Date;
  } cases[] = {
      {"", "1234.5", "2024-02-01"},
      {"RegionalNumberSettings=True", "1234,5", "2024-02-01"},
      {"RegionalDateTimeSettings=True", "1234.5", "01.02.2024"},
  };
  for (auto [keywords, number, date] : cases) {
    const TClient client(keywords);
    EXPECT_EQ(client.Ask("SELECT 1234.5, 1234.5e0, DATE'2024-02-01', TIMESTAMP'2024-02-01 13:00:00', '1.5'"),
              (TTextRows{{number, number, date, date + " 13:00:00", "1.5"}}));
    const TStatement statement(client);
    SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_DECIMAL, 9, 1, number.data(), 0,
                     nullptr);
    SQLBindParameter(statement.Handle(), 2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_TYPE_DATE, 10, 0, date.data(), 0,
                     nullptr);
    statement.Execute("SELECT CONCAT(?, ' ', ?)");
    EXPECT_EQ(statement.Rows(), TTextRows{{"1234.5 2024-02-01"}}) << keywords;
  }
}

}  // namespace

// The C library's newlocale loses its copy of LOCPATH.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:argz_add_sep";
}
