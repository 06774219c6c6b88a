// Procedures and functions called with the escape clause, and what they give back.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Each test gets a connection of its own and one statement on it. The fields are buffers to bind:
// their addresses stay valid for the whole test, as ODBC reads and writes bound memory only when
// the statement runs or its results are advanced.
struct ProcedureCall : testing::Test {
  ProcedureCall() : Client({}, SQL_OV_ODBC3_80), Statement(Client) {}

  // Cuts the text before the first parenthesis into kind and name, so "FUNCTION seven() RETURNS
  // ..." first runs "DROP FUNCTION IF EXISTS seven". The routine must therefore start with its
  // kind, one space and the name, followed by a parenthesis.
  void Create(const std::string& routine) {
    const std::string name = routine.substr(0, routine.find('('));
    Client.Run("DROP " + name.substr(0, name.find(' ')) + " IF EXISTS" + name.substr(name.find(' ')));
    Client.Run("CREATE " + routine);
  }
  // Column size 20 and no decimal digits serve every test. A binding lasts until the same number
  // is bound again, so later statements in a test can rely on earlier calls.
  void Bind(SQLUSMALLINT number, SQLSMALLINT direction, SQLSMALLINT cType, SQLSMALLINT sqlType, SQLPOINTER data,
            SQLLEN capacity, SQLLEN* length) {
    Statement.Check(
        SQLBindParameter(Statement.Handle(), number, direction, cType, sqlType, 20, 0, data, capacity, length));
  }

  // Must be declared before Statement, which is constructed from it: members are initialised in
  // the order of declaration.
  TClient Client;
  TStatement Statement;
  // A value no routine here gives back, so that an output not yet written can be told from one
  // that was.
  SQLINTEGER Number = -1;
  SQLLEN NumberLength = 0;
  char Text[20] = "";
  SQLLEN TextLength = SQL_NTS;
};

}  // namespace

TEST_F(ProcedureCall, GivesBackItsOutputs) {
  Create(
      "PROCEDURE outputs(IN a INT, INOUT b VARCHAR(20), OUT c INT) BEGIN SET b = CONCAT(b, '''', a), c = a * 2; END");
  Bind(1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, nullptr);
  Bind(2, SQL_PARAM_INPUT_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, Text, sizeof Text, &TextLength);
  SQLINTEGER twice = 0;
  // Neither a length nor a null indicator that could pass for the expected 4, the size of an
  // SQLINTEGER.
  SQLLEN twiceLength = 99;
  Bind(3, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, &twice, 0, &twiceLength);
  // Set after binding on purpose: the values count as they are when the statement executes.
  Number = 21;
  // The literal is the four characters it\' and the procedure appends a quote and 21, which makes
  // seven. Backslash and quotes must survive the way in and out unescaped.
  strcpy(Text, "it\\'");
  EXPECT_EQ(Statement.Execute("{call outputs(?, ?, ?)}"), SQL_SUCCESS);
  EXPECT_EQ(twice, 42);
  EXPECT_EQ(twiceLength, 4);
  EXPECT_STREQ(Text, "it\\''21");
  EXPECT_EQ(TextLength, 7);

  // The same variable is the indicator in both directions: NULL goes in, CONCAT with NULL is NULL,
  // and NULL comes back.
  TextLength = SQL_NULL_DATA;
  Statement.Prepare("{ CALL `test`.outputs ( 2+3 , ?, ?) }");
  // Numbers count the markers, not the arguments. The first argument is now the expression 2+3, so
  // b becomes marker 1 and c marker 2, which receives 5 * 2 = 10.
  Bind(1, SQL_PARAM_INPUT_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, Text, sizeof Text, &TextLength);
  Bind(2, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, &twice, 0, &twiceLength);
  EXPECT_EQ(Statement.Execute(), SQL_SUCCESS);
  EXPECT_EQ(twice, 10);
  EXPECT_EQ(TextLength, SQL_NULL_DATA);

  // The parameter is INOUT, but bound for output only it brings no input, so b is NULL again.
  // Without a data buffer the indicator alone is filled.
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, nullptr, 0, &NumberLength);
  EXPECT_EQ(Statement.Execute(), SQL_SUCCESS);
  EXPECT_EQ(NumberLength, SQL_NULL_DATA);
}

