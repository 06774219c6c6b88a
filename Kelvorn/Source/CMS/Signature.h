// The signatures of signed messages.
#pragma once

#include <bitset>

#include "CMS/Data.h"
#include "CMS/Identifiers.h"

namespace kelvorn {

// Attributes that a signature gets by itself.
enum TKvCMSIncludedAttribute : uint8_t { ciaContentType, ciaMessageDigest, ciaSigningTime };
using TKvCMSIncludedAttributes = std::bitset<3>;

// How to sign.
struct TKvCMSSignerInfo {
  TKvCertificate Certificate;  // with its private key
  TKvCMSSubjectIdentifierType SignerIdentifierType = sitIssuerAndSerialNumber;
  TKvHashAlgorithm DigestAlgorithm = haSHA2_256;
  // saUnknown stands for the usual one of the key, which for RSA is that of PKCS #1 v1.5.
  TKvSignatureAlgorithm SignatureAlgorithm = saUnknown;
  // Goes before SignatureAlgorithm. Its parameters say how PSS signs; without any, the mask is made by the digest
  // algorithm and the salt is as long as a digest.
  std::optional<TKvASN1AlgorithmIdentifier> SignatureAlgorithmIdentifier = {};
  // Those that SignedAttributes lacks are added. Without any attributes, the content itself is signed.
  TKvCMSIncludedAttributes IncludedAttributes = 0b111;
  TKvPKCS7Attributes SignedAttributes = {};
  TKvPKCS7Attributes UnsignedAttributes = {};

  TBytes CalcHash(const TKvCMSContent& content) const;
};

// The S/MIME capabilities of a signer, each with its parameters.
struct TKvCMSSMIMEAttributes : std::vector<TKvASN1Attribute> {
  TKvCMSSMIMEAttributes() = default;
  // From the content of a signed attribute's value, a SEQUENCE. Fails with seWrongDataFormat.
  explicit TKvCMSSMIMEAttributes(TByteView content);
  TBytes Encode() const;
};

struct TKvCMSSignature {
  TKvCMSSubjectIdentifier SignerIdentifier;
  TKvASN1AlgorithmIdentifier DigestAlgorithmIdentifier;
  TKvASN1AlgorithmIdentifier SignatureAlgorithmIdentifier;
  // Byte for byte as they were signed, since another encoding of the same attributes would have another hash. Empty
  // when the content itself was signed.
  TBytes SignedAttributesData;
  TBytes Signature;
  TKvPKCS7Attributes UnsignedAttributes;

  // Signs. Fails with seContentDataNotFound without a content, and with seSmallCertificateKeyLength.
  TKvCMSSignature(const TKvCMSSignerInfo& signer, const TKvCMSContent& content);
  explicit TKvCMSSignature(const TKvLexemInfo& element);

  TKvPKCS7Attributes SignedAttributes() const;
  // Empty, or the start of 1970, without such an attribute.
  std::string ContentType() const;
  TBytes MessageDigest() const;
  std::chrono::sys_seconds SigningTime() const;
  TKvCMSSMIMEAttributes SMIMEAttribute() const;

  // Fails with seInvalidSignature when the owner of the certificate has not signed this, and with
  // seInvalidMessageDigest when the content is another one. An empty content is not looked at, because messages may
  // leave it out: then CheckHash has to tell whether it is the signed one.
  void CheckSignature(const TKvCertificate& certificate, const TKvCMSContent& content) const;
  void CheckHash(const TKvCMSContent& content) const;
  TBytes CalcHash(const TKvCMSContent& content) const;

  int Version() const { return 1 + SignerIdentifier.VersionStep(); }
  void WriteTo(TKvLexemInfo& element) const;

 private:
  std::optional<TKvASN1Attribute> SignedValue(std::string_view oid) const;
  TKvHashAlgorithm DigestAlgorithm() const;
  std::optional<TKvPSSParams> PSSParams() const;
  TBytes CalcDataHash(const TKvCMSContent& content) const;
};

}  // namespace kelvorn
