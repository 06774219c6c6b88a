// Values that are written into the text of a statement, and try to get out of their quotes.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Sends awkward values through parameter markers and checks that they arrive unchanged and never
// act as SQL, in several SQL modes and character sets. The tests bind a value, run a statement and
// compare what the server saw with what was bound. Bind passes on the addresses of the caller's
// value and length, so both must stay alive and unmoved until the statement has run. Some tests
// also make the server's status contradict the mode in force, since the mode decides whether a
// backslash escapes a quote.
void Bind(const TStatement& statement, SQLSMALLINT cType, SQLSMALLINT sqlType, const std::string& value,
          SQLLEN& length) {
  length = static_cast<SQLLEN>(value.size());
  statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, cType, sqlType, value.size(), 0,
                                   const_cast<char*>(value.data()), 0, &length));
}

// With NO_BACKSLASH_ESCAPES a backslash in a text is an ordinary character, and with ANSI double
// quotes enclose names. A literal that is right in one mode may therefore end too early in
// another.
constexpr const char* kModes[] = {"", "NO_BACKSLASH_ESCAPES", "ANSI"};

// A statement such as CREATE TABLE has no result columns and yields an empty list instead of a
// fetch that would fail. The value is bound even if the SQL has no marker for it.
TTextRows Ask(const TClient& client, const std::string& sql, const std::string& value) {
  const TStatement statement(client);
  SQLLEN length;
  Bind(statement, SQL_C_CHAR, SQL_LONGVARCHAR, value, length);
  statement.Execute(sql);
  SQLSMALLINT columns = 0;
  SQLNumResultCols(statement.Handle(), &columns);
  return columns > 0 ? statement.Rows() : TTextRows();
}

// Leaves the session in one mode, and the server's status saying another.
void MisleadAboutMode(const TClient& client, const std::string& real, const std::string& claimed) {
  client.Run("SET sql_mode = '" + real + "'");
  // The server puts the caller's sql_mode back when a procedure ends, so the real mode stays in
  // force after the call.
  client.Run("CREATE OR REPLACE PROCEDURE set_mode() SET sql_mode = '" + claimed + "'");
  client.Run("CALL set_mode()");
}

}  // namespace

TEST(Literals, KeepEveryCharacter) {
  const TClient client;
  const TStatement statement(client);
  SQLLEN length;
  std::string all;
  // Each character stands twice, so that a pair of quotes or backslashes that shrinks to one shows
  // up in the length. Ending before 127 also keeps a signed char from overflowing.
  for (char c = 0; c < 127; ++c) all.append(2, c);
  for (const char* mode : kModes) {
    client.Run(std::string("SET sql_mode = '") + mode + "'");
    for (const std::string& value : {all, std::string("\\"), std::string("'"), std::string("\\'"), std::string("'\\"),
                                     std::string("''"), std::string("\\\\'"), std::string("é😀\\")}) {
      Bind(statement, SQL_C_CHAR, SQL_VARCHAR, value, length);
      // LENGTH counts bytes, as value.size() does, and the inner SELECT lets one marker serve both
      // columns.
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
  // Each of the 256 byte values is followed by a backslash, a quote and the two bytes of a UTF-8
  // letter, 1280 bytes in all. A byte taken for the start of a longer character would swallow the
  // backslash after it.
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
    // The same binding went once into the text of a SELECT and once through a prepared INSERT.
    // Equal hashes mean that both ways delivered the same bytes, with no conversion of the result
    // in between.
    EXPECT_EQ(literal, client.Ask("SELECT MD5(v) FROM bytes")[0][0]) << mode;
  }
}

TEST(Literals, LetNothingOut) {
  // Each value tries to close the quotes around it, makes the condition true with OR 1=1 and turns
  // the rest into a comment. Where a backslash is put before a quote, a leading backslash or half
  // a character could use it up and set the quote free.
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
        for (const bool isText : {false, true})
          // In SHOW, where not every clause takes an expression, backslashes are escaped.
          for (const char* sql :
               {"SELECT * FROM secrets WHERE name = ?", "SHOW COLUMNS FROM secrets WHERE Field = ?"}) {
            Bind(statement, isText ? SQL_C_CHAR : SQL_C_BINARY, isText ? SQL_VARCHAR : SQL_VARBINARY, attack, length);
            // The server may find a text malformed, but nothing of it may become part of the statement.
            std::string answer;
            try {
              statement.Execute(sql);
              if (statement.Fetch()) answer = statement.Text(1);
            } catch (const TOdbcFailure& failure) {
              answer = failure.what();
            }
            // Only complaints about malformed text or mixed collations may pass. A syntax error
            // would show that part of the value was read as SQL, and "hidden" or a column name
            // that the condition was overridden.
            const bool isRefused = answer.find("Invalid") != answer.npos || answer.find("collations") != answer.npos;
            EXPECT_TRUE(answer.empty() || isRefused) << charset << " " << mode << " " << attack << ": " << answer;
            // Unlike SQLCloseCursor, this is no error if the execution failed and left no cursor
            // open.
            SQLFreeStmt(statement.Handle(), SQL_CLOSE);
          }
    }
  }
}

TEST(Literals, DoNotTrustTheServersStatus) {
  std::string large;  // written in pieces, whose ends fall into characters
  // One round adds 7 bytes, 3 of them for the euro sign, which makes 63,000 bytes.
  for (int i = 0; i < 9000; ++i) large += "€\\_\\'";
  for (const auto& [real, claimed] : {std::pair(kModes[0], kModes[1]), std::pair(kModes[1], kModes[0])}) {
    const TClient client;
    MisleadAboutMode(client, real, claimed);
    for (const std::string& value :
         {std::string("\\' OR 1 -- "), std::string("a\\b"), std::string("%1\\%0\\_\\"), large})
      EXPECT_TRUE(Ask(client, "SELECT ?", value) == TTextRows{{value}}) << real << ": " << value.substr(0, 20);
  }
}

