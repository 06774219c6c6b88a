// Results that do not fit in memory, or that nobody wants to read.
#include <gtest/gtest.h>

#include <fstream>

#include "Support/Client.h"
#include "Support/Waiting.h"

namespace {

// Reads results far too large to buffer and watches what they cost. One test counts a million rows
// while resident memory may grow by less than 5 MB, one leaves a result of a billion rows after
// the first and must soon be able to use the connection again, and one reads two results in turn
// over a single connection without mixing up their rows.
size_t MegabytesInUse() {
  size_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident / 256;  // of 4 KB each
}

TEST(LargeResult, IsReadInConstantMemory) {
  const TClient client;
  const TStatement statement(client);
  statement.Execute("SELECT seq, REPEAT('x', 200) FROM seq_1_to_1000000");
  statement.Fetch();
  // Taken after the first row, so that connecting and executing do not count. The rows themselves
  // hold over 200 MB, so keeping them would show.
  const size_t before = MegabytesInUse();
  int rows = 1;
  while (statement.Fetch()) ++rows;
  EXPECT_EQ(rows, 1'000'000);
  EXPECT_LT(MegabytesInUse(), before + 5);
}

TEST(LargeResult, IsClosedAtOnce) {
  const TClient client;
  const auto closeAndGoOn = [&] {
    {
      const TStatement statement(client);
      statement.Execute("SELECT seq, REPEAT('x', 200) FROM seq_1_to_1000000000");
      statement.Fetch();
    }
    EXPECT_EQ(client.Ask("SELECT 1"), (TTextRows{{"1"}}));
  };
  EXPECT_TRUE(CanEndWithin(2, [&] { return SecondsOf(closeAndGoOn); }));
}

// More than the driver keeps in memory has to make room for the other one.
TEST(LargeResult, TakesTurnsWithAnother) {
  const TClient client;
  const TStatement first(client), second(client);
  constexpr int kRows = 100'000;
  first.Execute("SELECT seq, REPEAT('a', 1000) FROM seq_1_to_100000");
  second.Execute("SELECT seq, REPEAT('b', 1000) FROM seq_1_to_100000");
  for (int row = 1; row <= kRows; ++row) {
    ASSERT_TRUE(first.Fetch() && second.Fetch());
    if (row % 10'000 != 0) continue;
    EXPECT_EQ(first.Text(1), std::to_string(row));
    EXPECT_EQ(second.Text(1), std::to_string(row));
    EXPECT_EQ(first.Text(2), std::string(1000, 'a'));
  }
  // The second Fetch runs only if the first returns false, so this holds only when both are at
  // their end.
  EXPECT_FALSE(first.Fetch() || second.Fetch());
}

}  // namespace
