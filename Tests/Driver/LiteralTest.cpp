// Values that are written into the text of a statement, and try to get out of their quotes.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

void Bind(const TStatement& statement, SQLSMALLINT cType, SQLSMALLINT sqlType, const std::string& value,
          SQLLEN& length) {
  length = static_cast<SQLLEN>(value.size());
  statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, cType, sqlType, value.size(), 0,
                                   const_cast<char*>(value.data()), 0, &length));
}

constexpr const char* kModes[] = {"", "NO_BACKSLASH_ESCAPES", "ANSI"};

}  // namespace

TEST(Literals, KeepEveryCharacter) {
  const TClient client;
  const TStatement statement(client);
  SQLLEN length;
  std::string all;
  for (char c = 0; c < 127; ++c) all.append(2, c);
  for (const char* mode : kModes) {
    client.Run(std::string("SET sql_mode = '") + mode + "'");
    for (const std::string& value : {all, std::string("\\"), std::string("'"), std::string("\\'"), std::string("'\\"),
                                     std::string("''"), std::string("\\\\'"), std::string("é😀\\")}) {
      Bind(statement, SQL_C_CHAR, SQL_VARCHAR, value, length);
      statement.Execute("SELECT LENGTH(v), v FROM (SELECT ? AS v) t");
      ASSERT_TRUE(statement.Fetch());
      EXPECT_EQ(statement.Text(1), std::to_string(value.size())) << mode;
      EXPECT_EQ(statement.Text(2), value) << mode;
      SQLCloseCursor(statement.Handle());
    }
  }
}

TEST(Literals, KeepEveryByteWhateverSetTheTextsAreIn) {
  const TClient client("Character Set=latin1");
  const TStatement statement(client);
  std::string bytes;
  for (int byte = 0; byte < 256; ++byte) bytes.append(1, static_cast<char>(byte)).append("\\'\xC3\xBC");
  SQLLEN length;
  Bind(statement, SQL_C_BINARY, SQL_VARBINARY, bytes, length);
  for (const char* mode : kModes) {
    client.Run(std::string("SET sql_mode = '") + mode + "'");
    statement.Execute("SELECT MD5(?)");
    const std::string literal = statement.Rows()[0][0];
    SQLCloseCursor(statement.Handle());
    client.Run("CREATE OR REPLACE TABLE bytes (v BLOB)");
    statement.Prepare("INSERT INTO bytes VALUES (?)");  // where no literal is needed
    statement.Execute();
    EXPECT_EQ(literal, client.Ask("SELECT MD5(v) FROM bytes")[0][0]) << mode;
  }
}

TEST(Literals, LetNothingOut) {
  const char* const kAttacks[] = {
      "' OR 1=1 -- ", "\\' OR 1=1 -- ", "\\\\' OR 1=1 -- ", "\" OR 1=1 -- ",
      // Bytes that begin a character in one set or another, and would take the next one with them.
      "\xBF' OR 1=1 -- ", "\xBF\\' OR 1=1 -- ", "\xA5\\' OR 1=1 -- ", "\x83\\' OR 1=1 -- ", "\xE0' OR 1=1 -- ",
      "\xF0\x9F' OR 1=1 -- ", "\x8F\\' OR 1=1 -- "};
  const TClient admin;
  admin.Run("CREATE OR REPLACE TABLE secrets (name VARCHAR(50)) CHARSET utf8mb4");
  admin.Run("INSERT INTO secrets VALUES ('hidden')");
  for (const char* charset :
       {"utf8mb4", "utf8", "latin1", "gbk", "big5", "sjis", "cp932", "euckr", "ujis", "gb2312"}) {
    const TClient client;
    client.Run(std::string("SET NAMES ") + charset);  // which the driver does not notice
    const TStatement statement(client);
    SQLLEN length;
    for (const char* mode : kModes) {
      client.Run(std::string("SET sql_mode = '") + mode + "'");
      for (const std::string attack : kAttacks)
        for (const bool isText : {false, true}) {
          Bind(statement, isText ? SQL_C_CHAR : SQL_C_BINARY, isText ? SQL_VARCHAR : SQL_VARBINARY, attack, length);
          // The server may find a text malformed, but nothing of it may become part of the statement.
          std::string answer;
          try {
            statement.Execute("SELECT COUNT(*) FROM secrets WHERE name = ?");
            answer = statement.Rows()[0][0];
          } catch (const TOdbcFailure& failure) {
            answer = failure.what();
          }
          const bool isRefused = answer.find("Invalid") != answer.npos || answer.find("collations") != answer.npos;
          EXPECT_TRUE(answer == "0" || isRefused) << charset << " " << mode << " " << attack << ": " << answer;
          SQLFreeStmt(statement.Handle(), SQL_CLOSE);
        }
    }
  }
}