TEST_F(ProcedureCall, GivesBackTheValueOfAFunction) {
  Create(
      "FUNCTION shout(t VARCHAR(20), n INT) RETURNS VARCHAR(20) DETERMINISTIC RETURN CONCAT(UPPER(t), REPEAT('!', "
      "n))");
  char result[20] = "";
  SQLLEN length = 0;
  // The return value takes the first marker, so the arguments start at 2.
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, result, sizeof result, &length);
  Bind(2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, Text, sizeof Text, &TextLength);
  strcpy(Text, "hello");
  EXPECT_EQ(Statement.Execute("{? = call shout(?, 3)}"), SQL_SUCCESS);
  EXPECT_STREQ(result, "HELLO!!!");
  // A function without arguments may be called without parentheses. Binding 2 stays in place
  // though the statement has no marker for it.
  EXPECT_EQ(Statement.Execute("{?=call database}"), SQL_SUCCESS);
  EXPECT_STREQ(result, "test");
}

TEST_F(ProcedureCall, GivesBackItsOutputsWhereQueriesGiveNoRows) {
  Create("FUNCTION seven() RETURNS INT RETURN 7");
  // With this session setting a SELECT without LIMIT gives no rows, so outputs must not depend on
  // such a query.
  Client.Run("SET sql_select_limit = 0");
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, &NumberLength);
  Statement.Execute("{? = call seven()}");
  EXPECT_EQ(Number, 7);
}

TEST_F(ProcedureCall, GivesBackEveryType) {
  // Expected values are the bytes the buffer must hold. The largest unsigned BIGINT is eight bytes
  // of FF, and .000001 seconds is a fraction of 1000 because ODBC counts billionths. The binary
  // value needs an explicit length of 3, since it begins with a zero byte.
  const struct {
    const char* type;
    const char* value;
    SQLSMALLINT cType, sqlType;
    std::string expected;
  } cases[] = {
      {"BIGINT UNSIGNED", "18446744073709551615", SQL_C_UBIGINT, SQL_BIGINT, std::string(8, '\xFF')},
      {"DOUBLE", "0.1", SQL_C_DOUBLE, SQL_DOUBLE, Raw(0.1)},
      {"DECIMAL(20,3)", "12345678901234567.125", SQL_C_CHAR, SQL_DECIMAL, "12345678901234567.125"},
      {"DATE", "'2024-02-29'", SQL_C_TYPE_DATE, SQL_TYPE_DATE, Raw(SQL_DATE_STRUCT{2024, 2, 29})},
      {"TIME", "'12:30:59'", SQL_C_TYPE_TIME, SQL_TYPE_TIME, Raw(SQL_TIME_STRUCT{12, 30, 59})},
      {"DATETIME(6)", "'2024-02-29 12:30:59.000001'", SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP,
       Raw(SQL_TIMESTAMP_STRUCT{2024, 2, 29, 12, 30, 59, 1000})},
      {"VARBINARY(5)", "X'00FF27'", SQL_C_BINARY, SQL_VARBINARY, std::string("\0\xFF'", 3)},
      {"BIT(1)", "1", SQL_C_BIT, SQL_BIT, "\1"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    Create(std::string("PROCEDURE typed(OUT v ") + c.type + ") SET v = " + c.value);
    char buffer[40] = "";
    SQLLEN length = 0;
    Bind(1, SQL_PARAM_OUTPUT, c.cType, c.sqlType, buffer, sizeof buffer, &length);
    Statement.Execute("{call typed(?)}");
    // The returned length decides how many bytes are compared, so a wrong length fails as well as
    // wrong content. No case may yield NULL, whose negative indicator is no size.
    EXPECT_EQ(std::string(buffer, static_cast<size_t>(length)), c.expected);
  }
}

// The results come first, and the outputs when the last of them is left.
TEST_F(ProcedureCall, ReturnsItsResultsToo) {
  Create("PROCEDURE results(OUT n INT) BEGIN SELECT 1; SELECT 'a' UNION ALL SELECT 'b'; SET n = 3; END");
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, &NumberLength);
  EXPECT_EQ(Statement.Execute("{call results(?)}"), SQL_SUCCESS);
  EXPECT_EQ(Statement.Rows(), (TTextRows{{"1"}}));
  EXPECT_EQ(Statement.Check(SQLMoreResults(Statement.Handle())), SQL_SUCCESS);
  EXPECT_EQ(Statement.Rows(), (TTextRows{{"a"}, {"b"}}));
  // Reading all rows of the last result is not enough: Number changes only in the SQLMoreResults
  // call that returns SQL_NO_DATA.
  EXPECT_EQ(Number, -1);
  EXPECT_EQ(Statement.Check(SQLMoreResults(Statement.Handle())), SQL_NO_DATA);
  EXPECT_EQ(Number, 3);
}

