#include "ASN1/Compiler.h"

#include <istream>

#include "Base/Errors.h"
#include "Base/Streams.h"

namespace kelvorn {

void TKvASN1Compiler::Parse(TKvASN1Description description) {
  tree_ = std::make_unique<TKvLexemInfo>(DeclarationOf(description), nullptr);
  // A structure without any value is an empty structure, not an empty encoding.
  Root().MakePresent();
}

bool TKvASN1Compiler::Parse(TKvASN1Description description, TByteView data) {
  tree_ = std::make_unique<TKvLexemInfo>(DeclarationOf(description), nullptr);
  tree_->encoded_ = data;
  return tree_->MatchChildren(data);
}

bool TKvASN1Compiler::Parse(TKvASN1Description description, std::istream& stream) {
  const std::streamoff start = stream.tellg();  // negative in a stream without positions
  streamData_ = ReadToEnd(stream);
  const bool matches = Parse(description, streamData_);
  tree_->source_ = &stream;
  if (start > 0) tree_->offset_ = start;
  return matches;
}

TBytes TKvASN1Compiler::Build() {
  Tree().Measure();
  TBytes encoding;
  tree_->Write(encoding);
  return encoding;
}

TKvLexemInfo& TKvASN1Compiler::Tree() {
  if (!tree_) throw EKvError(seInternalError);
  return *tree_;
}

}  // namespace kelvorn
