// Statements prepared on a real server, their values in and out.
#include <gtest/gtest.h>

#include "BackEnds.h"
#include "Protocol/MySqlParams.h"
#include "Support/Folder.h"

using namespace rynx;

// Makes each TEST_P below run once for every back end; GetParam tells which one it is.
FOR_EVERY_BACK_END(Prepared);

TEST_P(Prepared, SendsEveryTypeOfValue) {
  TMySQLAPI& connection = Connect();
  connection.Query(
      "CREATE TEMPORARY TABLE t (n INT, a TINYINT, b SMALLINT UNSIGNED, c INT, d BIGINT UNSIGNED, e DOUBLE, f TEXT, "
      "g DATE, h TIME, i DATETIME(6), j TEXT)",
      0);
  const auto insert = connection.Prepare("INSERT INTO t VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", 0);
  EXPECT_EQ(insert->ParamCount(), 11u);
  EXPECT_TRUE(insert->Fields().empty());

  TMySqlParams params;
  // One prepared statement runs three times with values at the limits of their types. In the
  // middle run the last value is NULL, so the kind of that parameter changes and changes back.
  for (int row = 0; row < 3; ++row) {
    params.Clear();
    params.AddInteger<int32_t>(row);
    params.AddInteger<int8_t>(-128);
    params.AddInteger<uint16_t>(65535);
    params.AddInteger<int32_t>(INT32_MIN);
    params.AddInteger<uint64_t>(UINT64_MAX);
    params.AddDouble(0.1);
    params.AddText(std::string(300, 'x'));
    // The year is taken literally: 99 is the year 0099 and not 1999.
    params.AddDate({99, 12, 31});
    params.AddTime({23, 59, 58});
    // Nanoseconds beyond the six digits of the column are cut off. Rounding would carry
    // 23:59:59.999999999 over into March 1.
    params.AddTimeStamp({2024, 2, 29, 23, 59, 59, 999'999'999});
    if (row == 1)
      params.AddNull(mtVarString);
    else
      params.AddText("");
    EXPECT_EQ(insert->Execute(params, 0)->AffectedRows(), 1u);
  }
  // The grouping folds the three equal rows into one; a value that differed between the runs would
  // show up as a further row.
  EXPECT_EQ(
      RowsOf(connection, "SELECT a, b, c, d, e, f = REPEAT('x', 300), g, h, i FROM t GROUP BY 1, 2, 3, 4, 5, 6, 7"),
      "-128|65535|-2147483648|18446744073709551615|0.1|1|0099-12-31|23:59:58|2024-02-29 23:59:59.999999");
  // An empty text must stay empty and not become NULL, which is what the middle row has.
  EXPECT_EQ(RowsOf(connection, "SELECT n, j FROM t"), "0| 1|NULL 2|");
}

// A text would count as its first number.
TEST_P(Prepared, SendsDatesAndTimesAsWhatTheyAre) {
  if (IsEmbedded()) GTEST_SKIP() << "The embedded library takes them only as texts";
  TMySqlParams params;
  params.AddDate({2024, 5, 6});
  params.AddTime({838, 59, 58});
  params.AddTimeStamp({2024, 5, 6, 7, 8, 9, 123'456'000});
  // Adding 0 turns each value into a number made of its digits, so the time 838:59:58 gives
  // 8385958. The text '2024-05-06' would give just 2024.
  EXPECT_EQ(Rows(*Connect().Prepare("SELECT ? + 0, ? + 0, ? + 0", 0)->Execute(params, 0)),
            "20240506|8385958|20240506070809.123456");
}

