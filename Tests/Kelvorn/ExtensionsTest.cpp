/*
 * Reads certificate extensions and compares their text with what is expected. One certificate,
 * made by the openssl program from the configuration below, supplies a sample of many kinds; rarer
 * and faulty values are given in hex, wrapped by EncodeValue into a list of one extension and read
 * back through ReadValue. Values that do not fit their kind must raise seWrongExtensionData. The
 * last test cuts and changes the values of the sample certificate bit by bit.
 */
#include "Certificates/Extensions.h"

#include <gtest/gtest.h>

#include "Certificates/KeyExtensions.h"
#include "Certificates/RevocationExtensions.h"
#include "ErrorOf.h"
#include "OpenSSL.h"

using namespace kelvorn;

namespace {

// The order of the entries under [extensions] is the order of the expected texts in ReadEveryKind,
// so both have to change together. Entries that start with ASN1: or DER: give the value directly,
// for kinds written under their bare object identifier.
constexpr std::string_view kEveryExtension = R"(
[req]
distinguished_name = extensions
x509_extensions = extensions
[extensions]
basicConstraints = critical, CA:TRUE, pathlen:3
keyUsage = digitalSignature, keyEncipherment, decipherOnly
extendedKeyUsage = serverAuth, clientAuth, 1.2.3.4
subjectKeyIdentifier = 0A:0B
subjectAltName = DNS:a.example, IP:192.168.0.1, email:a@b.example, URI:https://c.example, RID:1.2.3.4, otherName:1.2.3.4;UTF8:hi, dirName:name
issuerAltName = DNS:issuer.example
certificatePolicies = 2.5.29.32.0, @policy
policyMappings = 1.2.3.4:2.5.29.32.0
crlDistributionPoints = URI:http://crl.example/1, point
freshestCRL = URI:http://crl.example/2
issuingDistributionPoint = critical, @issuing
authorityInfoAccess = OCSP;URI:http://ocsp.example, caIssuers;DNS:ca.example
subjectInfoAccess = caRepository;URI:http://repository.example
2.5.29.1 = ASN1:SEQUENCE:oldKey
2.5.29.9 = ASN1:SEQUENCE:attributes
2.5.29.10 = DER:30:07:03:02:07:80:02:01:00
2.5.29.20 = DER:02:02:00:FF
2.5.29.21 = DER:0A:01:08
2.5.29.24 = ASN1:GENTIME:20240701120000Z
2.5.29.27 = DER:02:01:05
2.5.29.29 = DER:30:03:82:01:61
2.5.29.35 = ASN1:SEQUENCE:key
1.3.6.1.4.1.11129.2.4.2 = ASN1:FORMAT:HEX,OCTETSTRING:00330031001111111111111111111111111111111111111111111111111111111111111111000001906E2A8A0000000403000201FF
1.2.3.4 = DER:05:00
[name]
C = US
O = Example
[policy]
policyIdentifier = 1.2.3.4
CPS.1 = http://cps.example
userNotice.1 = @notice
userNotice.2 = @organization
[notice]
explicitText = UTF8:Read this
[organization]
explicitText = And this
organization = Example
noticeNumbers = 1, 2
[point]
relativename = relative
CRLissuer = dirName:name
reasons = keyCompromise, AACompromise
[relative]
CN = List
[issuing]
fullname = URI:http://crl.example/3
onlyCA = TRUE
onlysomereasons = CACompromise, certificateHold
[oldKey]
id = IMPLICIT:0,FORMAT:HEX,OCTETSTRING:0A0B
[key]
id = IMPLICIT:0,FORMAT:HEX,OCTETSTRING:0A0B
issuer = IMPLICIT:1,SEQUENCE:issuer
serial = IMPLICIT:2,INTEGER:0xC0FFEE
[issuer]
host = IMPLICIT:2,IA5STRING:host
[attributes]
citizenship = SEQUENCE:attribute
[attribute]
type = OID:1.3.6.1.5.5.7.9.4
values = SET:values
[values]
country = PRINTABLESTRING:US
)";

TKvExtensions ReadEveryExtension() {
  // The configuration is the input of the program, which reads it as the file /dev/stdin.
  const TBytes certificate = NewCertificate("-subj /CN=Host -config /dev/stdin", AsBytes(kEveryExtension));
  TKvASN1Compiler compiler;
  EXPECT_TRUE(compiler.Parse(asn1_CERTIFICATE_DESC, certificate));
  return TKvExtensions(compiler["Extensions"]);
}

