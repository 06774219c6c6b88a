// What an application hears of statements that fail or are stopped, and what is left of them when it has gone.
#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "Support/Arguments.h"
#include "Support/Client.h"
#include "Support/Waiting.h"

namespace {

// Each case lists steps, the SQLSTATE that the application hears of each, and the ids that are in
// the table once it has disconnected. Do carries out a step on the application's connection and
// throws when it fails, and IsTold compares the state and the table. Procedures in the fixture
// fail, roll back or wait at chosen points, so that transactions are left open or lost behind the
// driver's back. Two further tests look at the single rows of a parameter array and count how
// often the driver has to ask the server about its transaction.
enum TWay {
  kRun,      // and leave its rows unread
  kRead,     // to the end
  kTimeOut,  // after a second
  kCancel,
  kCommit,
  kRollBack,
  kManualCommit,
  kIsolate,
  kReadOnly
};

struct TStep {
  TWay Way;
  std::string SQL = {};
  // Empty when the step must succeed.
  std::string State = {};  // that the application hears
};

// Where the server looks for the range of ids before it looks for rows.
constexpr const char* kSlowDelete = "DELETE FROM t WHERE id > BENCHMARK(100000000, SHA2('x', 256))";

// With autocommit on, until a step switches it off.
const struct {
  const char* What;
  std::vector<TStep> Steps;
  const char* Stored;
} kCases[] = {
    {"what follows a failed transfer stays",
     {{kRun, "CALL half(1)", "HY000"}, {kRun, "INSERT INTO t VALUES (2)"}},
     "2"},
    {"the next one does not commit it", {{kRun, "CALL half(1)", "HY000"}, {kRun, "CALL whole(2)"}}, "2"},
    {"nor does a COMMIT", {{kRun, "CALL half(1)", "HY000"}, {kRun, "COMMIT"}}, ""},
    {"nor a commit after a rollback", {{kRun, "CALL half(1)", "HY000"}, {kRollBack}, {kRun, "COMMIT"}}, ""},
    {"nor that of a later transaction",
     {{kRun, "CALL half(1)", "HY000"}, {kManualCommit}, {kRun, "INSERT INTO t VALUES (2)"}, {kCommit}},
     "2"},
    {"a BEGIN in the text is the application's own",
     {{kRun, "BEGIN; INSERT INTO t VALUES (1); INSERT INTO t VALUES (1)", "HY000"},
      {kRun, "INSERT INTO t VALUES (2)"},
      {kCommit}},
     "1,2"},
    {"a failed procedure leaves the commits to us",
     {{kRun, "CALL unfinished(1)", "HY000"}, {kRun, "INSERT INTO t VALUES (2)"}},
     "2"},
    {"a time-out is no other than a failure",
     {{kTimeOut, "CALL slow(1)", "HYT00"}, {kRun, "INSERT INTO t VALUES (2)"}},
     "2"},
    {"a failure behind rows that nobody read",
     {{kRun, "CALL show_half(1)"}, {kRun, "INSERT INTO t VALUES (2)"}},
     "2"},
    {"the application's own transaction goes on",
     {{kRun, "BEGIN"},
      {kRun, "INSERT INTO t VALUES (1)"},
      {kRun, "CALL twice(2)", "HY000"},
      {kRun, "INSERT INTO t VALUES (3)"},
      {kRun, "COMMIT"}},
     "1,2,3"},

    {"a transfer that takes itself back", {{kRun, "CALL show_none(1)"}, {kRun, "INSERT INTO t VALUES (2)"}}, "2"},
    {"a read-only connection has nothing to lose", {{kReadOnly}, {kRun, "CALL take_back()"}, {kRun, "SELECT 1"}}, ""},
    {"the application's own transaction is lost",
     {{kRun, "BEGIN"},
      {kRun, "INSERT INTO t VALUES (1)"},
      {kRun, "CALL take_back()"},
      {kRun, "INSERT INTO t VALUES (2)", "HY000"},
      {kRollBack},
      {kRun, "INSERT INTO t VALUES (3)"}},
     "3"},

    {"a new one does not make that good",
     {{kRun, "BEGIN"},
      {kRun, "INSERT INTO t VALUES (1)"},
      {kRun, "CALL take_back()"},
      {kRun, "BEGIN; INSERT INTO t VALUES (2); COMMIT", "HY000"},
      {kRollBack}},
     ""},
    {"nor does a read-only connection",
     {{kManualCommit},
      {kRun, "INSERT INTO t VALUES (1)"},
      {kRun, "CALL take_back()"},
      {kReadOnly},
      {kCommit, "", "25S01"},
      {kRollBack}},
     ""},
    {"a definition has committed before it is stopped",
     {{kManualCommit},
      {kRun, "INSERT INTO t VALUES (1)"},
      {kTimeOut, "CREATE TABLE u AS SELECT id FROM t WHERE SLEEP(60) = 0", "HYT00"},
      {kRun, "INSERT INTO t VALUES (2)"},
      {kCommit}},
     "1,2"},
    {"so has a FLUSH",
     {{kManualCommit},
      {kRun, "INSERT INTO t VALUES (1)"},
      {kTimeOut, "FLUSH TABLES held WITH READ LOCK", "HYT00"},
      {kRun, "INSERT INTO t VALUES (2)"},
      {kCommit}},
     "1,2"},

    {"a DELETE out of time", {{kRun, "INSERT INTO t VALUES (1)"}, {kTimeOut, kSlowDelete, "HYT00"}}, "1"},
    {"a cancelled DELETE", {{kRun, "INSERT INTO t VALUES (1)"}, {kCancel, kSlowDelete, "HY008"}}, "1"},
    {"a handler for a time-out", {{kRun, "INSERT INTO t VALUES (1)"}, {kTimeOut, "CALL handled()", "HYT00"}}, "1"},
    {"a handler for a cancel", {{kRun, "INSERT INTO t VALUES (1)"}, {kCancel, "CALL handled()", "HY008"}}, "1"},

    {"what such a handler has left open",
     {{kTimeOut, "CALL left_open(1)", "HYT00"}, {kRun, "INSERT INTO t VALUES (2)"}},
     "2"},

    {"a transaction that has ended behind its rows",
     {{kRead, "CALL show_whole(1)"}, {kManualCommit}, {kIsolate}},
     "1"},
};

struct ServerOutcome : testing::Test {
  ServerOutcome() {
    Other.Run(
        "DROP DATABASE IF EXISTS outcome; CREATE DATABASE outcome; USE outcome; "
        "CREATE TABLE t (id INT PRIMARY KEY) ENGINE = InnoDB; CREATE TABLE held (id INT)");
    // Held for the whole test, so that FLUSH TABLES held WITH READ LOCK can only wait until its
    // time is up.
    Holder.Run("LOCK TABLES outcome.held WRITE");
    // half and its like insert the same id twice: the second insert breaks the primary key, so
    // COMMIT is never reached and the procedure leaves its transaction open. take_back and
    // show_none roll back first and then fail, after rows have already gone to the client.
    // left_open and handled swallow the error that stops their DELETE, so the call itself could
    // seem to have succeeded.
    const std::pair<const char*, const char*> procedures[] = {
        {"half(n INT)", "START TRANSACTION; INSERT INTO t VALUES (n); INSERT INTO t VALUES (n); COMMIT;"},
        {"whole(n INT)", "START TRANSACTION; INSERT INTO t VALUES (n); COMMIT;"},
        {"slow(n INT)", "START TRANSACTION; INSERT INTO t VALUES (n); DELETE FROM t WHERE SLEEP(60) = 0; COMMIT;"},
        {"unfinished(n INT)", "SET autocommit = 0; INSERT INTO t VALUES (n); INSERT INTO t VALUES (n); COMMIT;"},
        {"twice(n INT)", "INSERT INTO t VALUES (n); INSERT INTO t VALUES (n);"},
        {"show_half(n INT)",
         "START TRANSACTION; INSERT INTO t VALUES (n); SELECT n; INSERT INTO t VALUES (n); COMMIT;"},
        {"show_none(n INT)",
         "START TRANSACTION; INSERT INTO t VALUES (n); SELECT n; ROLLBACK; SIGNAL SQLSTATE '45000';"},
        {"show_whole(n INT)", "START TRANSACTION; INSERT INTO t VALUES (n); SELECT n; COMMIT;"},
        {"take_back()", "SELECT 1; ROLLBACK; SIGNAL SQLSTATE '45000';"},
        {"left_open(n INT)",
         "DECLARE EXIT HANDLER FOR SQLEXCEPTION DO 0; START TRANSACTION; INSERT INTO t VALUES (n); "
         "DELETE FROM t WHERE SLEEP(60) = 0; COMMIT;"},
        {"handled()", "DECLARE CONTINUE HANDLER FOR SQLEXCEPTION DO 0; DELETE FROM t WHERE SLEEP(60) = 0;"},
    };
    for (const auto& [head, body] : procedures)
      Other.Run(std::string("CREATE PROCEDURE ") + head + " BEGIN " + body + " END");
  }

