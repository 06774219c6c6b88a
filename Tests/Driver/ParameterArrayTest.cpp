// Statements that run with many sets of parameters at once.
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "Support/Client.h"
#include "Support/Waiting.h"

namespace {

// Two parameters, a number and a text, bound as arrays side by side. The text's length may be an indicator.
struct TSets {
  // The driver gets the addresses of these members, so the vectors must not grow after this and
  // the object must outlive the execution. Statuses and Processed start at 99 to show which of
  // them the driver has left alone.
  TSets(const TStatement& statement, std::vector<double> numbers, std::vector<std::string> texts)
      : Statement(statement), Numbers(std::move(numbers)), Statuses(Numbers.size(), 99) {
    for (const std::string& text : texts) {
      // No terminator is stored. The entry in Lengths tells where a text ends, so none may be
      // longer than the 12 bytes of Value.
      text.copy(Texts.emplace_back().Value, sizeof TText::Value);
      Lengths.push_back(static_cast<SQLLEN>(text.size()));
    }
    Set(SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(Numbers.size()));
    Set(SQL_ATTR_PARAM_STATUS_PTR, Statuses.data());
    Set(SQL_ATTR_PARAMS_PROCESSED_PTR, &Processed);
    statement.Check(SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_DOUBLE, SQL_INTEGER, 10, 0,
                                     Numbers.data(), 0, nullptr));
    // The distance from one text to the next is sizeof(TText). The numbers need none, as their C
    // type has a fixed size.
    statement.Check(SQLBindParameter(statement.Handle(), 2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 10, 0,
                                     Texts.data(), sizeof(TText), Lengths.data()));
  }
  // The statement lives on after its sets, so the attributes that point into them are cleared and
  // the size goes back to one.
  ~TSets() {
    Set(SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(1));
    Set(SQL_ATTR_PARAM_STATUS_PTR, nullptr);
    Set(SQL_ATTR_PARAMS_PROCESSED_PTR, nullptr);
    Set(SQL_ATTR_PARAM_OPERATION_PTR, nullptr);
  }
  void Set(SQLINTEGER attribute, SQLPOINTER value) const {
    Statement.Check(SQLSetStmtAttr(Statement.Handle(), attribute, value, 0));
  }

  // How an execution ends: its SQLSTATE if it fails, the changed rows, the sets processed, their statuses.
  std::string Run(const std::string& sql, bool prepared) {
    const std::string state = FailureOf([&] {
      if (prepared) Statement.Prepare(sql);
      prepared ? Statement.Execute() : Statement.Execute(sql);
    });
    SQLLEN rows = -1;
    if (state.empty()) SQLRowCount(Statement.Handle(), &rows);
    // Three inserted rows read "3 3 0 0 0": rows, sets processed, then one status for each set.
    // After a failure the SQLSTATE stands in place of the row count.
    std::string result = (state.empty() ? std::to_string(rows) : state) + " " + std::to_string(Processed);
    for (const SQLUSMALLINT status : Statuses) result += " " + std::to_string(status);
    return result;
  }

  struct TText {
    char Value[12];
  };
  const TStatement& Statement;
  std::vector<double> Numbers;
  std::vector<TText> Texts;
  std::vector<SQLLEN> Lengths;
  std::vector<SQLUSMALLINT> Statuses;
  SQLULEN Processed = 99;
};

std::string Joined(const TTextRows& rows) {
  std::string text;
  // The last column is found by its address, not its value, so equal values in a row do no harm.
  // Two rows become "1=one 2=two " with a space at the end.
  for (const TTextRow& row : rows)
    for (const std::string& value : row) text += value + (&value == &row.back() ? " " : "=");
  return text;
}

}  // namespace

