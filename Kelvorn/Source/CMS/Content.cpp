/*
 * Hands out content from memory or a stream in pieces to a callback, so that whoever collects,
 * encrypts or writes it need not know where it lies.
 */
#include "CMS/Content.h"

#include <algorithm>
#include <istream>

#include "Base/Errors.h"
#include "Base/Streams.h"

namespace kelvorn {

TKvCMSContent::TKvCMSContent(std::istream& stream, int64_t count) {
  if (count <= 0) {
    // seekg does nothing while the fail bit is set, as it is after a read past the end.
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
  // The loop uses up a copy, so the slice stays whole for the next call.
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
