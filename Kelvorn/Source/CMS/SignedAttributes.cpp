#include "CMS/SignedAttributes.h"

#include <algorithm>

#include "ASN1/Compiler.h"
#include "ASN1/Values.h"
#include "Base/Errors.h"

namespace kelvorn {
namespace {

// By TKvCMSIncludedAttribute.
constexpr std::string_view kOIds[] = {"1.2.840.113549.1.9.3", "1.2.840.113549.1.9.4", "1.2.840.113549.1.9.5",
                                      "1.2.840.113549.1.9.15"};

}  // namespace

TKvCMSSMIMEAttributes::TKvCMSSMIMEAttributes(TByteView content) {
  TKvASN1Compiler compiler;
  if (!compiler.Parse(asn1_SMIME_ATTRIBUTE_DESC, content)) throw EKvError(seWrongDataFormat);
  for (const TKvLexemInfo& item : compiler["Attrs"].Values()) emplace_back(item);
}

TBytes TKvCMSSMIMEAttributes::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_SMIME_ATTRIBUTE_DESC);
  for (const TKvASN1Attribute& attribute : *this) {
    TKvLexemInfo& item = compiler["Attrs"].AddValue();
    item["AttrType"].SetAsOID(attribute.OId.Value());
    if (attribute.ASN1DataType != dtAny) attribute.WriteValueTo(item["AttrValue"]);
  }
  return compiler.Build();
}

TKvCMSSignedAttributes TKvCMSSignedAttributes::Decode(TByteView data) {
  if (data.empty()) return {};
  TKvASN1Compiler compiler;
  if (!compiler.Parse(asn1_SIGNED_ATTRS_DESC, data)) throw EKvError(seWrongDataFormat);
  return TKvCMSSignedAttributes(compiler.Root());
}

TBytes TKvCMSSignedAttributes::EncodeSorted() const {
  TKvPKCS7Attributes sorted = *this;
  for (TKvPKCS7Attribute& attribute : sorted) std::ranges::sort(attribute.Values, {}, &TKvASN1Attribute::Encode);
  std::ranges::sort(sorted, {}, &TKvPKCS7Attribute::Encode);
  return sorted.Encode(asn1_SIGNED_ATTRS_DESC);
}

const TKvPKCS7Attribute* TKvCMSSignedAttributes::FindSignedAttribute(std::string_view oid) const {
  const auto found = std::ranges::find_if(*this, [oid](const auto& present) { return present.OId.Value() == oid; });
  return found == end() ? nullptr : &*found;
}

const TKvASN1Attribute* TKvCMSSignedAttributes::ValueOf(TKvCMSIncludedAttribute attribute) const {
  const TKvPKCS7Attribute* const found = FindSignedAttribute(kOIds[attribute]);
  return found && !found->Values.empty() ? &found->Values.front() : nullptr;
}

TKvCMSIncludedAttributes TKvCMSSignedAttributes::IncludedAttributes() const {
  TKvCMSIncludedAttributes included;
  for (const auto attribute : {ciaContentType, ciaMessageDigest, ciaSigningTime, ciaSMIMEAttribute})
    included[attribute] = ValueOf(attribute) != nullptr;
  return included;
}

void TKvCMSSignedAttributes::Remove(TKvCMSIncludedAttribute attribute) {
  std::erase_if(*this, [attribute](const auto& present) { return present.OId.Value() == kOIds[attribute]; });
}

std::string TKvCMSSignedAttributes::ContentType() const {
  const auto* const value = ValueOf(ciaContentType);
  return value ? value->AsString() : "";
}

TBytes TKvCMSSignedAttributes::MessageDigest() const {
  const auto* const value = ValueOf(ciaMessageDigest);
  return value ? value->RawData : TBytes{};
}

std::chrono::sys_seconds TKvCMSSignedAttributes::SigningTime() const {
  const auto* const value = ValueOf(ciaSigningTime);
  return value ? DecodeTime(value->ASN1DataType, value->RawData) : std::chrono::sys_seconds{};
}

TKvCMSSMIMEAttributes TKvCMSSignedAttributes::SMIMEAttribute() const {
  const auto* const value = ValueOf(ciaSMIMEAttribute);
  return value ? TKvCMSSMIMEAttributes(value->RawData) : TKvCMSSMIMEAttributes{};
}

void TKvCMSSignedAttributes::SetContentType(std::string_view oid) {
  Remove(ciaContentType);
  if (!oid.empty()) emplace_back(kOIds[ciaContentType]).AddValue(oid, dtObjectIdentifier);
}

void TKvCMSSignedAttributes::SetMessageDigest(TByteView digest) {
  Remove(ciaMessageDigest);
  if (!digest.empty()) emplace_back(kOIds[ciaMessageDigest]).AddValue(digest, dtOctetString);
}

void TKvCMSSignedAttributes::SetSigningTime(std::chrono::sys_seconds time) {
  using namespace std::chrono;
  Remove(ciaSigningTime);
  if (time == sys_seconds{}) return;
  // RFC 5652, 11.3: the short form as long as it can hold the year.
  const bool isShort = time >= sys_days(1950y / 1 / 1) && time < sys_days(2050y / 1 / 1);
  const TKvASN1DataType type = isShort ? dtUTCTime : dtGeneralizedTime;
  emplace_back(kOIds[ciaSigningTime]).AddValue(EncodeTime(type, time), type);
}

}  // namespace kelvorn
