// Several threads at work. There is no driver manager here: it would not stand what this driver does.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "Support/Client.h"

namespace {

// One thread works, another cancels all the time. A statement fails or gives what it should.
TEST(Cancel, NeverHitsAnotherStatement) {
  const TClient client;
  const TStatement target(client);
  const TStatement bystander(client);
  std::atomic<bool> done = false;
  std::thread canceller([&] {
    while (!done) SQLCancel(target.Handle());
  });
  for (int i = 0; i < 2000; ++i) {
    const std::string number = std::to_string(i);
    const std::string state = FailureOf([&] {
      target.Execute("SELECT " + number);
      EXPECT_EQ(target.Rows(), (TTextRows{{number}}));
    });
    EXPECT_TRUE(state.empty() || state == "HY008" || state == "24000") << state;
    SQLFreeStmt(target.Handle(), SQL_CLOSE);
    EXPECT_EQ(FailureOf([&] { bystander.Execute("SELECT " + number); }), "");
    EXPECT_EQ(FailureOf([&] { EXPECT_EQ(bystander.Rows(), (TTextRows{{number}})); }), "");
    SQLFreeStmt(bystander.Handle(), SQL_CLOSE);
  }
  done = true;
  canceller.join();
}

void RunInThreads(int count, const std::function<void(int)>& work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

TEST(Threads, ShareAConnection) {
  const TClient client;
  RunInThreads(4, [&](int thread) {
    for (int i = 0; i < 100; ++i) {
      const std::string number = std::to_string(thread * 1000 + i);
      const TStatement statement(client);
      statement.Execute("SELECT " + number + " FROM seq_1_to_" + std::to_string(i + 1));
      EXPECT_EQ(statement.Rows(), TTextRows(i + 1, {number}));

      const SQLHDBC connection = client.Handle();
      char catalog[20] = "mysql";
      SQLSetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, catalog, SQL_NTS);
      SQLGetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, catalog, sizeof catalog, nullptr);
      EXPECT_STREQ(catalog, "mysql");
      EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, connection, SQL_COMMIT), SQL_SUCCESS);
    }
  });
}

TEST(Threads, ConnectAtTheSameTime) {
  RunInThreads(4, [](int) {
    for (int i = 0; i < 250; ++i) EXPECT_EQ(TClient().Ask("SELECT 1"), (TTextRows{{"1"}}));
  });
}

// As when a program starts a helper: all handles of the new process are copies.
TEST(Processes, LeaveTheConnectionsOfTheirParentAlone) {
  auto client = std::make_unique<TClient>();
  auto statement = std::make_unique<TStatement>(*client);
  statement->Execute("SELECT REPEAT('x', 1000) FROM seq_1_to_50000");
  EXPECT_TRUE(statement->Fetch());
  const pid_t child = fork();
  if (child == 0) {
    statement.reset();
    client.reset();
    _exit(TClient().Ask("SELECT 1") == TTextRows{{"1"}} ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(statement->Rows().size(), 49'999u);
}

}  // namespace