TEST_F(ProcedureCall, MayStandAmongOtherStatements) {
  // Parameters without a mode are IN. The call below leaves b empty between two commas, which
  // arrives as NULL, so IFNULL puts the exclamation mark after the date.
  Create("PROCEDURE among(a DATE, b INT, OUT c VARCHAR(20)) SET c = CONCAT(a, IFNULL(b, '!'))");
  Create("FUNCTION twice(a INT) RETURNS INT RETURN 2 * a");
  SQLINTEGER input = 4;
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, Text, sizeof Text, &TextLength);
  Bind(2, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, &NumberLength);
  Bind(3, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, &input, 0, nullptr);
  for (const std::string end : {"", ";", " -- why", "; # why"}) {
    // Clears what the previous round left, so each ending has to deliver both outputs anew.
    Text[0] = Number = 0;
    // Markers are numbered across the whole text: 1 is the output of among, 2 the value of twice
    // and 3 its argument, 4, which gives 8. Only the last statement yields rows, so its result is
    // the first one seen.
    Statement.Execute("DO 1; {call [among]({d '2024-01-31'},,?)}; {? = call twice(CASE WHEN 1 THEN?END)}; SELECT 2" +
                      end);
    EXPECT_EQ(Statement.Rows(), TTextRows{{"2"}});
    EXPECT_EQ(SQLMoreResults(Statement.Handle()), SQL_NO_DATA) << end;
    EXPECT_STREQ(Text, "2024-01-31!");
    EXPECT_EQ(Number, 8);
  }
}

TEST_F(ProcedureCall, IsNothingElse) {
  // The texts below have at most two markers, so with both bound none can fail for want of a
  // binding. They break the escape in other ways: text behind it, a marker as the name, a missing
  // or misplaced brace, a missing equals sign.
  Bind(1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, nullptr);
  Bind(2, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, nullptr);
  for (const char* sql : {"{call p(?)} + ?", "{call ?(?)}", "{call p(?, ?)", "{call p(?}, ?)", "{? call p(?)}"})
    EXPECT_EQ(FailureOf([&] { Statement.Execute(sql); }), "HY000") << sql;
}

TEST_F(ProcedureCall, RunsForEachSetOfParameters) {
  Create("PROCEDURE each_(IN a INT, OUT b INT) BEGIN SELECT a; SET b = a + 1; END");
  SQLINTEGER in[] = {1, 2, 3}, out[] = {0, 0, 0};
  // ODBC takes integer attributes in the pointer argument itself. Element i of each bound array,
  // lengths included, then belongs to set i.
  SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(3), 0);
  Bind(1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, in, 0, nullptr);
  SQLLEN lengths[3];
  Bind(2, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, out, 0, lengths);
  Statement.Execute("{call each_(?, ?)}");
  // Every set selects its own a, but the result open after execution is that of the last set. Its
  // output is only certain once SQLMoreResults has left that result.
  EXPECT_EQ(Statement.Rows(), (TTextRows{{"3"}}));
  Statement.Check(SQLMoreResults(Statement.Handle()));
  EXPECT_EQ(std::vector(out, out + 3), (std::vector<SQLINTEGER>{2, 3, 4}));
}

