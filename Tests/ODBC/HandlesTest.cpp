// Handles, their records and what the driver says of itself. A driver manager answers most of this in our place.
#include "Handles.h"

#include "Support/Client.h"
#include "Support/Waiting.h"
#include "Values/ODBC_Text.h"

using namespace odbc;

using Handles = THandles;

// Calls the driver's ODBC functions directly to check the life of handles, the diagnostic records,
// the passing of texts and what the driver tells about itself. Most tests use the handles of the
// fixture, whose connection is never opened here, so their answers come without a server; the last
// one connects a client and compares with what the server says. Each call on a handle replaces the
// diagnostics of the one before, so a state has to be checked right after the call that caused it.
TEST_F(Handles, AreMadeInTheirOrderAndFreedWithTheirChildren) {
  SQLHANDLE environment, connection, child;
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment), SQL_SUCCESS);
  // Find's result is dereferenced at once, so this may only be asked about a handle that is still
  // alive and of the given type.
  const auto state = [](SQLHANDLE handle, SQLSMALLINT type) { return StateOf(*TODBCObject::Find(handle, type)); };
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection), SQL_ERROR);
  EXPECT_EQ(state(environment, SQL_HANDLE_ENV), ssHY010);
  // A refused version leaves the environment without one, so the connection can only be allocated
  // after the valid version below.
  EXPECT_EQ(SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, Number(5), 0), SQL_ERROR);
  EXPECT_EQ(state(environment, SQL_HANDLE_ENV), ssHY024);
  EXPECT_EQ(SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, Number(SQL_OV_ODBC3_80), 0), SQL_SUCCESS);
  SQLINTEGER version = 0;
  SQLGetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, &version, 0, nullptr);
  EXPECT_EQ(version, 380);

  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection), SQL_SUCCESS);
  // A statement needs an open connection, not just an allocated one. Giving the environment as
  // parent is a different mistake: the handle has the wrong type and counts as invalid.
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, connection, &child), SQL_ERROR);
  EXPECT_EQ(state(connection, SQL_HANDLE_DBC), ss08003);
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, environment, &child), SQL_INVALID_HANDLE);
  // The environment takes its connection with it, so the connection's old handle must be
  // recognised as dead instead of being used.
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, environment), SQL_SUCCESS);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, connection), SQL_INVALID_HANDLE);

  // The statement owns its automatic descriptors, so the application cannot free them on their
  // own.
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, Statement.ARD().Handle()), SQL_ERROR);
  EXPECT_EQ(StateOf(Statement.ARD()), ssHY017);
}

// Only the freeing is timed, not the creation. If each call searched a list of its siblings, 10000
// handles could need some 50 million steps; the limit is there to catch such growth.
TEST_F(Handles, AreFreedAsFastWhereThereAreMany) {
  const auto freeMany = [this] {
    std::vector<SQLHDESC> handles(10000);
    for (SQLHDESC& handle : handles) handle = Connection.Descriptors.Create(Connection)->Handle();
    return ProcessorSecondsOf([&] {
      for (; !handles.empty(); handles.pop_back()) SQLFreeHandle(SQL_HANDLE_DESC, handles.back());
    });
  };
  EXPECT_LT(freeMany(), 1);
}

