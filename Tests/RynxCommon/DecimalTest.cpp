/*
 * Checks two decimal formats, packed BCD with up to 64 digits and the binary numeric with a
 * 128-bit magnitude, and the conversions between them. Text is the common ground: a table row is
 * parsed, its precision, scale or status is checked, and the result is written back as text and
 * compared. The conversion tests then carry values from one format to the other and compare text,
 * single fields or raw bytes. The tests share no state, so their order does not matter.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "Base/Bytes.h"
#include "Base/Errors.h"
#include "Data/Bcd.h"
#include "Data/BcdInteger.h"
#include "Data/Numeric.h"
#include "Support/MessageOf.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

// EXPECT rather than ASSERT, because a fatal assertion cannot leave a function that returns a
// value. After a failed parse the caller still gets the value as it stands.
TNumeric Numeric(std::string_view text, int precision = 38, int scale = 0) {
  TNumeric value;
  EXPECT_EQ(NumericParseText(text, precision, scale, value), csSuccess) << text;
  return value;
}

}  // namespace

TEST(Bcd, ReadsTextAndWritesItShortest) {
  // Each precision expected here is even: 123.45 has five digits and comes back with precision 6
  // and scale 3, one zero longer. Leading zeros before the point go, so -007.50 gets precision 4
  // and scale 3. Digits that do not fit into 64 are cut, as the 70 threes show, but the exponent
  // is applied first: 70 zeros and 125E60 still give 0.0000000000125.
  const struct {
    std::string text;
    int precision, scale;
    std::string back;
  } cases[] = {
      {"123.45", 6, 3, "123.45"},
      {"+12", 2, 0, "12"},
      {"12345", 6, 1, "12345"},
      {"-007.50", 4, 3, "-7.5"},
      {".5", 2, 1, "0.5"},
      {"-0.001", 4, 3, "-0.001"},
      {"", 10, 2, "0"},
      {"-", 10, 2, "0"},
      {"000", 10, 2, "0"},
      {"-0.0", 2, 1, "0"},
      {"1.5E3", 4, 0, "1500"},
      {"1.5e-3", 6, 5, "0.0015"},
      {std::string(64, '9'), 64, 0, std::string(64, '9')},
      {"0." + std::string(70, '3'), 64, 63, "0." + std::string(63, '3')},
      {"0." + std::string(70, '0') + "125E60", 14, 13, "0.0000000000125"},
      {"0." + std::string(70, '0') + "125E72", 4, 1, "12.5"},
  };
  for (const auto& c : cases) {
    const auto value = TextToBcd(c.text);
    // A refused text has to end the test here, because the lines below dereference the value.
    ASSERT_TRUE(value) << c.text;
    EXPECT_EQ(value->Precision, c.precision) << c.text;
    EXPECT_EQ(value->Scale(), c.scale) << c.text;
    EXPECT_EQ(BcdToText(*value), c.back);
  }
  // E72 passes above, so the exponent alone is not the limit: 1e64 would need 65 digits. Whole
  // digits beyond 64 are refused, while surplus decimals are cut.
  for (const auto& bad : {"1.2.3"s, "1,5"s, "abc"s, " 1"s, "1 "s, "1e"s, "1e+-5"s, "1e1.5"s, "1e64"s, "1e-64"s,
                          "1e99999999999"s, "--1"s, std::string(65, '1')})
    EXPECT_FALSE(TextToBcd(bad)) << bad;
}

TEST(Bcd, ComparesByValue) {
  const char* ascending[] = {"-100", "-99.99", "-1.5", "-0.25", "0", "0.001", "0.25", "1.5", "2", "10"};
  // Runs the full square of pairs, so each value also meets itself and each pair is tried in both
  // directions. The doubles can supply the expected order because these ten values stay distinct
  // as doubles.
  for (const auto* a : ascending)
    for (const auto* b : ascending)
      EXPECT_TRUE(CompareBcd(*TextToBcd(a), *TextToBcd(b)) == (std::stod(a) <=> std::stod(b))) << a << ' ' << b;
  EXPECT_TRUE(CompareBcd(*TextToBcd("1.50000"), *TextToBcd("1.5")) == 0);
  EXPECT_TRUE(CompareBcd(*TextToBcd("-0.0"), *TextToBcd("0")) == 0);
}

TEST(Bcd, RescalesWithoutRounding) {
  // The flag turns false when digits are lost at either end, yet the result is still written:
  // 123.45 at precision 4 and scale 2 keeps 23.45. Decimals are cut towards zero, so -9.99 becomes
  // -9.
  const struct {
    const char* text;
    int precision, scale;
    bool complete;
    const char* result;
  } cases[] = {{"123.45", 5, 1, false, "123.4"}, {"123.45", 6, 3, true, "123.45"}, {"-9.99", 4, 0, false, "-9"},
               {"123.45", 4, 2, false, "23.45"}, {"7", 30, 20, true, "7"},         {"0.5", 3, 3, true, "0.5"}};
  for (const auto& c : cases) {
    TBcd value;
    EXPECT_EQ(BcdRescale(*TextToBcd(c.text), value, c.precision, c.scale), c.complete) << c.text;
    EXPECT_EQ(BcdToText(value), c.result);
    EXPECT_EQ(value.Precision, c.precision);
    EXPECT_EQ(value.Scale(), c.scale);
  }
  // A precision above 64 is refused before the target is written; the 8 of kZeroBcd serves as the
  // mark.
  TBcd untouched = kZeroBcd;
  EXPECT_FALSE(BcdRescale(*TextToBcd("1"), untouched, 65, 0));
  EXPECT_EQ(untouched.Precision, 8);

  const TBcd value = *TextToBcd("1020.30");
  // The span runs from the first to the last digit that is not zero: 1, 0, 2, 0, 3 in 1020.30. The
  // final zero counts neither here nor among the decimals.
  EXPECT_EQ(BcdDigitSpan(value), 5);
  EXPECT_EQ(BcdFractionDigits(value), 1);
  EXPECT_FALSE(BcdIsWhole(value));
  EXPECT_EQ(BcdDigitSpan(*TextToBcd("1000")), 1);
  EXPECT_TRUE(BcdIsWhole(*TextToBcd("5.00")));
}

// As an application may hand them over in a binary buffer.
TEST(Bcd, SurvivesAnyBytes) {
  const std::string bytes(sizeof(TBcd), '\xFF');
  auto value = kelvorn::Load<TBcd>(bytes.data());
  EXPECT_THROW(BcdToText(value), kelvorn::Exception);
  // The results are dropped, since all that matters is that these calls return without throwing on
  // a precision byte of 255.
  BcdDigitSpan(value), BcdFractionDigits(value), BcdMagnitude(value), CompareBcd(value, kZeroBcd);
  TBcd copy;
  BcdRescale(value, copy, 64, 2);
  // With precision and scale now valid, only the digits are left to be refused.
  value.Precision = 64, value.SignSpecialPlaces = 0;
  EXPECT_THROW(BcdToText(value), kelvorn::Exception);  // nibbles above 9
}

TEST(Numeric, ReadsText) {
  // Surplus decimals are cut with a warning status, but whole digits that do not fit are an error:
  // 5 at precision 1 and scale 2 would need the three digits 500. A negative scale counts in
  // powers of ten, so 12000 at scale -3 takes two digits. The largest magnitude is 2^128 - 1.
  // Leading blanks pass and trailing ones do not, and a wrong character is noticed even behind
  // decimals that are cut, as in 1.239x.
  const struct {
    const char* text;
    int precision, scale;
    TConvertStatus status;
    const char* result;
  } cases[] = {
      {"123.45", 10, 2, csSuccess, "123.45"},
      {"  -007.50", 10, 3, csSuccess, "-7.500"},
      {".5", 5, 1, csSuccess, "0.5"},
      {"0,05", 2, 2, csSuccess, "0.05"},
      {"", 10, 2, csSuccess, "0.00"},
      {"-0", 10, 0, csSuccess, "0"},
      {"99999999999999999999999999999999999999", 38, 0, csSuccess, "99999999999999999999999999999999999999"},
      {"-1234567890123456789.0123456789012345678", 38, 19, csSuccess, "-1234567890123456789.0123456789012345678"},
      {"10000000000000000000000000000", 38, 0, csSuccess, "10000000000000000000000000000"},
      {"340282366920938463463374607431768211455", 39, 0, csSuccess, "340282366920938463463374607431768211455"},
      {"1.239", 38, 2, csFractionTruncated, "1.23"},
      {"123.456", 5, 2, csFractionTruncated, "123.45"},
      {"12000", 2, -3, csSuccess, "12000"},
      {"-12345.6", 2, -3, csFractionTruncated, "-12000"},
      {"12345", 3, 0, csValueOutOfRange, "untouched"},
      {"12345", 1, -3, csValueOutOfRange, "untouched"},
      {"5", 1, 2, csValueOutOfRange, "untouched"},
      {"340282366920938463463374607431768211456", 39, 0, csValueOutOfRange, "untouched"},
      {"5.", 10, 2, csInvalidNumericValue, "untouched"},
      {"1.2.3", 10, 2, csInvalidNumericValue, "untouched"},
      {"1.5 ", 10, 2, csInvalidNumericValue, "untouched"},
      {"1.239x", 10, 2, csInvalidNumericValue, "untouched"},
      {"1E5", 10, 2, csInvalidNumericValue, "untouched"},
  };
  for (const auto& c : cases) {
    TNumeric value;
    // 77 is a precision no row asks for, so finding it afterwards proves that a failed parse wrote
    // nothing.
    value.Precision = 77;
    EXPECT_EQ(NumericParseText(c.text, c.precision, c.scale, value), c.status) << c.text;
    EXPECT_EQ(value.Precision == 77 ? "untouched" : NumericToString(value), c.result) << c.text;
  }
}

TEST(Numeric, IsLaidOutLikeTheStructureOfODBC) {
  const TNumeric value = Numeric("-123.45", 5, 2);
  // Precision, scale and sign come first, with 0 for a negative sign, then 16 bytes of magnitude,
  // lowest byte first: 12345 is 0x3039. The remaining zeros are compared too.
  const uint8_t expected[19] = {5, 2, 0, 0x39, 0x30};
  EXPECT_EQ(std::memcmp(&value, expected, sizeof expected), 0);

  TNumeric thousands = Numeric("12", 2, 0);
  thousands.Scale = -3;
  EXPECT_EQ(NumericToString(thousands), "12000");
}

TEST(Numeric, BecomesBcd) {
  const struct {
    const char* text;
    int scale;
    const char* result;
  } cases[] = {{"12345", 2, "123.45"},
               {"-5", 4, "-0.0005"},
               {"0", 3, "0"},
               {"99999999999999999999999999999999999999", 38, "0.99999999999999999999999999999999999999"}};
  for (const auto& c : cases) {
    // Parsed as a whole number first, so that the scale set below only moves the point: 12345 with
    // scale 2 reads 123.45. All digits must survive although the precision claims two.
    TNumeric value = Numeric(c.text);
    value.Precision = 2;  // programs often leave a wrong one
    value.Scale = static_cast<int8_t>(c.scale);
    EXPECT_EQ(BcdToText(NumericToBcd(value)), c.result);
  }
  // A fitting precision is kept as it is, odd or not, unlike the 6 that TextToBcd gives for the
  // same number.
  const TBcd kept = NumericToBcd(Numeric("123.45", 5, 2));
  EXPECT_EQ(std::pair(kept.Precision, kept.SignSpecialPlaces), std::pair(uint8_t{5}, uint8_t{2}));
  TNumeric huge = Numeric("1");
  huge.Scale = -100;
  EXPECT_THROW(NumericToBcd(huge), kelvorn::Exception);
}

TEST(Bcd, BecomesAnIntegerOfAnySize) {
  const std::string digits = "1234567890123456789012345678901234567890123456789012345678901234";
  EXPECT_EQ(BcdToBigInteger(*TextToBcd(digits)).ToString(), digits);
  // 0x81 is the sign bit plus a scale of 1, so this is -1234.5. The integer takes the bare digits,
  // without sign or point.
  EXPECT_EQ(BcdToBigInteger(TBcd{5, 0x81, {0x12, 0x34, 0x50}}).ToString(), "12345");
  EXPECT_TRUE(BcdToBigInteger(TBcd{}).IsZero());
}

TEST(Numeric, ComesFromBcd) {
  const TNumeric value = BcdToNumeric(TBcd{5, 0x81, {0x12, 0x34, 0x50}});
  EXPECT_EQ(std::tuple(value.Precision, value.Scale, value.Sign), std::tuple(5, 1, 0));
  EXPECT_TRUE(value.Magnitude() == 12345);
  const std::string nines(38, '9');
  EXPECT_EQ(BcdToText(NumericToBcd(BcdToNumeric(*TextToBcd(nines)))), nines);
  // Comparing bytes also covers precision, scale and sign, which equal text would not prove.
  const TNumeric fraction = Numeric("0." + nines, 38, 38), back = BcdToNumeric(NumericToBcd(fraction));
  EXPECT_EQ(std::memcmp(&back, &fraction, sizeof back), 0);
  // Forty nines fit into BCD but exceed 2^128 - 1, which has 39 digits.
  EXPECT_EQ(MessageOf([&] { BcdToNumeric(*TextToBcd(nines + "99")); }), "Numeric overflow");
  // A zero marked negative, with precision 5 and scale 3, turns into the plain zero of precision 8
  // and scale 2 without a sign bit.
  const TBcd zero = NumericToBcd(TNumeric{5, 3, 0});
  EXPECT_EQ(std::pair(zero.Precision, zero.SignSpecialPlaces), std::pair(uint8_t{8}, uint8_t{2}));
}
