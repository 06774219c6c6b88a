// Several threads at work. There is no driver manager here: it would not stand what this driver does.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <thread>
#include <vector>

#include "Support/Arguments.h"
#include "Support/Child.h"
#include "Support/Client.h"
#include "Support/TestServer.h"
#include "Support/Waiting.h"

using namespace std::chrono_literals;

namespace {

// One thread works, another cancels all the time. A statement fails or gives what it should.
TEST(Cancel, NeverHitsAnotherStatement) {
  const TClient client;
  const TStatement target(client);
  // Shares the connection with the target but is never cancelled itself.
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
    // A cancel can land at any moment, so the target may fail with HY008 for a cancelled call or
    // with 24000 for a cursor that is not in the right state. Any other failure is an error.
    EXPECT_TRUE(state.empty() || state == "HY008" || state == "24000") << state;
    // Whatever the cancel has left of the result is closed before the bystander uses the same
    // connection.
    SQLFreeStmt(target.Handle(), SQL_CLOSE);
    // A cancel that came late and stopped whatever the connection runs next would show up as a
    // failure here.
    EXPECT_EQ(FailureOf([&] { bystander.Execute("SELECT " + number); }), "");
    EXPECT_EQ(FailureOf([&] { EXPECT_EQ(bystander.Rows(), (TTextRows{{number}})); }), "");
    SQLFreeStmt(bystander.Handle(), SQL_CLOSE);
  }
  // The canceller uses the target's handle, so it has to end before the statement is destroyed.
  done = true;
  canceller.join();
}

// Its thread is joined only when the application has gone on, and perhaps freed what it was cancelling.
TEST(Cancel, IsOverWhenTheCancelledCallReturns) {
  // A second connection, to see from outside whether the sleep has started.
  const TClient watcher;
  // The last name counts the ways: 15 rounds, five for each.
  enum { kExecuteAgain, kFree, kDisconnect, kWaysToGoOn };
  for (int i = 0; i < 5 * kWaysToGoOn; ++i) {
    auto client = std::make_unique<TClient>();
    auto statement = std::make_unique<TStatement>(*client);
    const std::string id = client->Ask("SELECT CONNECTION_ID()")[0][0];
    // The handle is copied into the closure because statement may already be reset when SQLCancel
    // uses it. The jthread joins at the end of the round, before the variables declared above it
    // go away.
    const std::jthread canceller([&, handle = statement->Handle()] {
      // A cancel before the call does nothing and would let the sleep run its full 100 seconds, so
      // wait until the server shows it.
      EXPECT_TRUE(Await([&] { return watcher.SeesSession(id, "DO SLEEP"); }));
      EXPECT_EQ(SQLCancel(handle), SQL_SUCCESS);
    });
    EXPECT_EQ(FailureOf([&] { statement->Execute("DO SLEEP(100)"); }), "HY008");
    // A cancel that was still under way would hit this second sleep. In the rounds for kDisconnect
    // the client goes first, while its statement still exists.
    if (i % kWaysToGoOn == kExecuteAgain) statement->Execute("DO SLEEP(0.5)");
    if (i % kWaysToGoOn != kDisconnect) statement.reset();
    client.reset();
  }
}

// Calls work with 0 to count - 1, each in a thread of its own, and returns when all have ended.
// Each thread has its own copy of work, but whatever a lambda captured by reference is shared. An
// exception that leaves work ends the program, as with every std::thread.
void RunInThreads(int count, const std::function<void(int)>& work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

TEST(Threads, ShareAConnection) {
  const TClient client;
  RunInThreads(4, [&](int thread) {
    for (int i = 0; i < 100; ++i) {
      // Each thread and round has its own number, such as 2005 for thread 2 in round 5, so a
      // result that went to the wrong thread is recognised.
      const std::string number = std::to_string(thread * 1000 + i);
      const TStatement statement(client);
      // seq_1_to_N is a virtual table of MariaDB's Sequence engine with N rows, so the results
      // grow from 1 to 100 rows.
      statement.Execute("SELECT " + number + " FROM seq_1_to_" + std::to_string(i + 1));
      EXPECT_EQ(statement.Rows(), TTextRows(i + 1, {number}));

      const SQLHDBC connection = client.Handle();
      char catalog[20] = "mysql";
      // All threads set the same catalog, so the answer is known however the calls interleave.
      SQLSetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, catalog, SQL_NTS);
      SQLGetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, catalog, sizeof catalog, nullptr);
      EXPECT_STREQ(catalog, "mysql");
      EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, connection, SQL_COMMIT), SQL_SUCCESS);
    }
  });
}