TEST(ParameterArrays, RunInEveryShape) {
  // The sets hold 5, 6 and 7. REPLACE subtracts 4 and meets the keys 1, 2 and 3: the first two
  // replace a row and count twice, the third is new, 5 in all. Sets must also see the work of
  // earlier ones: the UPDATE takes 1 and 2 to 6 and 7, then to 12 and 13, and the last set finds
  // nothing below 8, so 4 rows change.
  const struct {
    const char* sql;
    const char* result;  // changed rows, processed sets, statuses
    const char* table;   // which begins as 1=one 2=two
  } cases[] = {
      {"INSERT INTO a VALUES (?, ?)", "3 3 0 0 0", "1=one 2=two 5=it's 6=\\ 7=NULL "},
      {"INSERT INTO a VALUES (ABS(-?), UPPER(?));", "3 3 0 0 0", "1=one 2=two 5=IT'S 6=\\ 7=NULL "},
      {"REPLACE a VALUES (? - 4, ?) -- twice", "5 3 0 0 0", "1=it's 2=\\ 3=NULL "},
      {"INSERT INTO a VALUES (? - 4, ?) ON DUPLICATE KEY UPDATE b = 'again'", "5 3 0 0 0", "1=again 2=again 3=NULL "},
      {"INSERT INTO a VALUES ((SELECT MAX(a) + ? FROM (SELECT a FROM a) t), ?)", "3 3 0 0 0",
       "1=one 2=two 7=it's 13=\\ 20=NULL "},
      {"INSERT INTO a SELECT ?, ?", "3 3 0 0 0", "1=one 2=two 5=it's 6=\\ 7=NULL "},
      {"INSERT INTO a VALUES (?, ?), (9, 'nine') ON DUPLICATE KEY UPDATE b = b", "6 3 0 0 0",
       "1=one 2=two 5=it's 6=\\ 7=NULL 9=nine "},
      {"UPDATE a SET a = a + ?, b = ? WHERE a < 8 -- not twice", "4 3 0 0 0", "12=\\ 13=\\ "},
      {"DELETE FROM a WHERE a = ? - 4 OR b = ? RETURNING a", "-1 3 0 0 0", ""},
      {"DELETE FROM a WHERE a = ? - 4 OR b = ? /* done */ ; ", "2 3 0 0 0", ""},
  };
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT PRIMARY KEY, b VARCHAR(10))");
  for (const auto& c : cases)
    for (const bool prepared : {false, true}) {
      SCOPED_TRACE(std::string(c.sql) + (prepared ? ", prepared" : ""));
      client.Run("DELETE FROM a");
      client.Run("INSERT INTO a VALUES (1, 'one'), (2, 'two')");
      TSets sets(statement, {5, 6, 7}, {"it's", "\\", ""});
      // The indicator turns the empty third text into NULL.
      sets.Lengths[2] = SQL_NULL_DATA;
      EXPECT_EQ(sets.Run(c.sql, prepared), c.result);
      SQLFreeStmt(statement.Handle(), SQL_CLOSE);
      EXPECT_EQ(Joined(client.Ask("SELECT * FROM a ORDER BY a")), c.table);
    }
}

// A program that is promised a count for each set looks for the one that has failed.
TEST(ParameterArrays, PromiseOneCountForAllSets) {
  const TClient client;
  SQLUINTEGER counts = 0;
  SQLGetInfo(client.Handle(), SQL_PARAM_ARRAY_ROW_COUNTS, &counts, sizeof counts, nullptr);
  EXPECT_EQ(counts, SQLUINTEGER{SQL_PARC_NO_BATCH});

  const TStatement statement(client);
  client.Run("CREATE TEMPORARY TABLE a (a INT, b VARCHAR(10))");
  TSets sets(statement, {1, 2}, {"a", "b"});
  // One count of 2 for both sets, and SQLMoreResults finds no second one, as SQL_PARC_NO_BATCH
  // says.
  EXPECT_EQ(sets.Run("INSERT INTO a VALUES (?, ?)", false), "2 2 0 0");
  EXPECT_EQ(SQLMoreResults(statement.Handle()), SQL_NO_DATA);
}

// Some programs set a size of 0 for a single set.
TEST(ParameterArrays, HaveOneSetAtLeast) {
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT, b VARCHAR(10))");
  TSets sets(statement, {1}, {"a"});
  sets.Set(SQL_ATTR_PARAMSET_SIZE, nullptr);
  EXPECT_EQ(sets.Run("INSERT INTO a VALUES (?, ?)", false), "1 1 0");
}

