/*
 * Checks how field values move between a row and a variant, and how two stored values are ordered.
 * A row holds each value as an optional string, with std::nullopt for NULL; GetFieldAsVariant
 * turns it into a typed value, and PutFieldAsVariant converts back according to the field's type,
 * scale and length. CompareValues works on the stored strings directly and has to agree with their
 * meaning, not their spelling. SortKey must never contradict it.
 */
#include "Data/FieldValue.h"

#include <gtest/gtest.h>

#include "Base/Errors.h"
#include "Data/Blob.h"
#include "Data/Compare.h"
#include "Support/MessageOf.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

// Scale comes before length, so a length alone needs a 0 in front of it.
TFieldDesc Field(TDataType type, uint16_t scale = 0, uint32_t length = 0) {
  TFieldDesc field;
  field.DataType = type;
  field.Scale = scale;
  field.Length = length;
  return field;
}

}  // namespace

// Whatever a variant does with a value, it goes back into a row as it was.
TEST(FieldValue, BecomesAVariantAndComesBack) {
  const std::string digits(65, '7');
  // What the target type cannot hold stays text: zero dates, 838:59:59 with its hours past 23, or
  // a time with a fraction. The scale of the field brings back zeros that the number has lost, as
  // in -12.50 from -12.5. A TCurrency counts ten-thousandths, so -12345 is -1.2345.
  const struct {
    TFieldDesc field;
    std::optional<std::string> value;
    Variant variant;
  } cases[] = {
      {Field(dtInt32), std::nullopt, TNull{}},
      {Field(dtInt8), "-128", -128},
      {Field(dtInt64), "-9223372036854775808", INT64_MIN},
      {Field(dtUInt64), "9223372036854775808", uint64_t{1} << 63},
      {Field(dtFloat), "0.1", 0.1},
      {Field(dtDecimal, 2), "-12.50", *TextToBcd("-12.5")},
      {Field(dtDecimal), "5", *TextToBcd("5")},
      {Field(dtAStr), digits + ".5", digits + ".5"},  // decimals that no number type holds
      {Field(dtODBCDate), "2024-02-29", TODBCDate{2024, 2, 29}},
      {Field(dtODBCDate), "0000-00-00", "0000-00-00"},
      {Field(dtODBCTime), "23:59:59", TODBCTime{23, 59, 59}},
      {Field(dtODBCTime), "838:59:59", "838:59:59"},
      {Field(dtODBCTime, 3), "-01:00:00.500", "-01:00:00.500"},
      {Field(dtODBCTime, 3), "01:00:00.500", "01:00:00.500"},
      {Field(dtSQLTimeStamp), "2024-02-29 07:05:09", TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 0}},
      {Field(dtSQLTimeStamp, 6), "2024-02-29 07:05:09.500000", TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 500'000'000}},
      {Field(dtSQLTimeStamp), "2024-00-00 00:00:00", "2024-00-00 00:00:00"},
      {Field(dtSQLTimeStampOffset), "2024-02-29 07:05:09 -00:30",
       TSQLTimeStampOffset{{2024, 2, 29, 7, 5, 9, 0}, 0, -30}},
      {Field(dtBool), "1", true},
      {Field(dtBCD), "-1.2345", TCurrency{-12345}},
      {Field(dtAStr), "", ""},
      {Field(dtWStr), "é😀", "é😀"},
      {Field(dtVarBytes), "\0\xFF\0"s, kelvorn::TBytes{0, 255, 0}},
      {Field(dtBlob), "", kelvorn::TBytes{}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value.value_or("NULL"));
    const Variant variant = GetFieldAsVariant(c.field, c.value);
    // Text alone would not show a number that was left as a string, so the kind of value held is
    // compared as well.
    EXPECT_EQ(variant.Value().index(), c.variant.Value().index());
    EXPECT_EQ(variant.ToText(), c.variant.ToText());
    EXPECT_EQ(PutFieldAsVariant(c.field, variant), c.value);
  }
}

TEST(FieldValue, LosesNoDigitOfTheLongestDecimals) {
  // 35 and 30 digits make 65, one more than BCD can hold. Reading keeps them as text, and writing
  // at scale 30 is refused. At scale 1 the number shrinks to 36 digits, and its .777 is rounded up
  // to .8.
  const std::string digits = std::string(35, '1') + '.' + std::string(30, '7');
  EXPECT_EQ(GetFieldAsVariant(Field(dtFMTBCD, 30), std::optional(digits)).ToText(), digits);
  EXPECT_EQ(MessageOf([&] { PutFieldAsVariant(Field(dtFMTBCD, 30), digits); }), "Value is out of range: " + digits);
  EXPECT_EQ(PutFieldAsVariant(Field(dtFMTBCD, 1), digits), std::string(35, '1') + ".8");
}

