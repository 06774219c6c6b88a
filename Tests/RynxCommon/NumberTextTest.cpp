#include "Data/NumberText.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

using namespace rynx;

TEST(NumberText, ReadsIntegers) {
  const struct {
    const char* text;
    std::optional<int64_t> asSigned;
    std::optional<uint64_t> asUnsigned;
  } cases[] = {
      {"42", 42, 42},
      {"+7", 7, 7},
      {"-0", 0, 0},
      {"-5", -5, {}},
      {"0x1F", 31, 31},
      {"$FFFFFFFFFFFFFFFF", -1, UINT64_MAX},
      {"-x10", -16, {}},
      {"9223372036854775807", INT64_MAX, INT64_MAX},
      {"9223372036854775808", {}, 9223372036854775808u},
      {"-9223372036854775808", INT64_MIN, {}},
      {"18446744073709551615", {}, UINT64_MAX},
      {"18446744073709551616", {}, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(TextToInt64(c.text), c.asSigned) << c.text;
    EXPECT_EQ(TextToUInt64(c.text), c.asUnsigned) << c.text;
  }
  for (const char* bad : {"", "-", "+-1", "--1", "1.5", "12a", " 1", "1 ", "0x", "$12345678123456781"})
    EXPECT_FALSE(TextToInt64(bad) || TextToUInt64(bad)) << bad;
  EXPECT_EQ(StringToUInt64("  0x1F"), 31u);
  EXPECT_EQ(MessageOf([] { StringToUInt64(" -5"); }), "'' -5'' is not a valid integer value");
}

TEST(NumberText, ReadsDoubles) {
  const std::string zeros(400, '0');
  const struct {
    std::string text;
    double value;
  } cases[] = {{"0.1", 0.1},
               {"-1.5E3", -1500},
               {"+.5", 0.5},
               {"5.", 5},
               {"1.e2", 100},
               {".", 0},
               {"e", 0},
               {"1e", 1},
               {"1e-400", 0},
               {"-2e-99999999999999999999", 0},
               {"0." + zeros + "1", 0},
               {"0." + zeros + "1e401", 1},
               {"1" + zeros + "e-400", 1},
               {"0e999", 0}};
  for (const auto& c : cases) EXPECT_EQ(TextToDouble(c.text), c.value) << c.text;
  for (const auto& bad :
       {std::string(""), std::string("-"), std::string("inf"), std::string("nan"), std::string("0x10"),
        std::string("1,5"), std::string("1.2.3"), std::string("1e5x"), std::string("1e400"),
        std::string("1e9223372036854775807"), std::string("1e99999999999999999999"), "1" + zeros, std::string("1 ")})
    EXPECT_FALSE(TextToDouble(bad)) << bad;
  EXPECT_EQ(TextToBool("0.0"), false);
  EXPECT_EQ(TextToBool("tRUE"), true);
  EXPECT_FALSE(TextToBool("yes"));
}
