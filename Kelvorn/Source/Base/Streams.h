// Blocks, lines and Base64 on the standard library's streams. A stream that fails raises an error: a failure never
// passes for the end.
#pragma once

#include <iosfwd>

#include "Base/Encoding.h"

namespace kelvorn {

// Answers the start of the room that was filled: all of it but at the end of the stream.
TByteView ReadBlock(std::istream& stream, std::span<uint8_t> room);
TBytes ReadToEnd(std::istream& stream);
void WriteBlock(std::ostream& stream, TByteView bytes);
void Flush(std::ostream& stream);

// A slice of a stream. The stream stays the caller's and must outlive all use of the slice, which moves its position.
struct TKvStreamInfo {
  std::istream* Stream = nullptr;
  uint64_t Position = 0;
  uint64_t Count = 0;

  // From where the stream stands to its end. Fails with seInvalidInputArgs for a stream that cannot seek.
  static TKvStreamInfo RestOf(std::istream& stream);

  // Takes as many bytes off the start of the slice. Fails with seStreamReadError when the stream has lost them.
  void Take(std::span<uint8_t> to);
};

struct TStreamUtils {
  // A line ends at LF, CR or CR LF. One that has `maxLineLength` bytes without its end is cut there, and the rest is
  // the next line. False when the line is empty; stream.eof() then tells whether that is for want of lines.
  static bool ReadLine(std::istream& stream, std::string& line, size_t maxLineLength = SIZE_MAX,
                       Encoding encoding = Encoding::Default);
  // Ends it with LF.
  static void WriteLine(std::ostream& stream, std::string_view text);
};

// From the position of one stream to its end into another, by the rules of the forms in Bytes.h.
void Base64Encode(std::istream& from, std::ostream& to);
void Base64Decode(std::istream& from, std::ostream& to);

}  // namespace kelvorn
