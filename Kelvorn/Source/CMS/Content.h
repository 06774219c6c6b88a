// The content of a message. In a stream it may be of any size: it is only ever held piece by piece.
#pragma once

#include <functional>

#include "Base/Streams.h"
#include "Certificates/AlgorithmIdentifier.h"

namespace kelvorn {

inline constexpr std::string_view kCMSPlainData = "1.2.840.113549.1.7.1";

using TTakePiece = std::function<void(TByteView piece)>;

// A view of bytes in memory or in a stream.
class TKvCMSContent {
 public:
  // All pieces but the last have this size, which suits every cipher's blocks and the lines of Base64.
  static constexpr size_t kPieceSize = 64'512;

  TKvCMSContent(TByteView bytes = {}) : bytes_(bytes) {}
  TKvCMSContent(const TBytes& bytes) : bytes_(bytes) {}
  TKvCMSContent(const TKvStreamInfo& slice) : slice_(slice) {}
  // So many bytes from where the stream stands; with 0 or less, all of it from its start.
  TKvCMSContent(std::istream& stream, int64_t count);

  uint64_t Size() const { return slice_.Stream ? slice_.Count : bytes_.size(); }
  void ForEachPiece(const TTakePiece& take) const;

 private:
  TByteView bytes_;
  TKvStreamInfo slice_;
};

struct TKvCMSContentInfo {
  TBytes ContentBuffer;
  TKvStreamInfo ContentStream;  // with a stream, this is the content
  TKvOId ContentType;

  TKvCMSContentInfo(TBytes content = {}, std::string_view type = kCMSPlainData)
      : ContentBuffer(std::move(content)), ContentType(type) {}
  // From where the stream stands to its end.
  TKvCMSContentInfo(std::istream& content, std::string_view type = kCMSPlainData)
      : ContentStream(TKvStreamInfo::RestOf(content)), ContentType(type) {}

  TKvCMSContent Content() const { return ContentStream.Stream ? TKvCMSContent(ContentStream) : ContentBuffer; }
  TBytes GetContentData() const;
};

// Adds what it is given to the bytes, or to the stream.
TTakePiece AppendTo(TBytes& bytes);
TTakePiece AppendTo(std::ostream& stream);

}  // namespace kelvorn