TEST(FieldValue, IsWrittenAsTheServerWritesIt) {
  const auto wide = std::make_shared<TBlob>(true);
  // Two UTF-16 units, low byte first, that form one emoji. The s suffix is needed because the
  // literal contains a zero byte.
  wide->Write(0, kelvorn::AsBytes("\x3D\xD8\x00\xDE"s));
  // Surplus decimals are rounded, with halves going away from zero: -1.235 gives -1.24 and -99.995
  // gives -100.00. A result of zero loses its minus. The length of a dtWStr counts characters, so
  // é and an emoji fill two places although the emoji takes two UTF-16 units; dtExtVarBytes keeps
  // both bytes in spite of its length of 1. A TDateTime counts days from 1899-12-30, which makes
  // 2.5 noon on the first of January 1900.
  const struct {
    TFieldDesc field;
    Variant variant;
    std::string value;
  } cases[] = {
      {Field(dtInt8), true, "1"},
      {Field(dtInt16), " 123", "123"},
      {Field(dtInt32), 1.7, "2"},
      {Field(dtInt64), "5000000000", "5000000000"},
      {Field(dtBool), "false", "0"},
      {Field(dtFloat, 2), -1.235, "-1.24"},
      {Field(dtSingle), 1.0 / 3, "0.33333334"},
      {Field(dtBCD), "1.23456", "1.2346"},
      {Field(dtDecimal), "1.239", "1.239"},
      {Field(dtDecimal, 2), "-99.995", "-100.00"},
      {Field(dtDecimal, 2), "-0.004", "0.00"},
      {Field(dtDecimal, 0, 5), 9.5, "10"},
      {Field(dtWStr, 0, 2), "é😀x", "é😀"},
      {Field(dtExtVarBytes, 0, 1), kelvorn::TBytes{'a', 'b'}, "ab"},
      {Field(dtDate), TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 0}, "2024-02-29"},
      {Field(dtTime), "2024-02-29 07:05:09.25", "07:05:09.250"},
      {Field(dtDateTime), TDateTime{2.5}, "1900-01-01 12:00:00"},
      {Field(dtDecimal, 2), 5, "5.00"},
      {Field(dtDecimal, 2), 1e20, "100000000000000000000.00"},
      {Field(dtAStr), u"é😀", "é😀"},
      {Field(dtMemo), wide, "😀"},
      {Field(dtODBCTime), TODBCTime{838, 59, 59}, "838:59:59"},
      {Field(dtODBCDate), TODBCDate{0, 0, 0}, "0000-00-00"},
      {Field(dtSQLTimeStamp, 3), TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 0}, "2024-02-29 07:05:09.000"},
      {Field(dtSQLTimeStamp), TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 999'000'000}, "2024-02-29 07:05:09.999"},
  };
  for (const auto& c : cases) EXPECT_EQ(PutFieldAsVariant(c.field, c.variant), c.value);
  EXPECT_EQ(PutFieldAsVariant(Field(dtAStr), Variant()), std::nullopt);
  // The last argument turns off rounding to the scale of the field; without it, 1.235 would lose
  // its third decimal.
  EXPECT_EQ(PutFieldAsVariant(Field(dtFloat, 2), 1.235, true), "1.235");
  EXPECT_EQ(GetFieldAsVariant(Field(dtGuid), {"", 0}).ToText(), "{00000000-0000-0000-0000-000000000000}");
}

TEST(FieldValue, IsRefusedWhereItHasNoPlace) {
  // Limits are tried one step beyond: 32768 for dtInt16, 256 for dtUInt8, five bytes for a length
  // of four. The two decimal messages differ because 1e40 has 41 digits, which BCD can hold but
  // the 128-bit numeric cannot, while 1e100 exceeds both. At four decimals 1e15 would need 1e19,
  // more than a signed 64-bit number holds.
  const struct {
    TFieldDesc field;
    Variant variant;
    const char* error;
  } cases[] = {
      {Field(dtAStr), std::vector<Variant>{1}, "Cannot convert type"},
      {Field(dtObject), 1, "Cannot convert type"},
      {Field(dtInt16), TODBCDate{2024, 1, 31}, "Cannot convert type"},
      {Field(dtInt32), "abc", "abc is an invalid integer value"},
      {Field(dtInt16), 32768, "Value is out of range: 32768"},
      {Field(dtUInt8), 256, "Value is out of range: 256"},
      {Field(dtUInt64), -1, "Value is out of range: -1"},
      {Field(dtBool), "maybe", "maybe is an invalid boolean value"},
      {Field(dtSingle), 1e100, "Value is out of range: 1e+100"},
      {Field(dtDecimal), "hello", "hello is an invalid numeric value"},
      {Field(dtDecimal), 1e100, "Value is out of range: 1e+100"},
      {Field(dtDecimal), 1e40, "Numeric overflow"},
      {Field(dtBCD), 1e15, "Value is out of range: 1e+15"},
      {Field(dtODBCDate), "soon", "soon is an invalid date or time value"},
      {Field(dtBytes, 0, 4), kelvorn::TBytes(5), "Invalid data size"},
      {Field(dtVarBytes), "text", "Invalid VType"},
  };
  for (const auto& c : cases) EXPECT_EQ(MessageOf([&] { PutFieldAsVariant(c.field, c.variant); }), c.error);
  EXPECT_EQ(MessageOf([] { GetFieldAsVariant(Field(dtArray), {"", 0}); }), "Cannot convert type 37");
}

