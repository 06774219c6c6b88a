/*
 * Checks the names and attributes that certificates and signed messages carry: how they are built
 * or read from parsed ASN.1, searched, compared, turned into text and encoded to exact bytes. A
 * distinguished name is a list of levels, each holding one or more attributes, and much of what is
 * tested depends on whether a call addresses the whole name or one level. The Name helper builds
 * names with a single attribute per level, while the first test takes its name from a certificate
 * made by OpenSSL.
 */
#include <gtest/gtest.h>

#include "ASN1/Compiler.h"
#include "Certificates/GeneralNames.h"
#include "ErrorOf.h"
#include "Hex.h"
#include "OpenSSL.h"
#include "Support/MessageOf.h"

using namespace kelvorn;

namespace {

// Each pair becomes a level of its own, so name[1] holds just the second pair. All values get the
// same string type.
TKvDistinguishedName Name(std::initializer_list<std::pair<const char*, const char*>> values,
                          TKvASN1DataType type = dtPrintableString) {
  TKvDistinguishedName name;
  for (const auto& [oid, value] : values) name.Add(oid, value, type);
  return name;
}

}  // namespace

TEST(DistinguishedName, ReadsAndWritesTheBytesOfCertificates) {
  const TBytes certificate =
      NewCertificate("-utf8 -multivalue-rdn -subj '/C=US/O=Exämple/CN=Host+emailAddress=a@b.example'");
  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_CERTIFICATE_DESC, certificate));
  const TByteView encoded = compiler["Subject"].EncodedData();
  const TKvDistinguishedName name(compiler["Subject"]);
  // The plus sign in the subject puts CN and E into one level. Text separates levels with a
  // semicolon and attributes inside a level with a comma.
  EXPECT_EQ(name.ToString(), "C=US; O=Exämple; CN=Host, E=a@b.example");
  EXPECT_EQ(name.Encode(), TBytes(encoded.begin(), encoded.end()));
  // The certificate is self-signed, so issuer and subject are the same name.
  EXPECT_EQ(name, TKvDistinguishedName(compiler["Issuer"]));

  TKvDistinguishedName decoded;
  EXPECT_TRUE(decoded.Decode(encoded));
  EXPECT_EQ(decoded, name);
  // An empty octet string is no name. Decode reports that by its result and keeps the value it
  // had.
  EXPECT_FALSE(decoded.Decode(HexToBytes("0400")));
  EXPECT_EQ(decoded, name);
}

TEST(DistinguishedName, FindsValuesByIdentifierAndName) {
  const TKvDistinguishedName name = Name({{"2.5.4.6", "US"}, {"2.5.4.3", "Host"}});
  for (const char* key : {"2.5.4.3", "CN", "cn"}) EXPECT_EQ(name.GetValue(key), "Host") << key;
  EXPECT_EQ(MessageOf([&] { name.GetValue("2.5.4.99"); }), "Distinguished name 2.5.4.99 not found");
  // A level searches only its own attributes: name[1] has the CN, name[0] has not.
  EXPECT_EQ(name[1].GetValue("cn"), "Host");
  EXPECT_EQ(ErrorOf([&] { name[0].GetValue("cn"); }), seDistinguishedNameNotFound);
}

TEST(DistinguishedName, CountsAttributesAcrossLevels) {
  TKvDistinguishedName name = Name({{"2.5.4.6", "US"}, {"2.5.4.3", "a"}});
  name[0].Add("1.2.3.4", "b", dtUTF8String);
  EXPECT_EQ(name.ValueCount(), 3u);
  EXPECT_EQ(name.IndexOfOId("cn"), 2u);
  EXPECT_EQ(name.IndexOfOId("O"), std::nullopt);
  // An identifier without a short name stands for itself.
  EXPECT_EQ(name.GetName(1), "1.2.3.4");
  EXPECT_EQ(name.GetValueFromIndex(2), "a");
  EXPECT_EQ(name[0].GetName(0), "C");
  EXPECT_EQ(MessageOf([&] { name.GetValueFromIndex(5); }), "List index out of bounds (2)");
  EXPECT_EQ(MessageOf([&] { name[1].GetName(1); }), "List index out of bounds (1)");

  // Removing an absent attribute does nothing and raises no error.
  name[0].Remove("O");
  name[0].Remove("c");
  EXPECT_EQ(name.ToString(), "1.2.3.4=b; CN=a");
  // On the whole name this removes a level, not a single attribute. One level is left, so index 1
  // is then out of range.
  name.RemoveAt(0);
  EXPECT_EQ(MessageOf([&] { name.RemoveAt(1); }), "List index out of bounds (1)");
  // The text cannot become an object identifier. The failed Add leaves no half-made level behind.
  EXPECT_EQ(ErrorOf([&] { name.Add("2.5.4.3", "no identifier", dtObjectIdentifier); }), seCannotConvert);
  EXPECT_EQ(name.ToString(), "CN=a");
}

