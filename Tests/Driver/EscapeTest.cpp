// Escape clauses, judged by what the server answers.
#include <gtest/gtest.h>

#include "Support/Client.h"

// Sends ODBC escape clauses through the driver and compares the server's answers, so what counts
// is the meaning of the translated SQL and not its wording. The first test goes through a table of
// expressions, the second puts a parameter inside an escape.
TEST(Escapes, MeanWhatODBCSays) {
  const TClient client;
  // In the second case 5 - -2 is 7 and ABS(1 - -2) is 3, together 10; the double minus must not
  // turn into a comment.
  const std::pair<std::string, std::string> cases[] = {
      {"{fn LENGTH('é  ')}", "1"},
      {"5--{fn LENGTH('ab')} + {fn ABS(1--/**/2)}", "10"},
      {"{fn UCASE({fn CHAR(97)})}", "A"},
      {"{fn CONVERT('12.5', SQL_DECIMAL)}", "12.5000"},
      {"{fn CONVERT({fn CONVERT(12345, SQL_VARCHAR(2))}, SQL_INTEGER)} + 1", "13"},
      {"{fn CONVERT({ts '2024-01-31 10:20:30'}, SQL_TYPE_TIME)}", "10:20:30"},
      {"{fn TIMESTAMPDIFF( SQL_TSI_DAY, {d '2024-01-31'}, {d '2024-03-01'})}", "30"},
      {"{fn TIMESTAMPADD(SQL_TSI_DAY, 1, {d '2024-01-31'})}", "2024-02-01"},
      {"HEX({guid '{01234567-89AB-CDEF-0102-030405060708}'})", "0123456789ABCDEF0102030405060708"},
      {"'a_' LIKE 'a!_' {escape '!'} AND 'ab' NOT LIKE 'a!_' {escape '!'}", "1"},
      {"[b].[it's ?] FROM {oj (SELECT 1 a) a LEFT OUTER JOIN (SELECT 2 [it's ?]) [b] ON 1}", "2"},
  };
  for (const auto& [expression, value] : cases)
    EXPECT_EQ(client.Ask("SELECT " + expression), TTextRows{{value}}) << expression;
}

TEST(Escapes, HoldParameters) {
  const TClient client;
  const TStatement statement(client);
  char text[] = "é}' ";
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 9, 0, text, 0, nullptr);
  // Of the three question marks only the one in LENGTH is a parameter. Its value has four
  // characters, and LENGTH leaves out the trailing blank, which gives 3.
  statement.Prepare("SELECT 1 [a?], {fn LENGTH(? /* ? */)}");
  SQLSMALLINT count = 0;
  SQLNumParams(statement.Handle(), &count);
  EXPECT_EQ(count, 1);
  statement.Execute();
  EXPECT_EQ(statement.Rows(), (TTextRows{{"1", "3"}}));
}
