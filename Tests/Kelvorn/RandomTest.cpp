/*
 * Checks the system-wide generator for full buffers and for independence after a fork, and the
 * seedable one for repeating its output exactly when it should. Next draws a fixed number of
 * bytes, so that two draws can be compared.
 */
#include "Crypto/Random.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <sstream>
#include <thread>

#include "Crypto/SeededRandom.h"
#include "ErrorOf.h"
#include "Support/Child.h"

using namespace kelvorn;

TEST(Random, FillsTheWholeBuffer) {
  TBytes ored(1000);
  // A random byte is zero in all twenty rounds with a chance of 256 to the power -20, so a zero
  // left here means a place that was not filled.
  for (int i = 0; i < 20; ++i) {
    const TBytes bytes = TKvRandom::Random(ored.size());
    for (size_t j = 0; j < ored.size(); ++j) ored[j] |= bytes[j];
  }
  EXPECT_EQ(std::count(ored.begin(), ored.end(), 0), 0);
}

TEST(Random, ForkedProcessesShareNothing) {
  // Draws before the fork, so that the child inherits a generator already in use.
  TKvRandom::Random(16);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  ASSERT_TRUE(SucceedsInChild([&] {
    const TBytes bytes = TKvRandom::Random(16);
    return write(ends[1], bytes.data(), bytes.size()) == 16;
  }));
  TBytes childs(16);
  EXPECT_EQ(read(ends[0], childs.data(), childs.size()), 16);
  EXPECT_NE(childs, TKvRandom::Random(16));
  close(ends[0]);
  close(ends[1]);
}

static TBytes Next(IKvRandom& random, size_t count = 77) {
  TBytes bytes(count);
  random.Random(bytes);
  return bytes;
}

TEST(Random, RepeatsOnlyWithTheSameSeedAndGenerator) {
  const std::string seed(100, 's');
  TKvRandomLFSR random, other;
  EXPECT_NE(Next(random), Next(random));
  random.Randomize(AsBytes(seed));
  const TBytes first = Next(random), second = Next(random);
  EXPECT_NE(first, second);

  std::istringstream stream(seed);
  // Runs the stream to its end; Randomize must still take the seed from the beginning.
  stream.ignore(1000);
  random.Randomize(stream);
  // An empty draw must not move the generator on.
  Next(random, 0);
  EXPECT_EQ(Next(random), first);
  EXPECT_EQ(Next(random), second);

  other.Randomize(AsBytes(seed));
  // The same seed in another object gives other bytes.
  EXPECT_NE(Next(other), first);
  random.Randomize(AsBytes(seed + 't'));
  EXPECT_NE(Next(random), first);
  random.Randomize(AsBytes(seed));
  random.Randomize();
  EXPECT_NE(Next(random), first);
}

TEST(Random, GivesNoTwoThreadsTheSameBytes) {
  TKvRandomLFSR random;
  random.Randomize(AsBytes("seed"));
  const auto draw = [&random](std::set<TBytes>& drawn) {
    for (int i = 0; i < 1000; ++i) drawn.insert(Next(random, 16));
  };
  std::set<TBytes> mine, theirs;
  std::thread thread([&] { draw(theirs); });
  draw(mine);
  thread.join();
  mine.merge(theirs);
  // The merge drops nothing only if all 2000 draws differ.
  EXPECT_EQ(mine.size(), 2000u);
}

TEST(Random, TakesNoUnreadableStreamForAnEmptySeed) {
  std::istream unreadable(nullptr);
  EXPECT_EQ(ErrorOf([&] { TKvRandomLFSR().Randomize(unreadable); }), seStreamReadError);
}