// HY010 was added second but comes out first, while the two warnings keep the order in which they
// were added. Reading does not use the records up, so they can be read repeatedly until another
// call on the statement clears them.
TEST_F(Handles, GiveTheirRecordsMostSevereFirstUntilTheNextCall) {
  Statement.Diagnostics().Add(ss01004, "first", 7, 2);
  Statement.Diagnostics().Add(ssHY010);
  Statement.Diagnostics().Add(ss01004, "second");
  const auto records = [this] {
    std::string all;
    char state[6], message[99];
    for (SQLSMALLINT number = 1; SQLGetDiagRec(SQL_HANDLE_STMT, Statement.Handle(), number, Chars({state, 6}),
                                               nullptr, Chars({message, 99}), sizeof message, nullptr) == SQL_SUCCESS;
         ++number)
      all.append(state).append(message) += '|';
    return all;
  };
  EXPECT_EQ(records(),
            "HY010[Quelta][ODBC]Function sequence error|01004[Quelta][ODBC][MySQL]first|"
            "01004[Quelta][ODBC][MySQL]second|");
  // The state is translated when it is read: the record added earlier as HY010 now appears as
  // S1010.
  Environment.Version = SQL_OV_ODBC2;
  EXPECT_TRUE(records().starts_with("S1010"));

  // Record 0 is the header. Asking it for a field of a record is an error, while record 4 of 3 is
  // merely no data. A row number that was not given reads as -1.
  const struct {
    SQLSMALLINT Record, Field;
    SQLRETURN Code;
    SQLLEN Value = 0;
  } cases[] = {
      {0, SQL_DIAG_NUMBER, SQL_SUCCESS, 3},        {2, SQL_DIAG_ROW_NUMBER, SQL_SUCCESS, 7},
      {2, SQL_DIAG_COLUMN_NUMBER, SQL_SUCCESS, 2}, {1, SQL_DIAG_ROW_NUMBER, SQL_SUCCESS, -1},
      {4, SQL_DIAG_NATIVE, SQL_NO_DATA},           {0, SQL_DIAG_NATIVE, SQL_ERROR},
  };
  for (const auto& c : cases) {
    SQLLEN value = 0;
    EXPECT_EQ(SQLGetDiagField(SQL_HANDLE_STMT, Statement.Handle(), c.Record, c.Field, &value, 0, nullptr), c.Code);
    EXPECT_EQ(value, c.Value) << c.Field;
  }
  for (const auto& [field, expected] :
       {std::pair(SQL_DIAG_SQLSTATE, u"01004"), {SQL_DIAG_MESSAGE_TEXT, u"[Quelta][ODBC][MySQL]first"}}) {
    char16_t text[99];
    SQLSMALLINT bytes = 0;
    SQLGetDiagFieldW(SQL_HANDLE_STMT, Statement.Handle(), 2, field, text, sizeof text, &bytes);
    // The length comes in bytes, also for wide texts, and leaves out the terminator.
    EXPECT_EQ(std::u16string_view(text, bytes / 2), expected);
  }
  EXPECT_EQ(SQLFreeStmt(Statement.Handle(), SQL_UNBIND), SQL_SUCCESS);
  EXPECT_EQ(records(), "");
}

// The name has five characters, so it needs 5 * 2 + 2 = 12 bytes. With 11 only five whole units
// fit, four letters and the terminator; with 1 not even the terminator does, and nothing is
// written. The full length of 10 is reported in every case, even for the negative size that is
// refused.
TEST_F(Handles, CutTextsToTheirBuffersAndTellTheWholeLength) {
  const struct {
    SQLSMALLINT Bytes;
    std::u16string_view Buffer;
    TSQLState State;
  } cases[] = {{12, {u"MySQL\0?", 7}, ssSuccess},
               {11, {u"MySQ\0??", 7}, ss01004},
               {2, {u"\0??????", 7}, ss01004},
               {1, u"???????", ss01004},
               {-1, u"???????", ssHY090}};
  for (const auto& c : cases) {
    // The filling shows up any write beyond the given size.
    std::u16string buffer(7, u'?');
    SQLSMALLINT length = 0;
    SQLGetInfoW(Connection.Handle(), SQL_DBMS_NAME, buffer.data(), c.Bytes, &length);
    EXPECT_TRUE(buffer == c.Buffer) << c.Bytes;
    EXPECT_EQ(StateOf(Connection), c.State) << c.Bytes;
    EXPECT_EQ(length, 10);
  }
}

