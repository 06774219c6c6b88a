// Names that the driver writes between backquotes, in sessions that the application has told to read another
// character set than the driver's. There a backquote can be the second half of a character.
#include <gtest/gtest.h>

#include <functional>

#include "Support/Catalog.h"

namespace {

// Tables are made whose names would drop the table victim if their quoting came undone, and are
// then used through catalog functions, bracketed names and a row update. 中 ends in UTF-8 with the
// byte AD, which GBK reads together with a following backquote as one character, so the quote
// vanishes and the rest of the name becomes a statement. Each attempt must end in the right rows,
// in none or in a refusal. A second session, admin, whose character set stays as it is, checks
// that victim is still there.
const std::string kHostile = "中`; DROP TABLE victim; #";
const std::string kQuoted = "`中``; DROP TABLE victim; #`";

struct ServerNames : testing::Test {
  ServerNames() {
    client.Run("DROP DATABASE IF EXISTS catalog_names; CREATE DATABASE catalog_names; USE catalog_names");
    client.Run("CREATE TABLE victim (a INT PRIMARY KEY)");
    client.Run("CREATE TABLE " + kQuoted + " (a INT PRIMARY KEY, b INT)");
    client.Run("INSERT INTO " + kQuoted + " VALUES (1, 1)");
    // What a server that reads GBK finds before the backquote that seems to end the name.
    client.Run("CREATE TABLE `涓璥` (a INT)");
  }
  // A new session, as the test may have left client with another character set or mode.
  ~ServerNames() { TClient().Run("DROP DATABASE catalog_names"); }

  void ExpectRefusal(const std::function<void()>& action) const {
    try {
      action();
      // Reached only when nothing was thrown. It does not stop the test, so victim is looked for
      // in that case too.
      ADD_FAILURE() << "ran";
    } catch (const TOdbcFailure& failure) {
      EXPECT_NE(std::string(failure.what()).find("names must be in utf8mb4"), std::string::npos) << failure.what();
    }
    ExpectVictim();
  }
  void ExpectVictim() const {
    EXPECT_EQ(admin.Ask("SHOW TABLES FROM catalog_names LIKE 'victim'"), (TTextRows{{"victim"}}));
  }

