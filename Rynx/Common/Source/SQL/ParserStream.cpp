#include "SQL/ParserStream.h"

#include <istream>

namespace rynx {

void TParserStream::ReadNextBlock(size_t drop) {
  constexpr uint64_t kBlockSize = 65536;
  place_.Pass(std::string_view(text_).substr(0, drop));
  offset_ += drop;
  text_.erase(0, drop);

  const size_t kept = undecoded_.size();
  const size_t wanted = std::min(kBlockSize, left_);
  undecoded_.resize(kept + wanted);
  const size_t read = stream_.read(reinterpret_cast<char*>(undecoded_.data() + kept), wanted).gcount();
  undecoded_.resize(kept + read);
  left_ = read < wanted ? 0 : left_ - read;

  const size_t whole = undecoded_.size() - (left_ ? encoding_.IncompleteTail(undecoded_) : 0);
  text_ += encoding_.GetString({undecoded_.data(), whole});
  undecoded_.erase(undecoded_.begin(), undecoded_.begin() + whole);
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
