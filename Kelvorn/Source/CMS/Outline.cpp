#include "CMS/Outline.h"

#include <istream>
#include <utility>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

constexpr uint8_t kLongLength = 0x80;  // with the number of bytes that hold it; with none, the length is left open

// Takes an element off a slice.
struct TElement {
  TBytes Header = TBytes(2);
  TKvStreamInfo Content;

  explicit TElement(TKvStreamInfo& rest) {
    if (rest.Count < 2) throw EKvError(seWrongDataFormat);
    rest.Take(Header);
    uint64_t length = Header[1];
    if (length >= kLongLength) {
      const size_t bytes = std::exchange(length, 0) - kLongLength;
      if (bytes == 0 || bytes > sizeof length || bytes > rest.Count) throw EKvError(seWrongDataFormat);
      Header.resize(2 + bytes);
      rest.Take(std::span(Header).last(bytes));
      for (const uint8_t byte : std::span(Header).last(bytes)) length = length << 8 | byte;
    }
    if (length > rest.Count) throw EKvError(seWrongDataFormat);
    Content = {rest.Stream, rest.Position, length};
    rest.Position += length;
    rest.Count -= length;
  }
};

}  // namespace

TKvCMSOutline::TKvCMSOutline(std::istream& stream, TByteView path) {
  TKvStreamInfo rest = TKvStreamInfo::RestOf(stream);
  ReadElement(rest, path);
  stream.seekg(static_cast<std::streamoff>(rest.Position));
}

// An element on the path uses the path up, so that those behind it are only copied.
void TKvCMSOutline::ReadElement(TKvStreamInfo& rest, TByteView& path) {
  TElement element(rest);
  const uint8_t identifier = element.Header[0];
  const TTakePiece append = AppendTo(Encoding);
  if (path.empty() || path[0] != identifier) {
    append(element.Header);
    return TKvCMSContent(element.Content).ForEachPiece(append);
  }
  TByteView inside = std::exchange(path, {}).subspan(1);
  if (inside.empty()) {
    Content = element.Content;
    return append(TBytes{identifier, 0});
  }
  // Its length no longer holds, so it is left open and ended by two zeros.
  append(TBytes{identifier, kLongLength});
  while (element.Content.Count > 0) ReadElement(element.Content, inside);
  append(TBytes{0, 0});
}

}  // namespace kelvorn
