#include "Base/Streams.h"

#include <istream>
#include <ostream>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr size_t kBase64Block = 65535;  // a multiple of 3, so that only the last block has padding

void CheckRead(const std::istream& stream) {
  if (stream.bad() || (stream.fail() && !stream.eof())) throw EKvError(seStreamReadError);
}

void CheckWritten(const std::ostream& stream) {
  if (!stream) throw Exception("Stream write error");
}

void CheckApart(const std::istream& from, const std::ostream& to) {
  if (!from.rdbuf() || !to.rdbuf() || from.rdbuf() == to.rdbuf()) throw EKvError(seInvalidInputArgs);
}

bool IsBase64Digit(char c) {
  return IsDigit(c) || AsciiLower(c) != AsciiUpper(c) || c == '+' || c == '/';
}

}  // namespace

TByteView ReadBlock(std::istream& stream, std::span<uint8_t> room) {
  stream.read(reinterpret_cast<char*>(room.data()), std::ssize(room));
  CheckRead(stream);
  return room.first(stream.gcount());
}

TBytes ReadToEnd(std::istream& stream) {
  TBytes bytes, room(65536);
  for (TByteView block; !(block = ReadBlock(stream, room)).empty();)
    bytes.insert(bytes.end(), block.begin(), block.end());
  return bytes;
}

void WriteBlock(std::ostream& stream, TByteView bytes) {
  CheckWritten(stream.write(AsText(bytes).data(), std::ssize(bytes)));
}

void Flush(std::ostream& stream) {
  CheckWritten(stream.flush());
}

TKvStreamInfo TKvStreamInfo::RestOf(std::istream& stream) {
  if (stream.eof() && !stream.bad()) stream.clear();
  const std::streamoff position = stream.tellg();
  const std::streamoff end = stream.seekg(0, std::ios::end).tellg();
  if (position < 0 || end < position || !stream.seekg(position)) throw EKvError(seInvalidInputArgs);
  return {&stream, static_cast<uint64_t>(position), static_cast<uint64_t>(end - position)};
}

void TKvStreamInfo::Take(std::span<uint8_t> to) {
  Stream->clear();
  Stream->seekg(static_cast<std::streamoff>(Position));
  if (to.size() > Count || ReadBlock(*Stream, to).size() < to.size()) throw EKvError(seStreamReadError);
  Position += to.size();
  Count -= to.size();
}

bool TStreamUtils::ReadLine(std::istream& stream, std::string& line, size_t maxLineLength, Encoding encoding) {
  std::string bytes;
  for (char c; bytes.size() < maxLineLength && stream.get(c) && c != '\n'; bytes += c) {
    if (c != '\r') continue;
    if (stream.peek() == '\n') stream.ignore();
    if (stream.eof()) stream.clear(stream.rdstate() & ~std::ios::eofbit);  // there was a line, if an empty one
    break;
  }
  CheckRead(stream);
  line = encoding.GetString(AsBytes(bytes));
  return !bytes.empty();
}

void TStreamUtils::WriteLine(std::ostream& stream, std::string_view text) {
  WriteBlock(stream, AsBytes(text));
  WriteBlock(stream, AsBytes("\n"));
}

void Base64Encode(std::istream& from, std::ostream& to) {
  CheckApart(from, to);
  TBytes room(kBase64Block);
  for (TByteView block; !(block = ReadBlock(from, room)).empty();) WriteBlock(to, AsBytes(Base64Encode(block)));
}

void Base64Decode(std::istream& from, std::ostream& to) {
  CheckApart(from, to);
  TBytes room(kBase64Block);
  std::string digits;  // between blocks: those of an unfinished group
  for (bool isLast = false; !isLast;) {
    const std::string_view text = TextBefore(AsText(ReadBlock(from, room)), "=");
    isLast = text.size() < room.size();
    for (const char c : text)
      if (IsBase64Digit(c)) digits += c;
    const size_t whole = isLast ? digits.size() : digits.size() / 4 * 4;
    WriteBlock(to, Base64Decode(std::string_view(digits).substr(0, whole)));
    digits.erase(0, whole);
  }
}

}  // namespace kelvorn
