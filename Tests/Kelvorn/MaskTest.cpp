/*
 * Runs a table of masks against texts that must match as a whole and texts that must not, then
 * checks the position reported for malformed masks.
 */
#include "Base/Mask.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"
#include "Support/Repeated.h"

using namespace kelvorn;

TEST(Mask, MatchesWholeTexts) {
  const struct {
    std::string mask;
    std::vector<std::string> matches, others;
  } cases[] = {
      {"", {""}, {"a"}},
      {"*.B.c", {"a.b.C", ".b.c.b.c"}, {"b.c", "a.b.cd"}},
      {"a?c", {"abc", "a😀c"}, {"ac", "abbc"}},
      {"a*c", {"ac", "abc", "acbcc"}, {"acb"}},
      {"a*?", {"a", "ab"}, {""}},
      {"[a-c]x", {"Bx", "cx"}, {"dx", "x"}},
      {"[!a-c]x", {"dx", "яx"}, {"bx", "x"}},
      {"[c-a1]", {"c", "1"}, {"b"}},
      {"[а-я😀]", {"б", "😀"}, {"1"}},  // 1 and б have the same low byte
      {"é", {"é"}, {"É"}},
      {"*😀", {"😀", "a😁😀"}, {"😁"}},
      {Repeated("*a", 29) + "*b", {Repeated("a", 29) + 'b'}, {Repeated("a", 5000)}},  // too many ways to try each
  };
  // A reversed range such as c-a matches nothing, yet the rest of its set still counts: "[c-a1]"
  // accepts c and 1 but not b.
  for (const auto& c : cases) {
    for (const auto& text : c.matches) EXPECT_TRUE(FileNameMatchesMask(text, c.mask)) << c.mask << ' ' << text;
    for (const auto& text : c.others) EXPECT_FALSE(FileNameMatchesMask(text, c.mask)) << c.mask << ' ' << text;
  }
}

TEST(Mask, SaysWhereItIsWrong) {
  const std::pair<std::string, int> cases[] = {
      {"[a", 3}, {"é[]", 3}, {"[-a]", 2}, {"[a-", 4}, {Repeated("*a", 31), 62}};
  // Positions count characters from 1, not bytes: in "é[]" the closing bracket is third, though é
  // takes two bytes.
  for (const auto& [mask, at] : cases)
    EXPECT_EQ(MessageOf([mask = mask] { TKvMask{mask}; }),
              "'" + mask + "' is an invalid mask at (" + std::to_string(at) + ")");
}
