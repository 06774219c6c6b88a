// How messages name the certificates of those who send and receive them.
#pragma once

#include "Certificates/Certificate.h"

namespace kelvorn {

// sitKeyIdentifier is sitSubjectKeyIdentifier with an optional date, for the recipients of a key agreement.
enum class TKvCMSSubjectIdentifierType : uint8_t {
  sitIssuerAndSerialNumber,
  sitSubjectKeyIdentifier,
  sitKeyIdentifier,
};
using enum TKvCMSSubjectIdentifierType;

struct TKvCMSSubjectIdentifier {
  TKvCMSSubjectIdentifierType SubjectIdentifierType = sitIssuerAndSerialNumber;
  // Of sitIssuerAndSerialNumber.
  TKvDistinguishedName Issuer;
  std::string SerialNumber;
  // Of the others.
  std::string SubjectKeyIdentifier;
  std::chrono::sys_seconds KeyIdentifierDate{};  // the start of 1970 stands for none

  TKvCMSSubjectIdentifier() = default;
  // Fails with seNullSubjectKeyIdentifier when the certificate lacks what the type asks for.
  explicit TKvCMSSubjectIdentifier(const TKvCertificate& certificate,
                                   TKvCMSSubjectIdentifierType type = sitIssuerAndSerialNumber);
  // From the alternative in use.
  explicit TKvCMSSubjectIdentifier(const TKvLexemInfo& element);

  bool operator==(const TKvCMSSubjectIdentifier&) const = default;
  bool MatchesCertificate(const TKvCertificate& certificate) const;
  // What this adds to the version of a signature or of a recipient's key. Fails with seInvalidIdentifierType for
  // sitKeyIdentifier, which neither can have.
  int VersionStep() const;
  void WriteTo(TKvLexemInfo& choice) const;
};

enum class TKvCMSOriginatorIdentifierOrKeyType : uint8_t {
  oitIssuerAndSerialNumber,
  oitSubjectKeyIdentifier,
  oitPublicKeyInfo,
};
using enum TKvCMSOriginatorIdentifierOrKeyType;

// The sender of a key agreement is named by a certificate, or brings a public key.
struct TKvCMSOriginatorIdentifierOrKey {
  std::optional<TKvCMSSubjectIdentifier> Identifier;
  // Without an identifier.
  TKvASN1AlgorithmIdentifier PublicKeyAlgorithmIdentifier;
  TBytes PublicKey;

  // Fails as an identifier does, and with seInvalidInputArgs for oitPublicKeyInfo.
  explicit TKvCMSOriginatorIdentifierOrKey(const TKvCertificate& certificate,
                                           TKvCMSOriginatorIdentifierOrKeyType type = oitIssuerAndSerialNumber);
  explicit TKvCMSOriginatorIdentifierOrKey(const TKvLexemInfo& element);

  TKvCMSOriginatorIdentifierOrKeyType OriginatorIdentifierOrKeyType() const;
  void WriteTo(TKvLexemInfo& choice) const;
};

}  // namespace kelvorn
