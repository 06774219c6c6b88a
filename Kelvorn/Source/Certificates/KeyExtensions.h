// Extensions that say whose a key is, and what it may do.
#pragma once

#include <bitset>

#include "Certificates/Extensions.h"
#include "Certificates/GeneralNames.h"

namespace kelvorn {

// Holds the decoded extensions that say whose a key is and what it may do. Each type is built from
// an undecoded extension and fills its public fields in the constructor, so an object that exists
// has been decoded. All derive from TKvCertificateExtension, which lets TKvExtensions keep them in
// one list and find them by their exact class.
struct TKvCertBasicConstraintsExtension : TKvCertificateExtension {
  bool CertificateAuthority;
  bool HasPathLengthConstraint;
  // Has a meaning only while HasPathLengthConstraint is set.
  int64_t PathLengthConstraint;

  explicit TKvCertBasicConstraintsExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

// Each value is the position of the flag in the encoded bit string, and also the index into
// TKvKeyUsageFlags and KeyUsageFlagNames. Reordering them changes what is read from certificates.
enum TKvKeyUsageFlag : uint8_t {
  kfDigitalSignature,
  kfNonRepudiation,
  kfKeyEncipherment,
  kfDataEncipherment,
  kfKeyAgreement,
  kfKeyCertSign,
  kfCRLSign,
  kfEncipherOnly,
  kfDecipherOnly,
};
using TKvKeyUsageFlags = std::bitset<9>;
// In the order of TKvKeyUsageFlag. NamesOf makes the compiler check the number of names, but not
// their order.
inline constexpr std::string_view KeyUsageFlagNames[] = {
    "Digital Signature",   "Non-Repudiation", "Key Encipherment", "Data Encipherment", "Key Agreement",
    "Certificate Signing", "CRL Signing",     "Encipher Only",    "Decipher Only",
};

struct TKvCertKeyUsageExtension : TKvCertificateExtension {
  TKvKeyUsageFlags KeyUsages;

  explicit TKvCertKeyUsageExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCertExtendedKeyUsageExtension : TKvCertificateExtension {
  TKvOIds ExtendedKeyUsages;

  explicit TKvCertExtendedKeyUsageExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCertSubjectKeyIdExtension : TKvCertificateExtension {
  std::string SubjectKeyIdentifier;  // lower-case hexadecimal

  explicit TKvCertSubjectKeyIdExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override { return SubjectKeyIdentifier; }
};

// Points to the issuer's key by its identifier, by the issuer and serial number of its
// certificate, or by both.
struct TKvCertAuthorityKeyIdExtension : TKvCertificateExtension {
  std::string KeyIdentifier;     // lower-case hexadecimal
  std::string CertSerialNumber;  // upper-case hexadecimal, like every serial number
  // Those from the obsolete form have only DirectoryName and Value, without a kind.
  TKvGeneralNames CertIssuers;

  explicit TKvCertAuthorityKeyIdExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCertAlternativeNameExtension : TKvCertificateExtension {
  TKvGeneralNames GeneralNames;

  explicit TKvCertAlternativeNameExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override { return GeneralNames.ToString(); }
};
// A class of its own, though it adds nothing: FindExtensionByClass compares exact classes, so this
// is how the names of the subject are told from those of the issuer. A search for the common base
// finds neither.
struct TKvCertSubjectAlternativeNameExtension : TKvCertAlternativeNameExtension {
  using TKvCertAlternativeNameExtension::TKvCertAlternativeNameExtension;
};
struct TKvCertIssuerAlternativeNameExtension : TKvCertAlternativeNameExtension {
  using TKvCertAlternativeNameExtension::TKvCertAlternativeNameExtension;
};

struct TKvCertSubjectDirectoryAttributesExtension : TKvCertificateExtension {
  TKvPKCS7Attributes DirectoryAttributes;

  explicit TKvCertSubjectDirectoryAttributesExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

}  // namespace kelvorn
