#include "Base/Encoding.h"

#include <gtest/gtest.h>

using namespace kelvorn;

TEST(Encoding, LaysTextDownAsBytes) {
  const struct {
    Encoding encoding;
    const char* hex;
  } cases[] = {
      {Encoding::UTF8, "41c3a9f09f9880"},
      {Encoding::Unicode, "4100e9003dd800de"},
      {Encoding::BigEndianUnicode, "004100e9d83dde00"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BytesToHex(c.encoding.GetBytes("Aé😀")), c.hex);
    EXPECT_EQ(c.encoding.GetString(HexToBytes(c.hex)), "Aé😀");
    EXPECT_EQ(c.encoding.GetString(c.encoding.GetBytes("")), "");
  }
  EXPECT_EQ(Encoding::Unicode.GetString(HexToBytes("4100420043")), "AB");
  EXPECT_EQ(Encoding::UTF8.GetString(HexToBytes("41ff42")), "A\uFFFDB");
  EXPECT_TRUE(Encoding::Default == Encoding::UTF8);
  EXPECT_FALSE(Encoding::Unicode == Encoding::BigEndianUnicode);
}