  // Waits for the end of a session that has gone.
  std::string Stored() const {
    std::string ids;
    for (const TTextRow& row : Other.Ask("SELECT id FROM t ORDER BY id LOCK IN SHARE MODE"))
      ids += (ids.empty() ? "" : ",") + row[0];
    return ids;
  }

  const TClient Other, Holder;
};

// Each way either returns after a call of its own or prepares for the statement that is executed
// below, with a time-out or a thread that cancels it.
void Do(TClient& client, const TStep& step) {
  const TStatement statement(client);
  // Declared after the statement, so that it is joined before the handle that it cancels is freed.
  std::optional<std::jthread> canceller;
  switch (step.Way) {
    case kCommit:
      return client.Commit();
    case kRollBack:
      return client.Rollback();
    case kManualCommit:
      return client.SetAutoCommit(false);
    case kIsolate:
      // ODBC does not allow this while a transaction is open, so success needs the commit behind
      // the rows to have been noticed.
      EXPECT_EQ(SQLSetConnectAttr(client.Handle(), SQL_ATTR_TXN_ISOLATION, Number(SQL_TXN_REPEATABLE_READ), 0),
                SQL_SUCCESS);
      return;
    case kReadOnly:
      SQLSetConnectAttr(client.Handle(), SQL_ATTR_ACCESS_MODE, Number(SQL_MODE_READ_ONLY), 0);
      return;
    case kTimeOut:
      SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
      break;
    case kCancel:
      canceller.emplace([&, id = client.Ask("SELECT CONNECTION_ID()")[0][0]] {
        const TClient watcher;
        // SQLCancel on a statement that is not running yet would stop nothing, so it waits until
        // the DELETE is seen.
        EXPECT_TRUE(Await([&] { return watcher.SeesSession(id, "DELETE"); }));  // also where a procedure runs it
        EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
      });
      break;
    default:
      break;
  }
  statement.Execute(step.SQL);
  // Rows that are still unread are dropped here with the statement. Only kRead goes through each
  // result to the end, where a late error or commit would show.
  if (step.Way != kRead) return;
  do statement.Rows();
  while (statement.Check(SQLMoreResults(statement.Handle())) != SQL_NO_DATA);
}

TEST_F(ServerOutcome, IsTold) {
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.What);
    Other.Run("DELETE FROM t");
    TClient client("Database=outcome");
    for (const TStep& step : c.Steps) EXPECT_EQ(FailureOf([&] { Do(client, step); }), step.State) << step.SQL;
    // The table is read only after the session has gone, so what it left uncommitted has been
    // rolled back and is missing from the ids.
    EXPECT_EQ(SQLDisconnect(client.Handle()), SQL_SUCCESS);
    EXPECT_EQ(Stored(), c.Stored);
  }
}