// A list with one extension, whose value ends the encoding.
TBytes EncodeValue(std::string_view oid, TByteView value) {
  // With the description alone the compiler holds an empty list, which is filled in and built. The
  // lengths around the value are computed for it, so even a value cut short sits in a well-formed
  // list.
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_EXTENSIONS_DESC);
  TKvLexemInfo& extension = compiler.Root().AddValue();
  extension["ExtnID"].SetAsOID(oid);
  extension["ExtnValue"].SetAsBytes(value);
  return compiler.Build();
}

// The list itself must parse, otherwise the test fails here; errors in the value of an extension
// are raised by the constructor of TKvExtensions.
TKvExtensions ReadList(const TBytes& list) {
  TKvASN1Compiler compiler;
  EXPECT_TRUE(compiler.Parse(asn1_EXTENSIONS_DESC, list));
  return TKvExtensions(compiler.Root());
}

// Takes the value without the octet string around it, which EncodeValue adds.
TKvExtensions ReadValue(std::string_view oid, std::string_view hex) {
  return ReadList(EncodeValue(oid, HexToBytes(hex)));
}

}  // namespace

TEST(Extensions, ReadEveryKind) {
  // The texts show local time, so the zone is fixed: one hour ahead of UTC, two in summer. 12:00
  // UTC on a day in July thus reads 14:00. tzset makes the C library take over the changed
  // variable, and the setting stays for the rest of the process.
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  // In the order of the certificate. Numbers keep the bytes of their encoding: the serial number
  // 0xC0FFEE has its top bit set, so DER puts a zero byte in front and the text reads 00C0FFEE. In
  // the policies, [2,3] is the third qualifier of the second policy. An unknown kind is shown as
  // the plain hex of its value.
  const struct {
    const char *oid, *text;
  } expected[] = {
      {"2.5.29.19", "Subject Type=CA; Path Length Constraint=3"},
      {"2.5.29.15", "Digital Signature, Key Encipherment, Decipher Only"},
      {"2.5.29.37",
       "Server Authentication (1.3.6.1.5.5.7.3.1), Client Authentication (1.3.6.1.5.5.7.3.2), 1.2.3.4 (1.2.3.4)"},
      {"2.5.29.14", "0a0b"},
      {"2.5.29.17",
       "DNSName=a.example; IPAddress=c0 a8 00 01; Rfc822Name=a@b.example; URL=https://c.example; "
       "RegisteredID=1.2.3.4; "
       "OtherName: 1.2.3.4=0c 02 68 69; Directory Address: C=US; O=Example"},
      {"2.5.29.18", "DNSName=issuer.example"},
      {"2.5.29.32",
       "[1]Certificate Policy: \r\nPolicy Identifier=All issuance policies; \r\n"
       "[2]Certificate Policy: \r\nPolicy Identifier=1.2.3.4; \r\n"
       "[2,1]Policy Qualifier Info: \r\nPolicy Qualifier Id=CPS; Qualifier: http://cps.example; \r\n"
       "[2,2]Policy Qualifier Info: \r\nPolicy Qualifier Id=User Notice; Qualifier: Explicit Text=Read this; \r\n"
       "[2,3]Policy Qualifier Info: \r\nPolicy Qualifier Id=User Notice; Qualifier: Organization=Example; "
       "Explicit Text=And this"},
      {"2.5.29.33", "Issuer Domain Policy=1.2.3.4, Subject Domain Policy=All issuance policies"},
      {"2.5.29.31",
       "[1]CRL Distribution Point \r\nDistribution Point Name: \r\nURL=http://crl.example/1; \r\n"
       "[2]CRL Distribution Point \r\nDistribution Point Name: \r\nRelative Name: CN=List; \r\n"
       "CRL Reasons=Key Compromise, AA Compromise; \r\nCRL Issuer: \r\nDirectory Address: C=US; O=Example"},
      {"2.5.29.46", "[1]CRL Distribution Point \r\nDistribution Point Name: \r\nURL=http://crl.example/2"},
      {"2.5.29.28",
       "Issuing CRL Distribution Point \r\nDistribution Point Name: \r\nURL=http://crl.example/3\r\n"
       "Only Contains User Certs=False; \r\nOnly Contains CA Certs=True; \r\n"
       "Only Some Reasons=CA Compromise, Certificate Hold; \r\n"
       "Indirect CRL=False; \r\nOnly Contains Attribute Certs=False"},
      {"1.3.6.1.5.5.7.1.1",
       "[1]Authority Info Access \r\nAccess Method=On-line Certificate Status Protocol (1.3.6.1.5.5.7.48.1); \r\n"
       "Alternative Name: URL=http://ocsp.example; \r\n"
       "[2]Authority Info Access \r\nAccess Method=Certification Authority Issuer (1.3.6.1.5.5.7.48.2); \r\n"
       "Alternative Name: DNSName=ca.example"},
      {"1.3.6.1.5.5.7.1.11",
       "[1]Subject Info Access \r\nAccess Method=CA Repository (1.3.6.1.5.5.7.48.5); \r\n"
       "Alternative Name: URL=http://repository.example"},
      {"2.5.29.1", "KeyID=0a0b"},
      {"2.5.29.9", "Country of Citizenship: US"},
      {"2.5.29.10", "Subject Type=CA; Path Length Constraint=0"},
      {"2.5.29.20", "CRL Number: 00FF"},
      {"2.5.29.21", "CRL Reason: Remove From CRL"},
      {"2.5.29.24", "Invalidity Date: 2024-07-01 14:00:00"},
      {"2.5.29.27", "Base CRL Number: 05"},
      {"2.5.29.29", "Certificate Issuer: \r\nDNSName=a"},
      {"2.5.29.35", "KeyID=0a0b; \r\nCertificate Issuer: \r\nDNSName=host; \r\nCertificate SerialNumber=00C0FFEE"},
      {"1.3.6.1.4.1.11129.2.4.2",
       "v1\r\n1111111111111111111111111111111111111111111111111111111111111111\r\n2024-07-01 14:00:00\r\n"
       "SHA256\r\nEC\r\n01ff\r\n\r\n"},
      {"1.2.3.4", "0500"},
  };
  const TKvExtensions extensions = ReadEveryExtension();
  // Stops on a different count, since the loop uses one index for both lists.
  ASSERT_EQ(extensions.size(), std::size(expected));
  for (size_t i = 0; i < extensions.size(); ++i) {
    EXPECT_EQ(extensions[i]->OId().Value(), expected[i].oid);
    EXPECT_EQ(extensions[i]->ToString(), expected[i].text);
  }

  // The search gives a pointer, which is null when no extension has the class.
  const auto* usage = extensions.FindExtensionByClass<TKvCertKeyUsageExtension>();
  ASSERT_TRUE(usage);
  EXPECT_TRUE(usage->KeyUsages[kfKeyEncipherment]);
  EXPECT_FALSE(usage->KeyUsages[kfKeyCertSign]);
  // The first entry, basicConstraints, is marked critical in the configuration; keyUsage is not.
  EXPECT_TRUE(extensions[0]->Critical());
  EXPECT_FALSE(usage->Critical());
  // Only the classes of the subject's and the issuer's names are in use.
  EXPECT_FALSE(extensions.FindExtensionByClass<TKvCertAlternativeNameExtension>());
}