TEST(DistinguishedName, ComparesLevelByLevel) {
  const TKvDistinguishedName name = Name({{"2.5.4.6", "US"}, {"2.5.4.3", "a"}});
  EXPECT_EQ(name, Name({{"2.5.4.6", "US"}, {"2.5.4.3", "a"}}));
  // The order of levels counts, and so do their number, the case of a value and its string type,
  // as the next lines show.
  EXPECT_NE(name, Name({{"2.5.4.3", "a"}, {"2.5.4.6", "US"}}));
  EXPECT_NE(name, Name({{"2.5.4.6", "US"}}));
  EXPECT_NE(name, Name({{"2.5.4.6", "US"}, {"2.5.4.3", "A"}}));
  EXPECT_NE(name, Name({{"2.5.4.6", "US"}, {"2.5.4.3", "a"}}, dtUTF8String));

  // Inside a level the order is free, but each value counts once.
  TKvRelativeDistinguishedName ab, ba, aa;
  for (const char* value : {"a", "b"}) ab.emplace_back("2.5.4.3", value, dtUTF8String);
  for (const char* value : {"b", "a"}) ba.emplace_back("2.5.4.3", value, dtUTF8String);
  for (const char* value : {"a", "a"}) aa.emplace_back("2.5.4.3", value, dtUTF8String);
  EXPECT_EQ(ab, ba);
  // The first "a" uses up the only "a" of the other level, so the second finds no partner.
  EXPECT_NE(aa, ab);
}

TEST(DistinguishedName, Encodes) {
  EXPECT_EQ(Hex(TKvDistinguishedName().Encode()), "30 00");
  EXPECT_EQ(Hex(Name({{"2.5.4.3", "a"}}).Encode()), "30 0c 31 0a 30 08 06 03 55 04 03 13 01 61");
  EXPECT_EQ(Hex(TKvASN1Attribute("2.5.4.3", "a", dtPrintableString).Encode()), "06 03 55 04 03 13 01 61");
}

TEST(PKCS7Attributes, EncodeAndReadBack) {
  TKvPKCS7Attributes attributes;
  attributes.emplace_back("1.2.3").AddValue("ü", dtUTF8String);
  attributes.back().AddValue(HexToBytes("ff"), dtBit);
  attributes.emplace_back("1.2.4");
  const TBytes encoded = attributes.Encode();
  // The outer set has 24 bytes: 16 for the first attribute and 8 for the second, which ends in an
  // empty set. The bit string has a 00 before its ff, the count of unused bits.
  EXPECT_EQ(Hex(encoded), "31 18 30 0e 06 02 2a 03 31 08 0c 02 c3 bc 03 02 00 ff 30 06 06 02 2a 04 31 00");
  // As signed attributes the same content gets a context tag in place of the tag 31 of a set.
  EXPECT_EQ(attributes.Encode(asn1_SIGNED_ATTRS_DESC)[0], 0xA0);

  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_ATTRIBUTES_DESC, encoded));
  const TKvPKCS7Attributes read(compiler.Root());
  ASSERT_EQ(read.size(), 2u);
  EXPECT_EQ(read[0].Values[0].AsString(), "ü");
  // A bit string reads as upper-case hex, without its count of unused bits.
  EXPECT_EQ(read[0].Values[1].AsString(), "FF");
  EXPECT_TRUE(read[1].Values.empty());

  attributes[0].DeleteValue(0);
  EXPECT_EQ(Hex(attributes[0].Encode()), "30 0a 06 02 2a 03 31 04 03 02 00 ff");
}

TEST(GeneralNames, Compare) {
  const auto named = [](const char* kind, const char* value) {
    TKvGeneralName name;
    name.Name = kind;
    name.Value = value;
    return name;
  };
  // For plain text values neither the kind nor the case matters.
  EXPECT_EQ(named("DNSName", "Host"), named("Rfc822Name", "hOST"));
  TKvGeneralName directory = named("DirectoryName", "CN=a");
  directory.DirectoryName = Name({{"2.5.4.3", "a"}});
  // Two directory names are compared by their parsed names, not by their text. The helper sets
  // only the text, so its parsed name is empty and differs.
  EXPECT_NE(directory, named("directoryname", "CN=a"));
  EXPECT_NE(directory, named("DirectoryName", "CN=a"));
  EXPECT_EQ(named("directoryname", "CN=a").ToString(), "Directory Address: CN=a");
  // When one side is no directory name, the texts decide again, without regard to case.
  EXPECT_EQ(directory, named("URL", "cn=A"));

  TKvGeneralNames names;
  names.push_back(named("DNSName", "host"));
  names.push_back(directory);
  // Points into the list itself, so it holds only until the list changes.
  EXPECT_EQ(names.FindByName("dnsname"), &names[0]);
  EXPECT_EQ(names.FindByName("URL"), nullptr);
  EXPECT_TRUE(names.HasEqual(Name({{"2.5.4.3", "a"}})));
  EXPECT_FALSE(names.HasEqual(Name({{"2.5.4.3", "b"}})));
}