// MariaDB goes on behind the DELETE that was stopped, MySQL does not.
TEST_F(ServerOutcome, IsToldOfEachDelete) {
  Other.Run("INSERT INTO t VALUES (1), (2), (3)");
  TClient client("Database=outcome");
  const TStatement statement(client);
  // BENCHMARK returns 0, so each DELETE looks for its own id. Only the second one has rounds
  // enough to outlast the time-out of a second.
  SQLINTEGER ids[] = {1, 2, 3}, rounds[] = {0, 100000000, 0};
  std::vector<SQLUSMALLINT> statuses(std::size(ids));
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_PARAMSET_SIZE, Number(std::size(ids)), 0);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_PARAM_STATUS_PTR, statuses.data(), 0);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0, ids, 0, nullptr);
  SQLBindParameter(statement.Handle(), 2, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0, rounds, 0, nullptr);
  EXPECT_EQ(FailureOf([&] { statement.Execute("DELETE FROM t WHERE id = ? + BENCHMARK(?, SHA2('x', 256))"); }),
            "HYT00");
  // Row 1 is deleted before the time is up. MySQL stops there, which makes the other two errors.
  // MariaDB still deletes row 3, so the two that are left are reported as unknown, though only row
  // 2 remains.
  const SQLUSMALLINT left = client.IsMariaDB() ? SQL_PARAM_DIAG_UNAVAILABLE : SQL_PARAM_ERROR;
  EXPECT_EQ(statuses, (std::vector<SQLUSMALLINT>{SQL_PARAM_SUCCESS, left, left}));
  EXPECT_EQ(Stored(), client.IsMariaDB() ? "2" : "2,3");
}

