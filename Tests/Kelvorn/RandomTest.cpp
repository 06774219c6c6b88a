#include "Crypto/Random.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace kelvorn;

TEST(Random, FillsTheWholeBuffer) {
  TBytes ored(1000);
  for (int i = 0; i < 20; ++i) {
    const TBytes bytes = TKvRandom::Random(ored.size());
    for (size_t j = 0; j < ored.size(); ++j) ored[j] |= bytes[j];
  }
  EXPECT_EQ(std::count(ored.begin(), ored.end(), 0), 0);
}

TEST(Random, ForkedProcessesShareNothing) {
  TKvRandom::Random(16);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t child = fork();
  if (child == 0) {
    const TBytes bytes = TKvRandom::Random(16);
    _exit(write(ends[1], bytes.data(), bytes.size()) == 16 ? 0 : 1);
  }
  TBytes childs(16);
  EXPECT_EQ(read(ends[0], childs.data(), childs.size()), 16);
  EXPECT_NE(childs, TKvRandom::Random(16));
  close(ends[0]);
  close(ends[1]);
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
}