TEST(FieldValue, KeepsItsTypeInAVariantField) {
  const TFieldDesc field = Field(dtVariant);
  // Different types in rising order: 9, 9.5 and 10.0 have to be compared as numbers although one
  // is an integer, one BCD and one a double.
  const Variant ascending[] = {false, 9, *TextToBcd("9.5"), 10.0, "text"};
  // Starts as NULL, so the first round also shows that NULL sorts before false.
  std::optional<std::string> previous;
  for (const Variant& value : ascending) {
    const auto stored = PutFieldAsVariant(field, value);
    // The stored string has to carry the type with it, since the field itself says only dtVariant.
    EXPECT_EQ(GetFieldAsVariant(field, stored).Value().index(), value.Value().index());
    EXPECT_TRUE(CompareValues(dtVariant, previous, dtVariant, stored, {}) < 0) << *value.ToText();
    previous = stored;
  }
}

TEST(FieldValue, IsComparedByItsMeaning) {
  const std::string nines(30, '9'), longest(64, '9');
  // Numbers are compared exactly, even beyond 64 digits and between signed and unsigned. Offsets
  // are taken into account: 01:00 at +02:00 is 23:00 of the day before at +00:00. dtDateTime
  // rounds to milliseconds, so 0.9997 and 1.0002 seconds are both 1.000. Any nonzero dtBool is
  // true. The first part of a binary GUID is read low byte first, so 02 00 is 2 and less than 00
  // 01, which is 256. Trailing zeros count in dtVarBytes but not in dtBytes.
  const struct {
    TDataType typeA;
    std::optional<std::string> a;
    const char* order;
    TDataType typeB;
    std::optional<std::string> b;
  } cases[] = {
      {dtInt32, std::nullopt, "=", dtInt32, std::nullopt},
      {dtInt32, std::nullopt, "<", dtInt32, "-5"},
      {dtAStr, std::nullopt, "<", dtAStr, ""},
      {dtInt32, "-10", "<", dtInt32, "9"},
      {dtInt32, "10", ">", dtInt32, "9"},
      {dtInt64, "9223372036854775807", "<", dtUInt64, "9223372036854775808"},
      {dtDecimal, "1.50", "=", dtFloat, "1.5"},
      {dtDecimal, nines + "1", "<", dtDecimal, nines + "2"},
      {dtDecimal, longest + "1", "<", dtDecimal, longest + "2"},
      {dtDecimal, "-1." + longest + "1", ">", dtDecimal, "-1." + longest + "2"},
      {dtDecimal, longest, "<", dtDecimal, '1' + std::string(64, '0')},
      {dtDecimal, '1' + std::string(64, '0'), "=", dtFloat, "1e64"},
      {dtDecimal, "-0.00", "=", dtInt32, "0"},
      {dtFloat, "1e300", ">", dtInt64, "9223372036854775807"},
      {dtAStr, "10", ">", dtInt32, "9"},  // a text counts as the other type
      {dtInt32, "5", "=", dtAStr, "5.0"},
      {dtAStr, "ten", ">", dtInt32, "9"},
      {dtAStr, "10", "<", dtAStr, "9"},
      {dtODBCDate, "2024-01-05", ">", dtODBCDate, "1999-12-31"},
      {dtODBCDate, "0000-00-00", "<", dtODBCDate, "0001-01-01"},
      {dtODBCDate, "2024-01-05", "=", dtSQLTimeStamp, "2024-01-05 00:00:00.000"},
      {dtODBCDate, "2024-01-05", "<", dtSQLTimeStamp, "2024-01-05 00:00:00.000001"},
      {dtODBCTime, "100:00:00", ">", dtODBCTime, "25:10:00"},
      {dtODBCTime, "-100:00:00", "<", dtODBCTime, "-25:10:00"},
      {dtDateTime, "2024-01-05 10:00:00.9997", "=", dtDateTime, "2024-01-05 10:00:01.0002"},
      {dtDateTime, "2024-01-05 10:00:00.001", "<", dtDateTime, "2024-01-05 10:00:00.003"},
      {dtFloat, "2.5", "=", dtDateTime, "1900-01-01 12:00:00"},
      {dtSQLTimeStampOffset, "2024-03-01 01:00:00 +02:00", "=", dtSQLTimeStampOffset, "2024-02-29 23:00:00 +00:00"},
      {dtSQLTimeStampOffset, "2024-03-01 10:00:00 +02:00", "<", dtSQLTimeStampOffset, "2024-03-01 09:00:00 -00:30"},
      {dtBool, "1", "=", dtBool, "2"},
      {dtBool, "0", "<", dtBool, "-1"},
      {dtAStr, "{0000000a-0000-0000-0000-000000000000}", "=", dtGuid, "{0000000A-0000-0000-0000-000000000000}"},
      {dtODBCGuid, "\2\0"s + std::string(14, 0), "<", dtODBCGuid, "\0\1"s + std::string(14, 0)},
      {dtBytes, "\1\2\0\0"s, "=", dtBytes, "\1\2"},
      {dtBytes, "\1\2\0\5"s, ">", dtBytes, "\1\2"},
      {dtVarBytes, "\1\2\0"s, ">", dtVarBytes, "\1\2"},
      {dtVarBytes, "\xFF", ">", dtVarBytes, "\1\1"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.a.value_or("NULL") + ' ' + c.order + ' ' + c.b.value_or("NULL"));
    // The first character of order is enough to choose the result, and anything but < and > means
    // equal.
    const auto expected = *c.order == '<'   ? std::weak_ordering::less
                          : *c.order == '>' ? std::weak_ordering::greater
                                            : std::weak_ordering::equivalent;
    EXPECT_TRUE(CompareValues(c.typeA, c.a, c.typeB, c.b, {coOrdinalCompare}) == expected);
    // Swapping the sides must mirror the result; 0 <=> expected turns less into greater and leaves
    // equal alone.
    EXPECT_TRUE(CompareValues(c.typeB, c.b, c.typeA, c.a, {coOrdinalCompare}) == 0 <=> expected);
    // Sort keys are checked only for two values of one type that are both present and differ.
    if (c.typeA != c.typeB || !c.a || !c.b || *c.order == '=') continue;
    const auto byKeys = SortKey(c.typeA, *c.a, {coOrdinalCompare}) <=> SortKey(c.typeB, *c.b, {coOrdinalCompare});
    // Keys may tie where the values differ, but they must not give the opposite order.
    EXPECT_TRUE(byKeys == 0 || byKeys == expected);
  }
}

