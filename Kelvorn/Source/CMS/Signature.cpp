#include "CMS/Signature.h"

#include <algorithm>

#include "ASN1/Values.h"
#include "Base/Errors.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {
namespace {

constexpr std::string_view kContentType = "1.2.840.113549.1.9.3";
constexpr std::string_view kMessageDigest = "1.2.840.113549.1.9.4";
constexpr std::string_view kSigningTime = "1.2.840.113549.1.9.5";
constexpr std::string_view kSMIMECapabilities = "1.2.840.113549.1.9.15";

TKvSignatureAlgorithm UsualAlgorithm(TKvAsymmetricAlgorithm key, TKvHashAlgorithm digest) {
  constexpr TKvSignatureAlgorithm kEC[] = {saEC_SHA1, saEC_SHA224, saEC_SHA256, saEC_SHA384, saEC_SHA512};
  constexpr TKvSignatureAlgorithm kDSA[] = {saDSA_SHA1, saDSA_SHA224, saDSA_SHA256};
  if (key == aaRSA) return saRSA_Encryption;
  for (const TKvSignatureAlgorithm algorithm : key == aaEC ? std::span<const TKvSignatureAlgorithm>(kEC) : kDSA)
    if (CipherFactory::GetHashAlgFromSignAlg(algorithm) == digest) return algorithm;
  throw EKvError(seInvalidSignatureAlgorithm);
}

TKvASN1AlgorithmIdentifier SignatureIdentifier(const TKvCMSSignerInfo& signer, const TKvKey& key) {
  if (key.SignsWholeMessages()) throw EKvError(seInvalidSignatureAlgorithm);
  const TKvHashAlgorithm digest = signer.DigestAlgorithm;
  const auto& given = signer.SignatureAlgorithmIdentifier;
  TKvSignatureAlgorithm algorithm =
      given ? CipherFactory::OidToSignatureAlgorithm(given->Algorithm.Value()) : signer.SignatureAlgorithm;
  if (algorithm == saUnknown) algorithm = UsualAlgorithm(key.Algorithm(), digest);
  if (algorithm == saRSA_Encryption) return TKvASN1AlgorithmIdentifier::RSA();

  auto identifier = given.value_or(TKvASN1AlgorithmIdentifier(CipherFactory::SignatureAlgorithmToOid(algorithm)));
  TKvHashAlgorithm named = CipherFactory::GetHashAlgFromSignAlg(algorithm);
  if (algorithm == saRSA_PSS_Encryption) {
    const auto saltLength = static_cast<int64_t>(CipherFactory::CreateHash(digest)->HashSize());
    if (identifier.Parameters.empty()) identifier.Parameters = TKvPSSParams{digest, digest, saltLength}.Encode();
    named = TKvPSSParams::Decode(identifier.Parameters).HashAlgorithm;
  }
  if (named != haNone && named != digest) throw EKvError(seInvalidSignatureAlgorithm);
  return identifier;
}

TBytes HashOf(TKvHashAlgorithm algorithm, const TKvCMSContent& content) {
  const auto hash = CipherFactory::CreateHash(algorithm);
  content.ForEachPiece([&hash](TByteView piece) { hash->TransformBlock(piece); });
  return hash->TransformFinalBlock({});
}

TBytes HashContent(TKvHashAlgorithm algorithm, const TKvCMSContent& content) {
  if (content.Size() == 0) throw EKvError(seContentDataNotFound);
  return HashOf(algorithm, content);
}

TKvPKCS7Attributes AttributesToSign(const TKvCMSSignerInfo& signer, const TKvCMSContent& content) {
  TKvPKCS7Attributes attributes = signer.SignedAttributes;
  const auto isWanted = [&](TKvCMSIncludedAttribute attribute, std::string_view oid) {
    return signer.IncludedAttributes[attribute] &&
           std::ranges::none_of(attributes, [oid](const auto& present) { return present.OId.Value() == oid; });
  };
  if (isWanted(ciaContentType, kContentType))
    attributes.emplace_back(kContentType).AddValue(kCMSPlainData, dtObjectIdentifier);
  if (isWanted(ciaMessageDigest, kMessageDigest))
    attributes.emplace_back(kMessageDigest).AddValue(HashContent(signer.DigestAlgorithm, content), dtOctetString);
  if (isWanted(ciaSigningTime, kSigningTime)) {
    const auto now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
    // RFC 5652, 11.3: the short form as long as it can hold the year.
    const auto type = now < std::chrono::sys_days(std::chrono::year(2050) / 1 / 1) ? dtUTCTime : dtGeneralizedTime;
    attributes.emplace_back(kSigningTime).AddValue(EncodeTime(type, now), type);
  }
  // The order in which DER has the members of a set.
  std::ranges::sort(attributes, {}, &TKvPKCS7Attribute::Encode);
  return attributes;
}

}  // namespace

TBytes TKvCMSSignerInfo::CalcHash(const TKvCMSContent& content) const {
  return HashOf(DigestAlgorithm, content);
}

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

