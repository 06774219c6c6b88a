// Several threads at work. There is no driver manager here: it would not stand what this driver does.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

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

}  // namespace