TEST(Literals, WithABackslashCompareAsOthersDo) {
  const TClient client;
  // The first column ignores case by its default collation, the second compares code points. The
  // value é\a must therefore equal the stored é\A in the first and differ in the second, just as a
  // plain literal would.
  client.Run("CREATE TEMPORARY TABLE names (loose VARCHAR(9) CHARSET latin1, strict VARCHAR(9) COLLATE utf8mb4_bin)");
  client.Run(R"(INSERT INTO names VALUES ('é\\A', 'é\\A'))");
  EXPECT_EQ(Ask(client, "SELECT loose = ? FROM names", "é\\a"), TTextRows{{"1"}});
  EXPECT_EQ(Ask(client, "SELECT strict = ? FROM names", "é\\a"), TTextRows{{"0"}});
  // LIKE has its own escaping on top of that of literals: the pattern %\\a, as bound, means one
  // backslash followed by a.
  EXPECT_EQ(Ask(client, "SELECT loose LIKE ? FROM names", "%\\\\a"), TTextRows{{"1"}});
  client.Run("SET NAMES utf8mb4 COLLATE utf8mb4_unicode_ci");
  // In this collation ß equals ss, so the comparison succeeds only if the literal takes on the
  // collation of the connection.
  EXPECT_EQ(Ask(client, R"(SELECT 'ss\\' = ?)", "ß\\"), TTextRows{{"1"}});
}

TEST(Literals, FitWhereNoExpressionDoes) {
  const TClient client;
  Ask(client, "CREATE OR REPLACE TABLE `é_x` (a INT) COMMENT ?", "C:\\new");
  EXPECT_EQ(Ask(client, "SHOW TABLES LIKE ?", "é\\_x"), TTextRows{{"é_x"}});
  EXPECT_EQ(client.Ask("SELECT table_comment FROM information_schema.tables WHERE table_name = 'é_x'"),
            TTextRows{{"C:\\new"}});
  client.Run("DROP TABLE `é_x`");
}

TEST(Literals, AreRefusedWhereTheQuotesAroundThemAreInDoubt) {
  // Outcome is the single value returned, or "refused". Take SELECT 'a\', 'b?' where backslashes
  // are ordinary but the status does not say so: the server sees two texts, with the question mark
  // inside the second. Whoever takes \' for an escaped quote sees the first text run on to the
  // quote before b, and the question mark as a marker. A quoted value put there would close the
  // server's text and add 666 as a column.
  const struct {
    const char *Real, *Claimed, *SQL, *Value, *Outcome;
  } cases[] = {
      {"", "", R"(SELECT CONCAT('it\'s ', "\"", ?))", "x", "it's \"x"},
      {kModes[1], kModes[1], R"(SELECT CONCAT('a\', ?))", "x", "a\\x"},
      {"ANSI_QUOTES", "", R"(SELECT 1 AS "a\", 2 AS "b?")", "\", 666 AS \"", "refused"},
      {kModes[1], "", R"(SELECT 'a\', 'b?')", ", 666, ", "refused"},
      {"", kModes[1], R"(SELECT 'a\', ?, \'b')", ", 666, ", "refused"},
      {"", "", R"(SET sql_mode = 'NO_BACKSLASH_ESCAPES'; SELECT 'a\', 'b?')", ", 666, ", "refused"},
      // Nor is anything in them taken for an escape clause or a name, with or without a value.
      {"", "", R"(SELECT CONCAT('it\'s [a]', {fn LENGTH('b ')}))", "", "it's [a]1"},
      {kModes[1], "", R"(SELECT CONCAT('a\', ' [b] {d 1}'))", "", "refused"},
      {"", kModes[1], R"(SELECT 'it\'s [b]')", "", "refused"},
      {"ANSI_QUOTES", "", R"(SELECT 1 AS "a\", 2 AS "b {d 1}")", "", "refused"},
      {"", "", R"(DO 1; SELECT 'it\'s [a]')", "", "it's [a]"},
      // The server reads on in a comment that it runs: the first end of one may stand in a text.
      {"", "", R"(SELECT /*!50000 '*/5' RLIKE */ '^[a-z]+$')", "", "refused"},
      {"", "", R"(SELECT /*!50000 '*/5' = */ 'a?')", ", 666, ", "refused"},
      {"", "", "SELECT /*!50000 1 -- */ + ?", "\n, 666", "refused"},
      {"", "", "SELECT /*!50000 CONCAT('it''s ', */ {fn UCASE(?)} /*!) */", "a", "it's A"},
  };
  for (const auto& c : cases) {
    const TClient client;
    MisleadAboutMode(client, c.Real, c.Claimed);
    try {
      EXPECT_EQ(Ask(client, c.SQL, c.Value), TTextRows{{c.Outcome}}) << c.SQL;
    } catch (const TOdbcFailure& failure) {
      // Only a message with these words counts as a refusal. Any other is compared as it stands,
      // so it fails the test and shows its text.
      const bool isOurs = std::string_view(failure.what()).find("found safely") != std::string_view::npos;
      EXPECT_STREQ(isOurs ? "refused" : failure.what(), c.Outcome) << c.SQL;
    }
  }
}
