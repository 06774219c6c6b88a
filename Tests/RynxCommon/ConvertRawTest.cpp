/*
 * Checks what raw bytes and blobs become when they are converted to numbers, dates, texts and
 * large objects, and a few conversions back into bytes. Each table row gives a source type and
 * value, a destination type, the expected status and result, and sometimes the room, and Check
 * runs it. The variant case fills its TConvertInfo by hand instead.
 */
#include "TestValue.h"

using namespace rynx;
using namespace std::string_literals;

TEST(ConvertRaw, AsTheValuesThatWereStored) {
  const std::string stamp = "\xE8\7\4\0\x1E\0\xA\0\0\0\0\0\0\0\0\0"s;  // 2024-04-30 10:00
  // A wrong length is an error that still leaves a value: the three bytes of the third row are
  // filled up with zero and give 298, which is 42 + 256. An empty blob counts as zero for dtInt8,
  // but empty dtBytes fails. Literals with embedded zeros need the s suffix, or the string would
  // end at the first one.
  const TConversion cases[] = {
      {dtBytes, "*\0\0\0"s, dtInt32, csSuccess, "42"},
      {dtExtVarBytes, "*\0\0\0"s, dtInt16, csInvalidBinaryValue, "42"},
      {dtBlob, "*\1\0"s, dtInt32, csInvalidBlobValue, "298"},
      {dtBytes, "", dtInt8, csInvalidBinaryValue, "0"},
      {dtBlob, "", dtInt8, csSuccess, "0"},
      {dtBlob, "", dtDateTime, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtVarBytes, "\1\0"s, dtBool, csSuccess, "-1"},
      {dtExtBytes, "\0\0\0\0\0\0\xF8\x3F"s, dtFloat, csSuccess, "1.5"},
      {dtBytes, "\xFF\xFF\xFF\xFF", dtTime, csInvalidDateTimeValue, "0"},
      {dtBlob, "\5\0\0\0"s, dtDate, csSuccess, "0001-01-05"},
      {dtBlob, "\xFB\xFF\xFF\xFF", dtDate, csInvalidDateTimeValue, "1899-12-30"},
      {dtBytes, "short", dtDateTime, csInvalidBinaryValue, "1899-12-30 00:00:00"},
      {dtVarBytes, stamp, dtSQLTimeStamp, csSuccess, "2024-04-30 10:00:00"},
      {dtVarBytes, std::string(stamp).replace(4, 1, "\x1F"), dtSQLTimeStamp, csInvalidSQLTimeStampValue,
       "1899-12-30 00:00:00"},
      {dtBlob, std::string(16, '\0'), dtSQLTimeStamp, csSuccess, "0000-00-00 00:00:00"},
      {dtBlob, stamp + "\2\0\x1E\0"s, dtSQLTimeStampOffset, csSuccess, "2024-04-30 10:00:00 150"},
      {dtBlob, stamp + "\2\0\x4B\0"s, dtSQLTimeStampOffset, csInvalidSQLTimeStampValue, "2024-04-30 10:00:00 120"},
      {dtDate, "0001-01-05", dtBytes, csSuccess, "\5\0\0\0"s},
      {dtSQLTimeStamp, "2024-04-30 10:00:00", dtExtVarBytes, csBinaryTruncated, stamp.substr(0, 7), 7},
  };
  for (const auto& c : cases) Check(c);
}

TEST(ConvertRaw, AsTextsBytesAndLargeObjects) {
  // Trailing zeros are padding in dtBytes but data in dtVarBytes. Wide text from an odd number of
  // bytes depends on the source: dtExtBytes completes the last half character with a zero, while
  // dtBlob drops it.
  const TConversion cases[] = {
      {dtBytes, "ABC\0\0"s, dtAStr, csSuccess, "ABC"},
      {dtVarBytes, "ABC\0\0"s, dtExtAStr, csSuccess, "ABC\0\0"s},
      {dtBlob, "ABC\0"s, dtAStr, csStringTruncated, "AB", 2},
      {dtBytes, "A\0B\0\0\0"s, dtWStr, csSuccess, "AB"},
      {dtExtBytes, "A\0B"s, dtExtWStr, csSuccess, "AB"},
      {dtBytes, "\0"s, dtWStr, csSuccess, ""},
      {dtVarBytes, "A\0\0"s, dtWStr, csSuccess, "A\0"s},
      {dtBlob, "A\0B\0C"s, dtWStr, csSuccess, "AB"},
      {dtBlob, "A\0B\0"s, dtWideMemo, csSuccess, "AB"},
      {dtBlob, "A\0B\0"s, dtMemo, csSuccess, "A\0B\0"s},
      {dtBytes, "ABC\0"s, dtExtVarBytes, csSuccess, "ABC\0"s},
      {dtExtVarBytes, "ABCD", dtBytes, csBinaryTruncated, "AB", 2},
      {dtBlob, "ABC\0"s, dtVarBytes, csSuccess, "ABC\0"s},
      {dtExtBytes, "ABC\0"s, dtBlob, csSuccess, "ABC\0"s},
      {dtBytes, "ABC\0"s, dtMemo, csSuccess, "ABC\0"s},
      {dtBytes, "A\0B\0"s, dtWideMemo, csBinaryTruncated, "A", 2},
  };
  for (const auto& c : cases) Check(c);

  TTestValue source(dtBytes, "A\0B"s), dest(dtVariant, 0);
  TConvertInfo info = source.To(dest, 0);
  Variant value;
  Variant* to = &value;
  // A variant is reached through a pointer to a pointer, so Dest takes the address of to and not
  // of value.
  info.Dest = &to;
  EXPECT_EQ(FindConverter(dtBytes, dtVariant)(info), csSuccess);
  ASSERT_TRUE(value.Is<kelvorn::TBytes>());
  EXPECT_EQ(*value.Get<kelvorn::TBytes>(), (kelvorn::TBytes{'A', 0, 'B'}));
  info.SourceOffset = 1;
  EXPECT_EQ(FindConverter(dtBytes, dtVariant)(info), csSuccess);
  EXPECT_EQ(*value.Get<kelvorn::TBytes>(), (kelvorn::TBytes{0, 'B'}));
  EXPECT_EQ(info.SourceLen, 2);
}