TEST(Extensions, RefuseValuesOfAnotherKind) {
  // The timestamp lists carry a two-byte length in front of the list and of each entry. A length
  // of 0 is refused in both places: 0000 is an empty list, 00020000 a list with an empty entry.
  const struct {
    const char *oid, *value;
  } cases[] = {
      {"2.5.29.15", "0500"},
      {"2.5.29.32", "3014301206022a03300c300a06082b06010505070203"},      // a qualifier without a value
      {"2.5.29.32", "3016301406022a03300e300c06082b060105050702031600"},  // a qualifier of an unknown kind
      {"1.3.6.1.4.1.11129.2.4.2", "04020000"},
      {"1.3.6.1.4.1.11129.2.4.2", "040400020000"},
      {"1.3.6.1.4.1.11129.2.4.2", "04050004000101"},  // longer than the data
      // The first entry ends before its timestamp does; the second one would lend it the rest.
      {"1.3.6.1.4.1.11129.2.4.2", "0408000600010000020100"},
  };
  // The value is printed on a failure because several cases share an object identifier.
  for (const auto& c : cases) EXPECT_EQ(ErrorOf([&] { ReadValue(c.oid, c.value); }), seWrongExtensionData) << c.value;
}

TEST(Extensions, ReadTheRarerForms) {
  // Absent optional fields show up in different ways: the empty basic constraints read as End
  // Entity without a limit, a party without an assigner leaves nothing in front of the equals
  // sign, and an absent key identifier leaves "KeyID=" empty.
  const struct {
    const char *oid, *value, *text;
  } cases[] = {
      {"2.5.29.19", "3000", "Subject Type=End Entity; Path Length Constraint=None"},
      {"2.5.29.17", "3007a505a1030c0161", "EdiPartyName: =0c 01 61"},
      {"2.5.29.17", "300ca50aa0030c0162a1030c0161", "EdiPartyName: 0c 01 62=0c 01 61"},
      {"2.5.29.17", "3004a3023000", "X400Address=30 00"},
      {"2.5.29.1", "3010a10e300c310a30080603550403130161", "KeyID=; \r\nCertificate Issuer: \r\nCN=a"},
      {"2.5.29.31", "3006300481020780", "[1]CRL Distribution Point \r\n"},  // the bit that is no reason
  };
  for (const auto& c : cases) EXPECT_EQ(ReadValue(c.oid, c.value).front()->ToString(), c.text);
}

