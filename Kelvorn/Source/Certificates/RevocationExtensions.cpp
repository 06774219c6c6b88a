/*
 * Decodes the extensions that say where revocation lists are, what a list covers, and why and when
 * a certificate was revoked. Distribution points occur in certificates and in the lists
 * themselves, so both constructors share ReadDistributionPointName and ParseReasons. Reasons
 * arrive in two encodings, as a bit string for sets and as a number for a single entry, and both
 * end in TKvCRLReason. The texts leave out optional parts that are empty.
 */
#include "Certificates/RevocationExtensions.h"

#include "ASN1/Values.h"
#include "Base/Format.h"
#include "Base/Text.h"
#include "Certificates/Flags.h"

namespace kelvorn {
namespace {

// A point is named either in full, by general names, or by a part relative to its issuer. Both
// become a list, which is empty when the element is absent.
TKvGeneralNames ReadDistributionPointName(const TKvLexemInfo& element) {
  if (element.Name() == "FullName") return TKvGeneralNames(element);
  TKvGeneralNames names;
  if (!element.IsNull()) {
    TKvGeneralName& name = names.emplace_back();
    // Not a kind from an encoding, but a mark that TKvGeneralName::ToString knows. Only the text
    // is kept, so HasEqual cannot find the name by its parts.
    name.Name = "Relative Name";
    name.Value = TKvRelativeDistinguishedName(element).ToString();
  }
  return names;
}

// Nothing when there is no text to introduce.
std::string Titled(std::string_view title, const std::string& text, std::string_view end = {}) {
  return text.empty() ? text : std::string(title) + text + std::string(end);
}

}  // namespace

// Member 0 is read from bit 1, member 7 from bit 8, the highest of the second byte. A byte 0x48
// has bits 1 and 4 set, which gives crKeyCompromise and crSuperseded.
TKvCRLReasons TKvCRLDistributionPoint::ParseReasons(const TKvLexemInfo& element) {
  // The first bit has no meaning, and the last two reasons have no bit.
  return ReadFlags<10>(element.AsBytes(), 1, 8);
}

std::string TKvCRLDistributionPoint::ReasonsToString(TKvCRLReasons reasons) {
  return NamesOf(reasons, CRLReasonNames);
}

TKvCertCRLDistributionPointsExtension::TKvCertCRLDistributionPointsExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  TKvASN1Compiler value = Decode(asn1_CRL_DISTRIBUTION_POINTS_EXTENSION_DESC);
  // The braces follow the order of the members in TKvCRLDistributionPoint, where the first and the
  // last have the same type.
  for (const TKvLexemInfo& item : value["CRLDistributionPoints"].Values())
    CRLDistributionPoints.push_back({ReadDistributionPointName(item["DistributionPoint"]),
                                     TKvCRLDistributionPoint::ParseReasons(item["Reasons"]),
                                     TKvGeneralNames(item["CRLIssuer"])});
}

std::string TKvCertCRLDistributionPointsExtension::ToString() const {
  // Titled drops a title together with its empty text, so a point shows only the parts it has. The
  // number in front counts up from 1 within one call.
  return Join(CRLDistributionPoints, "; \r\n", [i = 0](const TKvCRLDistributionPoint& point) mutable {
    return Format("[%d]CRL Distribution Point \r\n", ++i) +
           Titled("Distribution Point Name: \r\n", point.DistributionPointName.ToString()) +
           Titled("; \r\nCRL Reasons=", TKvCRLDistributionPoint::ReasonsToString(point.Reasons)) +
           Titled("; \r\nCRL Issuer: \r\n", point.CRLIssuer.ToString());
  });
}

TKvCRLIssuingDistributionPointExtension::TKvCRLIssuingDistributionPointExtension(
    const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  TKvASN1Compiler value = Decode(asn1_CRL_ISSUING_DISTRIBUTION_POINT_EXTENSION_DESC);
  DistributionPointName = ReadDistributionPointName(value["DistributionPoint"]);
  OnlySomeReasons = TKvCRLDistributionPoint::ParseReasons(value["OnlySomeReasons"]);
  IndirectCRL = value["IndirectCRL"].AsBoolean();
  OnlyContainsUserCerts = value["OnlyContainsUserCerts"].AsBoolean();
  OnlyContainsCACerts = value["OnlyContainsCACerts"].AsBoolean();
  OnlyContainsAttributeCerts = value["OnlyContainsAttributeCerts"].AsBoolean();
}

