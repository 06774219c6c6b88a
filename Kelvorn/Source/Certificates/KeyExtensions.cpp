/*
 * Decodes the extensions about keys into fields, and makes their texts from those fields. Each
 * constructor hands the undecoded extension to its base, parses the raw value with the description
 * for its kind, and reads the elements by name. Basic constraints and authority key identifiers
 * also have an obsolete form, told apart by the object identifier, which ends up in the same
 * fields.
 */
#include "Certificates/KeyExtensions.h"

#include "Base/Text.h"
#include "Certificates/Flags.h"

namespace kelvorn {

TKvCertBasicConstraintsExtension::TKvCertBasicConstraintsExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  // The identifier alone picks the layout; a value that does not fit it is not tried with the
  // other one.
  const bool isObsolete = OId().Value() == "2.5.29.10";
  TKvASN1Compiler value =
      Decode(isObsolete ? asn1_BASIC_CONSTRAINTS_EXTENSION_DESC : asn1_BASIC_CONSTRAINTS2_EXTENSION_DESC);
  // The obsolete form marks an authority by the first bit of a string: a byte 0x80 gives true,
  // 0x40 gives false, and so does an empty string.
  CertificateAuthority =
      isObsolete ? ReadFlags<1>(value["SubjectType"].AsBytes(), 0, 1).any() : value["CA"].AsBoolean();
  // A length of 0 is a real limit, so its presence has to be kept apart from the number.
  HasPathLengthConstraint = !value["Len"].IsNull();
  PathLengthConstraint = value["Len"].AsInteger();
}

std::string TKvCertBasicConstraintsExtension::ToString() const {
  return std::string("Subject Type=") + (CertificateAuthority ? "CA" : "End Entity") +
         "; Path Length Constraint=" + (HasPathLengthConstraint ? std::to_string(PathLengthConstraint) : "None");
}

TKvCertKeyUsageExtension::TKvCertKeyUsageExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  // A byte 0x06 has bits 5 and 6 set, which are kfKeyCertSign and kfCRLSign. The ninth flag is the
  // highest bit of a second byte, and stays unset when there is only one byte.
  KeyUsages = ReadFlags<9>(Decode(asn1_KEY_USAGE_EXTENSION_DESC)["Data"].AsBytes(), 0, 9);
}

std::string TKvCertKeyUsageExtension::ToString() const {
  return NamesOf(KeyUsages, KeyUsageFlagNames);
}

TKvCertExtendedKeyUsageExtension::TKvCertExtendedKeyUsageExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  TKvASN1Compiler value = Decode(asn1_EXTENDED_KEY_USAGE_EXTENSION_DESC);
  for (const TKvLexemInfo& item : value["Usage"].Values()) ExtendedKeyUsages.emplace_back(item["ID"].AsOID());
}

std::string TKvCertExtendedKeyUsageExtension::ToString() const {
  // A usage without a known name shows its numbers twice, as "1.2.3 (1.2.3)".
  return Join(ExtendedKeyUsages, ", ",
              [](const TKvOId& usage) { return usage.FriendlyName() + " (" + usage.Value() + ")"; });
}

// The base is complete before the member is initialized, so Decode already has the raw value to
// work on.
TKvCertSubjectKeyIdExtension::TKvCertSubjectKeyIdExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      SubjectKeyIdentifier(BytesToHex(Decode(asn1_SUBJECT_KEY_ID_EXTENSION_DESC)["Data"].AsBytes())) {}

TKvCertAuthorityKeyIdExtension::TKvCertAuthorityKeyIdExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  const bool isObsolete = OId().Value() == "2.5.29.1";
  TKvASN1Compiler value =
      Decode(isObsolete ? asn1_AUTHORITY_KEY_ID_EXTENSION_DESC2 : asn1_AUTHORITY_KEY_ID_EXTENSION_DESC);
  KeyIdentifier = BytesToHex(value["KeyID"].AsBytes());
  CertSerialNumber = value["SerialNumber"].AsString();
  if (!isObsolete) {
    CertIssuers = TKvGeneralNames(value["Issuer"]);
    return;
  }
  // Here each item holds a directory name directly. The kind stays empty, so that the text is the
  // bare name; HasEqual finds such an issuer, but FindByName("DirectoryName") does not.
  for (const TKvLexemInfo& item : value["Issuer"].Values()) {
    TKvGeneralName& issuer = CertIssuers.emplace_back();
    issuer.DirectoryName = TKvDistinguishedName(item["DirectoryName"]);
    issuer.Value = issuer.DirectoryName.ToString();
  }
}

std::string TKvCertAuthorityKeyIdExtension::ToString() const {
  std::string text = "KeyID=" + KeyIdentifier;
  // Issuer and serial number appear only when they are there, while the "KeyID=" in front is
  // printed even with nothing behind it.
  if (!CertIssuers.empty()) text += "; \r\nCertificate Issuer: \r\n" + CertIssuers.ToString();
  if (!CertSerialNumber.empty()) text += "; \r\nCertificate SerialNumber=" + CertSerialNumber;
  return text;
}

TKvCertAlternativeNameExtension::TKvCertAlternativeNameExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      GeneralNames(Decode(asn1_ALTERNATIVE_NAME_EXTENSION_DESC)["GeneralNames"]) {}

TKvCertSubjectDirectoryAttributesExtension::TKvCertSubjectDirectoryAttributesExtension(
    const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      DirectoryAttributes(Decode(asn1_SUBJECT_DIRECTORY_ATTRIBUTES_EXTENSION_DESC)["Attributes"]) {}

std::string TKvCertSubjectDirectoryAttributesExtension::ToString() const {
  // One line for each attribute, with its values behind the name: "name: first, second".
  return Join(DirectoryAttributes, "; \r\n", [](const TKvPKCS7Attribute& attribute) {
    return attribute.OId.FriendlyName() + ": " +
           Join(attribute.Values, ", ", [](const TKvASN1Attribute& value) { return value.AsString(); });
  });
}

}  // namespace kelvorn