TEST(Extensions, KeepThoseInFrontOfABrokenOne) {
  // Starts with an extension 1.2.3, to show that Parse drops the former contents even when it
  // fails.
  TKvExtensions extensions = ReadValue("1.2.3", "00");
  // A sound extension 1.2 followed by a key usage whose value is a NULL, as in the refused cases
  // above.
  const TBytes list = HexToBytes("3012300506012a040030090603551d0f04020500");
  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_EXTENSIONS_DESC, list));
  // The error is raised at the second extension, after the first has been stored, so a caller that
  // catches it finds the list shortened but usable.
  EXPECT_EQ(ErrorOf([&] { extensions.Parse(compiler.Root()); }), seWrongExtensionData);
  ASSERT_EQ(extensions.size(), 1u);
  EXPECT_EQ(extensions[0]->OId().Value(), "1.2");
}

TEST(Extensions, KnowOnlyTheVersionOfLaterTimestamps) {
  // The version byte 01 reads as v2, just as 00 reads as v1 in the certificate above. A lone
  // version byte is enough here, whereas an entry of version 00 that ends so early is refused.
  // Just the first four characters are compared.
  EXPECT_EQ(ReadValue("1.3.6.1.4.1.11129.2.4.2", "0405000300010100").front()->ToString().substr(0, 4), "v2\r\n");
}

TEST(Extensions, MapReasonCodes) {
  // The last byte is the code. 7 is not assigned to a reason and ff is -1 as a signed number; both
  // fall back to crUnspecified instead of raising an error.
  const struct {
    const char* value;
    TKvCRLReason reason;
  } cases[] = {
      {"0a0100", crUnspecified},   {"0a0101", crKeyCompromise}, {"0a0107", crUnspecified},
      {"0a0108", crRemoveFromCRL}, {"0a010a", crAACompromise},  {"0a01ff", crUnspecified},
  };
  for (const auto& c : cases)
    EXPECT_EQ(ReadValue("2.5.29.21", c.value).FindExtensionByClass<TKvCRLReasonCodeExtension>()->CRLReason, c.reason)
        << c.value;
}

// As with the certificates themselves, the address sanitizer sees every step outside of a value.
TEST(Extensions, SurviveDamage) {
  // Library errors are swallowed, as either outcome is fine for damaged data; what fails the test
  // is a crash, a foreign exception or a report of the sanitizer. ToString is called too, so that
  // values which still parse are also formatted. front() relies on the list having its one
  // extension, which holds because the damage stays inside the value.
  const auto read = [](const TBytes& list) { ErrorOf([&] { ReadList(list).front()->ToString(); }); };
  for (const auto& extension : ReadEveryExtension()) {
    const TBytes& value = extension->RawData();
    // Every proper beginning of the value, from nothing up to one byte less than the whole.
    for (size_t size = 0; size < value.size(); ++size)
      read(EncodeValue(extension->OId().Value(), TByteView(value).first(size)));
    TBytes list = EncodeValue(extension->OId().Value(), value);
    // The value is the tail of the encoding, so its first byte lies at the size of the list less
    // the size of the value. The lengths and tags in front remain untouched, as ReadList expects
    // the list itself to parse.
    for (size_t i = list.size() - value.size(); i < list.size(); ++i) {
      const uint8_t original = list[i];
      for (int bit = 0; bit < 8; ++bit) {
        // Starts from the original byte each time, so exactly one bit differs; the shift binds
        // tighter than the exclusive or.
        list[i] = original ^ 1 << bit;
        read(list);
      }
      // Puts the byte back before the next one is changed.
      list[i] = original;
    }
  }
}
