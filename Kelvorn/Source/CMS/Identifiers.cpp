#include "CMS/Identifiers.h"

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {

TKvCMSSubjectIdentifier::TKvCMSSubjectIdentifier(const TKvCertificate& certificate, TKvCMSSubjectIdentifierType type)
    : SubjectIdentifierType(type) {
  if (type == sitIssuerAndSerialNumber) {
    Issuer = certificate.IssuerName();
    SerialNumber = certificate.SerialNumber();
  } else {
    SubjectKeyIdentifier = certificate.SubjectKeyIdentifier();
    if (SubjectKeyIdentifier.empty()) throw EKvError(seNullSubjectKeyIdentifier);
  }
}

TKvCMSSubjectIdentifier::TKvCMSSubjectIdentifier(const TKvLexemInfo& element) {
  if (element.Name() == "IssuerAndSerialNumber") {
    SubjectIdentifierType = sitIssuerAndSerialNumber;
    Issuer = TKvDistinguishedName(element["Issuer"]);
    SerialNumber = element["SerialNumber"].AsString();
  } else if (element.Name() == "SubjectKeyIdentifier") {
    SubjectIdentifierType = sitSubjectKeyIdentifier;
    SubjectKeyIdentifier = BytesToHex(element.AsBytes());
  } else {
    SubjectIdentifierType = sitKeyIdentifier;
    SubjectKeyIdentifier = BytesToHex(element["SubjectKeyIdentifier"].AsBytes());
    KeyIdentifierDate = element["Date"].AsDateTime();
  }
}

bool TKvCMSSubjectIdentifier::MatchesCertificate(const TKvCertificate& certificate) const {
  return SubjectIdentifierType == sitIssuerAndSerialNumber
             ? SerialNumber == certificate.SerialNumber() && Issuer == certificate.IssuerName()
             : EqualsNoCase(SubjectKeyIdentifier, certificate.SubjectKeyIdentifier());
}

int TKvCMSSubjectIdentifier::VersionStep() const {
  if (SubjectIdentifierType == sitKeyIdentifier) throw EKvError(seInvalidIdentifierType);
  return SubjectIdentifierType == sitSubjectKeyIdentifier ? 2 : 0;
}

void TKvCMSSubjectIdentifier::WriteTo(TKvLexemInfo& choice) const {
  if (SubjectIdentifierType == sitIssuerAndSerialNumber) {
    choice["Issuer"].SetEncodedData(Issuer.Encode());
    choice["SerialNumber"].SetAsString(SerialNumber);
  } else {
    choice["SubjectKeyIdentifier"].SetAsString(SubjectKeyIdentifier);
    if (KeyIdentifierDate != std::chrono::sys_seconds{}) choice["Date"].SetAsDateTime(KeyIdentifierDate);
  }
}

TKvCMSOriginatorIdentifierOrKey::TKvCMSOriginatorIdentifierOrKey(const TKvCertificate& certificate,
                                                                 TKvCMSOriginatorIdentifierOrKeyType type) {
  if (type == oitPublicKeyInfo) throw EKvError(seInvalidInputArgs);
  Identifier.emplace(certificate,
                     type == oitSubjectKeyIdentifier ? sitSubjectKeyIdentifier : sitIssuerAndSerialNumber);
}

TKvCMSOriginatorIdentifierOrKey::TKvCMSOriginatorIdentifierOrKey(const TKvLexemInfo& element) {
  if (element.Name() == "PublicKey") {
    PublicKeyAlgorithmIdentifier = TKvASN1AlgorithmIdentifier(element["Algorithm"]);
    PublicKey = ToBytes(element["PublicKey"].AsBytes());
  } else {
    Identifier.emplace(element);
  }
}

TKvCMSOriginatorIdentifierOrKeyType TKvCMSOriginatorIdentifierOrKey::OriginatorIdentifierOrKeyType() const {
  if (!Identifier) return oitPublicKeyInfo;
  return Identifier->SubjectIdentifierType == sitIssuerAndSerialNumber ? oitIssuerAndSerialNumber
                                                                       : oitSubjectKeyIdentifier;
}

void TKvCMSOriginatorIdentifierOrKey::WriteTo(TKvLexemInfo& choice) const {
  if (Identifier) {
    Identifier->WriteTo(choice);
  } else {
    TKvLexemInfo& key = choice["PublicKey"];
    PublicKeyAlgorithmIdentifier.WriteTo(key["Algorithm"]);
    key["PublicKey"].SetAsBytes(PublicKey);
  }
}

}  // namespace kelvorn
