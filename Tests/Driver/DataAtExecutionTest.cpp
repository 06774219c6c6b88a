// Values that the application puts in pieces while its statement runs.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Runs statements whose parameter values are supplied after execution has begun. A length mark
// announces such a value, Execute then returns SQL_NEED_DATA, and the tests alternate between
// asking for the next token and putting pieces until no token is left. The token is the pointer
// given when binding, so a plain number can serve as one if the driver merely hands it back. The
// fixture shares one connection between the statement under test and the queries that check its
// table, and gives each test an empty table.
SQLPOINTER Token(SQLLEN number) {
  return reinterpret_cast<SQLPOINTER>(number);
}

struct DataAtExecution : testing::Test {
  DataAtExecution() : Statement(Client) { Client.Run("CREATE OR REPLACE TABLE d (a LONGTEXT, b INT)"); }

  // The driver keeps the addresses of data and length, so both variables must outlive the
  // execution. The buffer length of 4 is also the distance between elements when a character array
  // is bound, which is why IsAskedForSetBySet uses char[][4].
  void Bind(SQLUSMALLINT number, SQLSMALLINT cType, SQLSMALLINT sqlType, SQLPOINTER data, SQLLEN* length) {
    Statement.Check(
        SQLBindParameter(Statement.Handle(), number, SQL_PARAM_INPUT, cType, sqlType, 100000, 0, data, 4, length));
  }
  // The token of the value that is wanted next; 0 when the statement has run.
  SQLLEN Next() {
    SQLPOINTER token = nullptr;
    const SQLRETURN result = Statement.Check(SQLParamData(Statement.Handle(), &token));
    // Since 0 means that the statement has finished, a parameter must not be bound with a token of
    // 0.
    return result == SQL_NEED_DATA ? reinterpret_cast<SQLLEN>(token) : 0;
  }
  // The length is passed explicitly, so a piece needs no terminator. The cast is there because
  // SQLPutData takes a pointer that is not const.
  void Put(std::string_view piece) {
    Statement.Check(
        SQLPutData(Statement.Handle(), const_cast<char*>(piece.data()), static_cast<SQLLEN>(piece.size())));
  }

  // Client must be declared before Statement: members are constructed in this order and destroyed
  // in reverse, and the statement is built from the client.
  TClient Client;
  TStatement Statement;
};

}  // namespace

TEST_F(DataAtExecution, ArrivesWholeHoweverItIsCut) {
  // This is 2 + 4 + 1 + 1 = 8 bytes in UTF-8 and, as UTF-16 below, 1 + 2 + 1 + 1 = 5 units or 10
  // bytes.
  const std::string text = "é😀'\\";
  const std::string wide = Wide(u"é😀'\\");
  // The macro yields -10 - 100 = -110. The announced 10 fits just the wide text; the 8 bytes of
  // the other and the 4 of the number must be accepted too.
  SQLLEN atExecution = SQL_LEN_DATA_AT_EXEC(10);
  const int32_t number = 42;
  for (const bool isWide : {false, true}) {
    Bind(1, isWide ? SQL_C_WCHAR : SQL_C_CHAR, SQL_WLONGVARCHAR, Token(11), &atExecution);
    Bind(2, SQL_C_SLONG, SQL_INTEGER, Token(12), &atExecution);
    ASSERT_EQ(Statement.Execute("INSERT INTO d VALUES (?, ?)"), SQL_NEED_DATA);
    EXPECT_EQ(Next(), 11);
    // Single bytes cut through UTF-8 sequences, UTF-16 units and the surrogate pair, so no piece
    // can be converted by itself.
    for (const char byte : isWide ? wide : text) Put({&byte, 1});
    EXPECT_EQ(Next(), 12);
    // A value of fixed size goes in one piece; EndsWithAPieceThatMakesNoValue shows that a second
    // one is refused.
    Put({reinterpret_cast<const char*>(&number), 4});
    EXPECT_EQ(Next(), 0);
  }
  EXPECT_EQ(Client.Ask("SELECT * FROM d"), (TTextRows{{text, "42"}, {text, "42"}}));
}