  const TClient admin;
  const TClient client;
};

TEST_F(ServerNames, OfTablesAreLookedUpWhatever) {
  for (const char* charset : {"gbk", "big5", "sjis", "utf8mb4"}) {
    client.Run(std::string("SET NAMES ") + charset);
    const TCatalog catalog(client);
    EXPECT_EQ(Show(catalog.PrimaryKeys("catalog_names", kHostile.c_str()), {4}), "a") << charset;
    EXPECT_EQ(Show(catalog.PrimaryKeys(kHostile.c_str(), "中"), {4}), "") << charset;
    // In GBK the first name's closing backquote would be swallowed, the second's opening one would
    // end the name, and DROP TABLE would stand outside.
    EXPECT_EQ(Show(catalog.PrimaryKeys("中", "; DROP TABLE victim; #"), {4}), "") << charset;
    ExpectVictim();
  }
}

TEST_F(ServerNames, InSquareBracketsStayNames) {
  const std::string sql = "SELECT 1 AS [" + kHostile + "]";
  EXPECT_EQ(client.Ask(sql), (TTextRows{{"1"}}));
  client.Run("SET NAMES gbk");
  ExpectRefusal([&] { client.Run(sql); });
}

// With this keyword a program's bytes pass as they are, in the set that it has told the session.
TEST_F(ServerNames, ArriveInTheApplicationsOwnCharacterSet) {
  struct {
    const char* Charset;
    std::string Name, Hostile;
  } const cases[] = {{"gbk", "\xB1\xED\xD2\xBB", "\xE4`; DROP TABLE victim; #"},   // 表一, whose end could be UTF-8
                     {"sjis", "\x95\xB6\x8E\x9A", "\x95`; DROP TABLE victim; #"},  // 文字
                     {"big5", "\xA4\xE5", "\xA4`; DROP TABLE victim; #"},          // 文
                     {"latin1", "caf\xE9", "\xE9`; DROP TABLE victim; #"}};
  for (const auto& [charset, name, hostile] : cases) {
    SCOPED_TRACE(charset);
    const TClient own("Character Set=binary;Database=catalog_names");
    own.Run(std::string("SET NAMES ") + charset);
    own.Run("CREATE TABLE [" + name + "] (a INT PRIMARY KEY)");
    own.Run("INSERT INTO `" + name + "` ([a]) VALUES (5)");
    EXPECT_EQ(own.Ask("SELECT [a] FROM `" + name + "`"), (TTextRows{{"5"}}));
    const TCatalog catalog(own);
    EXPECT_EQ(Show(catalog.PrimaryKeys("catalog_names", name.c_str()), {4}), "a");
    EXPECT_EQ(Show(catalog.Columns("catalog_names", name.c_str()), {4}), "a");
    // Latin1 has one byte to a character, so no backquote can be lost in it and nothing need be
    // refused. In the other three the first byte takes the backquote as its second.
    if (std::string_view(charset) != "latin1") ExpectRefusal([&] { own.Run("SELECT 1 AS [" + hostile + "]"); });
    EXPECT_EQ(Show(catalog.PrimaryKeys("catalog_names", hostile.c_str()), {4}), "");
    ExpectVictim();
  }
}

// MySQL reads conditions on some of its catalog's views twice, in the session's mode.
TEST_F(ServerNames, WithAnApostropheOrABackslashStayNamesInEveryMode) {
  client.Run("CREATE TABLE `it's\\中` (a INT PRIMARY KEY)");
  client.Run("CREATE TABLE child (a INT, CONSTRAINT its FOREIGN KEY (a) REFERENCES `it's\\中` (a))");
  const TClient own("Character Set=binary;Database=catalog_names");
  own.Run("SET NAMES gbk");
  // The same table, named in UTF-8 and in GBK, where 中 is D6 D0.
  const std::pair<const TClient&, const char*> sessions[] = {{client, "it's\\中"}, {own, "it's\\\xD6\xD0"}};
  for (const auto& [session, name] : sessions)
    for (const char* mode : {"", "NO_BACKSLASH_ESCAPES"}) {
      // Under NO_BACKSLASH_ESCAPES a backslash in a string literal stands for itself, otherwise it
      // has to be doubled. Escaping that did not fit the mode would find no table or break the
      // statement.
      session.Run(std::string("SET sql_mode = '") + mode + "'");
      const TCatalog catalog(session);
      EXPECT_EQ(Show(catalog.ForeignKeys(nullptr, name, nullptr, nullptr), {12}), "its") << name << mode;
      EXPECT_EQ(Show(catalog.PrimaryKeys(nullptr, name), {4}), "a") << name << mode;
      EXPECT_EQ(Show(catalog.Columns(nullptr, name), {4}), "a") << name << mode;
    }
}

TEST_F(ServerNames, OfAChangedRowsTableStayNames) {
  const TStatement cursor(client);
  SQLSetStmtAttr(cursor.Handle(), SQL_ATTR_CURSOR_TYPE, reinterpret_cast<SQLPOINTER>(SQL_CURSOR_STATIC), 0);
  SQLSetStmtAttr(cursor.Handle(), SQL_ATTR_CONCURRENCY, reinterpret_cast<SQLPOINTER>(SQL_CONCUR_VALUES), 0);
  cursor.Execute("SELECT a, b FROM " + kQuoted);
  SQLINTEGER b = 0;
  cursor.Check(SQLBindCol(cursor.Handle(), 2, SQL_C_SLONG, &b, 0, nullptr));
  ASSERT_TRUE(cursor.Fetch());
  const auto update = [&] { cursor.Check(SQLSetPos(cursor.Handle(), 1, SQL_UPDATE, SQL_LOCK_NO_CHANGE)); };
  client.Run("SET NAMES gbk");
  b = 2;
  ExpectRefusal(update);
  client.Run("SET NAMES utf8mb4");
  // The same row and buffer as in the refused attempt, so the refusal must have left the cursor on
  // its row.
  update();
  EXPECT_EQ(client.Ask("SELECT b FROM " + kQuoted), (TTextRows{{"2"}}));
}

}  // namespace
