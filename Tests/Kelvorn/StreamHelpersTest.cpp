/*
 * Checks the reading and writing of lines and the base64 conversion between streams. Texts go
 * through string streams and are compared with the expected lines or with the conversion in
 * memory, while streams that cannot be read or written show that a failure is reported and not
 * taken for the end.
 */
#include "Base/Streams.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "Support/MessageOf.h"

using namespace kelvorn;

namespace {

std::string Through(void (&convert)(std::istream&, std::ostream&), const std::string& text) {
  std::istringstream from(text);
  std::ostringstream to;
  convert(from, to);
  return to.str();
}

}  // namespace

TEST(Streams, ReadsLines) {
  // With the CR this makes 16384 characters, so a reader that takes blocks of that size finds CR
  // and LF in different blocks.
  const std::string block(16383, 'x');
  // A line beyond the limit comes in pieces: abcde with a limit of 3 gives abc and de.
  const struct {
    std::string text;
    size_t limit;
    std::vector<std::string> lines;
  } cases[] = {
      {"", SIZE_MAX, {}},
      {"ab\r\ncd", SIZE_MAX, {"ab", "cd"}},
      {"\r\nx\n\ny\r\r", SIZE_MAX, {"", "x", "", "y", ""}},
      {block + "\r\nz", SIZE_MAX, {block, "z"}},
      {"abcde\n", 3, {"abc", "de"}},
      {"ab\r\ncd", 3, {"ab", "cd"}},
  };
  for (const auto& c : cases) {
    std::istringstream stream(c.text);
    std::vector<std::string> lines;
    // ReadLine answers false for an empty line too, so it takes the end of the stream as well to
    // stop.
    for (std::string line; TStreamUtils::ReadLine(stream, line, c.limit) || !stream.eof();) lines.push_back(line);
    EXPECT_EQ(lines, c.lines);
  }
}

TEST(Streams, WritesLinesAndDecodesThem) {
  std::stringstream stream;
  TStreamUtils::WriteLine(stream, "");
  TStreamUtils::WriteLine(stream, "\x80");
  EXPECT_EQ(stream.str(), "\n\x80\n");
  std::string line = "old";
  EXPECT_FALSE(TStreamUtils::ReadLine(stream, line));
  EXPECT_EQ(line, "");
  // Byte 80 is the euro sign in code page 1252.
  EXPECT_TRUE(TStreamUtils::ReadLine(stream, line, SIZE_MAX, CodePageEncoding(1252)));
  EXPECT_EQ(line, "€");
}

TEST(Streams, Base64GoesOnAcrossBlocks) {
  // The remainders by three cover each kind of padding: 65535 leaves 0 and needs none, 140000
  // leaves 2 and needs one sign, 1 needs two.
  for (const size_t size : {0, 1, 65535, 140000}) {
    std::string bytes(size, 0);
    for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i % 251);
    const std::string text = Through(Base64Encode, bytes);
    EXPECT_TRUE(text == Base64Encode(AsBytes(bytes))) << size;
    EXPECT_TRUE(Through(Base64Decode, text) == bytes) << size;
  }
  const std::string blanks(140000, ' ');
  EXPECT_EQ(Through(Base64Decode, "Zm9vY" + blanks + "mF\r\ny\xFFZg"), "foobarf");
  // The padding ends the data, so what follows the blanks is ignored.
  EXPECT_EQ(Through(Base64Decode, "Zg=" + blanks + "Zm9v"), "f");
}

TEST(Streams, AFailureIsNotTheEnd) {
  std::stringstream good("text");
  std::string line;
  // On Linux a folder can be opened as a file, but reading it fails.
  std::ifstream missing("/no/such/file"), folder("/");
  std::ofstream closed;
  EXPECT_EQ(MessageOf([&] { Base64Encode(missing, good); }), "Stream read error");
  EXPECT_EQ(MessageOf([&] { TStreamUtils::ReadLine(folder, line); }), "Stream read error");
  EXPECT_EQ(MessageOf([&] { Base64Decode(good, good); }), "Invalid input arguments");
  EXPECT_EQ(MessageOf([&] { Base64Decode(good, closed); }), "Stream write error");
}