// Programs that have one variable for lengths write that of each piece over the mark that announced the value.
TEST_F(DataAtExecution, MayReuseTheVariableThatAnnouncedIt) {
  SQLLEN length = SQL_DATA_AT_EXEC;
  char piece[4];
  Bind(1, SQL_C_CHAR, SQL_LONGVARCHAR, piece, &length);
  Bind(2, SQL_C_CHAR, SQL_INTEGER, piece, &length);
  ASSERT_EQ(Statement.Execute("INSERT INTO d VALUES (?, ?)"), SQL_NEED_DATA);
  for (const std::vector<std::string>& pieces : {std::vector<std::string>{"abc", "de"}, {"4", "2"}}) {
    ASSERT_NE(Next(), 0);
    for (const std::string& text : pieces) {
      // The first write replaces the mark with 3 while the second parameter, which shares the
      // variable, has not been asked for yet. What is waiting must therefore be known from the
      // execution. The copy adds no terminator, so length alone tells the size.
      length = static_cast<SQLLEN>(text.copy(piece, sizeof piece));
      Statement.Check(SQLPutData(Statement.Handle(), piece, length));
    }
  }
  EXPECT_EQ(Next(), 0);
  EXPECT_EQ(Client.Ask("SELECT * FROM d"), (TTextRows{{"abcde", "42"}}));
}

TEST_F(DataAtExecution, MayBeLargeEmptyOrNull) {
  SQLLEN atExecution = SQL_DATA_AT_EXEC;
  SQLLEN numberLength = 0;
  int32_t number = 0;
  Bind(1, SQL_C_CHAR, SQL_LONGVARCHAR, Token(1), &atExecution);
  Bind(2, SQL_C_SLONG, SQL_INTEGER, &number, &numberLength);
  Statement.Prepare("INSERT INTO d VALUES (?, ?)");
  // The counter is also the bound value of b. One prepared statement reads it anew at each
  // execution, so the rows get 0, 1 and 2.
  for (; number < 3; ++number) {
    ASSERT_EQ(Statement.Execute(), SQL_NEED_DATA);
    ASSERT_EQ(Next(), 1);
    if (number == 0)
      for (int i = 0; i < 10; ++i) Put(std::string(10000, static_cast<char>('a' + i)));
    // A put of no bytes makes an empty text, in contrast to the NULL of the next round.
    if (number == 1) Put("");
    if (number == 2) Statement.Check(SQLPutData(Statement.Handle(), nullptr, SQL_NULL_DATA));
    ASSERT_EQ(Next(), 0);
  }
  EXPECT_EQ(Client.Ask("SELECT b, LENGTH(a), RIGHT(a, 1) FROM d ORDER BY b"),
            (TTextRows{{"0", "100000", "j"}, {"1", "0", ""}, {"2", "NULL", "NULL"}}));
}

TEST_F(DataAtExecution, BytesMayEndAtATerminator) {
  SQLLEN atExecution = SQL_DATA_AT_EXEC;
  // SQL_NTS makes the terminator end each binary piece, not the bound length of 4: the pieces have
  // 14 bytes and 1 byte.
  Bind(1, SQL_C_BINARY, SQL_LONGVARBINARY, Token(1), &atExecution);
  ASSERT_EQ(Statement.Execute("INSERT INTO d VALUES (?, 1)"), SQL_NEED_DATA);
  ASSERT_EQ(Next(), 1);
  // One is longer and one is shorter than the length that was bound.
  for (std::string piece : {"a long piece, ", "1"})
    Statement.Check(SQLPutData(Statement.Handle(), piece.data(), SQL_NTS));
  ASSERT_EQ(Next(), 0);
  EXPECT_EQ(Client.Ask("SELECT a FROM d"), (TTextRows{{"a long piece, 1"}}));
}