// Programs leave the size and the operations of an array behind for statements that have no parameters.
TEST(ParameterArrays, RunAStatementWithoutParametersOnce) {
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT, b VARCHAR(10))");
  TSets sets(statement, {1, 2, 3}, {"a", "b", "c"});
  SQLUSMALLINT operations[] = {SQL_PARAM_IGNORE, SQL_PARAM_PROCEED, SQL_PARAM_PROCEED};
  sets.Set(SQL_ATTR_PARAM_OPERATION_PTR, operations);
  // The statement runs once although the first operation says to ignore its set. Only the first
  // status is written, the others keep their 99.
  for (const bool prepared : {false, true})
    EXPECT_EQ(sets.Run("INSERT INTO a VALUES (7, 'seven')", prepared), "1 1 0 99 99");
  EXPECT_EQ(Joined(client.Ask("SELECT * FROM a")), "7=seven 7=seven ");
}

TEST(ParameterArrays, StopAtAnErrorAndTellHowFarTheyCame) {
  // A status of 0 is success, 6 success with a warning, 5 an error, 7 a set not used and 1 an
  // unknown outcome. INSERT with VALUES succeeds or fails as a whole: a number out of range in the
  // third set leaves the table untouched, and a duplicate key gives 1 for all sets. INSERT with
  // SELECT keeps the sets before the failure, so a duplicate in the second gives 0, 5 and 7.
  const struct {
    const char* sql;
    double second, third;
    const char* result;
    const char* table;  // which begins as 1=one
  } cases[] = {
      {"INSERT INTO a VALUES (?, ?)", 6.5, 7, "3 3 0 6 0", "1=one 5=a 6=b 7=c "},
      {"INSERT INTO a VALUES (?, ?)", 6, 1e10, "22003 0 7 7 5", "1=one "},
      {"INSERT INTO a VALUES (?, ?)", 1, 7, "HY000 0 1 1 1", "1=one "},
      {"INSERT INTO a VALUES (?, ?) ON DUPLICATE KEY UPDATE a = 5", 1, 7, "HY000 0 1 1 1", "1=one "},
      {"INSERT INTO a SELECT ?, ?", 1, 7, "HY000 1 0 5 7", "1=one 5=a "},
      {"INSERT INTO a SELECT ?, ?", 6, 1e10, "22003 2 0 0 5", "1=one 5=a 6=b "},
      {"CALL show_and_add(?, ?)", 1, 7, "HY000 1 0 5 7", "1=one 5=a "},
      {"UPDATE a SET a = ? + a, b = ?", 1e9, 2e9, "HY000 2 0 0 5", "1000000006=b "},
  };
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT PRIMARY KEY, b VARCHAR(10))");
  // The SELECT comes before the INSERT, so a duplicate key shows only after a result has begun.
  // The procedure commits its own work, so the first set's row stays.
  client.Run(
      "CREATE OR REPLACE PROCEDURE show_and_add(a INT, b VARCHAR(10)) BEGIN START TRANSACTION; SELECT a; "
      "INSERT INTO a VALUES (a, b); COMMIT; END");
  for (const auto& c : cases)
    for (const bool prepared : {false, true}) {
      SCOPED_TRACE(std::string(c.sql) + " " + c.result + (prepared ? ", prepared" : ""));
      client.Run("DELETE FROM a");
      client.Run("INSERT INTO a VALUES (1, 'one')");
      // The temporary object lives to the end of the expression, so its arrays outlast the run. In
      // the UPDATE case a goes from 1 to 6 and on to 1000000006, and adding 2e9 would exceed an
      // INT, so two sets are kept.
      EXPECT_EQ(TSets(statement, {5, c.second, c.third}, {"a", "b", "c"}).Run(c.sql, prepared), c.result);
      EXPECT_EQ(Joined(client.Ask("SELECT * FROM a ORDER BY a")), c.table);
    }
}

