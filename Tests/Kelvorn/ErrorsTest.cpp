/*
 * Checks how errors carry a code and a text, how an aggregate joins several of them, and how
 * Format fills in the placeholders on which such texts depend.
 */
#include "Base/Errors.h"

#include <gtest/gtest.h>

using namespace kelvorn;

TEST(Errors, CarryCodeAndText) {
  // An error made from words alone counts as internal; one made from a code alone keeps its
  // placeholders unfilled.
  EXPECT_EQ(EKvError("own words").ErrorCode(), seInternalError);
  EXPECT_EQ(EKvError(seInvalidInputArg).Message(), "Invalid input argument: %s");
  const auto filled = EKvError::Filled(seInvalidObjectClass, "TKvKey", std::string("TKvOId"));
  EXPECT_EQ(filled.Message(), "Invalid object class: TKvKey expected instead of TKvOId");
  EXPECT_EQ(filled.ErrorCode(), seInvalidObjectClass);
  EXPECT_STREQ(ErrorText(seTimeoutWithoutReceivingMessage),
               "Timeout elapsed without receiving an access token from OAUTH2 server");
}

TEST(Errors, KeepTheirClassInsideAnAggregate) {
  using std::make_exception_ptr;
  const AggregateException all({make_exception_ptr(Exception()), make_exception_ptr(InvalidDataException("A")),
                                make_exception_ptr(ArgumentException()), make_exception_ptr(JSONException("B"))});
  // Exceptions without a text are left out of the joined message but keep their place in the list,
  // so "A" is still at index 1.
  EXPECT_EQ(all.Message(), "A\r\n\r\nB");
  EXPECT_THROW(std::rethrow_exception(all.Exceptions()[1]), InvalidDataException);
}

TEST(Format, FillsPlaceholders) {
  // A precision is a minimum of digits: %.2d makes 05 of 5 but leaves 123 alone. A placeholder
  // without an argument stays as it is.
  const struct {
    std::string made, expected;
  } cases[] = {
      {Format("%s has %d of %d", "x", -5, 18446744073709551615ull), "x has -5 of 18446744073709551615"},
      {Format("%.2d.%.2d %X", 5, 123, 0xBEEF), "05.123 BEEF"},
      {Format("100%% %s %s", "one"), "100% one %s"},
      {Format("%d", INT64_MIN), "-9223372036854775808"},
      {Format("tail %"), "tail %"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.made, c.expected);
}
