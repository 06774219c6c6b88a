// Running texts and reading their results.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

TEST(Results, FollowOneAnother) {
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SET @a = 5; SELECT @a; DO 1; SELECT 'b', 'c' UNION SELECT 'd', 'e'");
  EXPECT_EQ(statement.Rows(), (TTextRows{{"5"}}));
  EXPECT_EQ(SQLMoreResults(statement.Handle()), SQL_SUCCESS);
  EXPECT_EQ(statement.Rows(), (TTextRows{{"b", "c"}, {"d", "e"}}));
  EXPECT_EQ(SQLMoreResults(statement.Handle()), SQL_NO_DATA);
}

TEST(Results, EndWithAnErrorInTheMiddle) {
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SELECT 1; SELECT * FROM no_such_table; SELECT 2");
  EXPECT_EQ(statement.Rows().size(), 1u);
  EXPECT_EQ(FailureOf([&] { statement.Check(SQLMoreResults(statement.Handle())); }), "HY000");
  EXPECT_EQ(client.Ask("SELECT 3"), (TTextRows{{"3"}}));
}

TEST(Results, CountTheRowsThatChanged) {
  const TClient client;
  client.Run("CREATE OR REPLACE TABLE results_count (a INT)");
  const TStatement statement(client);
  const auto count = [&](const char* sql) {
    const SQLRETURN code = statement.Execute(sql);
    SQLLEN rows = -2;
    SQLRowCount(statement.Handle(), &rows);
    return std::pair(code, rows);
  };
  EXPECT_EQ(count("INSERT INTO results_count VALUES (1), (2), (3)"), std::pair(SQLRETURN{SQL_SUCCESS}, SQLLEN{3}));
  EXPECT_EQ(count("UPDATE results_count SET a = 1 WHERE a < 3"), std::pair(SQLRETURN{SQL_SUCCESS}, SQLLEN{2}));
  EXPECT_EQ(count("DELETE FROM results_count WHERE a = 9"), std::pair(SQLRETURN{SQL_NO_DATA}, SQLLEN{0}));
  EXPECT_EQ(count("SELECT * FROM results_count"), std::pair(SQLRETURN{SQL_SUCCESS}, SQLLEN{-1}));
  SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  client.Run("DROP TABLE results_count");
}

TEST(Results, AreDescribedBeforeTheyRun) {
  const TClient client;
  client.Run("CREATE OR REPLACE TABLE results_describe (a INT, b VARCHAR(7))");
  const TStatement statement(client);
  const auto columns = [&](const char* sql) {
    SQLSMALLINT count = -1;
    statement.Prepare(sql);
    statement.Check(SQLNumResultCols(statement.Handle(), &count));
    return count;
  };
  EXPECT_EQ(columns("SELECT * FROM results_describe WHERE a = ?"), 2);
  EXPECT_EQ(columns("INSERT INTO results_describe VALUES (1, 'x')"), 0);
  EXPECT_EQ(client.Ask("SELECT COUNT(*) FROM results_describe"), (TTextRows{{"0"}}));
  EXPECT_EQ(columns("SELECT 1; SELECT 2"), 0);
  EXPECT_EQ(FailureOf([&] { columns("SELECT nothing FROM results_describe"); }), "HY000");
  SQLSMALLINT count;
  EXPECT_EQ(SQLNumResultCols(statement.Handle(), &count), SQL_ERROR) << "asked again";
  client.Run("DROP TABLE results_describe");
}

// Applications make their buffers as large as the columns are said to be.
TEST(Results, OfShowFitTheirColumns) {
  const TClient client;
  const TStatement statement(client);
  for (const char* sql : {"SHOW PRIVILEGES", "SHOW ENGINE INNODB STATUS"}) {
    statement.Execute(sql);
    SQLULEN sizes[3] = {};
    for (SQLUSMALLINT i = 0; i < 3; ++i)
      statement.Check(
          SQLDescribeCol(statement.Handle(), i + 1, nullptr, 0, nullptr, nullptr, &sizes[i], nullptr, nullptr));
    for (const TTextRow& row : statement.Rows())
      for (int i = 0; i < 3; ++i) EXPECT_LE(row[i].size(), sizes[i]) << row[i];
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  }
}

TEST(Results, RunAgainAfterClosing) {
  const TClient client;
  const TStatement statement(client);
  statement.Prepare("SELECT 1");
  for (int i = 0; i < 3; ++i) {
    statement.Execute();
    EXPECT_EQ(statement.Rows(), (TTextRows{{"1"}}));
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  }
  const TStatement fresh(client);
  SQLFreeStmt(fresh.Handle(), SQL_CLOSE);
  EXPECT_EQ(SQLExecute(fresh.Handle()), SQL_ERROR);
  EXPECT_EQ(fresh.State(), "HY010");
}

// Rows that prepared statements would send in another form.
TEST(Results, ComeWithChanges) {
  const TClient client;
  client.Run("CREATE TEMPORARY TABLE results_changes (id INT AUTO_INCREMENT PRIMARY KEY, a DATE)");
  const TStatement statement(client);
  for (const char* sql : {"INSERT INTO results_changes (a) VALUES ('2024-02-29') RETURNING id, a, 1.5e0",
                          "DELETE FROM results_changes RETURNING id, a, 1.5e0"}) {
    statement.Prepare(sql);
    statement.Execute();
    EXPECT_EQ(statement.Rows(), (TTextRows{{"1", "2024-02-29", "1.5"}})) << sql;
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  }
}

TEST(Results, StopAtMaxRows) {
  const TClient client;
  const TStatement statement(client);
  const auto setMaxRows = [&](SQLLEN rows) {
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_MAX_ROWS, reinterpret_cast<SQLPOINTER>(rows), 0);
  };
  setMaxRows(3);
  statement.Execute("SELECT seq FROM seq_1_to_100");
  EXPECT_EQ(statement.Rows(), (TTextRows{{"1"}, {"2"}, {"3"}}));

  SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  statement.Execute("SELECT seq FROM seq_1_to_100");
  EXPECT_TRUE(statement.Fetch() && statement.Fetch());
  setMaxRows(1);
  EXPECT_FALSE(statement.Fetch()) << "fewer than were read already";
}

TEST(Results, KeepTextWhole) {
  const TClient client;
  const std::string text = "'é€😀\\\\ \\0 %_'";
  EXPECT_EQ(client.Ask("SELECT " + text + ", HEX(" + text + "), '', NULL"),
            (TTextRows{{std::string("é€😀\\ \0 %_", 15), "C3A9E282ACF09F98805C200020255F", "", "NULL"}}));
}

}  // namespace
