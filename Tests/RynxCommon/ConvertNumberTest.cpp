/*
 * Runs tables of conversions from numbers, booleans, texts and variants into other types, and
 * checks both the status and the value left in the target. A value that does not fit is clamped to
 * a limit or replaced by 0, depending on the source and on how far out it is. The last test covers
 * WriteNumber alone, which prints a double with at most fifteen significant digits.
 */
#include "Convert/Numbers.h"
#include "TestValue.h"

using namespace rynx;

TEST(ConvertNumber, FromWholeNumbers) {
  // A whole number outside the target's range is clamped, as 200 to 127 for dtInt8. For dtBCD the
  // bound is 922337203685477, the whole part of the largest signed 64-bit integer divided by
  // 10,000. Five digits with two after the point bound dtFMTBCD at 999.99, and four digits at
  // 9999, while a precision of 0 sets no bound.
  const TConversion cases[] = {
      {dtInt8, "-1", dtUInt8, csValueOutOfRange, "0"},
      {dtUInt8, "200", dtInt8, csValueOutOfRange, "127"},
      {dtInt32, "-32768", dtInt16, csSuccess, "-32768"},
      {dtInt32, "-40000", dtInt16, csValueOutOfRange, "-32768"},
      {dtInt64, "4294967296", dtUInt32, csValueOutOfRange, "4294967295"},
      {dtUInt64, "18446744073709551615", dtInt64, csValueOutOfRange, "9223372036854775807"},
      {dtUInt64, "9223372036854775807", dtInt64, csSuccess, "9223372036854775807"},
      {dtUInt64, "9223372036854775808", dtUInt8, csValueOutOfRange, "255"},

      {dtInt32, "16777217", dtSingle, csSuccess, "16777216"},
      {dtUInt64, "18446744073709551615", dtFloat, csSuccess, "1.8446744073709552e+19"},

      {dtInt64, "922337203685477", dtBCD, csSuccess, "922337203685477"},
      {dtInt64, "922337203685478", dtBCD, csValueOutOfRange, "922337203685477"},
      {dtInt64, "-922337203685478", dtBCD, csValueOutOfRange, "-922337203685477"},
      {dtUInt64, "18446744073709551615", dtBCD, csValueOutOfRange, "922337203685477"},
      {dtInt16, "-32768", dtBCD, csSuccess, "-32768", 3, 2},

      {dtInt8, "0", dtFMTBCD, csSuccess, "0"},
      {dtUInt64, "18446744073709551615", dtFMTBCD, csSuccess, "18446744073709551615"},
      {dtInt32, "-123456", dtFMTBCD, csValueOutOfRange, "-999.99", 5, 2},
      {dtInt32, "123456", dtFMTBCD, csValueOutOfRange, "9999", 4},
      {dtInt32, "5", dtFMTBCD, csSuccess, "5", 0, 2},

      {dtInt8, "-128", dtBool, csSuccess, "-1"},
      {dtInt8, "0", dtBool, csSuccess, "0"},

      {dtInt8, "-128", dtAStr, csSuccess, "-128", 4},
      {dtInt8, "-128", dtAStr, csValueOverflow, "-12", 3},
      {dtInt32, "7", dtAStr, csValueOverflow, "", 0},
      {dtUInt64, "18446744073709551615", dtWStr, csSuccess, "18446744073709551615", 20},
      {dtInt16, "12345", dtExtAStr, csSuccess, "12345"},
      {dtInt32, "1234567", dtMemo, csStringTruncated, "1234", 4},
      {dtFloat, "1234567", dtMemo, csValueOverflow, "1234", 4},
      {dtInt32, "1234567", dtWideMemo, csSuccess, "1234567"},

      {dtInt32, "16961", dtBytes, csSuccess, std::string("AB\0\0", 4), 4},
      {dtInt32, "16961", dtBytes, csBinaryTruncated, "A", 1},
      {dtUInt16, "16961", dtVarBytes, csSuccess, "AB"},
      {dtUInt16, "16961", dtExtBytes, csSuccess, "AB"},
      {dtUInt16, "16961", dtBlob, csSuccess, "AB"},
      {dtInt8, "-1", dtVariant, csSuccess, "-1"},
  };
  // Lost exactness is no error for floats: 16777217 is 2^24 + 1 and becomes 16777216 with
  // csSuccess. Bytes come lowest first, so 16961, which is 0x4241, reads as AB, and a dtInt32 adds
  // two zero bytes.
  for (const auto& c : cases) Check(c);
}

