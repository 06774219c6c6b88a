// SQLCancel and time-outs: what they end, and what goes on.
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <thread>

#include "Support/Arguments.h"
#include "Support/Client.h"
#include "Support/ScriptedServer.h"
#include "Support/Waiting.h"

namespace {

// Cancels the statement from another thread once its session runs one with this beginning, and says how many seconds
// it took from then until `action` ended.
double SecondsToEnd(const TStatement& statement, const std::string& session, const std::string& beginning,
                    const auto& action) {
  std::chrono::steady_clock::time_point cancelled;
  std::thread other([&] {
    const TClient watcher;
    EXPECT_TRUE(Await([&] { return watcher.SeesSession(session, beginning); }));
    cancelled = std::chrono::steady_clock::now();
    EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
  });
  action();
  const auto ended = std::chrono::steady_clock::now();
  other.join();
  return std::chrono::duration<double>(ended - cancelled).count();
}

TEST(Cancel, EndsAQueryAndNothingElse) {
  TClient client;
  client.Run("CREATE OR REPLACE TABLE cancel_goes_on (a INT) ENGINE=InnoDB");
  client.SetAutoCommit(false);
  client.Run("INSERT INTO cancel_goes_on VALUES (1)");
  const std::string id = client.Ask("SELECT CONNECTION_ID()")[0][0];
  const TStatement statement(client);
  for (const char* sql :
       {"SELECT SLEEP(30)", "DO SLEEP(30)", "SELECT COUNT(*) FROM seq_1_to_1000000 a, seq_1_to_1000000 b",
        "UPDATE cancel_goes_on SET a = SLEEP(30)"}) {
    const auto execute = [&] { EXPECT_EQ(FailureOf([&] { statement.Execute(sql); }), "HY008") << sql; };
    EXPECT_TRUE(CanEndWithin(1, [&] { return SecondsToEnd(statement, id, sql, execute); })) << sql;
  }
  EXPECT_EQ(client.Ask("SELECT a FROM cancel_goes_on"), (TTextRows{{"1"}}));
  client.Commit();
  EXPECT_EQ(TClient().Ask("SELECT a FROM cancel_goes_on"), (TTextRows{{"1"}}));
  client.Run("DROP TABLE cancel_goes_on");
}

TEST(Cancel, EndsAResultThatIsBeingRead) {
  const TClient client;
  const std::string id = client.Ask("SELECT CONNECTION_ID()")[0][0];
  const auto attempt = [&] {
    const TStatement statement(client);
    statement.Execute("SELECT REPEAT('x', 1000) FROM seq_1_to_1000000000");
    return SecondsToEnd(statement, id, "SELECT REPEAT", [&] {
      const std::string state = FailureOf([&] {
        while (statement.Fetch()) {
        }
      });
      // Between two fetches it closes the cursor.
      EXPECT_TRUE(state == "HY008" || state == "HY010" || state == "24000") << state;
    });
  };
  EXPECT_TRUE(CanEndWithin(1, attempt));
  EXPECT_EQ(client.Ask("SELECT 1"), (TTextRows{{"1"}}));
}

TEST(Cancel, ClosesACursorOfItsOwnThread) {
  const TClient client;
  const TStatement statement(client);
  EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
  statement.Execute("SELECT 1 UNION SELECT 2");
  statement.Fetch();
  EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
  statement.Execute("SELECT 3");
  EXPECT_EQ(statement.Rows(), (TTextRows{{"3"}}));
}

TEST(Timeout, EndsAQueryAndKeepsItsAnswerFromTheNextOne) {
  TClient client;
  const TStatement statement(client);
  for (const char* sql : {"SELECT SLEEP(30)", "SELECT 7, SLEEP(30)", "DO SLEEP(30)"}) {
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
    EXPECT_EQ(FailureOf([&] { statement.Execute(sql); }), "HYT00") << sql;
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(60), 0);
    statement.Execute("SELECT 'next'");
    EXPECT_EQ(statement.Rows(), (TTextRows{{"next"}})) << sql;
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  }
}

