#include "CMS/Content.h"

#include <algorithm>
#include <istream>

#include "Base/Errors.h"
#include "Base/Streams.h"

namespace kelvorn {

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

TKvCMSContent::TKvCMSContent(std::istream& stream, int64_t count) {
  if (count <= 0) {
    stream.clear();
    stream.seekg(0);
  }
  slice_ = TKvStreamInfo::RestOf(stream);
  if (count > 0) slice_.Count = count;
}

void TKvCMSContent::ForEachPiece(const TTakePiece& take) const {
  for (size_t at = 0; at < bytes_.size(); at += kPieceSize)
    take(bytes_.subspan(at, std::min(kPieceSize, bytes_.size() - at)));
  TBytes piece;
  for (TKvStreamInfo rest = slice_; rest.Count > 0;) {
    piece.resize(std::min<uint64_t>(kPieceSize, rest.Count));
    rest.Take(piece);
    take(piece);
  }
}

TBytes TKvCMSContentInfo::GetContentData() const {
  TBytes data;
  Content().ForEachPiece(AppendTo(data));
  return data;
}

TTakePiece AppendTo(TBytes& bytes) {
  return [&bytes](TByteView piece) { bytes.insert(bytes.end(), piece.begin(), piece.end()); };
}

TTakePiece AppendTo(std::ostream& stream) {
  return [&stream](TByteView piece) { WriteBlock(stream, piece); };
}

}  // namespace kelvorn
