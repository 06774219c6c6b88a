#include "CMS/Signature.h"

#include "ASN1/Values.h"
#include "Base/Errors.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {
namespace {

// The parameters that a certificate binds its key to, which may be none. Nothing unless the key is for PSS alone.
std::optional<TBytes> PSSParametersOf(const TKvCertificate& certificate) {
  TKvASN1Compiler elements;
  elements.Parse(asn1_CERTIFICATE_DESC, certificate.RawData());
  const TKvASN1AlgorithmIdentifier key(elements["SubjectPublicKeyInfo"]["Algorithm"]);
  if (key.Algorithm.Value() != CipherFactory::SignatureAlgorithmToOid(saRSA_PSS_Encryption)) return std::nullopt;
  return key.Parameters();
}

TKvASN1AlgorithmIdentifier DigestIdentifier(const TKvCMSSignerInfo& signer) {
  if (signer.DigestAlgorithmIdentifier) return *signer.DigestAlgorithmIdentifier;
  return TKvASN1AlgorithmIdentifier(CipherFactory::HashAlgorithmToOid(signer.DigestAlgorithm));
}

TKvHashAlgorithm DigestOf(const TKvCMSSignerInfo& signer) {
  return CipherFactory::OidToHashAlgorithm(DigestIdentifier(signer).Algorithm.Value());
}

TKvAsymmetricAlgorithm KeyOf(TKvSignatureAlgorithm algorithm) {
  return algorithm < saDSA_Encryption ? aaRSA : algorithm < saEC_SHA1 ? aaDSA : aaEC;
}

TKvSignatureAlgorithm UsualAlgorithm(const TKvCMSSignerInfo& signer, TKvAsymmetricAlgorithm key) {
  if (key == aaRSA) return PSSParametersOf(signer.Certificate) ? saRSA_PSS_Encryption : saRSA_Encryption;
  for (const TKvSignatureAlgorithm algorithm :
       {saEC_SHA1, saEC_SHA224, saEC_SHA256, saEC_SHA384, saEC_SHA512, saDSA_SHA1, saDSA_SHA224, saDSA_SHA256})
    if (KeyOf(algorithm) == key && CipherFactory::GetHashAlgFromSignAlg(algorithm) == DigestOf(signer))
      return algorithm;
  throw EKvError(seInvalidSignatureAlgorithm);
}

TBytes PSSParametersFor(const TKvCMSSignerInfo& signer) {
  const auto& given = signer.SignatureAlgorithmIdentifier;
  if (given && !given->Parameters().empty()) return given->Parameters();
  if (const auto bound = PSSParametersOf(signer.Certificate); bound && !bound->empty()) return *bound;
  const TKvHashAlgorithm digest = DigestOf(signer);
  return TKvPSSParams{digest, digest, static_cast<int64_t>(CipherFactory::CreateHash(digest)->HashSize())}.Encode();
}

TKvASN1AlgorithmIdentifier SignatureIdentifier(const TKvCMSSignerInfo& signer, const TKvKey& key) {
  const auto& given = signer.SignatureAlgorithmIdentifier;
  TKvSignatureAlgorithm algorithm =
      given ? CipherFactory::OidToSignatureAlgorithm(given->Algorithm.Value()) : signer.SignatureAlgorithm;
  if (algorithm == saUnknown) algorithm = UsualAlgorithm(signer, key.Algorithm());
  if (key.SignsWholeMessages() || KeyOf(algorithm) != key.Algorithm()) throw EKvError(seInvalidSignatureAlgorithm);
  if (algorithm == saRSA_Encryption) return TKvASN1AlgorithmIdentifier::RSA();

  TKvASN1AlgorithmIdentifier identifier(CipherFactory::SignatureAlgorithmToOid(algorithm));
  TKvHashAlgorithm named = CipherFactory::GetHashAlgFromSignAlg(algorithm);
  if (algorithm == saRSA_PSS_Encryption) {
    identifier.SetParameters(PSSParametersFor(signer));
    named = TKvPSSParams::Decode(identifier.Parameters()).HashAlgorithm;
  }
  if (named != haNone && named != DigestOf(signer)) throw EKvError(seInvalidSignatureAlgorithm);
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

TKvCMSSignedAttributes PrepareSignedAttributes(const TKvCMSSignerInfo& signer, const TKvCMSContent& content) {
  using namespace std::chrono;
  TKvCMSSignedAttributes attributes = signer.SignedAttributes;
  for (const auto attribute : {ciaContentType, ciaMessageDigest, ciaSigningTime})
    if (!signer.IncludedAttributes[attribute]) attributes.Remove(attribute);
  const TKvCMSIncludedAttributes missing = signer.IncludedAttributes & ~attributes.IncludedAttributes();
  if (missing[ciaContentType]) attributes.SetContentType(kCMSPlainData);
  if (missing[ciaMessageDigest]) attributes.SetMessageDigest(HashContent(DigestOf(signer), content));
  if (missing[ciaSigningTime]) attributes.SetSigningTime(floor<seconds>(system_clock::now()));
  return attributes;
}

}  // namespace

void TKvCMSSignerInfo::SetContentType(std::string_view oid) {
  SignedAttributes.SetContentType(oid);
  IncludedAttributes[ciaContentType] = !oid.empty();
}

void TKvCMSSignerInfo::SetMessageDigest(TByteView digest) {
  SignedAttributes.SetMessageDigest(digest);
  IncludedAttributes[ciaMessageDigest] = !digest.empty();
}

void TKvCMSSignerInfo::SetSigningTime(std::chrono::sys_seconds time) {
  SignedAttributes.SetSigningTime(time);
  IncludedAttributes[ciaSigningTime] = time != std::chrono::sys_seconds{};
}

TBytes TKvCMSSignerInfo::CalcHash(const TKvCMSContent& content) const {
  return HashOf(DigestOf(*this), content);
}

TKvCMSSignature::TKvCMSSignature(const TKvCMSSignerInfo& signer, const TKvCMSContent& content)
    : SignerIdentifier(signer.Certificate, signer.SignerIdentifierType),
      DigestAlgorithmIdentifier(DigestIdentifier(signer)),
      UnsignedAttributes(signer.UnsignedAttributes) {
  const TKvKey key = SafeKeyOf(signer.Certificate);
  SignatureAlgorithmIdentifier = SignatureIdentifier(signer, key);
  if (const TKvCMSSignedAttributes attributes = PrepareSignedAttributes(signer, content); !attributes.empty())
    SignedAttributesData = attributes.EncodeSorted();
  Signature = key.SignHash(CalcDataHash(content), DigestAlgorithm(), PSSParams(signer.Certificate));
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

void TKvCMSSignature::CheckSignature(const TKvCertificate& certificate, const TKvCMSContent& content) const {
  if (Signature.empty()) throw EKvError(seSignatureNotFound);
  const TKvKey key = certificate.Key();
  if (key.SignsWholeMessages()) throw EKvError(seInvalidSignatureAlgorithm);
  if (!SignedAttributesData.empty() && content.Size() > 0) CheckHash(content);
  if (!key.VerifyHashSign(CalcDataHash(content), Signature, DigestAlgorithm(), PSSParams(certificate)))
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

std::optional<TKvPSSParams> TKvCMSSignature::PSSParams(const TKvCertificate& certificate) const {
  const TKvOId& algorithm = SignatureAlgorithmIdentifier.Algorithm;
  const TBytes& parameters = SignatureAlgorithmIdentifier.Parameters();
  if (CipherFactory::OidToSignatureAlgorithm(algorithm.Value()) != saRSA_PSS_Encryption) return std::nullopt;
  const TBytes named = parameters.empty() ? PSSParametersOf(certificate).value_or(TBytes()) : parameters;
  return named.empty() ? TKvPSSParams{} : TKvPSSParams::Decode(named);
}

}  // namespace kelvorn