// What has become of the transaction. A row that is refused leaves it as it was, unless it has begun it.
TEST_F(ServerOutcome, IsAskedForOnlyInDoubt) {
  const struct {
    std::string SQL;
    bool IsRefusedRow;
  } failures[] = {
      {"INSERT INTO t VALUES (1)", true},
      {"update t set id = 1 where id = 2;\n", true},
      {"INSERT INTO t VALUES (3); INSERT INTO t VALUES (3)", false},
      {"CALL twice(4)", false},
      {"INSERT INTO nowhere VALUES (1)", false},
  };
  Other.Run("INSERT INTO t VALUES (1), (2)");
  const TClient client("Database=outcome");
  // The counter rises by one when the driver asks the server about the transaction. The SHOW
  // STATUS itself does not add to it, or the expected 0 could not come out.
  const auto questions = [&] { return std::stoi(client.Ask("SHOW STATUS LIKE 'Com_admin_commands'")[0][1]); };
  // autocommit = 0 must come last, since nothing switches it on again. DO 0 stands for no change
  // of mode.
  for (const std::string mode : {"DO 0", "BEGIN", "SET autocommit = 0"})
    for (const auto& [sql, isRefusedRow] : failures) {
      client.Run(mode);
      const int before = questions();
      EXPECT_EQ(FailureOf([&] { client.Run(sql); }), "HY000") << sql;
      // The question is expected with autocommit off, where the refused row itself may have begun
      // the transaction, and after failures that may have done part of their work: CALL twice(4)
      // has inserted 4 once before it fails.
      EXPECT_EQ(questions() - before, isRefusedRow && mode != "SET autocommit = 0" ? 0 : 1) << mode << ' ' << sql;
      // Puts the table back to rows 1 and 2, on which the refused rows depend, as under autocommit
      // the failures may have stored 3 and 4.
      client.Run("ROLLBACK; DELETE FROM t WHERE id > 2; COMMIT");
    }
}

}  // namespace