// The handler seems to have done its work, and has taken the transaction back.
TEST(Timeout, TellsOfATransactionThatAProcedureHasEnded) {
  TClient client;
  client.Run(
      "CREATE OR REPLACE PROCEDURE timeout_handled() BEGIN DECLARE EXIT HANDLER FOR SQLEXCEPTION ROLLBACK; "
      "SELECT SLEEP(60); END");
  client.Run("CREATE OR REPLACE TABLE timeout_handled (a INT) ENGINE = InnoDB");
  client.SetAutoCommit(false);
  client.Run("INSERT INTO timeout_handled VALUES (1)");
  const TStatement statement(client);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
  EXPECT_EQ(FailureOf([&] { statement.Execute("CALL timeout_handled()"); }), "HYT00");
  EXPECT_EQ(FailureOf([&] { client.Commit(); }), "25S01");
  client.Rollback();
}

// A server that lets one client in and falls silent at its first command. It has no connection for a KILL QUERY.
struct AFrozenServer : testing::Test {
  std::string Keywords() const { return "Port=" + std::to_string(Server.Port()) + ";"; }

  std::promise<void> IsAsked;
  const TScriptedServer Server{{[this](TScriptedClient& client) {
                                  client.Login();
                                  client.Receive();
                                  IsAsked.set_value();
                                  client.StaySilent();
                                },
                                [](TScriptedClient&) {}}};
};

TEST_F(AFrozenServer, LosesItsLinkToACancel) {
  const TClient client(Keywords());
  const TStatement statement(client);
  auto execution = std::async(std::launch::async, [&] { return FailureOf([&] { statement.Execute("DO 1"); }); });
  IsAsked.get_future().wait();
  EXPECT_EQ(SQLCancel(statement.Handle()), SQL_ERROR);
  EXPECT_NE(execution.get(), "");
  EXPECT_TRUE(statement.State(1) == "HY018" || statement.State(2) == "HY018" || statement.State(3) == "HY018");
}

TEST_F(AFrozenServer, LeavesTheOutcomeOfACommitUnknown) {
  TClient client(Keywords() + "Query Timeout=1");
  client.SetAutoCommit(false);
  try {
    client.Commit();
    ADD_FAILURE();
  } catch (const TOdbcFailure& failure) {
    EXPECT_EQ(failure.State, "HYT00");
    EXPECT_NE(std::string(failure.what()).find("outcome is unknown"), std::string::npos) << failure.what();
  }
}

TEST_F(AFrozenServer, MeetsAConnectionTimeoutThatWasSetLater) {
  const TClient client(Keywords() + "Connection Timeout=0");
  SQLSetConnectAttr(client.Handle(), SQL_ATTR_CONNECTION_TIMEOUT, Number(1), 0);
  EXPECT_EQ(SQLSetConnectAttr(client.Handle(), SQL_ATTR_CURRENT_CATALOG, const_cast<char*>("other"), SQL_NTS),
            SQL_ERROR);
}

TEST(Timeout, EndsTheWaitForAnotherStatementsResult) {
  const TClient client, holder;
  holder.Run("DO GET_LOCK('another_result', 0)");
  const TStatement open(client), hurried(client);
  open.Execute("SELECT 1; SELECT GET_LOCK('another_result', 600)");
  SQLSetStmtAttr(hurried.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
  EXPECT_EQ(FailureOf([&] { hurried.Execute("DO 1"); }), "HYT00");
  holder.Run("DO RELEASE_LOCK('another_result')");
  EXPECT_EQ(open.Rows(), TTextRows{{"1"}});
  open.Check(SQLMoreResults(open.Handle()));
  EXPECT_EQ(open.Rows(), TTextRows{{"1"}});
}

TEST(Timeout, EndsALoginThatNobodyAnswers) {
  const auto connect = [] {
    const TScriptedServer server({[](TScriptedClient& client) { client.StaySilent(); }});
    EXPECT_EQ(FailureOf([&] { TClient client("Connection Timeout=1;Port=" + std::to_string(server.Port())); }),
              "08001");
  };
  EXPECT_TRUE(CanEndWithin(3, [&] { return SecondsOf(connect); }));
}

}  // namespace
