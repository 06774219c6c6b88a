// Encoding a tree of elements.
#include <bit>

#include "ASN1/LexemInfo.h"
#include "ASN1/Values.h"
#include "Base/Errors.h"

namespace kelvorn {
namespace {

// The bytes that follow the first one of a length.
size_t LengthBytes(size_t length) {
  return length < 0x80 ? 0 : (std::bit_width(length) + 7) / 8;
}

size_t WithHeader(size_t length) {
  return 2 + LengthBytes(length) + length;
}

void AppendHeader(TBytes& out, uint8_t identifier, size_t length) {
  const size_t bytes = LengthBytes(length);
  out.push_back(identifier);
  out.push_back(bytes == 0 ? length : 0x80 | bytes);
  for (size_t i = bytes; i-- > 0;) out.push_back(length >> 8 * i & 0xFF);
}

}  // namespace

bool TKvLexemInfo::HasHeader() const {
  return parent_ && !isEncoded_ && dataType_ != dtChoice && dataType_ != dtImplicitArray && !IsItem();
}

size_t TKvLexemInfo::SizeInWrapper() const {
  return HasHeader() ? WithHeader(size_) : size_;
}

size_t TKvLexemInfo::Measure() {
  if (chosen_ && chosen_->isNull_ && !isEncoded_) isNull_ = true;
  if (isNull_) return 0;
  if (!isPreDefined_) size_ = MeasureContent();
  return HasWrapper() ? WithHeader(SizeInWrapper()) : SizeInWrapper();
}

size_t TKvLexemInfo::MeasureContent() {
  if (content_.empty() && !declaration_.FixedOID.empty()) SetAsOID(declaration_.FixedOID);
  if (content_.empty() && (dataType_ == dtInteger || dataType_ == dtEnumerated)) SetAsInteger(0);
  if (isEncoded_ || !content_.empty()) return content_.size();
  if (dataType_ == dtChoice || dataType_ == dtSimpleChoice) {
    if (!chosen_) throw EKvError(seChoiceLexemNotDefined);
    return chosen_->Measure();
  }
  size_t size = dataType_ == dtBit ? 1 : 0;
  for (const auto& part : Parts()) size += part->Measure();
  return size;
}

void TKvLexemInfo::Write(TBytes& out) {
  if (isNull_) return;
  if (HasWrapper()) AppendHeader(out, declaration_.Tag, SizeInWrapper());
  if (HasHeader()) AppendHeader(out, declaration_.IsImplicit ? declaration_.Tag : TagOfType(dataType_), size_);
  offset_ = out.size();
  if (isPreDefined_) return;
  if (!content_.empty()) {
    out.insert(out.end(), content_.begin(), content_.end());
  } else if (chosen_) {
    chosen_->Write(out);
  } else {
    if (dataType_ == dtBit) out.push_back(0);
    for (const auto& part : Parts()) part->Write(out);
  }
}

}  // namespace kelvorn