// Each of two threads does nothing else for a while. The sanitizers tell when they get in each other's way.
void RunBeside(const std::function<void()>& one, const std::function<void()>& other) {
  // Each thread spins until the other has begun as well. Otherwise a short piece of work could be
  // over before its rival starts.
  std::atomic<int> begun = 0;
  RunInThreads(2, [&](int thread) {
    ++begun;
    while (begun < 2) std::this_thread::yield();
    // The time is looked at only between calls, so a call that has begun is finished and the whole
    // may take longer than 300 ms.
    for (const auto end = std::chrono::steady_clock::now() + 300ms; std::chrono::steady_clock::now() < end;)
      thread == 0 ? one() : other();
  });
}

// Owns one explicit descriptor: allocated on the client's connection and freed by the destructor.
// Declare it after its client, so that it goes first. Copies are ruled out, since both would free
// the same handle.
struct TDescriptor {
  explicit TDescriptor(const TClient& client) { SQLAllocHandle(SQL_HANDLE_DESC, client.Handle(), &Handle); }
  TDescriptor(const TDescriptor&) = delete;
  ~TDescriptor() { SQLFreeHandle(SQL_HANDLE_DESC, Handle); }

  SQLHDESC Handle = nullptr;
};

// The handle is borrowed, so the caller must not free it. It stays null if the call fails.
SQLHDESC DescriptorOf(const TStatement& statement, SQLINTEGER which) {
  SQLHDESC descriptor = nullptr;
  SQLGetStmtAttr(statement.Handle(), which, &descriptor, 0, nullptr);
  return descriptor;
}

// Lets the row descriptor grow to 20 records and empties it again, which gives other threads a
// descriptor that changes all the time. Nothing is fetched in between, so no value is stored.
void BindAndUnbind(const TStatement& statement) {
  // Static, so that the address stays valid after the return, even if another thread has copied
  // the binding to a different descriptor.
  static SQLINTEGER neverWritten;
  for (SQLUSMALLINT column = 1; column <= 20; ++column)
    SQLBindCol(statement.Handle(), column, SQL_C_LONG, &neverWritten, 0, nullptr);
  SQLFreeStmt(statement.Handle(), SQL_UNBIND);
}

TEST(Threads, ReadTheDescriptorsOfAStatementAtWork) {
  const TClient client;
  const TStatement statement(client);
  const SQLHDESC columns = DescriptorOf(statement, SQL_ATTR_IMP_ROW_DESC);
  const auto read = [&] {
    char name[100] = "";
    // Column 2 exists only while there is a result. The name is then "2", after the expression;
    // otherwise the buffer stays empty. Any other text would be a mix of old and new.
    SQLGetDescField(columns, 2, SQL_DESC_NAME, name, sizeof name, nullptr);
    EXPECT_TRUE(std::string_view(name).empty() || std::string_view(name) == "2") << name;
  };
  RunBeside(read, [&] {
    statement.Execute("SELECT 1, 2");
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  });
}

TEST(Threads, CopyDescriptorsBothWays) {
  const TClient client;
  const TStatement one(client), other(client);
  const TDescriptor explicitOne(client), explicitTwo(client);
  // Implicit descriptors of both statements, for rows and for parameters, together with two
  // explicit ones.
  const SQLHDESC descriptors[] = {DescriptorOf(one, SQL_ATTR_APP_ROW_DESC),
                                  DescriptorOf(one, SQL_ATTR_APP_PARAM_DESC),
                                  DescriptorOf(other, SQL_ATTR_APP_ROW_DESC), explicitOne.Handle, explicitTwo.Handle};
  // Copies each descriptor to each, itself included: 25 copies in a pass over the five.
  const auto copy = [&](const TStatement& statement, auto first, auto last) {
    BindAndUnbind(statement);
    for (auto from = first; from != last; ++from)
      for (auto to = first; to != last; ++to) SQLCopyDesc(*from, *to);
  };
  // One thread walks the list forwards, the other backwards, so they soon want the same two
  // descriptors in opposite order. Locking the source first and then the target would end in a
  // deadlock.
  RunBeside([&] { copy(one, std::begin(descriptors), std::end(descriptors)); },
            [&] { copy(other, std::rbegin(descriptors), std::rend(descriptors)); });
}

