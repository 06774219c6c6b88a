// What can befall the program that hosts the driver: no memory, a fork, a thread that is cancelled.
#include <gtest/gtest.h>
#include <pthread.h>

#include <cstdlib>

#include "Support/Arguments.h"
#include "Support/Child.h"
#include "Support/Client.h"
#include "Support/TestServer.h"

namespace {

// Counts down while this thread is inside the driver; the allocation that finds it at 1 fails.
thread_local long untilFailure = 0;
thread_local bool isInDriver = false;

}  // namespace

// The address sanitizer does not clear its marks off the stack of a thread that is cancelled. This keeps them
// elsewhere.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "detect_stack_use_after_return=1";
}
// The thread sanitizer does not see that a thread which is cancelled while it waits unlocks what it holds.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
  return "mutex:rynx::WaitFor\n";
}

void* operator new(size_t size) {
  void* const memory = isInDriver && --untilFailure == 0 ? nullptr : std::malloc(size);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return std::malloc(size);
}
void* operator new[](size_t size) {
  return operator new(size);
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}
void operator delete[](void* memory) noexcept {
  std::free(memory);
}
void operator delete[](void* memory, size_t) noexcept {
  std::free(memory);
}

namespace {

// A program that takes every failure in its stride and goes on, and remembers what it was told has worked.
struct TStubbornProgram {
  void Run(const char* keywords) noexcept {
    SQLHANDLE environment = nullptr;
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection_);
    SQLSetConnectAttr(connection_, SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF, 0);
    SQLDriverConnect(connection_, nullptr, Chars(keywords), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
    Insert();
    Select();
    Committed = SQL_SUCCEEDED(SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_COMMIT));
    SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_ROLLBACK);
    SQLDisconnect(connection_);
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }

  bool Inserted = false;
  bool Committed = false;
  int RightRows = 0;
  int WrongRows = 0;

 private:
  SQLHSTMT NewStatement() {
    SQLHANDLE statement = nullptr;
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &statement);
    return statement;
  }

  void Insert() {
    const SQLHSTMT statement = NewStatement();
    SQLINTEGER value = 7;
    SQLPrepare(statement, Chars("INSERT INTO host VALUES (?)"), SQL_NTS);
    SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_LONG, SQL_INTEGER, 0, 0, &value, 0, nullptr);
    Inserted = SQL_SUCCEEDED(SQLExecute(statement));
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
  }

  // The first result has to make way for the second, and the error of the third for the commit.
  void Select() {
    const char* const texts[] = {"SELECT 0 FROM seq_1_to_3; DO 'long enough to be kept'", "SELECT 1 FROM seq_1_to_3",
                                 "SELECT 2; DO nothing"};
    SQLHSTMT statements[3];
    for (int i = 0; i < 3; ++i) SQLExecDirect(statements[i] = NewStatement(), Chars(texts[i]), SQL_NTS);
    for (int i = 0; i < 3; ++i) {
      SQLINTEGER value;
      while (SQL_SUCCEEDED(SQLFetch(statements[i])))
        if (SQL_SUCCEEDED(SQLGetData(statements[i], 1, SQL_C_LONG, &value, 0, nullptr)))
          ++(value == i ? RightRows : WrongRows);
    }
    SQLCloseCursor(statements[2]);
  }

  SQLHANDLE connection_ = nullptr;
};

struct TheHost : testing::Test {
  TheHost() { Other.Run("CREATE OR REPLACE TABLE host (a INT) ENGINE=InnoDB"); }

  const TClient Other;
};

TEST_F(TheHost, OutlivesEachFailedAllocation) {
  const std::string keywords = TestServer().Keywords() + "Database=test";
  for (long allocation = 1;; ++allocation) {
    TStubbornProgram program;
    untilFailure = allocation;
    isInDriver = true;
    program.Run(keywords.c_str());
    isInDriver = false;

    const TTextRows stored = Other.Ask("DELETE FROM host RETURNING a");
    if (program.Committed) {
      ASSERT_EQ(stored, program.Inserted ? TTextRows{{"7"}} : TTextRows()) << allocation;
    }
    ASSERT_EQ(program.WrongRows, 0) << allocation;
    if (untilFailure <= 0) continue;
    // There were no more to fail.
    EXPECT_GT(allocation, 50);
    EXPECT_TRUE(program.Inserted && program.Committed && program.RightRows == 7);
    break;
  }
}

TEST_F(TheHost, KeepsItsSessionFromAForkedChild) {
  TClient client;
  client.SetAutoCommit(false);
  client.Run("INSERT INTO host VALUES (1)");
  const TStatement cursor(client);
  cursor.Execute("SELECT REPEAT('x', 1000) FROM seq_1_to_500");
  EXPECT_TRUE(SucceedsInChild([&] {
    const bool isRefused = SQLFetch(cursor.Handle()) == SQL_ERROR && FailureOf([&] { client.Commit(); }) == "25S01";
    client.Rollback();
    SQLDisconnect(client.Handle());
    return isRefused;
  }));
  EXPECT_EQ(cursor.Rows().size(), 500u);
  client.Commit();
  EXPECT_EQ(Other.Ask("SELECT a FROM host"), TTextRows{{"1"}});
}

// exit() lets other threads go on, and takes back last what was set up first: here, before the driver has used TLS.
TEST_F(TheHost, MayConnectThroughTLSWhileItEnds) {
  EXPECT_TRUE(SucceedsInChild([] {
    static const std::string keywords = "Use SSL=True;SSL CA Cert=" + TestServer().Certificates + "/ca.pem";
    std::atexit([] { _exit(FailureOf([] { TClient{keywords}; }).size()); });
    TClient{keywords};
    std::exit(1);
  }));
}

TEST_F(TheHost, MayCancelAThreadThatClosesACursor) {
  Other.Run("DO GET_LOCK('host', 0)");
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SELECT 1; DO GET_LOCK('host', 600)");
  const auto close = [](void* handle) -> void* {
    SQLFreeStmt(handle, SQL_CLOSE);
    return nullptr;
  };
  pthread_t thread;
  pthread_create(&thread, nullptr, close, statement.Handle());
  pthread_cancel(thread);
  void* result;
  pthread_join(thread, &result);
  EXPECT_EQ(result, PTHREAD_CANCELED);
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT 2"); }), "HY000");  // rather than get the old answer
}

}  // namespace
