// The elements of ASN.1 structures.
#pragma once

#include <chrono>
#include <memory>
#include <ranges>

#include "ASN1/Declaration.h"
#include "Base/Streams.h"

namespace kelvorn {

struct TKvASN1Encoding;

// One element, with those inside it. A tree of them either is what a description found in parsed data, or is filled
// with values to be encoded. Parsed data is not copied: it must outlive the elements and the views that they return.
class TKvLexemInfo {
 public:
  TKvLexemInfo(const TKvLexemDeclaration& declaration, TKvLexemInfo* parent);
  TKvLexemInfo(const TKvLexemInfo&) = delete;
  TKvLexemInfo& operator=(const TKvLexemInfo&) = delete;

  std::string_view Name() const { return declaration_.Name; }
  // Where the description leaves the type open, it is that of the data.
  TKvASN1DataType DataType() const { return dataType_; }
  // Absent: not in the data, or without a value so far.
  bool IsNull() const { return isNull_; }

  // The inner element of this name, in any letter case: one directly inside, else the first that is found deeper. For
  // a CHOICE, this is the alternative in use. Fails with seLexemNotFound.
  TKvLexemInfo& GetValueByName(std::string_view name);
  TKvLexemInfo& operator[](std::string_view name) { return GetValueByName(name); }
  const TKvLexemInfo& operator[](std::string_view name) const { return const_cast<TKvLexemInfo&>(*this)[name]; }

  // The alternative in use of a CHOICE; else the element itself.
  TKvLexemInfo& GetChoiceLexem() { return chosen_ ? *chosen_ : *this; }
  // Chooses by name, as giving an alternative a value does. Fails with seInvalidInputArgs.
  void SetChoiceLexem(std::string_view name);

  // The items of a SEQUENCE OF or SET OF.
  auto Values() const {
    return items_ | std::views::transform([](const auto& item) -> TKvLexemInfo& { return *item; });
  }
  size_t ValueCount() const { return items_.size(); }
  // Fails with seInvalidInputArgs where there are no items at all.
  TKvLexemInfo& GetValue(size_t index) const;
  // These two make the element present, also with no items. Any other element fails with seCannotConvert.
  TKvLexemInfo& AddValue();
  void SetValueCount(size_t count);

  // The value as Values.h describes it for each type; an absent one is empty, false or 0.
  TByteView AsBytes() const;
  std::string AsString() const;
  std::u16string AsWideString() const;
  bool AsBoolean() const;
  int64_t AsInteger() const;
  TByteView AsBigInteger() const;
  std::string AsOID() const;
  std::chrono::sys_seconds AsDateTime() const;
  // Where the content stands in the stream that was parsed. Fails with seInternalError for content from elsewhere.
  TKvStreamInfo AsStreamInfo() const;
  // The whole element with its identifier and length, and with the wrapper that an explicit tag is.
  TByteView EncodedData() const { return encoded_; }

  // A value makes the element present, and everything around it.
  void SetAsBytes(TByteView value);
  void SetAsString(std::string_view value);
  void SetAsWideString(std::u16string_view value);
  void SetAsBoolean(bool value);
  void SetAsInteger(int64_t value);
  void SetAsBigInteger(TByteView value);
  void SetAsOID(std::string_view value);
  void SetAsDateTime(std::chrono::sys_seconds value);
  // The element ready-made. Only the wrapper of an explicit tag is still put around it.
  void SetEncodedData(TByteView value);
  // An ANY takes its type before its value, and once.
  void SetDataType(TKvASN1DataType type);
  // Announces content that the caller will insert into the finished encoding, at Offset(). The lengths in front of it
  // count it already.
  void SetPreDefinedSize(size_t size);
  // Where the content stands in the encoding that was built last. Of a parsed element, where its EncodedData stand in
  // the data or the stream.
  size_t Offset() const;

 private:
  friend class TKvASN1Compiler;
  using TElements = std::vector<std::unique_ptr<TKvLexemInfo>>;

  // Items share the declaration of the element that they are repeated in.
  bool IsItem() const { return parent_ && &parent_->declaration_ == &declaration_; }
  bool IsList() const { return declaration_.IsRepeated && !IsItem(); }
  const TElements& Parts() { return IsList() ? items_ : Children(); }
  const TKvLexemInfo& Top() const { return parent_ ? parent_->Top() : *this; }
  TKvLexemInfo& Child(size_t index);
  const TElements& Children();
  TKvLexemInfo* FindChild(std::string_view name);
  void MakePresent();
  void Store(TBytes content);

  // Reading: whether data fit the declaration.
  bool Match(const TKvASN1Encoding& encoding);
  bool MatchContent();
  bool MatchChildren(TByteView& data);
  bool MatchItems(TByteView data);

  // Writing: the sizes first, because they stand in front of what they measure.
  bool HasHeader() const;
  bool HasWrapper() const { return declaration_.HasWrapper() && !IsItem(); }
  size_t SizeInWrapper() const;
  size_t Measure();
  size_t MeasureContent();
  void Write(TBytes& out);

  const TKvLexemDeclaration& declaration_;
  TKvLexemInfo* const parent_;
  TElements children_;              // for each inner declaration one, made on first use
  TElements items_;                 // of a repeated element
  TKvLexemInfo* chosen_ = nullptr;  // the alternative in use of a CHOICE
  TKvASN1DataType dataType_;
  bool isNull_;
  bool isEncoded_ = false;     // the content to write is the complete element
  bool isPreDefined_ = false;  // the content has size_ bytes, which are not written
  TByteView encoded_;
  TByteView content_;
  TBytes buffer_;  // behind content_ when a value was set
  size_t size_ = 0;
  size_t offset_ = 0;
  std::istream* source_ = nullptr;  // of the top element, when a stream was parsed
};

}  // namespace kelvorn
