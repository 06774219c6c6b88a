/*
 * Pins down the text forms of bytes, hex and Base64, in both directions. The first two tests use
 * functions that return a new value, the last one uses variants that fill a buffer of the caller
 * and report how many bytes they wrote. Malformed input raises no error in these cases: the result
 * is shorter or holds zeros.
 */
#include "Base/Bytes.h"

#include <gtest/gtest.h>

using namespace kelvorn;

TEST(Hex, WritesAndReads) {
  const TBytes bytes = {0x0A, 0xBC, 0xFF};
  EXPECT_EQ(BytesToHex(bytes), "0abcff");
  EXPECT_EQ(BytesToHex(bytes, ':'), "0a:bc:ff");
  EXPECT_EQ(BytesToHex({}, ':'), "");
  EXPECT_EQ(HexToBytes("0aBCFf"), bytes);
  // A last digit without a partner is dropped.
  EXPECT_EQ(HexToBytes("abc"), (TBytes{0x0A, 0xBC}));
  // The bad pair becomes 0 and so does everything after it, though the length stays at three
  // bytes.
  EXPECT_EQ(HexToBytes("12zz34"), (TBytes{0x12, 0, 0}));
  EXPECT_EQ(HexToBytes(""), TBytes());
}

TEST(Base64, WritesAndReads) {
  const struct {
    const char *bytes, *text;
  } vectors[] = {{"", ""},
                 {"f", "Zg=="},
                 {"fo", "Zm8="},
                 {"foo", "Zm9v"},
                 {"foob", "Zm9vYg=="},
                 {"fooba", "Zm9vYmE="},
                 {"foobar", "Zm9vYmFy"},
                 {"\xFB\xFF\xFE", "+//+"}};
  for (const auto& v : vectors) {
    EXPECT_EQ(Base64Encode(AsBytes(v.bytes)), v.text);
    EXPECT_EQ(AsText(Base64Decode(v.text)), v.bytes);
  }
  EXPECT_EQ(AsText(Base64Decode("Zm9v\r\n Ym\xE9"
                                "E")),
            "fooba")
      << "foreign characters, no padding";
  EXPECT_EQ(AsText(Base64Decode("Zg==Zm9v")), "f") << "nothing after the padding";
  // One character carries six bits, too few for a byte.
  EXPECT_TRUE(Base64Decode("Z").empty());
}

TEST(Bytes, GoToAndFromHexInBuffers) {
  char narrow[] = ".....";
  char16_t wide[] = u".....";
  BytesToHexA(TBytes{0xAB, 0x0F}, narrow);
  BytesToHexW(TBytes{0xAB, 0x0F}, wide);
  // The dot survives because no terminator is written behind the digits.
  EXPECT_STREQ(narrow, "AB0F.");
  EXPECT_EQ(std::u16string(wide), u"AB0F.");
  TBytes bytes(2);
  EXPECT_EQ(HexToBytesA("aB0g", bytes), 1u);
  EXPECT_EQ(HexToBytesW(u"12\u0131\u0132", bytes), 1u);  // their low bytes are digits
  // The third pair is left out, as the buffer holds two bytes.
  EXPECT_EQ(HexToBytesW(u"aB@1ff", bytes), 2u);
  EXPECT_EQ(bytes, (TBytes{0xAB, 0x01}));
}