TEST(ConvertNumber, FromFloats) {
  // Fractions are cut toward zero. Within the reach of a 64-bit integer a value too large is
  // clamped, so 300.5 gives 127 for dtInt8; beyond it, as with 1e19, the target gets 0. A text may
  // lose its fraction as long as the whole part fits: 1234.5 gives 1234 in four characters, while
  // three are an overflow.
  const TConversion cases[] = {
      {dtFloat, "0.5", dtInt32, csFractionTruncated, "0"},
      {dtFloat, "-2.7", dtInt16, csFractionTruncated, "-2"},
      {dtFloat, "300.5", dtInt8, csValueOutOfRange, "127"},
      {dtFloat, "1e19", dtInt8, csValueOutOfRange, "0"},
      {dtFloat, "9223372036854775808", dtInt64, csValueOutOfRange, "0"},
      {dtFloat, "-9223372036854775808", dtInt64, csSuccess, "-9223372036854775808"},
      {dtSingle, "40000", dtUInt16, csSuccess, "40000"},
      {dtFloat, "1.5e19", dtUInt64, csSuccess, "15000000000000000000"},
      {dtFloat, "-0.5", dtUInt64, csValueOutOfRange, "0"},
      {dtFloat, "18446744073709551616", dtUInt64, csValueOutOfRange, "0"},

      {dtFloat, "3.40282e38", dtSingle, csValueOutOfRange, "3.3999999521443642e+38"},
      {dtFloat, "1e-50", dtSingle, csSuccess, "0"},
      {dtFloat, "0.1", dtBool, csSuccess, "-1"},

      {dtFloat, "1.5", dtBCD, csSuccess, "1.5"},
      {dtFloat, "1.5", dtBCD, csInvalidValueScale, "1", 10},
      {dtFloat, "1.23456789", dtBCD, csFractionTruncated, "1.2345"},
      {dtFloat, "-1e15", dtBCD, csValueOutOfRange, "-922337203685477"},
      {dtSingle, "0.1", dtBCD, csSuccess, "0.1"},
      {dtSingle, "0.3", dtBCD, csFractionTruncated, "0.3"},
      {dtFloat, "0.000009", dtBCD, csFractionTruncated, "0"},
      {dtCurrency, "0.000009", dtBCD, csSuccess, "0"},
      {dtCurrency, "0.00001", dtBCD, csFractionTruncated, "0"},

      {dtFloat, "1e70", dtFMTBCD, csValueOutOfRange, "0"},
      {dtFloat, "123.456", dtFMTBCD, csInvalidValueScale, "123.45", 5, 2},

      {dtSingle, "0.1", dtAStr, csSuccess, "0.100000001490116"},
      {dtFloat, "1234.5", dtAStr, csFractionTruncated, "1234", 4},
      {dtFloat, "1234.5", dtAStr, csValueOverflow, "123", 3},
      {dtFloat, "1.5e20", dtAStr, csValueOverflow, "1.5", 3},
      {dtFloat, "1234.5", dtMemo, csFractionTruncated, "1234.", 5},
      {dtFloat, "0.5", dtBytes, csSuccess, std::string("\0\0\0\0\0\0\xE0\x3F", 8)},
      {dtSingle, "0.5", dtVariant, csSuccess, "0.5"},
  };
  // Small remainders may be forgiven on the way to dtBCD, which keeps four decimals. From
  // dtCurrency 0.000009 passes silently and 0.00001 is reported, whereas dtFloat reports 0.000009
  // as well. As a dtSingle, 0.1 is off by about 1.5e-9 and passes; 0.3 is off by about 1.2e-8 and
  // is reported.
  for (const auto& c : cases) Check(c);
}

