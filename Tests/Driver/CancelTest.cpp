// SQLCancel and time-outs: what they end, and what goes on.
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <thread>

#include "Support/Client.h"
#include "Support/ScriptedServer.h"

using namespace std::chrono_literals;

namespace {

// Cancels the statement from another thread after a while, and says how long it took from then until `action` ended.
template <class TAction>
std::chrono::duration<double> TimeToEnd(const TStatement& statement, TAction&& action) {
  std::chrono::steady_clock::time_point cancelled;
  std::thread other([&] {
    std::this_thread::sleep_for(200ms);
    cancelled = std::chrono::steady_clock::now();
    EXPECT_EQ(SQLCancel(statement.Handle()), SQL_SUCCESS);
  });
  action();
  const auto ended = std::chrono::steady_clock::now();
  other.join();
  return ended - cancelled;
}

TEST(Cancel, EndsAQueryAndNothingElse) {
  TClient client;
  client.Run("CREATE OR REPLACE TABLE cancel_goes_on (a INT) ENGINE=InnoDB");
  client.SetAutoCommit(false);
  client.Run("INSERT INTO cancel_goes_on VALUES (1)");
  const TStatement statement(client);
  for (const char* sql :
       {"SELECT SLEEP(30)", "DO SLEEP(30)", "SELECT COUNT(*) FROM seq_1_to_1000000 a, seq_1_to_1000000 b",
        "UPDATE cancel_goes_on SET a = SLEEP(30)"}) {
    const auto time =
        TimeToEnd(statement, [&] { EXPECT_EQ(FailureOf([&] { statement.Execute(sql); }), "HY008") << sql; });
    EXPECT_LT(time, 1s) << sql;
  }
  EXPECT_EQ(client.Ask("SELECT a FROM cancel_goes_on"), (TTextRows{{"1"}}));
  client.Commit();
  EXPECT_EQ(TClient().Ask("SELECT a FROM cancel_goes_on"), (TTextRows{{"1"}}));
  client.Run("DROP TABLE cancel_goes_on");
}

TEST(Cancel, EndsAResultThatIsBeingRead) {
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SELECT REPEAT('x', 1000) FROM seq_1_to_1000000000");
  const auto time = TimeToEnd(statement, [&] {
    const std::string state = FailureOf([&] {
      while (statement.Fetch()) {
      }
    });
    // Between two fetches it closes the cursor.
    EXPECT_TRUE(state == "HY008" || state == "HY010" || state == "24000") << state;
  });
  EXPECT_LT(time, 1s);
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
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(1), 0);
  for (const char* sql : {"SELECT SLEEP(30)", "SELECT 7, SLEEP(30)", "DO SLEEP(30)"}) {
    EXPECT_EQ(FailureOf([&] { statement.Execute(sql); }), "HYT00") << sql;
    statement.Execute("SELECT 'next'");
    EXPECT_EQ(statement.Rows(), (TTextRows{{"next"}})) << sql;
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  }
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
  SQLSetConnectAttr(client.Handle(), SQL_ATTR_CONNECTION_TIMEOUT, reinterpret_cast<SQLPOINTER>(1), 0);
  EXPECT_EQ(SQLSetConnectAttr(client.Handle(), SQL_ATTR_CURRENT_CATALOG, const_cast<char*>("other"), SQL_NTS),
            SQL_ERROR);
}

TEST(Timeout, EndsTheWaitForAnotherStatementsResult) {
  const TClient client, holder;
  holder.Run("DO GET_LOCK('another_result', 0)");
  const TStatement open(client), hurried(client);
  open.Execute("SELECT 1; SELECT GET_LOCK('another_result', 600)");
  SQLSetStmtAttr(hurried.Handle(), SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(1), 0);
  EXPECT_EQ(FailureOf([&] { hurried.Execute("DO 1"); }), "HYT00");
  holder.Run("DO RELEASE_LOCK('another_result')");
  EXPECT_EQ(open.Rows(), TTextRows{{"1"}});
  open.Check(SQLMoreResults(open.Handle()));
  EXPECT_EQ(open.Rows(), TTextRows{{"1"}});
}

TEST(Timeout, EndsALoginThatNobodyAnswers) {
  const TScriptedServer server({[](TScriptedClient& client) { client.StaySilent(); }});
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(FailureOf([&] { TClient client("Connection Timeout=1;Port=" + std::to_string(server.Port())); }),
            "08001");
  EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
}

}  // namespace