TEST_P(Prepared, ReturnsTheRowsThatAQueryDoes) {
  TMySQLAPI& connection = Connect();
  connection.Query(
      "CREATE TEMPORARY TABLE t (a TINYINT, b TINYINT UNSIGNED, c SMALLINT, d MEDIUMINT, e INT UNSIGNED, f BIGINT, "
      "g BIGINT UNSIGNED, h FLOAT, i DOUBLE, j DOUBLE(8, 3), k DECIMAL(5, 2), l YEAR, m DATE, n DATETIME, "
      "o DATETIME(3), p TIMESTAMP(6) NULL, q TIME, r TIME(2), s BIT(10), t TEXT)",
      0);
  // The first row holds limits of the types and the second zeros. The third has NULL between its
  // values, so a reader that loses count of the missing fields would not find 'last' in the last
  // column.
  connection.Query(
      "INSERT INTO t VALUES (-128, 255, -32768, -8388608, 4294967295, -9223372036854775808, 18446744073709551615, "
      "0.1, 0.1, 1.5, 1.5, 2024, '0099-05-06', '2024-05-06', '2024-05-06 07:08:09.012', '2024-05-06 07:08:09', "
      "'-838:59:59', '01:02:03.04', 513, 'text'), "
      "(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1901, 0, 0, 0, 0, 0, 0, 0, ''), (1, NULL, 1, NULL, NULL, NULL, NULL, NULL, "
      "NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, 'last')",
      0);
  const auto select = connection.Prepare("SELECT * FROM t", 0);
  ASSERT_EQ(select->Fields().size(), 20u);
  const auto answer = select->Execute({}, 0);
  // The same rows as texts serve as the expectation. They are queried while the prepared answer is
  // still unread, so both have to live on one connection.
  const std::string asText = RowsOf(connection, "SELECT * FROM t");  // which does not disturb it
  EXPECT_EQ(Rows(*answer), asText);
}

TEST_P(Prepared, SendsTypesAgainThatNeverReachedTheServer) {
  TMySQLAPI& connection = Connect();
  const auto select = connection.Prepare("SELECT ?", 0);
  TMySqlParams integer, real;
  integer.AddInteger<int64_t>(5);
  real.AddDouble(1.5);
  EXPECT_EQ(Rows(*select->Execute(integer, 0)), "5");
  const std::atomic<bool> isCancelled = true;
  // The cancelled call was to announce a real in place of an integer, but the server never heard
  // of it. If the statement took the new type as announced, the next call would leave it out and
  // the server would read the bytes of 1.5 as an integer.
  EXPECT_EQ(ErrorOf([&] { select->Execute(real, {0, &isCancelled}); }), kInterrupted);
  EXPECT_EQ(Rows(*select->Execute(real, 0)), "1.5");
}

TEST_P(Prepared, WantsAValueForEveryMarker) {
  TMySQLAPI& connection = Connect();
  // The server executes what stands in such a comment, so there are two markers. The number has to
  // come from the server.
  const auto select = connection.Prepare("SELECT ? /*!, ? */", 0);
  TMySqlParams params;
  params.AddText(std::string(256, 'x'));  // could pass for two values
  EXPECT_EQ(ErrorOf([&] { select->Execute(params, 0); }), 2030);
  params.AddText("");
  EXPECT_TRUE(select->Execute(params, 0)->Fetch());
}

TEST_P(Prepared, EndsWithItsObject) {
  TMySQLAPI& connection = Connect();
  const auto count = [&] { return RowsOf(connection, "SHOW SESSION STATUS LIKE 'Com_stmt_close'"); };
  const auto reading = connection.Query("SELECT seq FROM seq_1_to_5", 0);
  // The result is not kept, so the statement is destroyed at once, and that closes it on the
  // server.
  connection.Prepare("SELECT 1", 0);
  EXPECT_EQ(count(), "Com_stmt_close|1");
  // A failed Prepare has created nothing, so there is nothing to close and the count stays at 1.
  EXPECT_EQ(ErrorOf([&] { connection.Prepare("SELEC", 0); }), 1064);
  EXPECT_EQ(count(), "Com_stmt_close|1");
  // The rows of the first query were pending all the time; closing a statement in between must not
  // lose any.
  EXPECT_EQ(Rows(*reading), "1 2 3 4 5");
}

TEST_P(Prepared, ReturnsLongValuesAndTheRowsOfAChange) {
  TMySQLAPI& connection = Connect();
  connection.Query("CREATE TEMPORARY TABLE t (n INT)", 0);
  const auto insert = connection.Prepare("INSERT INTO t VALUES (1), (70000), (0), (500) RETURNING REPEAT('x', n)", 0);
  // Values of 1, 70,000, 0 and 500 characters need length prefixes of different sizes. The empty
  // one shows as two separators in a row. EXPECT_EQ would print both long texts on a failure.
  EXPECT_TRUE(Rows(*insert->Execute({}, 0)) == "x " + std::string(70000, 'x') + "  " + std::string(500, 'x'));
}

