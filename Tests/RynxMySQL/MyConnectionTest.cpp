// What the engine's connection adds to the session: statements of its own that travel with the application's.
#include "Engine/MyConnection.h"

#include <gtest/gtest.h>

#include <future>

#include "Engine.h"
#include "Support/Waiting.h"

using namespace rynx;

namespace {

// While it lives, another thread's statement keeps the connection busy.
class TBusy {
 public:
  explicit TBusy(TMySQLConnection& connection) {
    holder_.ExecuteSQL("DO GET_LOCK('my_connection', 120)");
    thread_ = std::jthread([&] { connection.Query("DO GET_LOCK('my_connection', 120)", 0); });
    EXPECT_TRUE(Await([this] {
      return holder_.SingleValue(
                 "SELECT COUNT(*) FROM information_schema.processlist WHERE state = 'User lock' AND "
                 "info LIKE '%my_connection%'") == "1";
    }));
  }

 private:
  std::jthread thread_;
  TTestConnection holder_;  // ends first, and its lock with it
};

}  // namespace

TEST(MyConnection, SetsUpTheSessionThoughTheFirstStatementIsGivenUp) {
  TTestConnection connection;
  connection.SetAutoCommit(false);
  std::atomic<bool> isCancelled = true;
  EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT 1", {0, &isCancelled}); }), kInterrupted);
  EXPECT_EQ(connection.SingleValue("SELECT @@autocommit"), "0");
}

TEST(MyConnection, WaitsForTheFirstStatementNoLongerThanAsked) {
  TTestConnection connection;
  const TBusy first(connection);
  EXPECT_TRUE(TimesOut([&] { connection.Query("SELECT 1", 1); }));
}

TEST(MyConnection, AsksAgainForADatabaseThatItCouldNotLearn) {
  TTestConnection connection;
  connection.ExecuteSQL("USE test");
  connection.SetTimeout(1);
  {
    const TBusy other(connection);
    EXPECT_THROW(connection.Database(), EMySqlException);
  }
  connection.SetTimeout(60);
  EXPECT_EQ(connection.Database(), "test");
}

TEST(MyConnection, KeepsASetUpThatTheServerHasRefused) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    for (int attempt = 0; attempt < 2; ++attempt) {
      EXPECT_NE(client.Receive().find("autocommit = 0"), std::string::npos) << attempt;
      client.Send("\xFF\xCA\x04#42000The quota of queries is used up");
      client.Expect("\x0E");  // what has become of the transaction
      client.Send(OkPacket());
    }
    client.StaySilent();
  }});
  TMySQLSettings settings;
  settings.Server = "127.0.0.1";
  settings.Port = server.Port();
  TMySQLConnection connection;
  connection.SetAutoCommit(false);
  connection.Connect(settings);
  for (int attempt = 0; attempt < 2; ++attempt) EXPECT_EQ(ErrorOf([&] { connection.Query("INSERT", 0); }), 1226);
}

// As a server does that has become read-only. The transaction is gone then, and the next COMMIT would succeed.
TEST(MyConnection, RepeatsNoCommitThatHasFailed) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    std::string commits;
    for (std::string command; (command = client.Receive()) != "\1";)
      if (command.ends_with("INSERT"))
        client.Send(std::string_view("\0\0\0\1\0\0\0", 7));  // in a transaction
      else if (command.ends_with("COMMIT") && (commits += 'c').size() % 2 == 1)
        client.Send("\xFF\x0A\x05#HY000read-only");
      else
        client.Send(OkPacket());
  }});
  TMySQLSettings settings;
  settings.Server = "127.0.0.1";
  settings.Port = server.Port();
  TMySQLConnection connection;
  connection.Connect(settings);
  for (const char* begin : {"BEGIN", "DO 0"})
    for (const bool isText : {false, true}) {
      SCOPED_TRACE(std::string(begin) + (isText ? ", as text" : ""));
      connection.SetAutoCommit(begin == std::string("BEGIN"));
      const auto commit = [&] { isText ? connection.ExecuteSQL("COMMIT") : connection.Commit(); };
      const auto work = [&] {
        connection.Query(begin, 0);
        connection.Query("INSERT", 0);
      };
      work();
      EXPECT_EQ(ErrorOf(commit), 1290);
      for (int attempt = 0; attempt < 2; ++attempt) EXPECT_THROW(commit(), EMySqlException);
      work();
      commit();
    }
}

TEST(MyConnection, SetsUpTheSessionWithinTheTimeOfTheLogin) {
  const auto drip = [](TScriptedClient& client) {
    client.Login();
    client.Receive();
    EXPECT_ANY_THROW({
      for (client.SendBytes(std::string("\xFF\x7F\0\1", 4));; client.SendBytes("x"))
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    });
  };
  const TScriptedServer server({drip, drip});
  for (const bool isReadOnly : {false, true}) {
    TMySQLSettings settings;
    settings.Server = "127.0.0.1";
    settings.Port = server.Port();
    settings.ConnectionTimeout = 1;
    if (!isReadOnly) settings.Charset = "latin1";
    TMySQLConnection connection;
    connection.SetReadOnly(isReadOnly);
    EXPECT_TRUE(TimesOut([&] { connection.Connect(settings); }));
    EXPECT_FALSE(connection.IsConnected());
  }
}

// Each order of two threads' steps, one step after the other.
TEST(MyConnection, CommitsWhatAnotherThreadHasBegun) {
  TTestConnection connection, other;
  connection.ExecuteSQL("CREATE OR REPLACE TABLE test.two_threads (a INT) ENGINE=InnoDB");
  connection.SetAutoCommit(false);
  const auto count = [&] { return other.SingleValue("SELECT COUNT(*) FROM test.two_threads"); };
  const auto insert = [&] { connection.Query("INSERT INTO test.two_threads VALUES (1)", 0); };

  connection.StartTransaction();
  std::async(std::launch::async, [&] { connection.Commit(); }).get();
  insert();
  connection.Commit();
  EXPECT_EQ(count(), "1");

  // The statement that began the transaction fails, and there is more in it by then.
  ASSERT_TRUE(connection.StartTransaction());
  std::async(std::launch::async, insert).get();
  EXPECT_FALSE(connection.RollbackImplicitTransaction(0));
  connection.Commit();
  EXPECT_EQ(count(), "2");

  // Or it fails behind what is committed by then.
  ASSERT_TRUE(connection.StartTransaction());
  insert();
  std::async(std::launch::async, [&] { connection.Commit(); }).get();
  EXPECT_FALSE(connection.RollbackImplicitTransaction(0));
  EXPECT_EQ(count(), "3");
  other.ExecuteSQL("DROP TABLE test.two_threads");
}
