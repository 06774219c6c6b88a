#include "ASN1/Compiler.h"

#include "Base/Errors.h"

namespace kelvorn {

void TKvASN1Compiler::Parse(TKvASN1Description description) {
  tree_ = std::make_unique<TKvLexemInfo>(DeclarationOf(description), nullptr);
  // A structure without any value is an empty structure, not an empty encoding.
  Root().MakePresent();
}

bool TKvASN1Compiler::Parse(TKvASN1Description description, TByteView data) {
  tree_ = std::make_unique<TKvLexemInfo>(DeclarationOf(description), nullptr);
  return tree_->MatchChildren(data);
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
