// The signatures of signed messages.
#pragma once

#include "CMS/Data.h"
#include "CMS/Identifiers.h"
#include "CMS/SignedAttributes.h"

namespace kelvorn {

// How to sign.
struct TKvCMSSignerInfo {
  TKvCertificate Certificate;  // with its private key
  TKvCMSSubjectIdentifierType SignerIdentifierType = sitIssuerAndSerialNumber;
  TKvHashAlgorithm DigestAlgorithm = haSHA2_256;
  // saUnknown stands for the usual one of the key, which for RSA is that of PKCS #1 v1.5 unless the key is for PSS.
  TKvSignatureAlgorithm SignatureAlgorithm = saUnknown;
  // These go before the two above. The parameters of the second say how PSS signs. Without any, those count that the
  // certificate binds its key to; else the mask is made by the digest algorithm and the salt is as long as a digest.
  std::optional<TKvASN1AlgorithmIdentifier> DigestAlgorithmIdentifier = {};
  std::optional<TKvASN1AlgorithmIdentifier> SignatureAlgorithmIdentifier = {};
  // Of content type, digest and time, exactly these are signed: as SignedAttributes has them, or else as they are
  // found. Without any attributes, the content itself is signed.
  TKvCMSIncludedAttributes IncludedAttributes = 0b111;
  TKvCMSSignedAttributes SignedAttributes = {};
  TKvPKCS7Attributes UnsignedAttributes = {};

  // A value includes the attribute. An empty one, or the start of 1970, leaves it out.
  void SetContentType(std::string_view oid);
  void SetMessageDigest(TByteView digest);
  void SetSigningTime(std::chrono::sys_seconds time);

  TBytes CalcHash(const TKvCMSContent& content) const;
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

  // Signs. Fails with seContentDataNotFound without a content, with seSmallCertificateKeyLength, and with
  // seInvalidSignatureAlgorithm for an algorithm that does not suit the key or the digest.
  TKvCMSSignature(const TKvCMSSignerInfo& signer, const TKvCMSContent& content);
  explicit TKvCMSSignature(const TKvLexemInfo& element);

  TKvCMSSignedAttributes SignedAttributes() const { return TKvCMSSignedAttributes::Decode(SignedAttributesData); }
  TKvCMSIncludedAttributes IncludedAttributes() const { return SignedAttributes().IncludedAttributes(); }
  std::string ContentType() const { return SignedAttributes().ContentType(); }
  TBytes MessageDigest() const { return SignedAttributes().MessageDigest(); }
  std::chrono::sys_seconds SigningTime() const { return SignedAttributes().SigningTime(); }
  TKvCMSSMIMEAttributes SMIMEAttribute() const { return SignedAttributes().SMIMEAttribute(); }

  // Fails with seInvalidSignature when the owner of the certificate has not signed this, and with
  // seInvalidMessageDigest when the content is another one. An empty content is not looked at, because messages may
  // leave it out: then CheckHash has to tell whether it is the signed one.
  void CheckSignature(const TKvCertificate& certificate, const TKvCMSContent& content) const;
  void CheckHash(const TKvCMSContent& content) const;
  TBytes CalcHash(const TKvCMSContent& content) const;

  int Version() const { return 1 + SignerIdentifier.VersionStep(); }
  void WriteTo(TKvLexemInfo& element) const;

 private:
  TKvHashAlgorithm DigestAlgorithm() const;
  std::optional<TKvPSSParams> PSSParams(const TKvCertificate& certificate) const;
  TBytes CalcDataHash(const TKvCMSContent& content) const;
};

}  // namespace kelvorn