TEST(Threads, ShareExplicitDescriptors) {
  const TClient client;
  const TStatement one(client), other(client);
  const TDescriptor first(client), second(client);
  const auto use = [](const TStatement& statement, const TDescriptor& columns, const TDescriptor& parameters) {
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_APP_ROW_DESC, columns.Handle, 0);
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_APP_PARAM_DESC, parameters.Handle, 0);
    BindAndUnbind(statement);
  };
  // Here one descriptor holds the columns and the parameters of both statements. In the next run
  // the two swap roles: what is the row descriptor of one statement is the parameter descriptor of
  // the other.
  RunBeside([&] { use(one, first, first); }, [&] { use(other, first, first); });
  RunBeside([&] { use(one, first, second); }, [&] { use(other, second, first); });
  // They are freed while the other thread binds columns in them.
  RunBeside([&] { use(one, TDescriptor(client), first); }, [&] { BindAndUnbind(one); });
}

TEST(Threads, CountTheRowsOfAStatementAtWork) {
  const TClient client;
  const TStatement statement(client);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_CURSOR_TYPE, Number(SQL_CURSOR_STATIC), 0);
  const auto read = [&] {
    SQLLEN count = 0;
    SQLGetDiagField(SQL_HANDLE_STMT, statement.Handle(), 0, SQL_DIAG_CURSOR_ROW_COUNT, &count, 0, nullptr);
    // Either there is no count yet or it is complete. Anything in between would be a count read
    // while it was being made.
    EXPECT_TRUE(count == 0 || count == 20) << count;
  };
  RunBeside(read, [&] {
    statement.Execute("SELECT * FROM seq_1_to_20");
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
  });
}

TEST(Threads, FreeStatementsWhileTheirConnectionGoes) {
  TClient client;
  for (int i = 0; i < 10; ++i) {
    std::vector<SQLHSTMT> statements(20);
    for (SQLHSTMT& statement : statements) {
      SQLAllocHandle(SQL_HANDLE_STMT, client.Handle(), &statement);
      // Leaves a result open on each of the twenty statements, so there is something to clean up.
      SQLExecDirect(statement, Chars("SELECT 1"), SQL_NTS);
    }
    // Thread 0 disconnects, which frees the statements, while threads 1 and 2 each try to free all
    // twenty. A handle may be gone already, so only the result of the disconnect is checked.
    RunInThreads(3, [&](int thread) {
      if (thread == 0)
        EXPECT_EQ(SQLDisconnect(client.Handle()), SQL_SUCCESS);
      else
        for (const SQLHSTMT statement : statements) SQLFreeHandle(SQL_HANDLE_STMT, statement);
    });
    // Disconnecting keeps the connection handle, so the same client can serve the next round.
    client.Connect();
  }
}

TEST(Threads, NeedNotWaitForAStatementThatIsFreed) {
  // The statement goes in two ways: freed by itself, or along with its connection.
  for (const bool isDisconnected : {false, true}) {
    const TClient client, holder;
    const TDescriptor copy(client);
    SQLHSTMT statement;
    SQLHDESC columns;
    SQLAllocHandle(SQL_HANDLE_STMT, client.Handle(), &statement);
    SQLGetStmtAttr(statement, SQL_ATTR_APP_ROW_DESC, &columns, 0, nullptr);
    // A named lock belongs to one session, so the statement below hangs in the server for up to
    // 120 seconds, until the holder releases it.
    holder.Run("DO GET_LOCK('freed', 0)");
    auto working =
        StartWaiting([&] { return SQLExecDirect(statement, Chars("DO GET_LOCK('freed', 120)"), SQL_NTS); });
    SQLLEN rows;
    auto asking = std::async(std::launch::async, [&] {
      return SQLGetDiagField(SQL_HANDLE_STMT, statement, 0, SQL_DIAG_ROW_COUNT, &rows, 0, nullptr);
    });
    // The row count in the diagnostics is given at once although the statement is still executing.
    // SQLRowCount and SQLCopyDesc, started next, have to wait.
    EXPECT_TRUE(IsWoken(asking));
    auto counting = StartWaiting([&] { return SQLRowCount(statement, &rows); });
    auto copying = StartWaiting([&] { return SQLCopyDesc(columns, copy.Handle); });
    auto freeing = StartWaiting(
        [&] { return isDisconnected ? SQLDisconnect(client.Handle()) : SQLFreeHandle(SQL_HANDLE_STMT, statement); });
    // The lock is still held here, so it is the freeing that must wake these two, not the end of
    // the running call.
    EXPECT_TRUE(IsWoken(counting));
    EXPECT_TRUE(IsWoken(copying));
    holder.Run("DO RELEASE_LOCK('freed')");
    EXPECT_EQ(asking.get(), SQL_SUCCESS);
    // The calls that were woken find their statement gone, while the execution that was under way
    // ends normally, and so does the call that frees it.
    EXPECT_EQ(counting.get(), SQL_INVALID_HANDLE);
    EXPECT_EQ(copying.get(), SQL_INVALID_HANDLE);
    EXPECT_EQ(working.get(), SQL_SUCCESS);
    EXPECT_EQ(freeing.get(), SQL_SUCCESS);
  }
}

