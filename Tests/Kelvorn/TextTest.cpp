/*
 * Checks the conversion between UTF-8 and UTF-16 and the helpers that cut, count, trim, fold and
 * compare text. The tables run the same text through the conversions and through the functions
 * that predict their length, so the two must agree. Malformed input, tight buffers and cuts inside
 * a character get tests of their own.
 */
#include "Base/Text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

using namespace kelvorn;

namespace {

// With 27 letters it is longer than a block of 8 or 16 bytes and a multiple of neither, so code
// that takes ASCII in blocks also has a rest to handle.
const std::string kAscii = "0123456789abcdefghijklmnopq";
const std::u16string kWideAscii(kAscii.begin(), kAscii.end());

}  // namespace

TEST(Transcoding, KeepsEveryCharacter) {
  // The characters are counted as code points: the row of three has 2 + 3 + 4 bytes and 1 + 1 + 2
  // units. The escapes stand at the borders where the encoded length changes and on both sides of
  // the surrogates.
  const struct {
    std::string utf8;
    std::u16string utf16;
    size_t characters;
  } cases[] = {
      {"", u"", 0},
      {kAscii, kWideAscii, 27},
      {"é€😀", u"é€😀", 3},
      {kAscii + "é" + kAscii + "😀x", kWideAscii + u"é" + kWideAscii + u"😀x", 57},
      {{"a\0b", 3}, {u"a\0b", 3}, 3},
      {"\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xED\x9F\xBF\xEE\x80\x80\xEF\xBF\xBF",
       u"\x7F\x80\x7FF\x800\xD7FF\xE000\xFFFF", 7},
      {"\xF0\x90\x80\x80\xF4\x8F\xBF\xBF", u"\U00010000\U0010FFFF", 2},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Utf8ToUtf16(c.utf8), c.utf16) << c.utf8;
    EXPECT_EQ(Utf16ToUtf8(c.utf16), c.utf8);
    EXPECT_EQ(Utf16Units(c.utf8), c.utf16.size()) << c.utf8;
    EXPECT_EQ(Utf8Bytes(c.utf16), c.utf8.size()) << c.utf8;
    EXPECT_EQ(CountCharacters(c.utf8), c.characters) << c.utf8;
    EXPECT_EQ(BytesOfCharacters(c.utf8, c.characters), c.utf8.size()) << c.utf8;
  }
}

// Each row of the Unicode standard's examples for "substitution of maximal subparts", and the ends of texts.
TEST(Transcoding, ReplacesEachMalformedPart) {
  // One replacement stands for the longest beginning of a character that could have gone on. E1
  // 80, E2, F0 91 92 and F1 BF give four, but ED A0 80 gives three, as A0 may not follow ED.
  const struct {
    std::string utf8;
    std::u16string utf16;
  } cases[] = {
      {"\xC0\xAF\xE0\x80\xBF\xF0\x81\x82"
       "A",
       u"\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD"
       u"A"},
      {"\xED\xA0\x80\xED\xBF\xBF\xED\xAF"
       "A",
       u"\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD"
       u"A"},
      {"\xF4\x91\x92\x93\xFF"
       "A\x80\xBF"
       "B",
       u"\xFFFD\xFFFD\xFFFD\xFFFD\xFFFD"
       u"A\xFFFD\xFFFD"
       u"B"},
      {"\xE1\x80\xE2\xF0\x91\x92\xF1\xBF"
       "A",
       u"\xFFFD\xFFFD\xFFFD\xFFFD"
       u"A"},
      {"x\xE2\x82", u"x\xFFFD"},
      {"\xF0\x9F\x98", u"\xFFFD"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Utf8ToUtf16(c.utf8), c.utf16);
    EXPECT_EQ(Utf16Units(c.utf8), c.utf16.size());
  }

  using namespace std::string_literals;
  // Half of a surrogate pair, first or second, becomes U+FFFD. With the letter before it that
  // makes 1 + 3 bytes.
  for (const auto& lone : {u"a\xD83D"s, u"a\xDE00"s}) {
    EXPECT_EQ(Utf16ToUtf8(lone), "a\uFFFD");
    EXPECT_EQ(Utf16ToUtf8(lone + u"b"), "a\uFFFDb");
    EXPECT_EQ(Utf8Bytes(lone), 4);
  }
  std::string appended;
  // The last two are a surrogate and the first number beyond Unicode, which are replaced as well.
  for (const char32_t c : {U'A', U'é', U'€', U'😀', char32_t{0xD800}, char32_t{0x110000}}) AppendUtf8(appended, c);
  EXPECT_EQ(appended, "Aé€😀\uFFFD\uFFFD");
}

