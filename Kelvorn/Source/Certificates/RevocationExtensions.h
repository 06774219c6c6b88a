// Extensions about the revocation of certificates: where the lists are, and what the lists and their entries add.
#pragma once

#include <bitset>

#include "Certificates/Extensions.h"
#include "Certificates/GeneralNames.h"

namespace kelvorn {

// Holds the reasons for a revocation and the decoded extensions about revocation, for
// certificates, for lists and for the entries of lists. The reasons are numbered as their bits in
// an encoded set, less one, and not as the codes in an entry; the same numbers index TKvCRLReasons
// and CRLReasonNames. Every extension type fills its fields in the constructor from an undecoded
// extension. TKvCRLDistributionPoint also supplies the reading and printing of reason sets to the
// extension for issuing points.
enum TKvCRLReason : uint8_t {
  crKeyCompromise,
  crCACompromise,
  crAffiliationChanged,
  crSuperseded,
  crCessationOfOperation,
  crCertificateHold,
  crPrivilegeWithdrawn,
  crAACompromise,
  // This one and crUnspecified have no bit in an encoded set, so ParseReasons never yields them.
  // They come from the code of an entry.
  crRemoveFromCRL,
  crUnspecified,
};
using TKvCRLReasons = std::bitset<10>;
// In the order of TKvCRLReason. One name for each of the ten bits is needed, or NamesOf does not
// compile.
inline constexpr std::string_view CRLReasonNames[] = {
    "Key Compromise",   "CA Compromise",       "Affiliation Changed", "Superseded",      "Cessation Of Operation",
    "Certificate Hold", "Privilege Withdrawn", "AA Compromise",       "Remove From CRL", "Unspecified",
};

// Filled by position when an extension is decoded, so the order of the members matters.
struct TKvCRLDistributionPoint {
  TKvGeneralNames DistributionPointName;
  TKvCRLReasons Reasons;  // none stands for all
  // Names who signs the list when that is not the issuer of the certificate; empty otherwise.
  TKvGeneralNames CRLIssuer;

  // From a bit string, which may be absent.
  static TKvCRLReasons ParseReasons(const TKvLexemInfo& element);
  // "Key Compromise, Superseded"
  static std::string ReasonsToString(TKvCRLReasons reasons);
};
using TKvCRLDistributionPointList = std::vector<TKvCRLDistributionPoint>;

struct TKvCertCRLDistributionPointsExtension : TKvCertificateExtension {
  TKvCRLDistributionPointList CRLDistributionPoints;

  explicit TKvCertCRLDistributionPointsExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};
// Has the same encoding as its base, but is a class of its own. FindExtensionByClass does not
// return it when asked for the base, so the places of delta lists are not mixed up with those of
// complete ones.
struct TKvCertFreshestCRLExtension : TKvCertCRLDistributionPointsExtension {
  using TKvCertCRLDistributionPointsExtension::TKvCertCRLDistributionPointsExtension;
};

struct TKvCRLIssuingDistributionPointExtension : TKvCertificateExtension {
  TKvGeneralNames DistributionPointName;
  // Empty when the list is not limited to certain reasons.
  TKvCRLReasons OnlySomeReasons;
  // Such a list may hold certificates of other issuers, which its entries name by
  // TKvCRLCertificateIssuerExtension.
  bool IndirectCRL;
  bool OnlyContainsUserCerts;
  bool OnlyContainsCACerts;
  bool OnlyContainsAttributeCerts;

  explicit TKvCRLIssuingDistributionPointExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

// Numbers of lists are upper-case hexadecimal.
struct TKvCRLNumberExtension : TKvCertificateExtension {
  std::string CRLNumber;

  explicit TKvCRLNumberExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override { return "CRL Number: " + CRLNumber; }
};
struct TKvCRLDeltaIndicatorExtension : TKvCertificateExtension {
  // The number of the complete list from which the changes in a delta list start.
  std::string BaseCRLNumber;

  explicit TKvCRLDeltaIndicatorExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override { return "Base CRL Number: " + BaseCRLNumber; }
};

struct TKvCRLReasonCodeExtension : TKvCertificateExtension {
  // Also crUnspecified for a code that is not known, so the two cases can be told apart only by
  // RawData.
  TKvCRLReason CRLReason;

  explicit TKvCRLReasonCodeExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCRLInvalidityDateExtension : TKvCertificateExtension {
  // When the key is thought to have become unusable, which may be earlier than the revocation.
  std::chrono::sys_seconds InvalidityDate;

  explicit TKvCRLInvalidityDateExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCRLCertificateIssuerExtension : TKvCertificateExtension {
  // By the standard it also holds for the entries that follow, up to the next one with this
  // extension.
  TKvGeneralNames CertificateIssuer;

  explicit TKvCRLCertificateIssuerExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override { return "Certificate Issuer: \r\n" + CertificateIssuer.ToString(); }
};

}  // namespace kelvorn