TEST_P(Prepared, WalksTheResultsOfACall) {
  TMySQLAPI& connection = Connect();
  connection.Query(
      "CREATE OR REPLACE PROCEDURE prepared_call(a BLOB, b DECIMAL(30, 2)) "
      "BEGIN SELECT HEX(a); SELECT b, 2; SELECT nothing; END",
      0);
  const auto call = connection.Prepare("CALL prepared_call(?, ?)", 0);
  TMySqlParams params;
  // The length is given because the bytes contain a zero, which would end a C string.
  params.AddBytes({"\xFF\0\x80", 3});
  // More digits than a double can hold, so the value has to travel as text.
  params.AddDecimal("12345678901234567890.12");
  for (int round = 0; round < 2; ++round) {
    const auto answer = call->Execute(params, 0);
    EXPECT_EQ(Rows(*answer), "FF0080");
    EXPECT_TRUE(answer->NextResult());
    EXPECT_EQ(Rows(*answer), "12345678901234567890.12|2");
    // The third SELECT names an unknown column, and the error comes when its result is asked for.
    // The second round shows that the statement can still be executed afterwards.
    EXPECT_EQ(ErrorOf([&] { answer->NextResult(); }), 1054);
  }
  connection.Query("DROP PROCEDURE prepared_call", 0);
}

TEST_P(Prepared, GivesACallTheSameValueEveryTime) {
  TMySQLAPI& connection = Connect();
  // The procedure overwrites its parameter with 5 after noting what it was given. If the second
  // call relied on what the server had kept, @given would not be 1234567 again.
  connection.Query("CREATE OR REPLACE PROCEDURE prepared_call(INOUT a INT) SET @given = a, a = 5", 0);
  const auto call = connection.Prepare("CALL prepared_call(?)", 0);
  TMySqlParams params;
  params.AddText("1234567");
  for (int round = 0; round < 2; ++round) {
    call->Execute(params, 0)->Close();
    EXPECT_EQ(RowsOf(connection, "SELECT @given"), "1234567");
  }
  connection.Query("DROP PROCEDURE prepared_call", 0);
}

TEST_P(Prepared, GoesOnWhenItsColumnsHaveChanged) {
  TMySQLAPI& connection = Connect();
  connection.Query("CREATE TEMPORARY TABLE t SELECT 1 a", 0);
  const auto select = connection.Prepare("SELECT * FROM t", 0);
  EXPECT_EQ(Rows(*select->Execute({}, 0)), "1");
  connection.Query("ALTER TABLE t ADD b INT DEFAULT 2", 0);
  // The libraries notice it too late to return the rows.
  EXPECT_EQ(ErrorOf([&] { select->Execute({}, 0); }), GetParam() == beDirect ? 0 : 2057);
  EXPECT_EQ(Rows(*select->Execute({}, 0)), "1|2");
}

TEST_P(Prepared, LoadsALocalFile) {
  if (IsEmbedded()) GTEST_SKIP() << "The embedded server opens files itself";
  const TFolder folder;
  TMySQLAPI& connection = Connect();
  connection.Query("CREATE TEMPORARY TABLE t (a TEXT)", 0);
  const auto load =
      connection.Prepare("LOAD DATA LOCAL INFILE '" + folder.Write("prepared", "1\n2\n") + "' INTO TABLE t", 0);
  // The file is read anew at each execution, so each round adds its two lines.
  for (int round = 0; round < 2; ++round) EXPECT_EQ(load->Execute({}, 0)->AffectedRows(), 2u);
}

TEST_P(Prepared, TakesAValueInPieces) {
  TMySQLAPI& connection = Connect();
  const auto select = connection.Prepare("SELECT ?, ?, ?", 0);
  TMySqlParams params;
  params.AddText("before");
  params.AddLongData(mtVarString);
  params.AddInteger<int32_t>(7);
  // Parameters are counted from 0, so 3 is one past the last of them.
  EXPECT_EQ(ErrorOf([&] { select->SendLongData(3, "x", 0); }), 2033);
  EXPECT_EQ(ErrorOf([&] { select->Execute(params, 0); }), 2030);  // the server would take the 7 for the text

  // The interrupted call below discards this piece. Otherwise it would stand in front of "one
  // two".
  select->SendLongData(1, "never used", 0);
  const std::atomic<bool> isCancelled = true;
  EXPECT_EQ(ErrorOf([&] { select->Execute(params, {0, &isCancelled}); }), kInterrupted);
  for (int round = 0; round < 2; ++round) {
    // Pieces are joined in the order of their sending, and an empty one adds nothing. Each
    // execution uses them up, so the second round has to send them again.
    for (const char* piece : {"one ", "", "two"}) select->SendLongData(1, piece, 0);
    EXPECT_EQ(Rows(*select->Execute(params, 0)), "before|one two|7");
  }
}
