#include "Data/FieldValue.h"

#include <gtest/gtest.h>

#include "Base/Errors.h"
#include "Data/Blob.h"
#include "Data/Compare.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

TFieldDesc Field(TDataType type, uint16_t scale = 0) {
  TFieldDesc field;
  field.DataType = type;
  field.Scale = scale;
  return field;
}

}  // namespace

// Whatever a variant does with a value, it goes back into a row as it was.
TEST(FieldValue, BecomesAVariantAndComesBack) {
  const std::string digits(65, '7');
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
      {Field(dtAStr), "", ""},
      {Field(dtWStr), "é😀", "é😀"},
      {Field(dtVarBytes), "\0\xFF\0"s, kelvorn::TBytes{0, 255, 0}},
      {Field(dtBlob), "", kelvorn::TBytes{}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value.value_or("NULL"));
    const Variant variant = GetFieldAsVariant(c.field, c.value);
    EXPECT_EQ(variant.Value().index(), c.variant.Value().index());
    EXPECT_EQ(variant.ToText(), c.variant.ToText());
    EXPECT_EQ(PutFieldAsVariant(c.field, variant), c.value);
  }
}

TEST(FieldValue, IsWrittenAsTheServerWritesIt) {
  const auto wide = std::make_shared<TBlob>(true);
  wide->Write(0, kelvorn::AsBytes("\x3D\xD8\x00\xDE"s));
  const struct {
    TFieldDesc field;
    Variant variant;
    std::string value;
  } cases[] = {
      {Field(dtInt8), true, "1"},
      {Field(dtDecimal, 2), 5, "5.00"},
      {Field(dtDecimal, 2), 1e20, "100000000000000000000.00"},
      {Field(dtAStr), u"é😀", "é😀"},
      {Field(dtMemo), wide, "😀"},
      {Field(dtODBCTime), TODBCTime{838, 59, 59}, "838:59:59"},
      {Field(dtODBCDate), TODBCDate{0, 0, 0}, "0000-00-00"},
      {Field(dtSQLTimeStamp, 3), TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 0}, "2024-02-29 07:05:09.000"},
      {Field(dtSQLTimeStamp), TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 999'000'000}, "2024-02-29 07:05:09"},
  };
  for (const auto& c : cases) EXPECT_EQ(PutFieldAsVariant(c.field, c.variant), c.value);
  EXPECT_EQ(PutFieldAsVariant(Field(dtAStr), Variant()), std::nullopt);
  EXPECT_THROW(PutFieldAsVariant(Field(dtAStr), std::vector<Variant>{1}), kelvorn::Exception);
}

TEST(FieldValue, IsComparedByItsMeaning) {
  const std::string nines(30, '9');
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
      {dtBytes, "\1\2\0\0"s, "=", dtBytes, "\1\2"},
      {dtBytes, "\1\2\0\5"s, ">", dtBytes, "\1\2"},
      {dtVarBytes, "\1\2\0"s, ">", dtVarBytes, "\1\2"},
      {dtVarBytes, "\xFF", ">", dtVarBytes, "\1\1"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.a.value_or("NULL") + ' ' + c.order + ' ' + c.b.value_or("NULL"));
    const auto expected = *c.order == '<'   ? std::weak_ordering::less
                          : *c.order == '>' ? std::weak_ordering::greater
                                            : std::weak_ordering::equivalent;
    EXPECT_TRUE(CompareValues(c.typeA, c.a, c.typeB, c.b, {coOrdinalCompare}) == expected);
    EXPECT_TRUE(CompareValues(c.typeB, c.b, c.typeA, c.a, {coOrdinalCompare}) == 0 <=> expected);
  }
}
