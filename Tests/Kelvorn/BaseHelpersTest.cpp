/*
 * Covers the small helpers for text, arithmetic, hashing, collections and logging. The first three
 * are checked as plain functions against fixed values. The collection and the logger are checked
 * through their callbacks, which append to a local variable whose final content shows what was
 * called and in what order.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "Base/Arithmetic.h"
#include "Base/Collection.h"
#include "Base/Logger.h"
#include "Base/TableHash.h"
#include "Base/Text.h"
#include "Support/MessageOf.h"

using namespace kelvorn;
using TTexts = std::vector<std::string>;

namespace {

struct TCipherItem {
  std::string AsString() const { return Name; }
  void SetAsString(std::string_view text) {
    if (text == "none") throw EKvError(seInvalidCipherAlgorithm);
    Name = text;
  }

  std::string Name;
};

}  // namespace

TEST(Strings, ReplacesEveryOccurrenceOnce) {
  // Inserted text is not searched again, otherwise replacing "a" by "aa" would never end. Matches
  // do not overlap: five letters hold two pairs and one left over, giving "aaa".
  EXPECT_EQ(Replace("aXa", "a", "aa"), "aaXaa");
  EXPECT_EQ(Replace("aaaaa", "aa", "a"), "aaa");
  EXPECT_EQ(Replace("abc", "B", "y"), "abc");
  EXPECT_EQ(Replace("abc", "", "y"), "abc");
}

TEST(Strings, SplitsWithoutEmptyParts) {
  EXPECT_EQ(SplitToList("x.. .y .", '.', false), (TTexts{"x", " ", "y "}));
  EXPECT_EQ(SplitToList("\ta b\r\n, ,\vc", ',', true), (TTexts{"a b", "\vc"}));
}

TEST(Strings, ReadsCodePoints) {
  // Indexes start at 1 and count UTF-16 units: the letter is 1, the emoji's two surrogates are 2
  // and 3, and a lone high surrogate is 4.
  const std::u16string text = u"a😀\xD83D";
  EXPECT_TRUE(CodePointAtIndex(text, 1).Value == U'a' && CodePointAtIndex(text, 1).CharLength == 1);
  EXPECT_TRUE(CodePointAtIndex(text, 2).Value == U'😀' && CodePointAtIndex(text, 2).CharLength == 2);
  const std::string advice = ". Check that the string is encoded properly";
  const std::pair<int, std::string> failures[] = {
      {0, "String index out of range (0).  Must be >= 1 and <= 4"},
      {5, "String index out of range (5).  Must be >= 1 and <= 4"},
      {3, "Low surrogate char without a preceding high surrogate char at index: 3" + advice},
      {4, "High surrogate char without a following low surrogate char at index: 4" + advice},
  };
  for (const auto& c : failures) EXPECT_EQ(MessageOf([&] { CodePointAtIndex(text, c.first); }), c.second);
}

TEST(Arithmetic, PowersAndDivisors) {
  EXPECT_EQ(TenToPower(0), 1);
  EXPECT_EQ(TenToPower(18), 1e18);
  EXPECT_EQ(TenToPower(22), 1e22);
  EXPECT_DOUBLE_EQ(TenToPower(308), 1e308);
  EXPECT_TRUE(std::isinf(TenToPower(309)) && std::isinf(TenToPower(UINT32_MAX)));
  // The divisor is built from the factors 7, 5, 3 and 2 in that order, each taken while the
  // product stays within the limit. For 210 and 30 that is 7, then 21, since 35 and 42 are too
  // large, although 30 divides 210 as well. 143 is 11 * 13 and leaves 1; zero is divisible by
  // everything, so 7 to the 11th power comes out.
  const struct {
    int32_t n, limit, divisor;
  } cases[] = {{100000, 21845, 12500}, {700, 35, 35}, {210, 30, 21}, {143, 100, 1}, {0, INT32_MAX, 1977326743}};
  for (const auto& c : cases) EXPECT_EQ(SmallPrimeDivisorUpTo(c.n, c.limit), c.divisor) << c.n;
}

TEST(TableHash, GivesThePublishedValues) {
  // An initial value of -3 times the length makes up for the other start.
  const std::string text = " Four score and seven years ago";
  // The leading space is there to be skipped, which moves the hashed bytes off an aligned address.
  const TByteView unaligned = AsBytes(text).subspan(1);
  EXPECT_EQ(HashBuffer(unaligned, -90), 0x17770551u);
  EXPECT_EQ(HashBuffer(unaligned, -89), 0xCD628161u);
  EXPECT_EQ(HashBuffer({}, 0xDEADBEEF), 0xBD5B7DDEu);
  EXPECT_EQ(HashUnicodeString(u"a€", 5), HashBuffer(HexToBytes("6100ac20"), 5));
}

TEST(Collection, IsReadAndWrittenAsOneText) {
  TKvCollection<TCipherItem> ciphers, copy;
  TTexts seen;
  ciphers.OnChanged = [&] { seen.push_back(ciphers.AsString()); };
  ciphers.SetAsString(" a , ,b");
  ciphers.SetAsString("a,b");
  // The second item fails, and the first must not be taken over either: no change is announced and
  // the list stays "a,b".
  EXPECT_THROW(ciphers.SetAsString("c,none"), EKvError);
  ciphers.Add({"c"});
  ciphers.SetItem(1, {"B"});
  ciphers.Delete(0);
  EXPECT_THROW(ciphers.Delete(2), EArgumentOutOfRangeException);
  copy.Assign(ciphers);
  ciphers.Clear();
  EXPECT_EQ(seen, (TTexts{"a,b", "a,b,c", "a,B,c", "B,c", ""}));
  EXPECT_EQ(copy.AsString(), "B,c");
}

TEST(Logger, HandsEachLevelToItsHandlerOneAtATime) {
  TKvLogger& logger = TKvLogger::Shared();
  logger.LogError("nobody listens");
  std::string heard;
  logger.SetOnLogDebug([&](std::string_view message) { heard += message; });
  logger.SetOnLogInformation([&](std::string_view message) { logger.LogDebug(ToUpper(message)); });
  logger.SetOnLogWarning([](std::string_view message) { throw Exception(std::string(message)); });
  logger.SetOnLogError([&](std::string_view message, const std::exception* error) {
    // The handler removes itself while it is running, yet its captures must last until it returns.
    logger.SetOnLogError({});
    heard.append(message).append(error->what());
  });
  const Exception error("c");
  logger.LogInformation("a");
  logger.LogError("b", &error);
  logger.LogError("nobody listens");
  EXPECT_EQ(MessageOf([&] { logger.LogWarning("thrown"); }), "thrown");
  EXPECT_EQ(heard, "Abc");

  // Both threads append to one unguarded string, so the count comes out right only if the logger
  // runs its handlers one at a time: 3 + 2 * 5000 = 10003.
  const auto logMuch = [&] {
    for (int i = 0; i < 5000; ++i) logger.LogDebug("x");
  };
  std::thread other(logMuch);
  logMuch();
  other.join();
  EXPECT_EQ(heard.size(), 10003u);
}
