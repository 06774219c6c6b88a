// What the engine's connection adds to the session: statements of its own that travel with the application's.
#include "Engine/MyConnection.h"

#include <gtest/gtest.h>

#include <future>

#include "Engine.h"

using namespace rynx;

TEST(MyConnection, SetsUpTheSessionThoughTheFirstStatementIsGivenUp) {
  TTestConnection connection;
  connection.SetAutoCommit(false);
  std::atomic<bool> isCancelled = true;
  EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT 1", {0, &isCancelled}); }), kInterrupted);
  EXPECT_EQ(connection.SingleValue("SELECT @@autocommit"), "0");
}

TEST(MyConnection, WaitsForTheFirstStatementNoLongerThanAsked) {
  TTestConnection connection;
  const auto first = std::async(std::launch::async, [&] { connection.Query("SELECT SLEEP(4)", 0); });
  EXPECT_EQ(first.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
  EXPECT_TRUE(TimesOut([&] { connection.Query("SELECT 1", 1); }));
}

TEST(MyConnection, AsksAgainForADatabaseThatItCouldNotLearn) {
  TTestConnection connection(1);
  connection.Execute("USE test");
  auto other = std::async(std::launch::async, [&] { connection.Query("SELECT SLEEP(3)", 0); });
  EXPECT_EQ(other.wait_for(std::chrono::milliseconds(500)), std::future_status::timeout);
  EXPECT_THROW(connection.Database(), EMySqlException);
  other.get();
  EXPECT_EQ(connection.Database(), "test");
}
