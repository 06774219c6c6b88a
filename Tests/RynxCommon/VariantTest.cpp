/*
 * Checks the conversions of Variant between numbers, decimals, text, dates and times. Each
 * conversion returns an optional, which stays without a value when the content has no counterpart
 * in the wanted type or lies outside its range. Most checks are tables that run one value through
 * several conversions.
 */
#include "Data/Variant.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace rynx;

// A string literal is a pointer, which C++ would rather turn into bool than into std::string, so
// text needs a constructor that wins over the one for bool.
TEST(Variant, TellsEmptyNullAndEmptyTextApart) {
  EXPECT_TRUE(Variant().IsEmpty() && !Variant().IsNull());
  EXPECT_TRUE(Variant(TNull{}).IsNull() && !Variant(TNull{}).IsEmpty());
  EXPECT_TRUE(!Variant("").IsNull() && !Variant("").IsEmpty());
  EXPECT_TRUE(Variant("text").Is<std::string>());  // and no boolean
}

// Halves go to the even neighbour: 2.5 gives 2 and 3.5 gives 4, while 2.50000001 is past the half
// and gives 3. The range is checked after rounding: 18446744073709551615.5 rounds up to 2^64 and
// fails, but -0.4 becomes 0 and fits even the unsigned type. True is -1, hence all bits set when
// unsigned. Dates count days from 1899-12-30, so 1899-12-28 is -2.
TEST(Variant, ConvertsToIntegers) {
  const struct {
    Variant value;
    std::optional<int64_t> asSigned;
    std::optional<uint64_t> asUnsigned;
  } cases[] = {
      {{}, 0, 0},
      {true, -1, UINT64_MAX},
      {-1, -1, {}},
      {UINT64_MAX, {}, UINT64_MAX},
      {2.5, 2, 2},
      {3.5, 4, 4},
      {1e19, {}, 10000000000000000000u},
      {std::nan(""), {}, {}},
      {TCurrency{-25000}, -2, {}},
      {*TextToBcd("2.5"), 2, 2},
      {*TextToBcd("2.50000001"), 3, 3},
      {*TextToBcd("-9223372036854775808.4"), INT64_MIN, {}},
      {*TextToBcd("-0.4"), 0, 0},
      {*TextToBcd("18446744073709551615.5"), {}, {}},
      {" 42 ", 42, 42},
      {u"18446744073709551615", {}, UINT64_MAX},
      {"abc", {}, {}},
      {TNull{}, {}, {}},
      {TODBCDate{2024, 1, 1}, 45292, 45292},
      {TSQLTimeStamp{1899, 12, 28, 6, 0, 0, 0}, -2, {}},
      {u"true", -1, UINT64_MAX},
  };
  for (const auto& c : cases) {
    const size_t row = &c - cases;
    EXPECT_EQ(c.value.ToInt64(), c.asSigned) << row;
    EXPECT_EQ(c.value.ToUInt64(), c.asUnsigned) << row;
  }
}

TEST(Variant, ConvertsToTextAndBack) {
  const struct {
    Variant value;
    const char* text;
    // NAN stands for a value that has no number. It needs a branch of its own below, because NaN
    // is not equal even to itself.
    double number;
  } cases[] = {
      {-5, "-5", -5},
      {0.1, "0.1", 0.1},
      {1.0 / 3, "0.3333333333333333", 1.0 / 3},
      {1e20, "1e+20", 1e20},
      {123456789012345.0, "123456789012345", 123456789012345.0},
      {TCurrency{-5000}, "-0.5", -0.5},
      {TCurrency{INT64_MIN}, "-922337203685477.5808", -922337203685477.5808},
      {*TextToBcd("1234.50"), "1234.5", 1234.5},
      {TDateTime{0.5}, "1899-12-30 12:00:00", 0.5},
      {u"é€😀", "é€😀", NAN},
      {TODBCDate{0, 0, 0}, "0000-00-00", NAN},
      {TODBCTime{838, 59, 59}, "838:59:59", NAN},
      {TSQLTimeStamp{2024, 3, 7, 14, 5, 9, 5'000'000}, "2024-03-07 14:05:09.005", 45358 + 50709.005 / 86400},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.value.ToText(), c.text);
    if (std::isnan(c.number))
      EXPECT_FALSE(c.value.ToDouble()) << c.text;
    else
      EXPECT_EQ(c.value.ToDouble(), c.number) << c.text;
  }
  EXPECT_EQ(Variant("1.5").ToDouble(), 1.5);
  EXPECT_EQ(Variant("0.0").ToBool(), false);
  EXPECT_EQ(Variant(u"true").ToBool(), true);
  // The decimal comes from the short text of the double, not from its exact binary value, which is
  // slightly more than 0.1.
  EXPECT_EQ(BcdToText(*Variant(0.1).ToBcd()), "0.1");
  EXPECT_FALSE(Variant(INFINITY).ToText());
  EXPECT_FALSE(Variant(std::vector<Variant>{1, "2"}).ToText());
}

TEST(Variant, ConvertsToTimeStamps) {
  const TSQLTimeStamp expected{2024, 3, 7, 14, 5, 9, 5'000'000};
  // The last form has an offset of two hours, but the clock time comes out unshifted: the offset
  // is dropped.
  for (const Variant& value :
       {Variant(expected), Variant("2024-03-07 14:05:09.005"), Variant(u"2024-03-07 14:05:09.005"),
        Variant(TDateTime::OfMSecs(MSecsOfTimeStamp(expected))), Variant(TSQLTimeStampOffset{expected, 2, 0})})
    EXPECT_TRUE(value.ToSQLTimeStamp() == expected);
  EXPECT_TRUE(Variant(TODBCDate{0, 0, 0}).ToSQLTimeStamp() == TSQLTimeStamp{});
  // 700000 days before 1899-12-30 lies before the year 1, which a time stamp cannot hold.
  for (const Variant& value : {Variant(TNull{}), Variant("soon"), Variant(-700000.0)})
    EXPECT_FALSE(value.ToSQLTimeStamp());
}
