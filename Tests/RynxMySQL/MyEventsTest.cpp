// The handlers of a connection: warnings, errors, and the reconnect that they can ask for.
#include <gtest/gtest.h>

#include "Async/Events.h"
#include "Engine.h"
#include "Engine/MyLoader.h"
#include "SQL/ParamList.h"

using namespace rynx;

namespace {

// The database is also set on the connection itself, so that a session opened by a reconnect lands
// in it again and finds t.
struct MyEvents : testing::Test, TTestDatabase {
  MyEvents() : TTestDatabase("my_events") {
    Sql("CREATE TABLE t (a INT PRIMARY KEY) ENGINE=InnoDB");
    Connection.SetDatabase("my_events");
  }

  // The thread id is read at the time of the call, so a test can kill the session again after a
  // reconnect has replaced it.
  void Kill() { other.ExecuteSQL("KILL " + std::to_string(Connection.GetThreadId())); }
  void AlwaysReconnect() {
    Connection.Events.OnError = [](const EMyError& error, int, TErrorDecision& decision) {
      // Asks for a reconnect and a repeat on every server error, also on one that leaves the
      // session alive, such as a duplicate key. The cause given here is the one that EFailOver
      // carries to the caller.
      decision = {.Reconnect = error.ErrorCode() != 0, .Reexecute = true, .ConnLostCause = clExecute};
    };
  }

