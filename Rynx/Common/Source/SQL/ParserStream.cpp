#include "SQL/ParserStream.h"

#include "Base/Streams.h"

namespace rynx {

void TParserStream::ReadNextBlock(size_t drop) {
  constexpr uint64_t kBlockSize = 65536;
  place_.Pass(std::string_view(text_).substr(0, drop));
  offset_ += drop;
  text_.erase(0, drop);

  kelvorn::TBytes room(std::min(kBlockSize, left_));
  const kelvorn::TByteView block = kelvorn::ReadBlock(stream_, room);
  left_ = block.size() < room.size() ? 0 : left_ - block.size();
  text_ += decoder_->GetString(block, left_ == 0);
}

// A token that ends near the end of what is at hand may go on in the next block: it is read again with that.
bool TParser::ScanStream() {
  const size_t lookAhead = 4 + rules_->SymbolLexems.MaxLength() + CommentBegin.size();
  for (;;) {
    const bool found = Scan();
    if (stream_->left_ == 0 || next_ + lookAhead <= text_.size()) return found;
    stream_->ReadNextBlock(previousEnd_);
    text_ = stream_->text_;
    previousEnd_ = beforePreviousEnd_ - previousEnd_;
    next_ = 0;
  }
}

int64_t TParser::Offset() const {
  return stream_ ? stream_->offset_ : 0;
}

void TParser::TPlace::Pass(std::string_view text) {
  for (const char c : text) {
    Line += c == '\r' || (c == '\n' && !IsAfterReturn);
    Column = c == '\r' || c == '\n' ? 0 : Column + 1;
    IsAfterReturn = c == '\r';
  }
}

TParser::TPlace TParser::PlaceOf(size_t position) const {
  TPlace place = stream_ ? stream_->place_ : TPlace();
  place.Pass(text_.substr(0, position));
  return place;
}

}  // namespace rynx
