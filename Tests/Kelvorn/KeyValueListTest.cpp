/*
 * Pins the string-keyed list in its two modes: insertion order with repeated keys at first, and a
 * dictionary that refuses duplicates once Sort has run. TextOf flattens a list to one line, so a
 * single comparison covers keys, values and order.
 */
#include "Base/KeyValueList.h"

#include <gtest/gtest.h>

using namespace kelvorn;

namespace {

std::string TextOf(const TStrValueStringList& list) {
  return Join(list, " ", [](const auto& item) { return item.Key + "=" + item.Value; });
}

}  // namespace

TEST(KeyValueList, KeepsOrderAndRepeatedKeys) {
  TStrValueStringList list;
  const std::string lines[] = {"b=1", "É=2", "B=3=4", "bare"};
  list.AddStrings(lines);
  // Only the first = splits a line, so "B=3=4" keeps "3=4" as its value, while "bare" adds an item
  // whose key and value are both empty.
  EXPECT_EQ(TextOf(list), "b=1 É=2 B=3=4 =");
  EXPECT_EQ(list.GetName("B"), "1");
  EXPECT_EQ(list.TryGetValue("é"), nullptr);

  list.SetName("B", "5");
  list.SetName("c", "6");
  list.Remove("É");
  list.Remove("missing");
  list.Delete(2);
  EXPECT_EQ(TextOf(list), "b=5 B=3=4 c=6");
  EXPECT_THROW(list.GetKey(3), EArgumentOutOfRangeException);
  EXPECT_THROW(list.Delete(3), EArgumentOutOfRangeException);
  EXPECT_THROW(list.Insert(4, "d", ""), EArgumentOutOfRangeException);
}

TEST(KeyValueList, SortedIsADictionary) {
  TStrValueStringList list;
  list.Add("_", "");
  list.Add("b", "");
  list.Sort();
  EXPECT_EQ(list.Add("A", ""), 0u);
  EXPECT_EQ(list.Add("c", ""), 2u);
  // The underscore sorts after the letters, so they compare as upper case.
  EXPECT_EQ(TextOf(list), "A= b= c= _=");
  EXPECT_EQ(list.IndexOf("B"), 1u);
  try {
    list.Add("C", "");
    FAIL();
  } catch (const Exception& error) {
    EXPECT_EQ(error.Message(), "String \"C\" is already in the list");
  }

  list.Add("É", "upper");
  list.Add("é", "lower");
  EXPECT_EQ(list.GetName("É") + list.GetName("é"), "upperlower") << "only ASCII letters have a case";

  // SetName appends an absent key even here: six items stand before it, so "aa" lands at 6 instead
  // of near the front.
  list.SetName("aa", "out of order");
  EXPECT_EQ(list.IndexOf("aa"), 6u);
}

TEST(KeyValueList, AssignmentKeepsTheOwnOrderAndTellsOnce) {
  TIntValueStringList source, sorted;
  source.Add("z", 1);
  source.Add("a", 2);
  sorted.Add("old", 3);
  sorted.Sort();
  int updates = 0;
  sorted.OnUpdate = [&] { ++updates; };

  sorted = source;
  EXPECT_EQ(updates, 1);
  EXPECT_EQ(sorted.GetKey(0), "a");
  EXPECT_EQ(sorted.GetName("Z"), 1);
  EXPECT_EQ(sorted.GetName("old"), 0);

  EXPECT_THROW(sorted.AddStrings(source), Exception);
  sorted.SetValue(0, 7);
  EXPECT_EQ(updates, 3) << "a failure ends the update too";
}