// With SQL_NTS the text ends at the first null; with a length, nulls belong to it. Three
// characters become four bytes, as the first takes two in UTF-8. Three bytes hold only one whole
// character, and the odd byte is dropped. Other negative lengths such as -1 are refused.
TEST_F(Handles, ReadTextsByTheirLength) {
  const auto* const text = reinterpret_cast<const SQLWCHAR*>(u"ä\0c");
  EXPECT_EQ(TTextIn(text, SQL_NTS).Read(), "ä");
  EXPECT_EQ(TTextIn(text, 3).Read(), std::string("ä\0c", 4));
  EXPECT_EQ(TTextIn(text, 3, luBytes).Read(), "ä");
  EXPECT_THROW(TTextIn(text, -1).Read(), EODBCError);
}

TEST_F(Handles, TranslateNoTextAndNameNoCursor) {
  char text[20] = "";
  EXPECT_EQ(SQLNativeSql(Connection.Handle(), Chars("SELECT {fn NOW()}"), SQL_NTS, Chars({text, 20}), 20, nullptr),
            SQL_SUCCESS);
  EXPECT_STREQ(text, "SELECT {fn NOW()}");
  EXPECT_EQ(SQLSetCursorName(Statement.Handle(), Chars("mine"), SQL_NTS), SQL_ERROR);
  EXPECT_EQ(StateOf(Statement), ssIM001);
}

// The three ways to ask do not agree for every function, and the table fixes where they differ. A
// further case needs a function number below 100, the size of the flags.
TEST_F(Handles, TellWhichFunctionsThereAre) {
  SQLUSMALLINT map[SQL_API_ODBC3_ALL_FUNCTIONS_SIZE], flags[100];
  ASSERT_EQ(SQLGetFunctions(Connection.Handle(), SQL_API_ODBC3_ALL_FUNCTIONS, map), SQL_SUCCESS);
  ASSERT_EQ(SQLGetFunctions(Connection.Handle(), SQL_API_ALL_FUNCTIONS, flags), SQL_SUCCESS);
  const struct {
    SQLUSMALLINT Function;
    bool Alone, InMap, InFlags;
  } cases[] = {{SQL_API_SQLTABLES, true, true, true},
               {SQL_API_SQLBROWSECONNECT, false, false, false},
               {SQL_API_SQLSETCURSORNAME, true, false, true},
               {SQL_API_SQLCOLATTRIBUTE, true, true, false}};
  for (const auto& c : cases) {
    // Nine is neither true nor false, so an answer that was never written fails the comparison.
    SQLUSMALLINT alone = 9;
    SQLGetFunctions(Connection.Handle(), c.Function, &alone);
    EXPECT_EQ(alone, c.Alone) << c.Function;
    EXPECT_EQ(SQL_FUNC_EXISTS(map, c.Function), c.InMap) << c.Function;
    EXPECT_EQ(flags[c.Function], c.InFlags) << c.Function;
  }
}

TEST(Information, ComesInItsSizeOrFromTheServer) {
  const TClient client;
  // Cutting the answer to the reported length makes the comparison cover the size too: 64 must
  // come as two bytes and 4096 as four.
  const auto ask = [&client](SQLUSMALLINT type) {
    std::string answer(99, '?');
    SQLSMALLINT length = 0;
    if (SQLGetInfo(client.Handle(), type, answer.data(), 99, &length) != SQL_SUCCESS) return std::string("refused");
    return answer.substr(0, length);
  };
  EXPECT_EQ(ask(SQL_MAX_COLUMN_NAME_LEN), Raw<SQLUSMALLINT>(64));
  EXPECT_EQ(ask(SQL_MAX_INDEX_SIZE), Raw<SQLUINTEGER>(4096));
  EXPECT_EQ(ask(SQL_DRIVER_HSTMT), "refused");
  EXPECT_EQ((TTextRows{{ask(SQL_USER_NAME), ask(SQL_COLLATION_SEQ), ask(SQL_DATABASE_NAME)}}),
            client.Ask("SELECT USER(), @@collation_connection, DATABASE()"));
}