TEST(Threads, GiveUpWhatWaitsForADescriptor) {
  const TClient client, holder;
  const TStatement working(client), cancelled(client), impatient(client);
  const TDescriptor shared(client), freed(client);
  // All three statements take their parameters from the same descriptor, so while one executes the
  // others have to wait.
  for (const TStatement* statement : {&working, &cancelled, &impatient})
    SQLSetStmtAttr(statement->Handle(), SQL_ATTR_APP_PARAM_DESC, shared.Handle, 0);
  SQLSetStmtAttr(impatient.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
  const SQLHDESC columns = DescriptorOf(working, SQL_ATTR_APP_ROW_DESC);
  holder.Run("DO GET_LOCK('threads', 0)");
  auto busy = StartWaiting([&] { return working.Execute("DO GET_LOCK('threads', 120)"); });

  // The copy waits for the row descriptor of the busy statement. Its source is freed in the
  // meantime, so it has to end with SQL_INVALID_HANDLE instead of reading what is gone.
  auto copying = StartWaiting([&] { return SQLCopyDesc(freed.Handle, columns); });
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, freed.Handle), SQL_SUCCESS);
  auto state = StartWaiting([&] { return FailureOf([&] { cancelled.Execute("SELECT 1"); }); });
  EXPECT_EQ(SQLCancel(cancelled.Handle()), SQL_SUCCESS);
  EXPECT_TRUE(IsWoken(state));
  EXPECT_EQ(state.get(), "HY008");
  // Gives up by itself after its one second, again while the lock is held.
  EXPECT_EQ(FailureOf([&] { impatient.Execute("SELECT 1"); }), "HYT00");

  holder.Run("DO RELEASE_LOCK('threads')");
  EXPECT_EQ(busy.get(), SQL_SUCCESS);
  EXPECT_EQ(copying.get(), SQL_INVALID_HANDLE);
  // A wait that was given up must leave nothing behind: the statement works again once the
  // descriptor is free.
  cancelled.Execute("SELECT 1");
}

TEST(Threads, ChangeTheDatabaseThatAStatementAsksFor) {
  const TClient client;
  const TStatement statement(client);
  // A temporary second client ends the session of the first. The statement after it has to fail,
  // which shows that the connection is lost before the threads start.
  TClient().Run("KILL " + client.Ask("SELECT CONNECTION_ID()")[0][0]);
  EXPECT_NE(FailureOf([&] { statement.Execute("DO 1"); }), "");
  std::string name = "a";
  const auto change = [&] {
    SQLSetConnectAttr(client.Handle(), SQL_ATTR_CURRENT_CATALOG, name.data(), SQL_NTS);
    // The name doubles from 1 to 1048576 characters. Longer names need new memory, so a reader
    // without a lock would touch what was just freed, and the sanitizers would tell.
    if (name.size() < 1 << 20) name += name;
  };
  RunBeside(change, [&] { SQLPrimaryKeys(statement.Handle(), nullptr, 0, nullptr, 0, Chars("t"), 1); });
}

TEST(Threads, NeedNotWaitForEachOther) {
  const TClient client, holder;
  const std::string id = client.Ask("SELECT CONNECTION_ID()")[0][0];
  holder.Run("DO GET_LOCK('threads', 0)");
  std::thread busy([&] { client.Run("DO GET_LOCK('threads', 120)"); });
  // Only when the server shows the waiting call is the connection really occupied.
  EXPECT_TRUE(Await([&] { return holder.SeesSession(id, "DO GET_LOCK"); }));

  const TStatement cancelled(client), impatient(client);
  SQLSetStmtAttr(impatient.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(1), 0);
  const auto giveUpTwice = [&] {
    // A cancel that comes before the call does nothing.
    auto state = std::async(std::launch::async, [&] { return FailureOf([&] { cancelled.Execute("SELECT 1"); }); });
    while (state.wait_for(50ms) == std::future_status::timeout) SQLCancel(cancelled.Handle());
    EXPECT_EQ(state.get(), "HY008");
    EXPECT_EQ(FailureOf([&] { impatient.Execute("SELECT 1"); }), "HYT00");
  };
  // The timeout alone takes a second, which leaves half a second for the cancelled call, tried
  // every 50 ms. Waiting for the busy call would take far longer.
  EXPECT_TRUE(CanEndWithin(1.5, [&] { return SecondsOf(giveUpTwice); }));
  holder.Run("DO RELEASE_LOCK('threads')");
  busy.join();
  // The statement that gave up must work again, now with time enough not to fail on a slow
  // machine.
  SQLSetStmtAttr(impatient.Handle(), SQL_ATTR_QUERY_TIMEOUT, Number(60), 0);
  impatient.Execute("SELECT 1");
}