// Such a table keeps what came before a failure, and strict modes hold only for the first row.
TEST(ParameterArrays, HideNothingOfATableWithoutTransactions) {
  TClient client;
  const TStatement statement(client);
  for (const bool isManual : {false, true}) {
    client.SetAutoCommit(!isManual);
    client.Run("CREATE OR REPLACE TABLE a (a INT PRIMARY KEY, b VARCHAR(3)) ENGINE MyISAM");
    client.Commit();
    // The third set repeats key 1. The first two rows stay in the table, as the check below shows,
    // so no status may claim that nothing was done.
    EXPECT_EQ(TSets(statement, {1, 2, 1}, {"a", "b", "c"}).Run("INSERT INTO a VALUES (?, ?)", true), "HY000 0 1 1 1");
    client.Commit();
    const TSets sets(statement, {3, 4}, {"a", "too long"});
    // "too long" is cut to three characters, and the warning about it must reach the application.
    EXPECT_EQ(statement.Execute("INSERT INTO a VALUES (?, ?)"), SQL_SUCCESS_WITH_INFO);
    EXPECT_EQ(statement.State(), "01000");
    EXPECT_EQ(Joined(client.Ask("SELECT * FROM a ORDER BY a")), "1=a 2=b 3=a 4=too ");
    client.Commit();
  }
}

// The failure of a transaction's first statement takes the transaction back.
TEST(ParameterArrays, FailAsAWholeWhenTheyBeginATransaction) {
  TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT PRIMARY KEY, b VARCHAR(10))");
  client.SetAutoCommit(false);
  // With automatic commits the first set would have been kept. Here it is rolled back with the
  // rest, so none counts as processed and all three are errors.
  EXPECT_EQ(TSets(statement, {5, 6, 5}, {"a", "b", "c"}).Run("INSERT INTO a SELECT ?, ?", true), "HY000 0 5 5 5");
  EXPECT_EQ(client.Ask("SELECT COUNT(*) FROM a")[0][0], "0");
}

TEST(ParameterArrays, FailAsAWholeWhenAnErrorEndsTheTransaction) {
  const TClient other;
  other.Run("CREATE OR REPLACE TABLE a (a INT PRIMARY KEY, b VARCHAR(10)) SELECT seq a, 'old' b FROM seq_1_to_3");
  TClient client;
  client.Run("SET innodb_snapshot_isolation = ON");
  client.SetAutoCommit(false);
  client.Run("SET SESSION TRANSACTION ISOLATION LEVEL REPEATABLE READ");
  // This read fixes the transaction's snapshot. The other client then changes row 2, so the second
  // set hits a newer version and the server ends the whole transaction, taking back the first
  // set's change to row 1 as well.
  client.Ask("SELECT * FROM a");
  other.Run("UPDATE a SET b = 'theirs' WHERE a = 2");
  const TStatement statement(client);
  EXPECT_EQ(TSets(statement, {1, 2, 3}, {"x", "y", "z"})
                .Run("UPDATE a, (SELECT ? wanted, ? new) p SET b = new WHERE a = wanted", false),
            "HY000 0 5 5 5");
  EXPECT_EQ(Joined(client.Ask("SELECT * FROM a")), "1=old 2=theirs 3=old ");
}

TEST(ParameterArrays, TellWhereNobodyKnowsWhatIsDone) {
  const TClient other;
  other.Run("CREATE OR REPLACE TABLE a (a INT, b VARCHAR(10)) SELECT 0 a, '' b");
  {
    TClient client;
    const std::string id = client.Ask("SELECT CONNECTION_ID()")[0][0];
    // The thread waits until the server is busy with the second set, whose SLEEP(100) leaves time
    // for the KILL. It is joined at the end of the block, before the id it uses goes away.
    const std::jthread killer([&] {
      EXPECT_TRUE(Await([&] { return other.SeesSession(id, "UPDATE a SET a = 2"); }));
      other.Run("KILL " + id);
    });
    const TStatement statement(client);
    // The first set was finished. Whether the second took effect cannot be known once the
    // connection is gone, hence the status 1.
    EXPECT_EQ(TSets(statement, {1, 2, 3}, {"0", "100", "0"}).Run("UPDATE a SET a = ? WHERE SLEEP(?) = 0", false),
              "HY000 1 0 1 1");
  }
  TClient client;
  client.SetAutoCommit(false);
  // For 6 the procedure fails after it has committed its row. An error therefore does not prove
  // that nothing was done, and the first two sets are reported as unknown, the third as unused.
  client.Run(
      "CREATE OR REPLACE PROCEDURE a(a INT, b VARCHAR(10)) BEGIN INSERT INTO a VALUES (a, b); COMMIT; "
      "IF a = 6 THEN SIGNAL SQLSTATE '45000'; END IF; END");
  client.Commit();
  const TStatement statement(client);
  EXPECT_EQ(TSets(statement, {5, 6, 7}, {"a", "b", "c"}).Run("{CALL a(?, ?)}", false), "HY000 0 1 1 7");
}