  TTestConnection other;
};

TEST_F(MyEvents, WarningsComeOnceWhenTheirStatementHasEnded) {
  std::string heard;
  Connection.Events.OnWarning = [&](const TMyErrors& warnings) {
    for (const EMyError& warning : warnings)
      heard += warning.ErrorLevel() + ' ' + std::to_string(warning.ErrorCode()) + ';';
  };
  // The fourth statement fails with nothing but its own error, and the handler hears nothing. The
  // fifth has left a warning before it fails, and then the error is listed behind it.
  const std::pair<const char*, const char*> kCases[] = {
      {"DROP TABLE IF EXISTS none", "Note 1051;"},
      {"SELECT CAST('x' AS SIGNED)", "Warning 1292;"},
      {"SELECT 1", ""},
      {"SELECT * FROM none", ""},
      {"SELECT CAST('x' AS SIGNED) + (SELECT 1 UNION SELECT 2)", "Warning 1292;Error 1242;"},
  };
  // The rows have to be read to their end and the next result asked for, because the warnings are
  // reported when the statement has ended and not when it is sent.
  const auto readAll = [this] {
    while (Command.HasResult() && Command.Fetch()) {
    }
    Command.NextResult();
  };
  for (const auto& [sql, expected] : kCases) {
    heard.clear();
    // ErrorOf catches the errors of the last two statements, so the loop gets to the comparison.
    ErrorOf([&] {
      Command.Execute(sql);
      readAll();
    });
    EXPECT_EQ(heard, expected) << sql;
  }

  // Those of a statement that came between are not this one's.
  heard.clear();
  Command.Execute("SELECT CAST('x' AS SIGNED)");
  // This runs before the end of the SELECT has been read, so the warnings that the server now
  // holds are those of the DROP. Reporting them for the SELECT would be wrong, and the handler
  // stays quiet; ShowWarnings still finds the note about the table none.
  Sql("DROP TABLE IF EXISTS none");
  EXPECT_EQ(Connection.GetLastWarningCount(), 1);
  readAll();
  EXPECT_EQ(heard, "");
  EXPECT_NE(Connection.ShowWarnings().at(0).Message().find("none"), std::string::npos);
}

TEST_F(MyEvents, TheHandlerHearsOfEachErrorOnceAndMaySilenceIt) {
  int calls = 0;
  Connection.Events.OnError = [&](const EMyError& error, int, TErrorDecision& decision) {
    ++calls;
    // A statement that fails inside the handler throws its error there without calling the handler
    // again. Otherwise this would recurse, and the count below would not be 2.
    EXPECT_EQ(ErrorOf([&] { Connection.ExecuteSQL("nonsense"); }), 1064);
    decision.Fail = error.ErrorCode() != 1146;
  };
  // With Fail cleared for 1146 the caller gets EAbort in place of the server's error. The 1054
  // below keeps Fail set and arrives with its code.
  EXPECT_THROW(Connection.ExecuteSQL("SELECT 1; SELECT * FROM none"), kelvorn::EAbort);
  EXPECT_EQ(ErrorOf([&] { Connection.ExecuteSQL("SELECT none"); }), 1054);
  EXPECT_EQ(calls, 2);
}

TEST_F(MyEvents, NothingReconnectsUnasked) {
  EXPECT_TRUE(Connection.CheckIsValid());
  // A handler that leaves the decision as it is gets no reconnect, so Ping throws and the session
  // stays lost.
  Connection.Events.OnError = [](auto&&...) {};
  Kill();
  EXPECT_THROW(Connection.Ping(), EMyError);
  EXPECT_FALSE(Connection.CheckIsValid());
}

TEST_F(MyEvents, AStatementMayBeRepeatedInANewSession) {
  Command.SetSQL("INSERT INTO t VALUES (1)");
  Command.Prepare();
  AlwaysReconnect();
  Kill();
  try {
    // The connection does come back, but the statement is not repeated silently: EFailOver tells
    // the caller to run it again. The second Execute works although the statement was prepared in
    // the dead session, and the single row shows that the first one inserted nothing.
    Command.Execute();
    ADD_FAILURE();
  } catch (const EFailOver& failOver) {
    EXPECT_EQ(failOver.ConnLostCause, clExecute);
  }
  Command.Execute();
  EXPECT_EQ(Sql("SELECT a FROM t"), "1");
}

TEST_F(MyEvents, NothingIsRepeatedOfWhichAPartIsDone) {
  AlwaysReconnect();
  // The first INSERT has put the 1 in, so the second one fails on it. The handler asks for a
  // repeat here too, yet the plain error comes through.
  EXPECT_EQ(ErrorOf([&] { Command.Execute("INSERT INTO t VALUES (1); INSERT INTO t VALUES (1)"); }), 1062);
  Sql("TRUNCATE t; INSERT INTO t VALUES (1), (2), (3)");
  // For the rows 1, 2 and 3 the subquery finds none, one and two rows, so the first statement
  // fails after rows have been delivered. The second one fails after the result of SELECT 1.
  for (const char* sql :
       {"SELECT (SELECT a FROM t WHERE a < b.a) FROM t b ORDER BY a", "SELECT 1; INSERT INTO t VALUES (1)"}) {
    Command.Execute(sql);
    const auto readAll = [&] {
      do
        while (Command.Fetch()) {
        }
      while (Command.NextResult());
    };
    EXPECT_NE(ErrorOf(readAll), 0) << sql;
  }
  // Sent one by one, as statements in one text, and as more rows than an INSERT takes.
  for (const auto& [sql, sets] : {std::pair("INSERT INTO t SELECT :a", 2),
                                  {"UPDATE t SET a = :a WHERE a <> 3", 2},
                                  {"INSERT INTO t VALUES (:a)", 70'000}}) {
    Sql("TRUNCATE t; INSERT INTO t VALUES (1), (3)");
    std::vector<Variant> values;
    while (static_cast<int>(values.size()) < sets) values.emplace_back(static_cast<int>(values.size()) + 10);
    // The values count up from 10 and the last becomes 3, which the table already has. With two
    // sets these are 10 and 3: the first set succeeds and the second fails, when a part of the
    // batch is already done.
    values.back() = 3;
    Command.SetSQL(sql);
    Command.Params()[0].SetValue(values);
    EXPECT_EQ(ErrorOf([&] { Command.ExecuteBatch(values.size(), 0); }), 1062) << sql;
  }
}

TEST_F(MyEvents, ALoaderThatHasDroppedItsRowsIsNotRepeated) {
  TZnLoader loader(Connection);
  loader.TableName = "t";
  loader.CreateColumns();
  loader.Prepare();
  loader.PutColumnData(0, 1, 1);
  AlwaysReconnect();
  Kill();
  EXPECT_THROW(loader.DoLoad(), EMyError);
  // The session has been replaced, but the load still fails: the rows have to be put into the
  // loader again by its user.
  EXPECT_TRUE(Connection.Reconnected());
}

TEST_F(MyEvents, ATransactionIsNeitherRepeatedNorCommittedInANewSession) {
  AlwaysReconnect();
  for (const bool isManual : {false, true}) {
    // One pass opens its transaction with BEGIN, the other by switching autocommit off. The
    // connection has to notice the loss of either.
    Connection.SetAutoCommit(!isManual);
    if (!isManual) Sql("BEGIN");
    Sql("INSERT INTO t VALUES (1)");
    Kill();
    EXPECT_THROW(Sql("INSERT INTO t VALUES (2)"), EMyError);
    EXPECT_TRUE(Connection.Reconnected());
    EXPECT_THROW(Sql("INSERT INTO t VALUES (3)"), EMyError);
    // COMMIT is refused twice to show that the first refusal does not clear the state; it takes a
    // rollback to do that. Were it accepted, the caller would believe that the lost row 1 had been
    // saved.
    for (int i = 0; i < 2; ++i) EXPECT_THROW(isManual ? Connection.Commit() : void(Sql("COMMIT")), EMyError);
    isManual ? Connection.Rollback() : void(Sql("ROLLBACK"));
    // Would make a row visible that had slipped into the new session in spite of the errors.
    Sql("COMMIT");
    EXPECT_EQ(Sql("SELECT a FROM t"), "");
  }
}

TEST_F(MyEvents, NothingIsDoneBetweenALostTransactionAndItsRollback) {
  AlwaysReconnect();
  // This handler may use the new session although the transaction is lost. The variable that it
  // sets is read at the end, which shows that the later rollback did not replace the session once
  // more.
  Connection.Events.OnReconnectSuccess = [this] { Connection.ExecuteSQL("SET @is_set_up = 1"); };
  Command.SetSQL("INSERT INTO t VALUES (3)");
  Command.Prepare();
  TMySQLTransaction& transaction = Connection.GetInternalTransaction();
  transaction.StartTransaction();
  Sql("INSERT INTO t VALUES (1)");
  Kill();
  EXPECT_THROW(Sql("INSERT INTO t VALUES (2)"), EMyError);
  EXPECT_TRUE(Connection.Reconnected());
  for (int i = 0; i < 2; ++i) {
    // Prepared statements and savepoints are held back just as plain SQL is, and again on the
    // second try.
    EXPECT_THROW(Command.Execute(), EMyError);
    EXPECT_THROW(transaction.Savepoint("s"), EMyError);
  }
  transaction.Rollback();
  EXPECT_EQ(Sql("SELECT @is_set_up, COUNT(*) FROM t"), "1|0");
}

TEST_F(MyEvents, TheHandlerDecidesHowOftenToTry) {
  std::string log;
  const std::string password = Connection.Settings().Password;
  Connection.Events.OnReconnectSuccess = [&] { log += "back "; };
  Connection.Events.OnReconnectError = [&] { log += Connection.GetConnected() ? "given up " : "closed "; };
  Connection.Events.OnError = [&](const EMyError&, int attempt, TErrorDecision& decision) {
    log += std::to_string(attempt) + ' ';
    // Attempts count from 0. Those numbered 0 and 1 ask for another try and 2 does not, which
    // gives the log "0 1 2 given up ".
    decision.Reconnect = attempt < 2;
  };
  // The wrong password lets the reconnects fail, since the server itself is still there.
  Connection.SetProp(propPassword, "wrong");
  Kill();
  EXPECT_THROW(Sql("DO 1"), EMyError);
  EXPECT_EQ(std::exchange(log, ""), "0 1 2 given up ");
  // Inside OnReconnectError the connection still counted as connected; it is closed by the time
  // the error reaches the caller.
  EXPECT_FALSE(Connection.GetConnected());

  Connection.Events.OnError = [&](const EMyError& error, int, TErrorDecision& decision) {
    EXPECT_EQ(error.ErrorCode(), 1045);
    Connection.SetProp(propPassword, password);
    decision.Reconnect = decision.Reexecute = true;
  };
  // The password is still wrong at first, so the handler sees 1045, corrects it and asks for
  // another try. An explicit connect therefore goes through the same decisions as a lost session.
  Connection.SetConnected(true);
  EXPECT_EQ(log, "back ");
  EXPECT_EQ(Sql("SELECT DATABASE()"), "my_events");
}

}  // namespace
