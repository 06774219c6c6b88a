// Text is UTF-8 for the application, whatever character set its connection has.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

TEST(CharacterSet, DoesNotChangeTexts) {
  const struct {
    const char* Name;
    std::string Text;  // in the East Asian ones with the byte of a backslash
  } cases[] = {
      {"latin1", "é¿"},  {"gbk", "é縗"}, {"big5", "功許"},  {"sjis", "表ソ"},
      {"cp932", "表ソ"}, {"utf8", "é€"}, {"utf8mb4", "é€"},
  };
  for (const auto& c : cases) {
    const TClient client(std::string("Character Set=") + c.Name);
    const TStatement statement(client);
    std::string value = c.Text + "\\' OR '" + c.Text;
    SQLLEN length = SQL_NTS;
    SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, value.size(), 0, value.data(),
                     0, &length);
    statement.Execute("SELECT '" + c.Text + "' AS `" + c.Text + "`, ?, CHARSET('a')");
    EXPECT_EQ(statement.Rows(), (TTextRows{{c.Text, value, std::string(c.Name) == "utf8" ? "utf8mb3" : c.Name}}));
    char name[20] = "";
    SQLDescribeCol(statement.Handle(), 1, reinterpret_cast<SQLCHAR*>(name), sizeof name, nullptr, nullptr, nullptr,
                   nullptr, nullptr);
    EXPECT_EQ(name, c.Text) << c.Name;
  }
}

}  // namespace