TEST(ParameterArrays, PassOverWhatTheApplicationIgnores) {
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT, b VARCHAR(10))");
  for (const char* sql : {"INSERT INTO a VALUES (?, ?)", "INSERT INTO a SELECT ?, ?"}) {
    SQLUSMALLINT operations[] = {SQL_PARAM_PROCEED, SQL_PARAM_IGNORE, SQL_PARAM_PROCEED, SQL_PARAM_IGNORE};
    TSets sets(statement, {1, 2, 3, 4}, {"a", "b", "c", "d"});
    sets.Set(SQL_ATTR_PARAM_OPERATION_PTR, operations);
    // Ignored sets count as processed, 4 in all, but get the status 7 and change no rows.
    EXPECT_EQ(sets.Run(sql, true), "2 4 0 7 0 7");
  }
  EXPECT_EQ(Joined(client.Ask("SELECT * FROM a")), "1=a 3=c 1=a 3=c ");
}

// More than fits into one packet, and more parameters than a statement can have.
TEST(ParameterArrays, MayBeLarge) {
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE TABLE a (a INT, b VARCHAR(10))");
  // Two parameters for each set make 140,000, while a prepared statement can have 65,535 at most.
  constexpr size_t kSets = 70000;
  std::vector<double> numbers(kSets);
  for (size_t i = 0; i < kSets; ++i) numbers[i] = static_cast<double>(i);
  const std::vector<std::string> texts(kSets, "0123456789");
  for (const bool prepared : {false, true}) {
    client.Run("DELETE FROM a");
    EXPECT_EQ(TSets(statement, numbers, texts).Run("INSERT INTO a VALUES (?, ?)", prepared).substr(0, 13),
              "70000 70000 0");
    // The numbers 0 to 69,999 add up to 2,449,965,000, so no set is missing or sent twice.
    EXPECT_EQ(Joined(client.Ask("SELECT COUNT(*), SUM(a) FROM a")), "70000=2449965000 ");
  }
  // Also as text.
  EXPECT_EQ(TSets(statement, numbers, texts)
                .Run("INSERT INTO a VALUES (? + LENGTH('" + std::string(600, 'x') + "'), ?)", true)
                .substr(0, 13),
            "70000 70000 0");
  // Leaves the single row with 0, since the inserts just above added 600 to each number. Each of
  // the 2000 updates then changes exactly that row.
  client.Run("DELETE FROM a WHERE a > 0");
  numbers.resize(2000);
  // The number of sets comes from the numbers, so the surplus texts are not used.
  EXPECT_EQ(TSets(statement, numbers, texts)
                .Run("UPDATE a SET a = ?, b = LEFT(?, 1) WHERE '" + std::string(1000, 'x') + "' > ''", true)
                .substr(0, 11),
            "2000 2000 0");
}

// Of the last set. The server does not say beforehand that a CALL returns any.
TEST(ParameterArrays, ReturnRows) {
  const TClient client;
  const TStatement statement(client);
  client.Run("CREATE OR REPLACE PROCEDURE echo(a INT, b VARCHAR(10)) SELECT a, b");
  for (const char* sql : {"SELECT ?, ?", "CALL echo(?, ?)"}) {
    // Cutting three characters drops the row count and its space, as in "-1 2 0 0", and leaves the
    // sets processed and the statuses.
    EXPECT_EQ(TSets(statement, {1, 1234567}, {"a", "b"}).Run(sql, true).substr(3), "2 0 0") << sql;
    // The sets are already gone when the rows are read, so the result must not depend on their
    // arrays.
    EXPECT_EQ(Joined(statement.Rows()), "1234567=b ") << sql;
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  }
}