TEST(ConvertNumber, FromDecimals) {
  // Decimals differ from floats at the edges: -0.5 into an unsigned type only loses its fraction,
  // 0.5 as a boolean is false, and a dtFMTBCD too large for dtBCD is clamped with its decimals, to
  // 922337203685477.5807. The bytes of a dtBCD count ten-thousandths, so 1.5 is 15000, or 0x3A98,
  // lowest byte first.
  const TConversion cases[] = {
      {dtBCD, "12.5", dtInt32, csFractionTruncated, "12"},
      {dtBCD, "-0.5", dtUInt8, csFractionTruncated, "0"},
      {dtBCD, "300.5", dtInt8, csValueOutOfRange, "127"},
      {dtBCD, "-1", dtUInt64, csValueOutOfRange, "0"},
      {dtFMTBCD, "99.9", dtInt8, csFractionTruncated, "99"},
      {dtFMTBCD, "-200", dtUInt8, csValueOutOfRange, "0"},
      {dtFMTBCD, "18446744073709551615", dtUInt64, csSuccess, "18446744073709551615"},
      {dtFMTBCD, "-9223372036854775808", dtInt64, csSuccess, "-9223372036854775808"},
      {dtFMTBCD, "123456789012345678901234567890", dtInt16, csValueOutOfRange, "0"},

      {dtBCD, "1.5", dtFloat, csSuccess, "1.5"},
      {dtFMTBCD, "0.1", dtFloat, csSuccess, "0.1"},
      {dtFMTBCD, "1e39", dtSingle, csValueOutOfRange, "3.3999999521443642e+38"},

      {dtBCD, "-1.2345", dtBCD, csInvalidValueScale, "-1.23", 10, 2},
      {dtBCD, "1.2345", dtBCD, csSuccess, "1.2345"},
      {dtBCD, "0.05", dtFMTBCD, csSuccess, "0.05"},
      {dtBCD, "1.2345", dtFMTBCD, csInvalidValueScale, "1.23", 10, 2},
      {dtFMTBCD, "1.500000", dtBCD, csSuccess, "1.5"},
      {dtFMTBCD, "1.23456", dtBCD, csFractionTruncated, "1.2345"},
      {dtFMTBCD, "1e15", dtBCD, csValueOutOfRange, "922337203685477.5807"},
      {dtFMTBCD, "-123456789012345678901234567890", dtBCD, csValueOutOfRange, "-922337203685477.5808"},
      {dtFMTBCD, "0.0005", dtFMTBCD, csInvalidValueScale, "0", 10, 1},
      {dtFMTBCD, "123000", dtFMTBCD, csSuccess, "123000", 3},

      {dtBCD, "0.5", dtBool, csFractionTruncated, "0"},
      {dtFMTBCD, "-3", dtBool, csSuccess, "-1"},

      {dtBCD, "-0.5", dtAStr, csSuccess, "-0.5"},
      {dtBCD, "3", dtAStr, csSuccess, "3.0000", 10, 0, 4},
      {dtBCD, "123.45", dtAStr, csFractionTruncated, "123.", 4},
      {dtBCD, "123.45", dtAStr, csValueOverflow, "12", 2},
      {dtFMTBCD, "123.450", dtWStr, csSuccess, "123.4500", 10, 0, 4},
      {dtBCD, "1.5", dtBytes, csSuccess, std::string("\x98\x3A\0\0\0\0\0\0", 8)},
      {dtFMTBCD, "1.5", dtVariant, csSuccess, "1.5"},
  };
  // Decimals cut by a given scale are reported as csInvalidValueScale, those that the type itself
  // cannot hold as csFractionTruncated: compare 1.2345 at scale 2 with 1.23456 into four decimals.
  for (const auto& c : cases) Check(c);
}

TEST(ConvertNumber, FromBooleans) {
  // Whether the source holds 1, -1 or -32768, true becomes the number 1, though a conversion into
  // dtBool writes it as -1. One byte is too little for the whole boolean, hence csBinaryTruncated.
  const TConversion cases[] = {
      {dtBool, "1", dtInt8, csSuccess, "1"},          {dtBool, "-1", dtUInt64, csSuccess, "1"},
      {dtBool, "-32768", dtFloat, csSuccess, "1"},    {dtBool, "-1", dtBCD, csSuccess, "1"},
      {dtBool, "0", dtFMTBCD, csSuccess, "0"},        {dtBool, "-1", dtWStr, csSuccess, "1", 1},
      {dtBool, "-1", dtAStr, csValueOverflow, "", 0}, {dtBool, "-1", dtVarBytes, csBinaryTruncated, "\1", 1},
      {dtBool, "-1", dtVariant, csSuccess, "True"},
  };
  for (const auto& c : cases) Check(c);
}