TEST_F(ProcedureCall, FailsWhenAnOutputDoesNotFit) {
  Create("PROCEDURE big(OUT n INT, OUT t TEXT) BEGIN IF @rows THEN SELECT 1; END IF; SET n = 1000, t = 't'; END");
  signed char small[2];
  SQLLEN lengths[2];
  // 1000 exceeds the 127 a signed char can hold. @rows is still unset, so the IF is skipped and
  // the error comes from the execution itself.
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_STINYINT, SQL_INTEGER, small, 0, lengths);
  Bind(2, SQL_PARAM_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, Text, 0, &TextLength);
  EXPECT_EQ(FailureOf([&] { Statement.Execute("{call big(?, ?)}"); }), "22003") << "beside a stream";

  // Closes the cursor but keeps the bindings, so the too small target of marker 1 serves the
  // remaining calls.
  SQLFreeStmt(Statement.Handle(), SQL_CLOSE);
  Client.Run("SET @rows = 1");
  // Now a result precedes the outputs: execution succeeds, and the failure shows when that result
  // is left.
  Bind(2, SQL_PARAM_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, Text, sizeof Text, &TextLength);
  Statement.Execute("{call big(?, ?)}");
  EXPECT_EQ(SQLMoreResults(Statement.Handle()), SQL_ERROR) << "behind a result";
  EXPECT_EQ(Statement.State(), "22003");

  Create("PROCEDURE counted(OUT n INT) SET n = 1000, @calls = IFNULL(@calls, 0) + 1");
  SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(2), 0);
  EXPECT_EQ(FailureOf([&] { Statement.Execute("{call counted(?)}"); }), "22003");
  // User variables belong to the session, so a second statement on the same client can read the
  // count.
  const TStatement calls(Client);
  calls.Execute("SELECT @calls");
  EXPECT_EQ(calls.Rows(), TTextRows{{"1"}}) << "no set runs after one has failed";
}

TEST_F(ProcedureCall, WarnsOfAnOutputThatIsCutBehindAResult) {
  Create("PROCEDURE cut(OUT t TEXT) BEGIN SELECT 1; SET t = 'abcdef'; END");
  // Four bytes hold three characters and the terminator, while the length reports the full six.
  Bind(1, SQL_PARAM_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, Text, 4, &TextLength);
  Statement.Execute("{call cut(?)}");
  // The warning takes the place of SQL_NO_DATA, so the statement stands on a result without
  // columns, and one more call is needed to reach the end.
  EXPECT_EQ(SQLMoreResults(Statement.Handle()), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(Statement.State(), "01004");
  EXPECT_STREQ(Text, "abc");
  EXPECT_EQ(TextLength, 6);
  SQLSMALLINT columns = -1;
  Statement.Check(SQLNumResultCols(Statement.Handle(), &columns));
  EXPECT_EQ(columns, 0);
  EXPECT_EQ(SQLMoreResults(Statement.Handle()), SQL_NO_DATA);
}

TEST_F(ProcedureCall, HasNoStreamToWaitForWhenItIsNull) {
  Create("PROCEDURE nothing(OUT t TEXT) SET t = NULL");
  Bind(1, SQL_PARAM_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, Text, 0, &TextLength);
  // For a stream the bound pointer is just a token handed back to the caller, so the text behind
  // it must stay as it is.
  strcpy(Text, "token");
  EXPECT_EQ(Statement.Execute("{call nothing(?)}"), SQL_SUCCESS);
  EXPECT_EQ(TextLength, SQL_NULL_DATA);
  EXPECT_STREQ(Text, "token");
  // Without an indicator there is nowhere to report the NULL, hence 22002.
  Bind(1, SQL_PARAM_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, Text, 0, nullptr);
  EXPECT_EQ(FailureOf([&] { Statement.Execute("{call nothing(?)}"); }), "22002");
}

TEST_F(ProcedureCall, GoesOnWithTheNextSetWhenTheStreamsOfOneAreRead) {
  Create("PROCEDURE null_if_two(IN a INT, OUT t TEXT) SET t = NULLIF(a, 2)");
  SQLINTEGER in[] = {1, 2, 3};
  SQLLEN lengths[3] = {};
  SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(3), 0);
  Bind(1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, in, 0, nullptr);
  Bind(2, SQL_PARAM_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, Text, 0, lengths);
  ASSERT_EQ(Statement.Execute("{call null_if_two(?, ?)}"), SQL_PARAM_DATA_AVAILABLE);
  std::string read;
  // Each call leaves the current stream and moves to the next, running further sets on the way.
  // Set 2 gives NULL and has no stream, so only 1 and 3 are read.
  for (SQLPOINTER token; Statement.Check(SQLParamData(Statement.Handle(), &token)) == SQL_PARAM_DATA_AVAILABLE;)
    read += Statement.Text(2);
  EXPECT_EQ(read, "13");
  EXPECT_EQ(lengths[1], SQL_NULL_DATA);
}

