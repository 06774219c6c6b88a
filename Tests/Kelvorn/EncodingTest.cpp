/*
 * Checks conversion between UTF-8 text and the bytes of Unicode encodings and code pages, mostly
 * by tables of known pairs read in both directions. Further tests cover what cannot be converted,
 * targets that are too small and texts that arrive in two blocks. An encoding converts each text
 * on its own, while a decoder remembers an unfinished character between calls, so it serves one
 * text only.
 */
#include "Base/Encoding.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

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
    // The last character lies above U+FFFF: four bytes in UTF-8, and the two units D83D and DE00
    // in UTF-16.
    EXPECT_EQ(BytesToHex(c.encoding.GetBytes("Aé😀")), c.hex);
    EXPECT_EQ(c.encoding.GetString(HexToBytes(c.hex)), "Aé😀");
    EXPECT_EQ(c.encoding.GetString(c.encoding.GetBytes("")), "");
  }
  // The fifth byte is half a unit and is dropped without a replacement character.
  EXPECT_EQ(Encoding::Unicode.GetString(HexToBytes("4100420043")), "AB");
  EXPECT_EQ(Encoding::UTF8.GetString(HexToBytes("41ff42")), "A\uFFFDB");
  EXPECT_TRUE(Encoding::Default == Encoding::UTF8);
  EXPECT_FALSE(Encoding::Unicode == Encoding::BigEndianUnicode);
}

TEST(Encoding, ConvertsCodePages) {
  const struct {
    uint32_t codePage;
    const char *text, *hex;
    bool isSingleByte;
  } cases[] = {
      {1252, "é€", "e980", true},
      {1251, "Жя", "c6ff", true},
      {1258, "ma", "6d61", true},  // the last letter could still get an accent
      {1258, "Ấ", "c2ec", true},
      {1255, "\uFB2C", "f9ccd1", true},
      {866, "Ж", "86", true},
      {20866, "Ж", "f6", true},
      {28605, "€", "a4", true},
      {37, "A1", "c1f1", true},
      {20273, "Ä", "4a", true},
      {932, "aあ", "6182a0", false},
      {54936, "😀", "9439fc36", false},
      {50220, "あ", "1b244224221b2842", false},
      {65000, "é", "2b414f6b2d", false},
      {1201, "A", "0041", false},
      {20127, "é", "c3a9", true},
      {65001, "€", "e282ac", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.codePage);
    const Encoding encoding = Encoding::GetEncoding(c.codePage);
    const TBytes bytes = HexToBytes(c.hex);
    // The limits below count UTF-16 units and not characters, so the 😀 of code page 54936 counts
    // as two.
    const size_t units = Encoding::Unicode.GetBytes(c.text).size() / 2;
    EXPECT_EQ(BytesToHex(encoding.GetBytes(c.text)), c.hex);
    EXPECT_EQ(encoding.GetString(bytes), c.text);
    EXPECT_EQ(encoding.IsSingleByte(), c.isSingleByte);
    // Even a single-byte code page can need several bytes for one unit: U+FB2C takes three in
    // 1255.
    EXPECT_GE(encoding.GetMaxByteCount(units), bytes.size());
    EXPECT_GE(encoding.GetMaxCharCount(bytes.size()), units);
  }
  EXPECT_TRUE(Encoding::GetEncoding(65001) == Encoding::Default && Encoding::GetEncoding(1200) == Encoding::Unicode);
  EXPECT_TRUE(Encoding::GetEncoding(1252) == CodePageEncoding(1252));
  EXPECT_EQ(Encoding::Unicode.GetMaxCharCount(5), 2u);

  const TBytes longText(10000, 0x80);
  // Byte 0x80 is the euro sign in 1252, which has the byte 0x88 in 1251.
  EXPECT_EQ(Encoding::Convert(CodePageEncoding(1252), CodePageEncoding(1251), longText), TBytes(10000, 0x88));
  // These bytes are not valid UTF-8, yet they stay as they are because both encodings are the
  // same.
  EXPECT_EQ(Encoding::Convert(Encoding::UTF8, Encoding::UTF8, longText), longText);
}

TEST(Encoding, ReplacesWhatItCannotConvert) {
  // Each character without a counterpart gives one question mark, as do the stray byte and the
  // sequence cut off at the end.
  EXPECT_EQ(AsText(CodePageEncoding(1252).GetBytes("aЖ😀\xFFz\xE2\x82")), "a???z?");
  EXPECT_EQ(BytesToHex(CodePageEncoding(37).GetBytes("Ж")), "6f");
  EXPECT_EQ(CodePageEncoding(1258).GetString(HexToBytes("618162")), "a\uFFFDb");
  // FF is no character here, and 82 begins a pair that does not come, so each gives one
  // replacement character.
  EXPECT_EQ(CodePageEncoding(932).GetString(HexToBytes("ff6182")), "\uFFFDa\uFFFD");
  for (const uint32_t unknown : {4711, 438})
    EXPECT_EQ(MessageOf([&] { Encoding::GetEncoding(unknown).GetBytes("a"); }),
              "System Error.  Code: 22.\r\nInvalid argument");
}

TEST(Encoding, WritesIntoABufferOnlyWhatFits) {
  TBytes room(3, 7);
  // The text needs four bytes and there are three; the buffer must then stay untouched instead of
  // taking the first letter.
  EXPECT_EQ(MessageOf([&] { Encoding::Unicode.GetBytes("ab", room); }), "Invalid buffer length");
  EXPECT_EQ(room, TBytes(3, 7));
  EXPECT_EQ(Encoding::UTF8.GetBytes("é", std::span(room).subspan(1)), 2u);
  EXPECT_EQ(BytesToHex(room), "07c3a9");
}

TEST(Encoding, ReadsATextAlikeWhereverItsBlocksEnd) {
  const struct {
    uint32_t codePage;
    const char* hex;
    const char* text;
  } cases[] = {{65001, "41e282ac41e282", "A€A\uFFFD"},
               {1200, "41003dd800de4100", "A😀A"},
               {1201, "d83dde000041", "😀A"},
               {1252, "e941", "éA"},
               {1258, "61ec62", "áb"},
               {932, "ff828282a082", "\uFFFDｂあ\uFFFD"},
               {50220, "1b2442467c4b5c1b284241", "日本A"},
               {65000, "2b5a65566e4c412d41", "日本A"}};
  for (const auto& c : cases) {
    const TBytes bytes = HexToBytes(c.hex);
    // Both ends are included, so either block may be empty. With false the decoder has to keep
    // what is unfinished: 41e2 gives only A, and 82ac completes the euro sign. With true, a
    // remainder becomes U+FFFD. In 1258 even a plain a has to wait, since an accent may follow,
    // and in 50220 the chosen character set must outlast the cut.
    for (size_t cut = 0; cut <= bytes.size(); ++cut) {
      const auto decoder = Encoding::GetEncoding(c.codePage).GetDecoder();
      const std::string first = decoder->GetString(TByteView(bytes).first(cut), false);
      EXPECT_EQ(first + decoder->GetString(TByteView(bytes).subspan(cut), true), c.text) << c.hex << ' ' << cut;
    }
  }
}