TEST(ConvertNumber, FromTexts) {
  // Whole numbers must not pass through a double: 9007199254740993 is 2^53 + 1, which a double
  // cannot hold. A comma works as decimal point for floats and decimals but not for integers. A
  // zero byte ends the text, so 12 is read from 12\0ab, and an empty text is 0 for dtFMTBCD yet
  // invalid for dtInt32.
  const TConversion cases[] = {
      {dtAStr, "  42 ", dtInt8, csSuccess, "42"},
      {dtAStr, "0x80", dtInt8, csValueOutOfRange, "127"},
      {dtAStr, "1e3", dtInt16, csSuccess, "1000"},
      {dtAStr, "-2.9", dtInt32, csFractionTruncated, "-2"},
      {dtAStr, "300.5", dtInt8, csValueOutOfRange, "127"},
      {dtAStr, "2,5", dtInt32, csInvalidIntegerValue, "0"},
      {dtAStr, "1e19", dtInt32, csValueOutOfRange, "0"},
      {dtAStr, "-9223372036854775808", dtInt64, csSuccess, "-9223372036854775808"},
      {dtAStr, "9223372036854775808", dtInt64, csValueOutOfRange, "0"},
      {dtAStr, "9007199254740993.50", dtInt64, csFractionTruncated, "9007199254740993"},
      {dtAStr, "18446744073709551615", dtUInt64, csSuccess, "18446744073709551615"},
      {dtAStr, "-1", dtUInt64, csValueOutOfRange, "0"},
      {dtAStr, "", dtInt32, csInvalidIntegerValue, "0"},
      {dtAStr, std::string("12\0ab", 5), dtInt32, csSuccess, "12"},

      {dtAStr, "2,5", dtFloat, csSuccess, "2.5"},
      {dtAStr, "1,234.5", dtFloat, csInvalidNumericValue, "0"},
      {dtAStr, "1e400", dtFloat, csInvalidNumericValue, "0"},
      {dtAStr, "-3.5e38", dtSingle, csValueOutOfRange, "-3.3999999521443642e+38"},
      {dtAStr, "abc", dtSingle, csInvalidNumericValue, "0"},

      {dtAStr, "1.23456", dtBCD, csFractionTruncated, "1.2345"},
      {dtAStr, "abc", dtBCD, csInvalidNumericValue, "0"},
      {dtAStr, "12,345", dtFMTBCD, csInvalidValueScale, "12.34", 10, 2},
      {dtAStr, "", dtFMTBCD, csSuccess, "0", 10, 2},
      {dtAStr, std::string(65, '7'), dtFMTBCD, csInvalidNumericValue, "0"},
      // Longer than a TBcd.
      {dtAStr, "0." + std::string(64, '7'), dtFMTBCD, csFractionTruncated, "0." + std::string(63, '7')},
      {dtAStr, "-7," + std::string(70, '7'), dtFMTBCD, csInvalidValueScale, "-7.77", 10, 2},
      {dtAStr, "0." + std::string(70, '0') + "125E72", dtFMTBCD, csSuccess, "12.5"},
      {dtAStr, "125" + std::string(70, '0') + "e-75", dtFMTBCD, csSuccess, "0.00125"},
      {dtAStr, "5." + std::string(70, '0') + "E+2", dtInt32, csSuccess, "500"},
      {dtAStr, "5." + std::string(70, '0') + '1', dtInt32, csFractionTruncated, "5"},
      {dtAStr, "5." + std::string(70, '0') + '1', dtBCD, csFractionTruncated, "5"},
      {dtAStr, std::string(70, '7') + "E-4000000000", dtFMTBCD, csFractionTruncated, "0"},
      {dtAStr, std::string(70, '7') + "E4000000000", dtFMTBCD, csInvalidNumericValue, "0"},

      {dtAStr, " True", dtBool, csSuccess, "-1"},
      {dtAStr, "0.0", dtBool, csSuccess, "0"},
      {dtAStr, "yes", dtBool, csInvalidBooleanValue, "0"},
  };
  // Each row is copied because its source type is replaced to run it for six text types. Long
  // numerals count by value, not by length: 70 zeros after the point, then 125E72, make 12.5. An
  // exponent of -4000000000 exceeds 32 bits and still has to give 0.
  for (TConversion c : cases)
    for (const TDataType source : {dtAStr, dtWStr, dtExtAStr, dtExtWStr, dtMemo, dtWideMemo}) {
      c.Source = source;
      Check(c);
    }
  // The number stands behind 200 blanks, so the reader must not give up on long input.
  Check({dtWStr, std::string(200, ' ') + "42", dtInt32, csSuccess, "42"});
}