TKvCMSSignature::TKvCMSSignature(const TKvCMSSignerInfo& signer, const TKvCMSContent& content)
    : SignerIdentifier(signer.Certificate, signer.SignerIdentifierType),
      DigestAlgorithmIdentifier(CipherFactory::HashAlgorithmToOid(signer.DigestAlgorithm)),
      UnsignedAttributes(signer.UnsignedAttributes) {
  const TKvKey key = SafeKeyOf(signer.Certificate);
  SignatureAlgorithmIdentifier = SignatureIdentifier(signer, key);
  if (const TKvPKCS7Attributes attributes = AttributesToSign(signer, content); !attributes.empty())
    SignedAttributesData = attributes.Encode(asn1_SIGNED_ATTRS_DESC);
  Signature = key.SignHash(CalcDataHash(content), DigestAlgorithm(), PSSParams());
}

TKvCMSSignature::TKvCMSSignature(const TKvLexemInfo& element)
    : SignerIdentifier(element["Sid"]),
      DigestAlgorithmIdentifier(element["DigestAlgorithm"]),
      SignatureAlgorithmIdentifier(element["SignatureAlgorithm"]),
      SignedAttributesData(ToBytes(element["SignedAttrs"].EncodedData())),
      Signature(ToBytes(element["Signature"].AsBytes())),
      UnsignedAttributes(element["UnsignedAttrs"]) {}

void TKvCMSSignature::WriteTo(TKvLexemInfo& element) const {
  element["Version"].SetAsInteger(Version());
  SignerIdentifier.WriteTo(element["Sid"]);
  DigestAlgorithmIdentifier.WriteTo(element["DigestAlgorithm"]);
  if (!SignedAttributesData.empty()) element["SignedAttrs"].SetEncodedData(SignedAttributesData);
  SignatureAlgorithmIdentifier.WriteTo(element["SignatureAlgorithm"]);
  element["Signature"].SetAsBytes(Signature);
  if (!UnsignedAttributes.empty())
    element["UnsignedAttrs"].SetEncodedData(UnsignedAttributes.Encode(asn1_UNSIGNED_ATTRS_DESC));
}

TKvPKCS7Attributes TKvCMSSignature::SignedAttributes() const {
  TKvASN1Compiler compiler;
  if (SignedAttributesData.empty()) return {};
  if (!compiler.Parse(asn1_SIGNED_ATTRS_DESC, SignedAttributesData)) throw EKvError(seWrongDataFormat);
  return TKvPKCS7Attributes(compiler.Root());
}

std::optional<TKvASN1Attribute> TKvCMSSignature::SignedValue(std::string_view oid) const {
  for (const TKvPKCS7Attribute& attribute : SignedAttributes())
    if (attribute.OId.Value() == oid && !attribute.Values.empty()) return attribute.Values.front();
  return std::nullopt;
}

std::string TKvCMSSignature::ContentType() const {
  const auto value = SignedValue(kContentType);
  return value ? value->AsString() : "";
}

TBytes TKvCMSSignature::MessageDigest() const {
  const auto value = SignedValue(kMessageDigest);
  return value ? value->RawData : TBytes{};
}

std::chrono::sys_seconds TKvCMSSignature::SigningTime() const {
  const auto value = SignedValue(kSigningTime);
  return value ? DecodeTime(value->ASN1DataType, value->RawData) : std::chrono::sys_seconds{};
}

TKvCMSSMIMEAttributes TKvCMSSignature::SMIMEAttribute() const {
  const auto value = SignedValue(kSMIMECapabilities);
  return value ? TKvCMSSMIMEAttributes(value->RawData) : TKvCMSSMIMEAttributes{};
}

void TKvCMSSignature::CheckSignature(const TKvCertificate& certificate, const TKvCMSContent& content) const {
  if (Signature.empty()) throw EKvError(seSignatureNotFound);
  if (certificate.Key().SignsWholeMessages()) throw EKvError(seInvalidSignatureAlgorithm);
  if (!SignedAttributesData.empty() && content.Size() > 0) CheckHash(content);
  if (!certificate.Key().VerifyHashSign(CalcDataHash(content), Signature, DigestAlgorithm(), PSSParams()))
    throw EKvError(seInvalidSignature);
}

void TKvCMSSignature::CheckHash(const TKvCMSContent& content) const {
  const TBytes digest = MessageDigest();
  if (digest.empty()) throw EKvError(seMessageDigestNotExists);
  if (digest != CalcHash(content)) throw EKvError(seInvalidMessageDigest);
}

TBytes TKvCMSSignature::CalcHash(const TKvCMSContent& content) const {
  return HashOf(DigestAlgorithm(), content);
}

// What is signed: the attributes, which have the content's digest among them, or the content itself.
TBytes TKvCMSSignature::CalcDataHash(const TKvCMSContent& content) const {
  if (SignedAttributesData.empty()) return HashContent(DigestAlgorithm(), content);
  if (MessageDigest().empty()) throw EKvError(seMessageDigestNotExists);
  TBytes attributes = SignedAttributesData;
  attributes[0] = TagOfType(dtSet);  // the message has a tag [0] there, which is not signed
  return CalcHash(attributes);
}

TKvHashAlgorithm TKvCMSSignature::DigestAlgorithm() const {
  return CipherFactory::OidToHashAlgorithm(DigestAlgorithmIdentifier.Algorithm.Value());
}

std::optional<TKvPSSParams> TKvCMSSignature::PSSParams() const {
  const auto& [algorithm, parameters] = SignatureAlgorithmIdentifier;
  if (CipherFactory::OidToSignatureAlgorithm(algorithm.Value()) != saRSA_PSS_Encryption) return std::nullopt;
  return parameters.empty() ? TKvPSSParams{} : TKvPSSParams::Decode(parameters);
}

}  // namespace kelvorn