TEST(Threads, LoseNoRowWhenAutocommitIsSwitchedOn) {
  const TClient other;
  other.Run("CREATE OR REPLACE TABLE threads (n INT) ENGINE=InnoDB");
  TClient client;
  // Only thread 0 changes this, and it is read after the threads are joined, so it need not be
  // atomic.
  int rows = 0;
  for (int i = 0; i < 300 && !HasFailure(); ++i) {
    client.SetAutoCommit(false);
    std::atomic<bool> isOn = false;
    RunInThreads(2, [&](int thread) {
      // Inserts go on until the switch is done, so some belong to the open transaction and others
      // may run while it is being committed.
      for (; thread == 0 && !isOn; ++rows) client.Run("INSERT INTO threads VALUES (1)");
      if (thread == 1) client.SetAutoCommit(true);
      isOn = true;
    });
    // Another connection sees only committed rows, so an insert left in an open transaction would
    // be missing from the count.
    EXPECT_EQ(other.Ask("SELECT COUNT(*) FROM threads")[0][0], std::to_string(rows)) << i;
    // The isolation level cannot be changed inside a transaction, so success shows that none is
    // left open.
    EXPECT_EQ(SQLSetConnectAttr(client.Handle(), SQL_ATTR_TXN_ISOLATION, Number(SQL_TXN_READ_COMMITTED), 0),
              SQL_SUCCESS)
        << i;
  }
  other.Run("DROP TABLE threads");
}

TEST(Threads, EndTheTransactionsOfAnEnvironmentWhileItConnects) {
  SQLHENV environment;
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, Number(SQL_OV_ODBC3), 0);
  SQLHDBC connection;
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  // Set before connecting, so each new connection starts in manual-commit mode.
  SQLSetConnectAttr(connection, SQL_ATTR_AUTOCOMMIT, Number(SQL_AUTOCOMMIT_OFF), 0);
  const std::string keywords = TestServer().Keywords();
  std::atomic<bool> done = false;
  RunInThreads(2, [&](int thread) {
    // Thread 0 connects and disconnects 300 times, while thread 1 commits on the environment,
    // whose list of connections stays the same but whose connection is now open, now closed.
    for (int i = 0; thread == 0 && i < 300; ++i) {
      EXPECT_EQ(
          SQLDriverConnect(connection, nullptr, Chars(keywords), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT),
          SQL_SUCCESS);
      EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS);
    }
    while (thread == 1 && !done) EXPECT_EQ(SQLEndTran(SQL_HANDLE_ENV, environment, SQL_COMMIT), SQL_SUCCESS);
    // Thread 0 comes here after its last round and so ends the loop of thread 1.
    done = true;
  });
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

TEST(Threads, ConnectAtTheSameTime) {
  RunInThreads(4, [](int) {
    // A new client for each query: 1000 connections in all, made and closed side by side.
    for (int i = 0; i < 250; ++i) EXPECT_EQ(TClient().Ask("SELECT 1"), (TTextRows{{"1"}}));
  });
}

// As when a program starts a helper: all handles of the new process are copies.
TEST(Processes, LeaveTheConnectionsOfTheirParentAlone) {
  auto client = std::make_unique<TClient>();
  auto statement = std::make_unique<TStatement>(*client);
  // About 20 MB in 1000 rows, so that after one fetch much of the result can still be on its way.
  statement->Execute("SELECT REPEAT('x', 20000) FROM seq_1_to_1000");
  EXPECT_TRUE(statement->Fetch());
  EXPECT_TRUE(SucceedsInChild([&] {
    // Parent and child share the socket. If the child read the remaining rows or told the server
    // goodbye here, the parent's result would be ruined.
    statement.reset();
    client.reset();
    return TClient().Ask("SELECT 1") == TTextRows{{"1"}};
  }));
  // One of the 1000 rows was fetched before the child started.
  EXPECT_EQ(statement->Rows().size(), 999u);
}

}  // namespace