std::string TKvCRLIssuingDistributionPointExtension::ToString() const {
  const auto boolean = [](bool value) { return value ? "True" : "False"; };
  // The four booleans are always printed, the name and the reasons only when there are any. Those
  // two bring their line ends along, so that nothing is left over without them.
  return "Issuing CRL Distribution Point \r\n" +
         Titled("Distribution Point Name: \r\n", DistributionPointName.ToString(), "\r\n") +
         Format("Only Contains User Certs=%s; \r\nOnly Contains CA Certs=%s; \r\n", boolean(OnlyContainsUserCerts),
                boolean(OnlyContainsCACerts)) +
         Titled("Only Some Reasons=", TKvCRLDistributionPoint::ReasonsToString(OnlySomeReasons), "; \r\n") +
         Format("Indirect CRL=%s; \r\nOnly Contains Attribute Certs=%s", boolean(IndirectCRL),
                boolean(OnlyContainsAttributeCerts));
}

// The value is a single integer, hence Root. It stays a text because such numbers may have up to
// 20 bytes, more than an int64_t holds.
TKvCRLNumberExtension::TKvCRLNumberExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension), CRLNumber(Decode(asn1_CRL_NUMBER_EXTENSION_DESC).Root().AsString()) {}

// Encoded just like the number of a list, so it shares that description.
TKvCRLDeltaIndicatorExtension::TKvCRLDeltaIndicatorExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension), BaseCRLNumber(Decode(asn1_CRL_NUMBER_EXTENSION_DESC).Root().AsString()) {}

TKvCRLReasonCodeExtension::TKvCRLReasonCodeExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  // Indexed by the encoded code, whose order differs from that of TKvCRLReason: code 1 is
  // crKeyCompromise, which has the value 0, and code 9 is crPrivilegeWithdrawn, which has the
  // value 6. Code 7 is not assigned, and its place must stay filled to keep the later ones in
  // line.
  static constexpr TKvCRLReason kReasons[] = {
      crUnspecified,   crKeyCompromise,        crCACompromise,    crAffiliationChanged,
      crSuperseded,    crCessationOfOperation, crCertificateHold, crUnspecified,
      crRemoveFromCRL, crPrivilegeWithdrawn,   crAACompromise,
  };
  // As an unsigned number a negative code becomes a huge one, so a single comparison covers both
  // ends: -1 and 11 both give crUnspecified.
  const auto code = static_cast<uint64_t>(Decode(asn1_CRL_REASON_EXTENSION_DESC).Root().AsInteger());
  CRLReason = code < std::size(kReasons) ? kReasons[code] : crUnspecified;
}

std::string TKvCRLReasonCodeExtension::ToString() const {
  // Indexed by the enumeration, not by the encoded code.
  return "CRL Reason: " + std::string(CRLReasonNames[CRLReason]);
}

TKvCRLInvalidityDateExtension::TKvCRLInvalidityDateExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      InvalidityDate(Decode(asn1_CRL_INVALIDITY_DATE_EXTENSION_DESC)["InvalidityDate"].AsDateTime()) {}

std::string TKvCRLInvalidityDateExtension::ToString() const {
  // The field counts from the epoch in UTC, so comparisons belong on it and not on this text.
  return "Invalidity Date: " + LocalTimeText(InvalidityDate);
}

// The root itself is the sequence of names, whereas alternative names are read from an element
// below it.
TKvCRLCertificateIssuerExtension::TKvCRLCertificateIssuerExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      CertificateIssuer(Decode(asn1_CRL_CERTIFICATE_ISSUER_EXTENSION_DESC).Root()) {}

}  // namespace kelvorn