TEST_F(DataAtExecution, IsAskedForSetBySet) {
  for (const char* sql : {"INSERT INTO d VALUES (?, ?)", "INSERT INTO d SELECT ?, ?"}) {
    Client.Run("DELETE FROM d");
    // Sets 2 and 4 wait for their texts while 1 and 3 have theirs in the array, so a single
    // execution mixes both kinds.
    SQLLEN lengths[] = {1, SQL_DATA_AT_EXEC, 1, SQL_DATA_AT_EXEC};
    char texts[][4] = {"a", "", "c", ""};
    int32_t numbers[] = {1, 2, 3, 4};
    SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_PARAMSET_SIZE, Token(4), 0);
    Bind(1, SQL_C_CHAR, SQL_VARCHAR, texts, lengths);
    Bind(2, SQL_C_SLONG, SQL_INTEGER, numbers, nullptr);
    ASSERT_EQ(Statement.Execute(sql), SQL_NEED_DATA);
    // With arrays the token is the address of the element of its own set, here texts + 1, and not
    // the address that was bound.
    EXPECT_EQ(Next(), reinterpret_cast<SQLLEN>(texts[1]));
    Put("two");
    EXPECT_EQ(Next(), reinterpret_cast<SQLLEN>(texts[3]));
    Put("fo");
    Put("ur");
    EXPECT_EQ(Next(), 0);
    EXPECT_EQ(Client.Ask("SELECT * FROM d ORDER BY b"),
              (TTextRows{{"a", "1"}, {"two", "2"}, {"c", "3"}, {"four", "4"}}));
  }
}

TEST_F(DataAtExecution, CanBeGivenUp) {
  SQLLEN atExecution = SQL_DATA_AT_EXEC;
  Bind(1, SQL_C_CHAR, SQL_VARCHAR, Token(1), &atExecution);
  Statement.Prepare("INSERT INTO d VALUES (?, 1)");
  ASSERT_EQ(Statement.Execute(), SQL_NEED_DATA);
  ASSERT_EQ(Next(), 1);
  Put("gone");
  // Cancelling ends the wait for data but keeps the statement prepared. A late piece is then a
  // call out of sequence, HY010, and the next Execute asks for the value from the start.
  Statement.Check(SQLCancel(Statement.Handle()));
  EXPECT_EQ(FailureOf([&] { Put("late"); }), "HY010");
  ASSERT_EQ(Statement.Execute(), SQL_NEED_DATA);
  ASSERT_EQ(Next(), 1);
  Put("kept");
  ASSERT_EQ(Next(), 0);
  EXPECT_EQ(Client.Ask("SELECT a FROM d"), (TTextRows{{"kept"}}));

  Statement.Prepare("SELECT a, b FROM d WHERE a = ?");
  ASSERT_EQ(Statement.Execute(), SQL_NEED_DATA);
  Statement.Check(SQLCancel(Statement.Handle()));
  SQLSMALLINT columns = 0;
  // The query was cancelled before it ran, yet its two result columns can still be described.
  Statement.Check(SQLNumResultCols(Statement.Handle(), &columns));
  EXPECT_EQ(columns, 2);
}

TEST_F(DataAtExecution, EndsWithAPieceThatMakesNoValue) {
  // A number is complete after one piece, NULL cannot be joined with another piece, and -7 is no
  // valid length. The first piece is accepted in each case and the second one fails.
  const struct {
    SQLSMALLINT cType, sqlType;
    SQLLEN first, second;  // lengths of two pieces
    const char* state;
  } cases[] = {
      {SQL_C_SLONG, SQL_INTEGER, 4, 4, "HY019"},
      {SQL_C_CHAR, SQL_VARCHAR, SQL_NULL_DATA, 1, "HY020"},
      {SQL_C_CHAR, SQL_VARCHAR, 1, -7, "HY090"},
  };
  for (const auto& c : cases) {
    SQLLEN atExecution = SQL_DATA_AT_EXEC;
    int32_t data = 1;
    Bind(1, c.cType, c.sqlType, Token(1), &atExecution);
    // From the second case on, this also shows that the failed put has ended the wait for data,
    // since the same handle can execute again.
    ASSERT_EQ(Statement.Execute("INSERT INTO d VALUES (?, 1)"), SQL_NEED_DATA);
    ASSERT_EQ(Next(), 1);
    Statement.Check(SQLPutData(Statement.Handle(), &data, c.first));
    EXPECT_EQ(FailureOf([&] { Statement.Check(SQLPutData(Statement.Handle(), &data, c.second)); }), c.state);
  }
  EXPECT_EQ(Client.Ask("SELECT COUNT(*) FROM d")[0][0], "0");
}