TEST(ConvertNumber, FromVariants) {
  // Variants follow rules of their own: 2.5 becomes 2 with plain csSuccess, where a text or float
  // reports the lost fraction. 5000000000 is invalid for dtInt16 but clamped for dtUInt32. The
  // five bytes expected from "text" include a closing zero.
  const TConversion cases[] = {
      {dtVariant, "300", dtInt8, csValueOutOfRange, "127"},
      {dtVariant, "2.5", dtInt32, csSuccess, "2"},
      {dtVariant, "18446744073709551615", dtUInt64, csSuccess, "18446744073709551615"},
      {dtVariant, "abc", dtInt32, csInvalidIntegerValue, "0"},
      {dtVariant, "abc", dtFloat, csInvalidNumericValue, "0"},
      {dtVariant, "1.23456", dtBCD, csFractionTruncated, "1.2345"},
      {dtVariant, "yes", dtBool, csInvalidBooleanValue, "0"},
      {dtVariant, "text", dtWStr, csStringTruncated, "te", 2},
      {dtVariant, "text", dtVarBytes, csSuccess, std::string("text", 5)},
      {dtVariant, "5000000000", dtInt16, csInvalidIntegerValue, "0"},
      {dtVariant, "5000000000", dtUInt32, csValueOutOfRange, "4294967295"},
  };
  for (const auto& c : cases) Check(c);
}

TEST(ConvertNumber, WritesNumbersAsTheSettingsHaveThem) {
  TFormatSettings settings;
  // Replaces the point in the output, also before the zeros that fill 2 up to two decimals.
  settings.DecimalSeparator = ",";
  Check({dtFloat, "-1.5", dtAStr, csSuccess, "-1,5"}, settings);
  Check({dtFloat, "1e20", dtAStr, csSuccess, "1E20"}, settings);
  Check({dtFMTBCD, "2", dtWStr, csSuccess, "2,00", 10, 0, 2}, settings);
}

TEST(Numbers, WriteFifteenDigits) {
  // From 0.0001 up to just below 1E15 the plain form is used, outside that an exponent. Rounding
  // comes first: 999999999999999.9 rounds up to sixteen digits and so becomes 1E15, and 0.1 + 0.2
  // loses its excess and prints 0.3. Neither a negative zero nor a negative NAN keeps its sign.
  const struct {
    double value;
    const char* text;
  } cases[] = {
      {0, "0"},
      {-0.0, "0"},
      {0.1, "0.1"},
      {-12.5, "-12.5"},
      {1200, "1200"},
      {0.0001, "0.0001"},
      {0.00001, "1E-5"},
      {-2.5e-7, "-2.5E-7"},
      {123456789012345, "123456789012345"},
      {1234567890123456, "1.23456789012346E15"},
      {999999999999999.9, "1E15"},
      {1e15, "1E15"},
      {1e20, "1E20"},
      {1.0 / 3, "0.333333333333333"},
      {0.1 + 0.2, "0.3"},
      {2.0 / 3, "0.666666666666667"},
      {1000000000000.0625, "1000000000000.06"},
      {1000000000000.125, "1000000000000.13"},  // half a digit goes up
      {1.7976931348623157e308, "1.79769313486232E308"},
      {5e-324, "4.94065645841247E-324"},
      {INFINITY, "INF"},
      {-INFINITY, "-INF"},
      {-NAN, "NAN"},
  };
  for (const auto& c : cases) {
    TNumberBuffer buffer;
    EXPECT_EQ(WriteNumber(c.value, buffer), c.text);
  }
}