TEST_F(ProcedureCall, StreamsLongOutputs) {
  Create("PROCEDURE long_(OUT a LONGTEXT, OUT n INT, OUT b LONGTEXT) SET a = REPEAT('a', 3000), n = 7, b = 'b'");
  SQLLEN length = 0;
  // Tokens need not be addresses: these are plain numbers that must never be dereferenced.
  const auto token = [](SQLLEN number) { return reinterpret_cast<SQLPOINTER>(number); };
  Bind(1, SQL_PARAM_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, token(11), 0, &length);
  Bind(2, SQL_PARAM_OUTPUT, SQL_C_SLONG, SQL_INTEGER, &Number, 0, &NumberLength);
  Bind(3, SQL_PARAM_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, token(13), 0, &length);
  ASSERT_EQ(Statement.Execute("{call long_(?, ?, ?)}"), SQL_PARAM_DATA_AVAILABLE);
  // Ordinary outputs are already in place before the first stream is read, even when they stand
  // between two streams.
  EXPECT_EQ(Number, 7);
  SQLPOINTER next;
  ASSERT_EQ(SQLParamData(Statement.Handle(), &next), SQL_PARAM_DATA_AVAILABLE);
  EXPECT_EQ(next, token(11));
  EXPECT_EQ(Statement.Text(1), std::string(3000, 'a'));
  ASSERT_EQ(SQLParamData(Statement.Handle(), &next), SQL_PARAM_DATA_AVAILABLE);
  EXPECT_EQ(next, token(13));
  EXPECT_EQ(Statement.Text(3), "b");
  EXPECT_EQ(SQLParamData(Statement.Handle(), &next), SQL_NO_DATA);
}

// The call that finds the last input there announces the first output: the driver manager allows no second one.
TEST_F(ProcedureCall, StreamsOutputsBehindInputsThatArePut) {
  Create("PROCEDURE through(INOUT a TEXT, INOUT b TEXT) SET a = UPPER(a), b = REVERSE(b)");
  char first[] = "first", second[] = "second";
  SQLLEN lengths[] = {SQL_DATA_AT_EXEC, SQL_DATA_AT_EXEC};
  Bind(1, SQL_PARAM_INPUT_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, first, 0, &lengths[0]);
  Bind(2, SQL_PARAM_INPUT_OUTPUT_STREAM, SQL_C_CHAR, SQL_LONGVARCHAR, second, 0, &lengths[1]);
  ASSERT_EQ(Statement.Execute("{call through(?, ?)}"), SQL_NEED_DATA);
  std::string read;
  // One loop serves both phases: SQL_NEED_DATA asks for an input, any other result short of the
  // end announces an output. The token points to the bound text, so it is at once the data to put,
  // the name noted in the log and the key to the parameter number.
  for (SQLPOINTER token = nullptr;;) {
    const SQLRETURN result = Statement.Check(SQLParamData(Statement.Handle(), &token));
    if (result == SQL_NO_DATA) break;
    read += static_cast<const char*>(token) + std::string(result == SQL_NEED_DATA ? "? " : "=");
    if (result == SQL_NEED_DATA)
      Statement.Check(SQLPutData(Statement.Handle(), token, SQL_NTS));
    else
      read += Statement.Text(token == first ? 1 : 2) + " ";
  }
  EXPECT_EQ(read, "first? second? first=FIRST second=dnoces ");
}
