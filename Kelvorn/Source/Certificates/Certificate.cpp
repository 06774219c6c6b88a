/*
 * Keeps the encoding of a certificate and reads its fields from it. The constructor parses it once
 * for the issuer and serial number, which are stored; the other fields go through Elements, which
 * parses the kept bytes again.
 */
#include "Certificates/Certificate.h"

#include "Base/Errors.h"
#include "Certificates/KeyExtensions.h"

namespace kelvorn {

TKvCertificate::TKvCertificate(TByteView data, std::optional<TKvKey> privateKey)
    : rawData_(data.begin(), data.end()), privateKey_(std::move(privateKey)) {
  TKvASN1Compiler elements = Elements();
  issuerName_ = TKvDistinguishedName(elements["Issuer"]);
  serialNumber_ = elements["SerialNumber"].AsString();
  // The root covers at most what was parsed, so this can only shorten the data: 800 bytes of
  // certificate with 3 more behind them become 800.
  rawData_.resize(elements.Root().EncodedData().size());  // without what followed the certificate
}

TKvASN1Compiler TKvCertificate::Elements() const {
  TKvASN1Compiler elements;
  if (!elements.Parse(asn1_CERTIFICATE_DESC, rawData_)) throw EKvError(seNonCertificate);
  return elements;
}

TKvDistinguishedName TKvCertificate::SubjectName() const {
  return TKvDistinguishedName(Elements()["Subject"]);
}

TKvKey TKvCertificate::Key() const {
  return privateKey_ ? *privateKey_ : TKvKey::Public(Elements()["SubjectPublicKeyInfo"].EncodedData());
}

TKvExtensions TKvCertificate::Extensions() const {
  return TKvExtensions(Elements()["Extensions"]);
}

std::string TKvCertificate::SubjectKeyIdentifier() const {
  // The list stays in a local because the identifier found points into it. All extensions are
  // decoded for this, so one of another kind that cannot be decoded makes this call fail too.
  const TKvExtensions extensions = Extensions();
  const auto* identifier = extensions.FindExtensionByClass<TKvCertSubjectKeyIdExtension>();
  return identifier ? identifier->SubjectKeyIdentifier : "";
}

}  // namespace kelvorn
