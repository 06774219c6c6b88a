/*
 * Converts attributes between parsed elements, text and their encoding. A single value keeps its
 * type beside its bare content, since the content alone does not tell how to read it. The PKCS #7
 * attribute groups such values under one identifier, and the list of these reads and writes a
 * whole set.
 */
#include "Certificates/Attributes.h"

#include "ASN1/Compiler.h"
#include "ASN1/Values.h"
#include "Base/ListIndex.h"

namespace kelvorn {

TKvASN1Attribute::TKvASN1Attribute(std::string_view oid, TByteView value, TKvASN1DataType type)
    : OId(oid), ASN1DataType(type), RawData(value.begin(), value.end()) {}

// The text is encoded as the given type and decoded again as bytes, which leaves the content that
// RawData holds. AsString goes the opposite way.
TKvASN1Attribute::TKvASN1Attribute(std::string_view oid, std::string_view value, TKvASN1DataType type)
    : TKvASN1Attribute(oid, DecodeBytes(type, EncodeText(type, value)), type) {}

TKvASN1Attribute::TKvASN1Attribute(const TKvLexemInfo& element)
    : TKvASN1Attribute(element["AttrType"].AsOID(), element["AttrValue"].AsBytes(), element["AttrValue"].DataType()) {
}

std::string TKvASN1Attribute::AsString() const {
  return DecodeText(ASN1DataType, EncodeBytes(ASN1DataType, RawData));
}

bool TKvASN1Attribute::Equals(const TKvASN1Attribute& other) const {
  return ASN1DataType == other.ASN1DataType && RawData == other.RawData;
}

TBytes TKvASN1Attribute::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_ATTR_AND_VALUE_DESC);
  compiler["AttrType"].SetAsOID(OId.Value());
  WriteValueTo(compiler["AttrValue"]);
  return compiler.Build();
}

void TKvASN1Attribute::WriteValueTo(TKvLexemInfo& element) const {
  element.SetDataType(ASN1DataType);
  element.SetAsBytes(RawData);
}

TKvPKCS7Attribute::TKvPKCS7Attribute(const TKvLexemInfo& element) : OId(element["Type"].AsOID()) {
  for (const TKvLexemInfo& item : element["Values"].Values()) {
    const TKvLexemInfo& value = item["Value"];
    // AddValue gives each value the identifier of the attribute, so OId has to be set before the
    // values are read.
    AddValue(value.AsBytes(), value.DataType());
  }
}

void TKvPKCS7Attribute::DeleteValue(size_t index) {
  EraseAt(Values, index);
}

TBytes TKvPKCS7Attribute::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_ATTRIBUTE_DESC);
  compiler["Type"].SetAsOID(OId.Value());
  TKvLexemInfo& values = compiler["Values"];
  values.SetValueCount(0);  // also a set without values is there
  // Only type and content are written per value; the identifier stands once, in "Type".
  for (const TKvASN1Attribute& value : Values) value.WriteValueTo(values.AddValue()["Value"]);
  return compiler.Build();
}

TKvPKCS7Attributes::TKvPKCS7Attributes(const TKvLexemInfo& set) {
  for (const TKvLexemInfo& item : set.Values()) emplace_back(item);
}

TBytes TKvPKCS7Attributes::Encode(TKvASN1Description description) const {
  TKvASN1Compiler compiler;
  compiler.Parse(description);
  // Each attribute is encoded on its own and becomes the content of a new member, so the
  // description passed in decides only what surrounds the attributes.
  for (const TKvPKCS7Attribute& attribute : *this) compiler.Root().AddValue().SetAsBytes(attribute.Encode());
  return compiler.Build();
}

}  // namespace kelvorn