// The sanitizer watches the ends of the buffers.
TEST(Transcoding, FillsBuffersWithWholeCharacters) {
  const std::string utf8 = "12345678é😀€";
  const std::u16string utf16 = u"12345678é😀€";
  for (size_t capacity = 0; capacity <= utf8.size(); ++capacity) {
    // The buffer is exactly as large as announced, so one byte too many is an overrun. With 12
    // bytes the digits and é take 10, and the four of the next character no longer fit.
    std::vector<char> bytes(capacity);
    const auto narrowed = Utf16ToUtf8(utf16, bytes.data(), capacity);
    EXPECT_EQ(std::string(bytes.data(), narrowed.Written), CutAtCharacter(utf8, capacity)) << capacity;
    EXPECT_EQ(Utf8ToUtf16(CutAtCharacter(utf8, capacity)), utf16.substr(0, narrowed.Read)) << capacity;

    std::vector<char> memory(2 * capacity + 1);  // odd address
    const auto widened = Utf8ToUtf16(utf8, memory.data() + 1, capacity);
    std::u16string written(widened.Written, u'\0');
    // At an odd address the units may not be read as char16_t, so their bytes are copied out.
    std::copy_n(memory.data() + 1, 2 * widened.Written, reinterpret_cast<char*>(written.data()));
    EXPECT_EQ(written, Utf8ToUtf16(utf8.substr(0, widened.Read))) << capacity;
    // With room for 10 units, 9 are filled by the digits and é, and the surrogate pair would need
    // two more. Beyond 12 the whole text fits.
    EXPECT_EQ(widened.Written, capacity == 10 ? 9 : std::min(capacity, utf16.size()));
  }
}

// Programs announce more room than they have, and get away with it as long as the text fits.
TEST(Transcoding, TouchesNothingBehindTheText) {
  for (size_t ascii = 0; ascii < 40; ++ascii) {
    const std::string text = std::string(ascii, 'a') + "€" + std::string(ascii / 3, 'b') + "é";
    std::u16string wide(100, u'#');
    // Cuts the buffer 20 units behind the text, where the filling must be untouched. The longest
    // text has 39 + 1 + 13 + 1 units, so the 100 are never exceeded and resize adds nothing.
    wide.resize(Utf8ToUtf16(text, wide.data(), wide.size()).Written + 20);
    EXPECT_EQ(wide, Utf8ToUtf16(text) + std::u16string(20, u'#')) << ascii;
    EXPECT_EQ(Utf16Units(text), ascii + ascii / 3 + 2);
  }
}

TEST(Text, KnowsWhereCharactersEnd) {
  // The tail is what further bytes could still complete. E0 80 has none, because no character
  // begins that way.
  const struct {
    std::string text;
    size_t tail;
  } tails[] = {{"", 0},         {"a", 0},    {"a\xE2\x82", 2}, {"€", 0},    {"\xC3", 1}, {"\xF0\x9F\x98", 3},
               {"\xE0\x80", 0}, {"\xFF", 0}, {"\x82", 0},      {"a\xF0", 1}};
  for (const auto& c : tails) EXPECT_EQ(IncompleteTail(c.text), c.tail) << c.text;

  // The euro sign takes bytes 1 to 3, so a cut at 3 would split it and falls back to 1.
  EXPECT_EQ(CutAtCharacter("a€b", 3), "a");
  EXPECT_EQ(CutAtCharacter("a€b", 4), "a€");
  EXPECT_EQ(CutAtCharacter("a\xE2\x82"
                           "b",
                           3),
            "a\xE2\x82");  // nothing is split here
  EXPECT_EQ(BytesOfCharacters("a€😀b", 2), 4);
  // Asking for more characters than there are gives the whole length.
  EXPECT_EQ(BytesOfCharacters("a€", 9), 4);
}

TEST(Text, FoldsAsciiOnly) {
  EXPECT_EQ(ToUpper("straße é z"), "STRAßE é Z");
  EXPECT_EQ(ToLower("ÉA[Z"), "Éa[z");
  EXPECT_TRUE(EqualsNoCase("Server", "sERVER"));
  EXPECT_FALSE(EqualsNoCase("É", "é"));
  const TLessNoCase less;
  EXPECT_TRUE(less("AB", "abc"));
  // The underscore, 5F, lies between the capitals and the small letters, so a comes before it only
  // if the letters are compared as capitals. The bytes of é count as unsigned and come last.
  EXPECT_TRUE(less("a", "_") && less("z", "é"));
  EXPECT_EQ(Trim(" \t\r\na b\v "), "a b");
  EXPECT_EQ(Trim(" \n"), "");
}

TEST(Text, KnowsTheCaseOfAllAlphabets) {
  EXPECT_EQ(UpperCase("é z я ɐ 😀"), "É Z Я Ɐ 😀");
  EXPECT_EQ(LowerCase("É Z Я"), "é z я");
  // In UTF-8 the small letter takes two bytes and the capital three, so unequal lengths must not
  // decide.
  EXPECT_TRUE(CompareNoCase("Éɐ", "éⱯ") == 0);  // the letters differ in length
  EXPECT_TRUE(CompareNoCase("é", "Éa") < 0);
  EXPECT_TRUE(CompareNoCase("Я", "é") > 0);
}

TEST(Text, LosesWhatFillsItUp) {
  // Blanks and zeros are taken off the end, but a tab stops the trimming.
  EXPECT_EQ(RightTrimmedString(std::string_view(" a\t \0 ", 6)), " a\t");
  EXPECT_EQ(RightTrimmedString(std::string_view(" \0", 2)), "");
  char16_t buffer[] = u"ab  c";
  // Nothing is trimmed, and so no terminator is written behind the two units. The call with 4
  // drops two blanks and ends the text there.
  EXPECT_EQ(RightTrimBuffer(buffer, 2), 2u);
  EXPECT_EQ(buffer[2], ' ');
  EXPECT_EQ(RightTrimBuffer(buffer, 4), 2u);
  EXPECT_EQ(std::u16string(buffer), u"ab");
}
