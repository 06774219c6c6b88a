#include "ASN1/LexemInfo.h"

#include "ASN1/Values.h"
#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {

TKvLexemInfo::TKvLexemInfo(const TKvLexemDeclaration& declaration, TKvLexemInfo* parent)
    : declaration_(declaration), parent_(parent), dataType_(declaration.Type), isNull_(!declaration.IsConstant) {}

const TKvLexemInfo::TElements& TKvLexemInfo::Children() {
  if (children_.empty()) {
    children_.reserve(declaration_.Children.size());
    for (const TKvLexemDeclaration& child : declaration_.Children)
      children_.push_back(std::make_unique<TKvLexemInfo>(child, this));
  }
  return children_;
}

TKvLexemInfo& TKvLexemInfo::GetValueByName(std::string_view name) {
  TKvLexemInfo* element = Find(name);
  if (!element) throw EKvError::Filled(seLexemNotFound, name);
  return element->Chosen();
}

TKvLexemInfo* TKvLexemInfo::Find(std::string_view name) {
  if (!items_.empty()) {
    for (const auto& item : items_)
      if (TKvLexemInfo* element = item->Find(name)) return element;
    return nullptr;
  }
  for (const auto& child : Children())
    if (EqualsNoCase(child->Name(), name)) return child.get();
  for (const auto& child : Children()) {
    if (child->chosen_ && EqualsNoCase(child->chosen_->Name(), name)) return child->chosen_;
    if (TKvLexemInfo* element = child->Chosen().Find(name)) return element;
  }
  return nullptr;
}

TKvLexemInfo& TKvLexemInfo::AddValue() {
  items_.push_back(std::make_unique<TKvLexemInfo>(declaration_, this));
  items_.back()->MakePresent();
  return *items_.back();
}

TByteView TKvLexemInfo::AsBytes() const {
  return DecodeBytes(dataType_, content_);
}
std::string TKvLexemInfo::AsString() const {
  return DecodeText(dataType_, content_);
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
  Store({value.begin(), value.end()});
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
