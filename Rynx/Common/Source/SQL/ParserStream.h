// A text for TParser that is read in blocks, so that memory holds little more than the token at hand.
#pragma once

#include <iosfwd>

#include "Base/Encoding.h"
#include "SQL/Parser.h"

namespace rynx {

class TParserStream {
 public:
  // Takes `size` bytes from where the stream stands, or all that it has. The stream outlives this; when it fails, the
  // parser raises an error.
  explicit TParserStream(std::istream& stream, kelvorn::Encoding encoding = kelvorn::Encoding::Default,
                         uint64_t size = UINT64_MAX)
      : stream_(stream), decoder_(encoding.GetDecoder()), left_(size) {}

 private:
  friend class TParser;

  // Forgets so many bytes at the start of the text, and adds a block at its end.
  void ReadNextBlock(size_t drop);

  std::istream& stream_;
  std::unique_ptr<kelvorn::TDecoder> decoder_;
  uint64_t left_;
  std::string text_;
  int64_t offset_ = 0;  // where the text begins
  TParser::TPlace place_;
};

}  // namespace rynx
