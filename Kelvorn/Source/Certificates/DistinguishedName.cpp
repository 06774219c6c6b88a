#include "Certificates/DistinguishedName.h"

#include <algorithm>

#include "ASN1/Compiler.h"
#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {

TKvRelativeDistinguishedName::TKvRelativeDistinguishedName(const TKvLexemInfo& set) {
  for (const TKvLexemInfo& item : set.Values()) emplace_back(item);
}

const TKvASN1Attribute* TKvRelativeDistinguishedName::Find(std::string_view oid) const {
  const auto found = std::ranges::find_if(*this, [oid](const TKvASN1Attribute& attribute) {
    return EqualsNoCase(attribute.OId.Value(), oid) || EqualsNoCase(attribute.OId.FriendlyName(), oid);
  });
  return found == end() ? nullptr : &*found;
}

bool TKvRelativeDistinguishedName::operator==(const TKvRelativeDistinguishedName& other) const {
  return std::ranges::is_permutation(*this, other, [](const TKvASN1Attribute& a, const TKvASN1Attribute& b) {
    return a.OId.Value() == b.OId.Value() && a.HasSameValue(b);
  });
}

std::string TKvRelativeDistinguishedName::ToString() const {
  return Join(*this, ", ", [](const TKvASN1Attribute& attribute) {
    return attribute.OId.FriendlyName() + "=" + attribute.AsString();
  });
}

TBytes TKvRelativeDistinguishedName::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_RDN_FORMAT);
  for (const TKvASN1Attribute& attribute : *this) {
    TKvLexemInfo& item = compiler.Root().AddValue();
    item["AttrType"].SetAsOID(attribute.OId.Value());
    attribute.WriteValueTo(item["AttrValue"]);
  }
  return compiler.Build();
}

TKvDistinguishedName::TKvDistinguishedName(const TKvLexemInfo& sequence) {
  for (const TKvLexemInfo& item : sequence.Values()) emplace_back(item["Attrs"]);
}

bool TKvDistinguishedName::Decode(TByteView data) {
  TKvASN1Compiler compiler;
  if (!compiler.Parse(asn1_DISTINGUISHED_NAMES, data)) return false;
  *this = TKvDistinguishedName(compiler["Names"]);
  return true;
}

TBytes TKvDistinguishedName::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_DISTINGUISHED_NAME_FORMAT);
  for (const TKvRelativeDistinguishedName& level : *this) compiler.Root().AddValue().SetEncodedData(level.Encode());
  return compiler.Build();
}

void TKvDistinguishedName::Add(std::string_view oid, std::string_view value, TKvASN1DataType type) {
  emplace_back().emplace_back(oid, value, type);
}

const TKvASN1Attribute* TKvDistinguishedName::Find(std::string_view oid) const {
  for (const TKvRelativeDistinguishedName& level : *this)
    if (const TKvASN1Attribute* attribute = level.Find(oid)) return attribute;
  return nullptr;
}

std::string TKvDistinguishedName::GetValue(std::string_view oid) const {
  const TKvASN1Attribute* attribute = Find(oid);
  if (!attribute) throw EKvError::Filled(seDistinguishedNameNotFound, oid);
  return attribute->AsString();
}

std::string TKvDistinguishedName::ToString() const {
  return Join(*this, "; ", [](const TKvRelativeDistinguishedName& level) { return level.ToString(); });
}

}  // namespace kelvorn
