#include "ASN1/LexemInfo.h"

#include <algorithm>

#include "ASN1/Values.h"
#include "Base/Errors.h"
#include "Base/ListIndex.h"
#include "Base/Text.h"

namespace kelvorn {

TKvLexemInfo::TKvLexemInfo(const TKvLexemDeclaration& declaration, TKvLexemInfo* parent)
    : declaration_(declaration), parent_(parent), dataType_(declaration.Type), isNull_(!declaration.IsConstant) {}

TKvLexemInfo& TKvLexemInfo::Child(size_t index) {
  children_.resize(declaration_.Children.size());
  if (!children_[index]) children_[index] = std::make_unique<TKvLexemInfo>(declaration_.Children[index], this);
  return *children_[index];
}

const TKvLexemInfo::TElements& TKvLexemInfo::Children() {
  for (size_t i = 0; i < declaration_.Children.size(); ++i) Child(i);
  return children_;
}

TKvLexemInfo& TKvLexemInfo::GetValueByName(std::string_view name) {
  TKvLexemInfo* element = FindChild(name);
  if (!element) throw EKvError::Filled(seLexemNotFound, name);
  return element->GetChoiceLexem();
}

TKvLexemInfo* TKvLexemInfo::FindChild(std::string_view name) {
  if (!items_.empty()) {
    for (const auto& item : items_)
      if (TKvLexemInfo* element = item->FindChild(name)) return element;
    return nullptr;
  }
  for (const auto& child : Children())
    if (EqualsNoCase(child->Name(), name)) return child.get();
  for (const auto& child : Children()) {
    if (child->chosen_ && EqualsNoCase(child->chosen_->Name(), name)) return child->chosen_;
    if (TKvLexemInfo* element = child->GetChoiceLexem().FindChild(name)) return element;
  }
  return nullptr;
}

void TKvLexemInfo::SetChoiceLexem(std::string_view name) {
  const auto alternative =
      std::ranges::find_if(Children(), [name](const auto& child) { return EqualsNoCase(child->Name(), name); });
  if (dataType_ != dtChoice || alternative == children_.end()) throw EKvError(seInvalidInputArgs);
  chosen_ = alternative->get();
}

TKvLexemInfo& TKvLexemInfo::GetValue(size_t index) const {
  if (items_.empty()) throw EKvError(seInvalidInputArgs);
  return *ItemAt(items_, index);
}

TKvLexemInfo& TKvLexemInfo::AddValue() {
  SetValueCount(items_.size() + 1);
  return *items_.back();
}

void TKvLexemInfo::SetValueCount(size_t count) {
  if (!IsList()) throw EKvError(seCannotConvert);
  MakePresent();
  if (count < items_.size()) items_.resize(count);
  while (items_.size() < count)
    items_.emplace_back(std::make_unique<TKvLexemInfo>(declaration_, this))->isNull_ = false;
}

TByteView TKvLexemInfo::AsBytes() const {
  return DecodeBytes(dataType_, content_);
}
std::string TKvLexemInfo::AsString() const {
  return DecodeText(dataType_, content_);
}
std::u16string TKvLexemInfo::AsWideString() const {
  return Utf8ToUtf16(AsString());
}
bool TKvLexemInfo::AsBoolean() const {
  return DecodeBoolean(dataType_, content_);
}
int64_t TKvLexemInfo::AsInteger() const {
  return DecodeInteger(dataType_, content_);
}
TByteView TKvLexemInfo::AsBigInteger() const {
  return DecodeBigInteger(dataType_, content_);
}
std::string TKvLexemInfo::AsOID() const {
  return DecodeOID(dataType_, content_);
}
std::chrono::sys_seconds TKvLexemInfo::AsDateTime() const {
  return DecodeTime(dataType_, content_);
}

void TKvLexemInfo::SetAsBytes(TByteView value) {
  Store(EncodeBytes(dataType_, value));
}
void TKvLexemInfo::SetAsString(std::string_view value) {
  Store(EncodeText(dataType_, value));
}
void TKvLexemInfo::SetAsWideString(std::u16string_view value) {
  SetAsString(Utf16ToUtf8(value));
}
void TKvLexemInfo::SetAsBoolean(bool value) {
  Store(EncodeBoolean(dataType_, value));
}
void TKvLexemInfo::SetAsInteger(int64_t value) {
  Store(EncodeInteger(dataType_, value));
}
void TKvLexemInfo::SetAsBigInteger(TByteView value) {
  Store(EncodeBigInteger(dataType_, value));
}
void TKvLexemInfo::SetAsOID(std::string_view value) {
  Store(EncodeOID(dataType_, value));
}
void TKvLexemInfo::SetAsDateTime(std::chrono::sys_seconds value) {
  Store(EncodeTime(dataType_, value));
}

void TKvLexemInfo::SetEncodedData(TByteView value) {
  Store(ToBytes(value));
  isEncoded_ = true;
}

void TKvLexemInfo::SetDataType(TKvASN1DataType type) {
  if (dataType_ != dtAny) throw EKvError(seDataTypeIsSet);
  dataType_ = type;
}

void TKvLexemInfo::SetPreDefinedSize(size_t size) {
  MakePresent();
  size_ = size;
  isPreDefined_ = size > 0;
}

size_t TKvLexemInfo::Offset() const {
  if (encoded_.empty() || !parent_) return offset_;
  return Top().offset_ + (encoded_.data() - Top().encoded_.data());
}

TKvStreamInfo TKvLexemInfo::AsStreamInfo() const {
  const TKvLexemInfo& top = Top();
  if (isNull_) return {top.source_};
  if (!top.source_ || content_.data() == buffer_.data()) throw EKvError(seInternalError);
  return {top.source_, top.offset_ + (content_.data() - top.encoded_.data()), content_.size()};
}

void TKvLexemInfo::MakePresent() {
  for (TKvLexemInfo* element = this; element; element = element->parent_) {
    element->isNull_ = false;
    if (element->parent_ && element->parent_->dataType_ == dtChoice) element->parent_->chosen_ = element;
  }
}

void TKvLexemInfo::Store(TBytes content) {
  buffer_ = std::move(content);
  content_ = buffer_;
  isEncoded_ = false;
  MakePresent();
}

}  // namespace kelvorn
