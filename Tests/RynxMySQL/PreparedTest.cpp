// Statements prepared on a real server, their values in and out.
#include <gtest/gtest.h>

#include "Connect.h"
#include "Protocol/MySqlParams.h"

using namespace rynx;

namespace {

template <class T>
T BinaryValue(const TWireValue& value) {
  EXPECT_EQ(value.Length, sizeof(T));
  return kelvorn::Load<T>(value.Data);
}

}  // namespace

TEST(Prepared, SendsEveryTypeOfValue) {
  TConnection connection;
  connection.Query(
      "CREATE TEMPORARY TABLE t (n INT, a TINYINT, b SMALLINT UNSIGNED, c INT, d BIGINT UNSIGNED, e DOUBLE, f TEXT, "
      "g DATE, h TIME, i DATETIME(6), j TEXT)",
      0);
  const auto insert = connection.Prepare("INSERT INTO t VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", 0);
  EXPECT_EQ(insert->ParamCount(), 11u);
  EXPECT_TRUE(insert->Fields().empty());

  TMySqlParams params;
  for (int row = 0; row < 3; ++row) {
    params.Clear();
    params.AddInteger<int32_t>(row);
    params.AddInteger<int8_t>(-128);
    params.AddInteger<uint16_t>(65535);
    params.AddInteger<int32_t>(INT32_MIN);
    params.AddInteger<uint64_t>(UINT64_MAX);
    params.AddDouble(0.1);
    params.AddText(std::string(300, 'x'));
    params.AddDate({99, 12, 31});
    params.AddTime({23, 59, 58});
    params.AddTimeStamp({2024, 2, 29, 23, 59, 59, 999'999'999});
    if (row == 1)
      params.AddNull(mtVarString);
    else
      params.AddText("");
    EXPECT_EQ(insert->Execute(params, 0)->AffectedRows(), 1u);
  }
  EXPECT_EQ(
      RowsOf(connection, "SELECT a, b, c, d, e, f = REPEAT('x', 300), g, h, i FROM t GROUP BY 1, 2, 3, 4, 5, 6, 7"),
      "-128|65535|-2147483648|18446744073709551615|0.1|1|0099-12-31|23:59:58|2024-02-29 23:59:59.999999");
  EXPECT_EQ(RowsOf(connection, "SELECT n, j FROM t"), "0| 1|NULL 2|");
}

TEST(Prepared, ReturnsBinaryRows) {
  TConnection connection;
  // Nine columns take a second byte for the nulls.
  const auto select = connection.Prepare(
      "SELECT CAST(seq AS SIGNED), NULL, ?, 1.5e0, 'text', DATE '2024-01-02', NULL, 1.50, NULL FROM seq_1_to_3", 0);
  ASSERT_EQ(select->Fields().size(), 9u);
  EXPECT_EQ(select->Fields()[4].MyType, mtVarString);
  TMySqlParams params;
  params.AddText("given");
  const auto answer = select->Execute(params, 0);
  EXPECT_TRUE(answer->IsBinary());
  for (int row = 1; row <= 3; ++row) {
    ASSERT_TRUE(answer->Fetch());
    const auto values = answer->Row();
    EXPECT_EQ(BinaryValue<int64_t>(values[0]), row);
    EXPECT_TRUE(values[1].IsNull() && values[6].IsNull() && values[8].IsNull());
    EXPECT_EQ(values[2].Text(), "given");
    EXPECT_EQ(BinaryValue<double>(values[3]), 1.5);
    EXPECT_EQ(values[4].Text(), "text");
    EXPECT_EQ(values[5].Text(), std::string_view("\xE8\x07\x01\x02"));
    EXPECT_EQ(values[7].Text(), "1.50");
    // Other statements do not disturb it, not even another execution.
    EXPECT_EQ(RowsOf(connection, "SELECT 1"), "1");
  }
  EXPECT_FALSE(answer->Fetch());
}

TEST(Prepared, WantsAValueForEveryMarker) {
  TConnection connection;
  const auto select = connection.Prepare("SELECT ? /*!, ? */", 0);
  TMySqlParams params;
  params.AddText(std::string(256, 'x'));  // could pass for two values
  EXPECT_EQ(ErrorOf([&] { select->Execute(params, 0); }), 2030);
  params.AddText("");
  EXPECT_TRUE(select->Execute(params, 0)->Fetch());
}

TEST(Prepared, EndsWithItsObject) {
  TConnection connection;
  const auto count = [&] { return RowsOf(connection, "SHOW SESSION STATUS LIKE 'Com_stmt_close'"); };
  const auto reading = connection.Query("SELECT seq FROM seq_1_to_5", 0);
  connection.Prepare("SELECT 1", 0);
  EXPECT_EQ(count(), "Com_stmt_close|1");
  EXPECT_EQ(ErrorOf([&] { connection.Prepare("SELEC", 0); }), 1064);
  EXPECT_EQ(count(), "Com_stmt_close|1");
  EXPECT_EQ(Rows(*reading), "1 2 3 4 5");
}
