// Attributes: values with an object identifier that says what they are.
#pragma once

#include "Certificates/AlgorithmIdentifier.h"

namespace kelvorn {

// One value, as names hold it.
struct TKvASN1Attribute {
  TKvOId OId;
  TKvASN1DataType ASN1DataType;
  TBytes RawData;  // the content, without identifier and length

  TKvASN1Attribute(std::string_view oid, TByteView value, TKvASN1DataType type);
  TKvASN1Attribute(std::string_view oid, std::string_view value, TKvASN1DataType type);
  // From an element with an "AttrType" and an "AttrValue".
  explicit TKvASN1Attribute(const TKvLexemInfo& element);

  std::string AsString() const;
  // Byte for byte: "US" differs from "us", and as a PrintableString from "US" as a UTF8String. The
  // identifiers are not compared.
  bool Equals(const TKvASN1Attribute& other) const;
  // The identifier and the value, without a sequence around them.
  TBytes Encode() const;
  void WriteValueTo(TKvLexemInfo& element) const;
};

using TKvASN1Attributes = std::vector<TKvASN1Attribute>;

// Several values of one kind, as PKCS #7 and CMS messages have them.
struct TKvPKCS7Attribute {
  TKvOId OId;
  TKvASN1Attributes Values;

  explicit TKvPKCS7Attribute(std::string_view oid = {}) : OId(oid) {}
  explicit TKvPKCS7Attribute(const TKvLexemInfo& element);

  // The value is bytes or text.
  template <class TValue>
  void AddValue(const TValue& value, TKvASN1DataType type) {
    Values.emplace_back(OId.Value(), value, type);
  }
  void DeleteValue(size_t index);

  TBytes Encode() const;
};

struct TKvPKCS7Attributes : std::vector<TKvPKCS7Attribute> {
  TKvPKCS7Attributes() = default;
  explicit TKvPKCS7Attributes(const TKvLexemInfo& set);

  // In the order of the list. The description is that of a set of attributes, under whatever tag.
  TBytes Encode(TKvASN1Description description = asn1_ATTRIBUTES_DESC) const;
};

}  // namespace kelvorn