TEST(FieldValue, IsComparedAsTheOptionsSay) {
  // coPartialKey accepts a key that the value starts with, and coPartialCompare one found anywhere
  // inside it: BÉ is in abéd once case is ignored, but BC is not in abcd while case counts.
  // Without coOrdinalCompare a comes before B; with it the character codes decide, 0x61 against
  // 0x42, and the order turns round. coInvertNullOrder moves NULL behind the values.
  const struct {
    TDataType type;
    std::optional<std::string> key, value;
    TCompareOptions options;
    int order;
  } cases[] = {
      {dtAStr, "é", "É", {coCaseInsensitive}, 0},
      {dtAStr, "a", "B", {}, -1},
      {dtAStr, "a", "B", {coOrdinalCompare}, 1},
      {dtAStr, "éb", "ÉBc", {coPartialKey, coCaseInsensitive}, 0},
      {dtAStr, "ab", "acb", {coPartialKey}, -1},
      {dtAStr, "ab", "b", {coPartialKey}, 1},
      {dtAStr, "", "abc", {coPartialKey}, -1},
      {dtWStr, "", "abc", {coPartialKey}, 0},
      {dtMemo, "BÉ", "abéd", {coPartialCompare, coCaseInsensitive}, 0},
      {dtAStr, "BC", "abcd", {coPartialCompare}, 1},
      {dtVarBytes, "\2\3", "\1\2\3", {coPartialCompare}, 0},
      {dtVarBytes, "\1\2", "\1\2\3", {coPartialKey}, 0},
      {dtVarBytes, "\1\2", "\2", {coPartialKey}, 1},
      {dtInt32, std::nullopt, "1", {coInvertNullOrder}, 1},
  };
  // The loop variable has to be a reference, because its distance from the start of the table is
  // printed as the row number of a failure.
  for (const auto& c : cases)
    EXPECT_TRUE(CompareValues(c.type, c.key, c.type, c.value, c.options) == (c.order <=> 0)) << &c - cases;
}
