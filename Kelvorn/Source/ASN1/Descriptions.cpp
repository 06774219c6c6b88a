#include "ASN1/Descriptions.h"

#include <algorithm>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

struct TStructure {
  std::string_view Name;
  std::string_view Elements;
};

constexpr TStructure kStructures[] = {
    {"AlgorithmIdentifier", R"("Algorithm" OID, "Parameters" OPTIONAL ANY)"},
    {"MaskGenAlgorithm", R"("Algorithm" OID, "Parameters" OPTIONAL SEQ <AlgorithmIdentifier>)"},
    {"AttributeTypeAndValue", R"("AttrType" OID, "AttrValue" ANY)"},
    {"Name", R"("Attrs" SET[] {"Attr" SEQ <AttributeTypeAndValue>})"},
    {"Time", R"(UTCTIME, GENTIME)"},
    {"Extensions", R"(SEQ {"ExtnID" OID, "Critical" OPTIONAL BOOL, "ExtnValue" OCTSTR})"},
    {"SubjectPublicKeyInfo", R"("Algorithm" SEQ <AlgorithmIdentifier>, "SubjectPublicKey" BIT)"},
    {"TBSCertificate", R"(
  "Version" OPTIONAL [0] INT,
  "SerialNumber" INT,
  "Signature" SEQ <AlgorithmIdentifier>,
  "Issuer" SEQ[] <Name>,
  "Validity" SEQ {"NotBefore" CHOICE <Time>, "NotAfter" CHOICE <Time>},
  "Subject" SEQ[] <Name>,
  "SubjectPublicKeyInfo" SEQ <SubjectPublicKeyInfo>,
  "IssuerUniqueID" OPTIONAL [1] IMPLICIT BIT,
  "SubjectUniqueID" OPTIONAL [2] IMPLICIT BIT,
  "Extensions" OPTIONAL [3] SEQ[] <Extensions>)"},
    {"Certificate", R"(
  "TBSCertificate" SEQ <TBSCertificate>,
  "SignatureAlgorithm" SEQ <AlgorithmIdentifier>,
  "SignatureValue" BIT)"},
    {"Attribute", R"("Type" OID, "Values" SET[] {"Value" ANY})"},
    {"IssuerAndSerialNumber", R"("Issuer" SEQ[] <Name>, "SerialNumber" INT)"},
    {"SubjectIdentifier", R"(
  "IssuerAndSerialNumber" SEQ <IssuerAndSerialNumber>,
  "SubjectKeyIdentifier" [0] IMPLICIT OCTSTR)"},
    {"RecipientKeyIdentifier", R"(
  "SubjectKeyIdentifier" OCTSTR,
  "Date" OPTIONAL GENTIME,
  "OtherKeyAttribute" OPTIONAL SEQ {"KeyAttrId" OID, "KeyAttr" OPTIONAL ANY})"},
    {"ECParameters", R"(
  "Named" OID,
  "Specified" SEQ {
    "Version" INT,
    "FieldID" SEQ {
      "FieldType" OID,
      "Params" CHOICE {
        "PrimeP" INT,
        "CharacteristicTwo" SEQ {
          "M" INT,
          "Basis" OID,
          "Params" CHOICE {
            "NULL" NULL,
            "Trinomial" INT,
            "Pentanomial" SEQ {"k1" INT, "k2" INT, "k3" INT},
            "Other" ANY}}}},
    "Curve" SEQ {"A" OCTSTR, "B" OCTSTR, "Seed" OPTIONAL BIT},
    "Base" OCTSTR,
    "Order" INT,
    "Cofactor" OPTIONAL INT,
    "Hash" OPTIONAL SEQ <AlgorithmIdentifier>},
  "ImplicitCA" NULL)"},
    {"ECPrivateKey", R"(
  "Version" INT,
  "PrivateKey" OCTSTR,
  "Params" OPTIONAL [0] CHOICE <ECParameters>,
  "PublicKey" OPTIONAL [1] BIT)"},
    {"RSAPrivateKey", R"(
  "Version" INT,
  "PubMod" INT,
  "PubExp" INT,
  "D" INT,
  "P" INT,
  "Q" INT,
  "DP" INT,
  "DQ" INT,
  "U" INT)"},
    {"DSAParameters", R"("P" INT, "Q" INT, "G" INT)"},
    {"PBEParameters", R"("Salt" OCTSTR, "Iters" INT)"},
    {"PBES2Parameters", R"(
  "KeyDerivationFunc" SEQ {OID(1.2.840.113549.1.5.12), SEQ <PBEParameters>},
  "EncryptionScheme" SEQ {"Algo" OID, "IV" OCTSTR})"},
    {"GeneralName", R"(
  "OtherName" [0] IMPLICIT SEQ {"TypeId" OID, "Value" [0] ANY},
  "Rfc822Name" [1] IMPLICIT IA5STR,
  "DNSName" [2] IMPLICIT IA5STR,
  "X400Address" [3] IMPLICIT SEQ {ANY},
  "DirectoryName" [4] SEQ[] <Name>,
  "EdiPartyName" [5] IMPLICIT SEQ {"NameAssigner" OPTIONAL [0] ANY, "PartyName" [1] ANY},
  "URL" [6] IMPLICIT IA5STR,
  "IPAddress" [7] IMPLICIT OCTSTR,
  "RegisteredID" [8] IMPLICIT OID)"},
    {"GeneralNames", R"("Name" CHOICE <GeneralName>)"},
    {"DistributionPointName", R"(
  "FullName" [0] IMPLICIT SEQ[] <GeneralNames>,
  "NameRelativeToCRLIssuer" [1] IMPLICIT SET[] {"Attr" SEQ <AttributeTypeAndValue>})"},
    {"AccessDescription", R"("AccessMethod" OID, "AccessLocation" CHOICE <GeneralName>)"},
    {"DisplayText", R"(IA5STR, VISIBLESTR, BMPSTR, UTF8STR)"},
    {"TBSCertList", R"(
  "Version" OPTIONAL INT,
  "Signature" SEQ <AlgorithmIdentifier>,
  "Issuer" SEQ[] <Name>,
  "ThisUpdate" CHOICE <Time>,
  "NextUpdate" OPTIONAL CHOICE <Time>,
  "RevokedCertificates" OPTIONAL SEQ[] {
    SEQ {"UserCertificate" INT, "RevocationDate" CHOICE <Time>, "CrlEntryExtensions" OPTIONAL ANY}},
  "CrlExtensions" OPTIONAL [0] SEQ[] <Extensions>)"},
    {"CertificateList", R"(
  "TBSCertList" SEQ <TBSCertList>,
  "SignatureAlgorithm" SEQ <AlgorithmIdentifier>,
  "SignatureValue" BIT)"},
    {"CertificateChoices", R"(
  "Certificate" SEQ <Certificate>,
  "ExtendedCertificate" [0] IMPLICIT SEQ {
    "ExtendedCertificateInfo" SEQ {
      "Version" INT,
      "Certificate" SEQ <Certificate>,
      "Attributes" SET[] {SEQ <Attribute>}},
    "SignatureAlgorithm" SEQ <AlgorithmIdentifier>,
    "Signature" BIT},
  "v1AttrCert" [1] IMPLICIT SEQ {ANY},
  "v2AttrCert" [2] IMPLICIT SEQ {
    "Acinfo" ANY,
    "SignatureAlgorithm" SEQ <AlgorithmIdentifier>,
    "SignatureValue" BIT},
  "Other" [3] IMPLICIT SEQ {"OtherCertFormat" OID, "OtherCert" ANY})"},
    {"RevocationInfoChoice", R"(
  "Crl" SEQ <CertificateList>,
  "Other" [1] IMPLICIT SEQ {"OtherRevInfoFormat" OID, "OtherRevInfo" ANY})"},
    {"SignerInfo", R"(
  "Version" INT,
  "Sid" CHOICE <SubjectIdentifier>,
  "DigestAlgorithm" SEQ <AlgorithmIdentifier>,
  "SignedAttrs" OPTIONAL [0] IMPLICIT SET[] {SEQ <Attribute>},
  "SignatureAlgorithm" SEQ <AlgorithmIdentifier>,
  "Signature" OCTSTR,
  "UnsignedAttrs" OPTIONAL [1] IMPLICIT SET[] {SEQ <Attribute>})"},
    {"KeyTransRecipientInfo", R"(
  "Version" INT,
  "RecipientIdentifier" CHOICE <SubjectIdentifier>,
  "KeyEncryptionAlgorithm" SEQ <AlgorithmIdentifier>,
  "EncryptedKey" OCTSTR)"},
    {"KeyAgreeRecipientInfo", R"(
  "Version" INT,
  "Originator" [0] CHOICE {
    "IssuerAndSerialNumber" SEQ <IssuerAndSerialNumber>,
    "SubjectKeyIdentifier" [0] IMPLICIT OCTSTR,
    "PublicKey" [1] IMPLICIT SEQ {"Algorithm" SEQ <AlgorithmIdentifier>, "PublicKey" BIT}},
  "Ukm" OPTIONAL [1] OCTSTR,
  "KeyEncryptionAlgorithm" SEQ <AlgorithmIdentifier>,
  "RecipientEncryptedKeys" SEQ[] {
    "RecipientEncryptedKey" SEQ {
      "Rid" CHOICE {
        "IssuerAndSerialNumber" SEQ <IssuerAndSerialNumber>,
        "KeyId" [0] IMPLICIT SEQ <RecipientKeyIdentifier>},
      "EncryptedKey" OCTSTR}})"},
    {"KEKRecipientInfo", R"(
  "Version" INT,
  "KEKIdentifier" SEQ {
    "KeyIdentifier" OCTSTR,
    "Date" OPTIONAL GENTIME,
    "OtherKeyAttribute" OPTIONAL SEQ {"KeyAttrId" OID, "KeyAttr" OPTIONAL ANY}},
  "KeyEncryptionAlgorithm" SEQ <AlgorithmIdentifier>,
  "EncryptedKey" OCTSTR)"},
    {"PasswordRecipientInfo", R"(
  "Version" INT,
  "KeyDerivationAlgorithm" OPTIONAL [0] IMPLICIT SEQ <AlgorithmIdentifier>,
  "KeyEncryptionAlgorithm" SEQ <AlgorithmIdentifier>,
  "EncryptedKey" OCTSTR)"},
    {"EncryptedContentInfo", R"(
  "ContentType" OID,
  "ContentEncryptionAlgorithm" SEQ <AlgorithmIdentifier>,
  "EncryptedContent" OPTIONAL [0] IMPLICIT OCTSTR)"},
    {"ContentInfos", R"("AuthSafei" SEQ {"ContentType" OID, "Content" [0] ANY})"},
    {"SafeBags", R"(
  SEQ {
    "BagID" OID,
    "BagValue" [0] ANY,
    "BagAttributes" OPTIONAL SET[] {SEQ {"AttrId" OID, "AttrValues" SET[] {"AttrValue" ANY}}}})"},
};

}  // namespace

std::string_view DescriptionText(TKvASN1Description description) {
  static constexpr std::string_view kTexts[] = {
#define X(name, text) text,
#include "ASN1/Descriptions.inc"
#undef X
  };
  static_assert(std::size(kTexts) == kASN1DescriptionCount, "the count names the last description");
  return kTexts[static_cast<size_t>(description)];
}

std::string_view StructureText(std::string_view name) {
  const auto* structure = std::ranges::find(kStructures, name, &TStructure::Name);
  if (structure == std::end(kStructures)) throw EKvError(seWrongDataFormat);
  return structure->Elements;
}

}  // namespace kelvorn
