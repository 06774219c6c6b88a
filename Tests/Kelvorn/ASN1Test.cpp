/*
 * Checks a compiler that turns a textual description of an ASN.1 structure into a tree of named
 * elements, and the conversions between values and their encoded bytes. Parse with a description
 * alone prepares an empty tree to fill and Build; with data or a stream it also matches the input,
 * after which elements are found by name. Input that doesn't fit makes Parse return false, while
 * some faults throw an error whose code ErrorOf hands back for comparison. Expected bytes are
 * written out in hex or come from OpenSSL, as a library and as a command.
 */
#include <gtest/gtest.h>
#include <openssl/objects.h>
#include <openssl/x509.h>

#include <sstream>

#include "ASN1/Compiler.h"
#include "ASN1/Values.h"
#include "ErrorOf.h"
#include "Hex.h"
#include "OpenSSL.h"
#include "Support/MessageOf.h"

using namespace kelvorn;

// Descriptions are reached by casting their numbers, so the enumeration must run from 0 to
// kASN1DescriptionCount - 1 without gaps.
TEST(ASN1, EveryDescriptionCompiles) {
  for (size_t i = 0; i < kASN1DescriptionCount; ++i) {
    TKvASN1Compiler compiler;
    EXPECT_NO_THROW(compiler.Parse(static_cast<TKvASN1Description>(i))) << i;
  }
}

TEST(ASN1, CompilesTheLanguage) {
  // Commas between elements may be left out, and blanks count only where they part words or stand
  // in a quoted name.
  const auto root = CompileDescription(
      R"("a b" OPTIONAL [30] IMPLICIT SET[] {OID(1.2), }BIT {INT} [1] IMPLICIT INT, [2] CHOICE {INT, NULL} CHOICE {OID})");
  ASSERT_EQ(root.Children.size(), 5u);
  const TKvLexemDeclaration& set = root.Children[0];
  EXPECT_EQ(set.Name, "a b");
  EXPECT_TRUE(set.IsOptional && set.IsRepeated && set.IsConstant);
  // A tag byte is class, form and number together: 0x80 for context-specific, 0x20 for constructed
  // and 30 give 0xBE. The integer under [1] is primitive, so its tag is just 0x80 + 1 = 0x81.
  EXPECT_EQ(set.Tag, 0xBE);
  EXPECT_EQ(set.Children.at(0).FixedOID, "1.2");
  EXPECT_EQ(root.Children[1].Children.at(0).Type, dtInteger);
  EXPECT_EQ(root.Children[2].Tag, 0x81);
  EXPECT_EQ(root.Children[3].Type, dtSimpleChoice);
  EXPECT_EQ(root.Children[4].Type, dtChoice);

  // Tag numbers end at 30, because 31 in the low five bits announces a tag of several bytes.
  // IMPLICIT needs a tag in brackets before it, and a type that has one of its own to replace.
  // Keywords are case-sensitive.
  for (const char* faulty : {"\"name INT",
                             "[0 INT",
                             "[] INT",
                             "[1x] INT",
                             "[31] INT",
                             "OID(1.2",
                             "SEQ[ ] {INT}",
                             "Int",
                             "INTEGER",
                             "IMPLICIT INT",
                             "[0] IMPLICIT ANY",
                             "[0] IMPLICIT ARRAY[] {INT}",
                             "[0] IMPLICIT CHOICE {INT}",
                             "SEQ",
                             "SET[]",
                             "CHOICE",
                             "SEQ {INT",
                             "INT {INT}",
                             "INT(1)",
                             "INT} INT",
                             "SEQ <Nothing>"})
    EXPECT_EQ(ErrorOf([&] { CompileDescription(faulty); }), seWrongDataFormat) << faulty;
}

// A length byte from 0x81 up tells how many length bytes follow, and 0x80 alone means that the
// content runs until two zero bytes. So 3080 020101 020102 0000 matches, and the same without its
// last two bytes doesn't.
TEST(ASN1, MatchesOnlyWhatFits) {
  const struct {
    TKvASN1Description description;
    const char* data;
    bool matches;
  } cases[] = {
      {asn1_EC_POINT_DESC, "0400", true},
      {asn1_EC_POINT_DESC, "04", false},
      {asn1_EC_POINT_DESC, "040100ff", true},             // more data behind it
      {asn1_EC_POINT_DESC, "0484ffffffff000000", false},  // longer than the data
      {asn1_EC_POINT_DESC, "0488ffffffffffffffff00",
       false},                                    // the same, and negative for who counts in signed numbers
      {asn1_EC_POINT_DESC, "0480000000", false},  // an octet string has no indefinite length
      {asn1_EC_SIGN_DESC, "3006020101020102", true},
      {asn1_EC_SIGN_DESC, "3005020101020102", false},       // the second number ends outside the sequence
      {asn1_EC_SIGN_DESC, "30090201010201020401ff", true},  // one more element inside
      {asn1_EC_SIGN_DESC, "30800201010201020000", true},
      {asn1_EC_SIGN_DESC, "3080020101020102", false},
      {asn1_EC_SIGN_DESC, "3005020002010", false},  // a number without digits
      {asn1_KEY_USAGE_EXTENSION_DESC, "0300", false},
      {asn1_BASIC_CONSTRAINTS2_EXTENSION_DESC, "3000", true},
      {asn1_BASIC_CONSTRAINTS2_EXTENSION_DESC, "300401020101", false},
      {asn1_DISTINGUISHED_NAMES, "300431023000", false},  // the item has a type, and no value
      {asn1_SMIME_ATTRIBUTE_DESC, "300306012a300306012b", true},
  };
  for (const auto& c : cases) {
    const TBytes data = HexToBytes(c.data);
    TKvASN1Compiler compiler;
    EXPECT_EQ(compiler.Parse(c.description, data), c.matches) << c.data;
  }
  // 0x89 announces nine length bytes, more than a 64-bit size can hold. That throws, whereas the
  // eight bytes after 0x88 in the table above only fail to match.
  const TBytes nineLengthBytes = HexToBytes("0489010101010101010101");
  EXPECT_EQ(ErrorOf([&] { TKvASN1Compiler().Parse(asn1_EC_POINT_DESC, nineLengthBytes); }), seWrongDataFormat);
  // The final 0300 is a bit string of length zero: it lacks even the byte that counts unused bits,
  // and the description expects a key encoded inside it.
  const TBytes keyInNoBits = HexToBytes("3011300d06092a864886f70d01010105000300");
  EXPECT_EQ(ErrorOf([&] { TKvASN1Compiler().Parse(asn1_RSA_PUBLIC_KEY_OPENSSL_DESC2, keyInNoBits); }),
            seWrongDataFormat);
}

TEST(ASN1, ReadsFromWhereAStreamStands) {
  TKvASN1Compiler compiler;
  {
    // The outer length 0x138f is 5007: 4 bytes of header and 5000 of content for the first number,
    // then 3 bytes for the second.
    std::istringstream stream("abc" + std::string(AsText(HexToBytes("3082138f02821388"))) + std::string(5000, 'r') +
                              "\2\1\7");
    stream.ignore(3);
    ASSERT_TRUE(compiler.Parse(asn1_EC_SIGN_DESC, stream));
  }
  // The stream no longer exists here, so the compiler must have kept what it needs to answer.
  EXPECT_EQ(compiler["S"].AsInteger(), 7);
  // Offsets count from the beginning of the stream, not from where parsing began: 3 skipped bytes,
  // 8 bytes of headers and 5000 of content lead to the tag of S.
  EXPECT_EQ(compiler["S"].Offset(), 5011u);
}

TEST(ASN1, TellsWhereContentStandsInItsStream) {
  const TBytes data = HexToBytes("300702010102020708");
  std::istringstream stream("abc" + std::string(AsText(data)));
  stream.ignore(3);
  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_EC_SIGN_DESC, stream));
  // The slice refers to the stream that was parsed, so the stream must still exist when Take reads
  // from it.
  TKvStreamInfo slice = compiler["S"].AsStreamInfo();
  TBytes content(slice.Count);
  slice.Take(content);
  EXPECT_EQ(content, HexToBytes("0708"));

  compiler["S"].SetAsInteger(5);
  // A value that was set has no place in the stream any more. Neither has one that was parsed from
  // memory, as below.
  EXPECT_EQ(ErrorOf([&] { compiler["S"].AsStreamInfo(); }), seInternalError);
  ASSERT_TRUE(compiler.Parse(asn1_EC_SIGN_DESC, data));
  EXPECT_EQ(ErrorOf([&] { compiler["S"].AsStreamInfo(); }), seInternalError);
}

// With a function call for each level, this input would use up the call stack, so nesting has to
// be followed without recursion.
TEST(ASN1, NestsDeeperThanAnyStack) {
  constexpr size_t kDepth = 200'000;
  TBytes data = HexToBytes("06012a");
  for (size_t i = 0; i < kDepth; ++i) data.insert(data.end(), {0x30, 0x80});
  // The new bytes are zeros, and each pair of them closes one of the open sequences.
  data.resize(data.size() + 2 * kDepth);
  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_ATTR_AND_VALUE_DESC, data));
  // Two bytes open each level and two close it, so the value takes 4 * kDepth bytes. Without the
  // last pair the outermost sequence stays open, and the parse must fail.
  EXPECT_EQ(compiler["AttrValue"].EncodedData().size(), 4 * kDepth);
  EXPECT_FALSE(compiler.Parse(asn1_ATTR_AND_VALUE_DESC, TByteView(data).first(data.size() - 2)));
}

TEST(ASN1, ItemsStayInsideTheirList) {
  // The list has two bytes too few for its item, and what follows would complete it.
  const TBytes data = HexToBytes("30053103300306035504031301613000");
  TKvASN1Compiler compiler;
  // The set holds only 30 03 06, but the sequence in it claims three bytes of content, 06 03 55,
  // and so would end two bytes behind the set.
  EXPECT_FALSE(compiler.Parse(asn1_DISTINGUISHED_NAMES, data));
}

TEST(ASN1, BuildsStructures) {
  TKvASN1Compiler signature;
  signature.Parse(asn1_EC_SIGN_DESC);
  signature["R"].SetAsBigInteger(HexToBytes("01"));
  signature["S"].SetAsBigInteger(HexToBytes("ff"));
  // The byte ff has its top bit set and would read as a negative number, so a zero goes before it
  // and S takes two bytes.
  EXPECT_EQ(Hex(signature.Build()), "30 07 02 01 01 02 02 00 ff");

  TKvASN1Compiler constraints;
  constraints.Parse(asn1_BASIC_CONSTRAINTS2_EXTENSION_DESC);
  constraints["CA"].SetAsBoolean(true);
  EXPECT_EQ(Hex(constraints.Build()), "30 03 01 01 ff");

  TKvASN1Compiler empty;
  empty.Parse(asn1_RSASSA_PSS_PARAMS_DESC);
  // Elements without a value are left out, and the sequence around them remains, with length zero.
  EXPECT_EQ(Hex(empty.Build()), "30 00");

  // A fixed object identifier and a NULL need no value, but their surroundings must be there.
  TKvASN1Compiler key;
  key.Parse(asn1_RSA_PUBLIC_KEY_OPENSSL_DESC2);
  key["PubMod"].SetAsInteger(77);
  key["PubExp"].SetAsInteger(3);
  // The bit string wraps a structure of its own: 03 09 covers a zero for no unused bits and the 8
  // bytes of the inner sequence. 77 appears there as 4d.
  EXPECT_EQ(Hex(key.Build()), "30 1a 30 0d 06 09 2a 86 48 86 f7 0d 01 01 01 05 00 03 09 00 30 06 02 01 4d 02 01 03");

  TKvASN1Compiler choice;
  choice.Parse(asn1_EC_DOMAIN_PARAMS_DESC);
  // Build can't pick an alternative by itself. Giving a value to an element inside one is enough
  // to choose it, as the next step does.
  EXPECT_EQ(ErrorOf([&] { choice.Build(); }), seChoiceLexemNotDefined);
  choice["Named"].SetAsOID("1.2.840.10045.3.1.7");
  EXPECT_EQ(Hex(choice.Build()), "06 08 2a 86 48 ce 3d 03 01 07");

  EXPECT_EQ(ErrorOf([] { TKvASN1Compiler().Build(); }), seInternalError);
}

TEST(ASN1, BuildsTheChosenAlternative) {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_EC_DOMAIN_PARAMS_DESC);
  TKvLexemInfo& choice = compiler.Root();
  // Until an alternative is chosen, a choice returns itself, so callers can tell the two states
  // apart by comparing addresses.
  EXPECT_EQ(&choice.GetChoiceLexem(), &choice);
  // The name is matched without regard to case. The chosen alternative is a NULL, so it can be
  // built without a value.
  choice.SetChoiceLexem("implicitca");
  EXPECT_EQ(choice.GetChoiceLexem().Name(), "ImplicitCA");
  EXPECT_EQ(Hex(compiler.Build()), "05 00");
  EXPECT_EQ(ErrorOf([&] { choice.SetChoiceLexem("Nothing"); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([&] { choice["Curve"].SetChoiceLexem("A"); }), seInvalidInputArgs);

  // With an alternative that has no value, the choice's tag goes too.
  compiler.Parse(asn1_EC_PRIVATE_KEY_DESC);
  TKvLexemInfo& parameters = compiler["Params"];
  parameters["Named"].SetAsOID("1.2");
  EXPECT_EQ(Hex(compiler.Build()), "30 05 a0 03 06 01 2a");
  parameters.SetChoiceLexem("Specified");
  // The value given to Named isn't written once another alternative is chosen, and the tag a0
  // disappears with it.
  EXPECT_EQ(Hex(compiler.Build()), "30 00");
}

TEST(ASN1, BuildsListsInTheirOwnOrder) {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_ATTRIBUTE_DESC);
  TKvLexemInfo& list = compiler["Values"];
  list.SetValueCount(3);
  for (size_t i = 0; i < list.ValueCount(); ++i) {
    TKvLexemInfo& value = list.GetValue(i)["Value"];
    value.SetDataType(dtUTF8String);
    // Counts down from U+00FC, so the values are ü, û and ú. Their encodings thus descend, which
    // shows below whether Build sorts them.
    value.SetAsWideString(std::u16string(1, u'ü' - i));
    // The type of an element can be set only once, even if it is the same type again.
    EXPECT_EQ(ErrorOf([&] { value.SetDataType(dtUTF8String); }), seDataTypeIsSet);
  }
  // Shrinking the list drops values from its end and keeps the first two.
  list.SetValueCount(2);
  // DER would sort a set and put c3 bb first, but Build keeps the order of the list.
  EXPECT_EQ(Hex(compiler.Build()), "30 0a 31 08 0c 02 c3 bc 0c 02 c3 bb");
  EXPECT_EQ(list.GetValue(1)["Value"].AsWideString(), u"û");
  EXPECT_EQ(MessageOf([&] { list.GetValue(2); }), "List index out of bounds (2)");

  list.SetValueCount(0);
  EXPECT_EQ(Hex(compiler.Build()), "30 02 31 00");
  EXPECT_EQ(ErrorOf([&] { list.GetValue(0); }), seInvalidInputArgs);
  // Only a list takes further values; a plain element refuses.
  EXPECT_EQ(ErrorOf([&] { compiler["Type"].AddValue(); }), seCannotConvert);
}

TEST(ASN1, LeavesRoomForContent) {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_SIGNED_DATA_DESC);
  compiler["ContentType"].SetAsOID("1.2.840.113549.1.7.2");
  compiler["eContentType"].SetAsOID("1.2.840.113549.1.7.1");
  // Build counts these 1000 bytes in every length around them but doesn't write them, so that
  // large content can be added later.
  compiler["eContent"].SetPreDefinedSize(1000);
  TBytes data = compiler.Build();
  // After Build, the offset points right behind the header of the octet string, where its content
  // belongs.
  data.insert(data.begin() + compiler["eContent"].Offset(), 1000, 'x');
  // The lengths are right when another reader comes to the end without an error.
  const TBytes listing = OpenSSL("asn1parse -inform DER -i", data);
  EXPECT_NE(AsText(listing).find("l=1000 prim:      OCTET STRING      :xxx"), std::string_view::npos)
      << AsText(listing);
}

TEST(ASN1, ReadsCertificates) {
  const TBytes data = NewCertificate("-set_serial 0x00c0ffee -days 20000 -subj /C=US/O=Example/CN=Host");
  TKvASN1Compiler certificate;
  ASSERT_TRUE(certificate.Parse(asn1_CERTIFICATE_DESC, data));
  // X.509 counts versions from zero, so 2 stands for version 3.
  EXPECT_EQ(certificate["Version"].AsInteger(), 2);
  // The top bit of C0 is set, so the encoding needs a zero byte before it. The text shows that
  // byte, and the number below is the same without it.
  EXPECT_EQ(certificate["SerialNumber"].AsString(), "00C0FFEE");
  EXPECT_EQ(certificate["SerialNumber"].AsInteger(), 0xC0FFEE);
  EXPECT_EQ(certificate["Subject"].Values().size(), 3u);
  EXPECT_EQ(certificate["Subject"].Values()[2]["AttrValue"].AsString(), "Host");
  EXPECT_EQ(certificate["NotBefore"].Name(), "NotBefore");
  EXPECT_EQ(certificate["NotBefore"].DataType(), dtUTCTime);
  // 20000 days are more than 54 years, so the end lies after 2049, where certificates must change
  // from UTCTime to GeneralizedTime.
  EXPECT_EQ(certificate["NotAfter"].DataType(), dtGeneralizedTime);
  EXPECT_EQ(certificate["NotAfter"].AsDateTime() - certificate["NotBefore"].AsDateTime(), std::chrono::days(20000));
  EXPECT_TRUE(certificate["IssuerUniqueID"].IsNull());
  // The count of unused bits at the start of the bit string is left out, so the first byte is
  // already the tag of the sequence that forms the signature.
  EXPECT_EQ(certificate["SignatureValue"].AsBytes()[0], 0x30);
  // The view points into the caller's own buffer, behind the 4 bytes of the outer header. The
  // buffer must therefore outlive the use of such views.
  EXPECT_EQ(certificate["TBSCertificate"].EncodedData().data(), data.data() + 4);
  EXPECT_EQ(ErrorOf([&] { certificate["Nothing"]; }), seLexemNotFound);
}

TEST(ASN1, ReadsRevocationLists) {
  X509_CRL* list = X509_CRL_new();
  X509_CRL_set_version(list, 1);
  ASN1_TIME* time = ASN1_TIME_set(nullptr, 1700000000);
  X509_CRL_set1_lastUpdate(list, time);
  for (const int serialNumber : {5, 6}) {
    X509_REVOKED* entry = X509_REVOKED_new();
    ASN1_INTEGER* number = ASN1_INTEGER_new();
    ASN1_INTEGER_set(number, serialNumber);
    X509_REVOKED_set_serialNumber(entry, number);
    X509_REVOKED_set_revocationDate(entry, time);
    ASN1_INTEGER_free(number);
    // The list takes ownership of the entry, so it is not freed here. The number and the time were
    // copied and still have to be freed.
    X509_CRL_add0_revoked(list, entry);
  }
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509_CRL_sign(list, key, EVP_sha256());
  TBytes data(i2d_X509_CRL(list, nullptr));
  // The first call only returned the size. The second moves the pointer it is given to the end of
  // the output, hence a separate variable.
  uint8_t* end = data.data();
  i2d_X509_CRL(list, &end);
  EVP_PKEY_free(key);
  ASN1_TIME_free(time);
  X509_CRL_free(list);

  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_CERTIFICATE_LIST_DESC, data));
  const auto entries = compiler["RevokedCertificates"].Values();
  ASSERT_EQ(entries.size(), 2u);
  EXPECT_EQ(entries[1]["UserCertificate"].AsInteger(), 6);
  EXPECT_EQ(entries[1]["RevocationDate"].AsDateTime().time_since_epoch().count(), 1700000000);
  EXPECT_TRUE(compiler["NextUpdate"].IsNull());

  // The same list with its entries left in one piece.
  const TByteView piece = compiler["RevokedCertificates"].EncodedData();
  ASSERT_TRUE(compiler.Parse(asn1_PARTIAL_CERTIFICATE_LIST_DESC, data));
  // The piece taken before the second Parse is still valid, because it refers to data and not to
  // memory of the compiler.
  EXPECT_EQ(compiler["RevokedCertificates"].EncodedData().data(), piece.data());
}

TEST(ASN1, KeysMatchTheirOwnDescription) {
  const struct {
    TKvASN1Description description;
    const char* options;
    // Rows that don't name an encryption get an unencrypted key; the last one replaces this with a
    // password.
    const char* encryption = "-nocrypt";
  } kinds[] = {
      {asn1_RSA_PKCS8_KEY_DESC, "-algorithm RSA -pkeyopt rsa_keygen_bits:1024"},
      {asn1_DSA_PKCS8_KEY_DESC, "-paramfile /dev/stdin"},
      {asn1_EC_PKCS8_KEY_DESC, "-algorithm EC -pkeyopt ec_paramgen_curve:P-256"},
      {asn1_Ed25519_PKCS8_KEY_DESC, "-algorithm ED25519"},
      {asn1_PRIVATE_KEY_PKCS8_PBES2ENC_DESC, "-algorithm ED25519", "-passout pass:secret"},
  };
  const TBytes dsaParameters = OpenSSL("dsaparam 1024");
  for (const auto& made : kinds) {
    // The DSA parameters go to the standard input of every genpkey, but only the DSA row reads
    // them, through /dev/stdin.
    const TBytes key = OpenSSL(std::string("pkcs8 -topk8 -outform DER ") + made.encryption,
                               OpenSSL(std::string("genpkey ") + made.options, dsaParameters));
    for (const auto& tried : kinds) {
      TKvASN1Compiler compiler;
      // Every key is tried with every description, and comparing addresses tells whether both come
      // from the same row. A caller can thus find the kind of a key by trying descriptions in
      // turn.
      EXPECT_EQ(compiler.Parse(tried.description, key), &made == &tried) << made.options;
    }
  }
}

// The values are hex text. The prime has a leading 00 because its top bit is set, 4A is the 74 in
// x^233 + x^74 + 1, and 07 is the highest middle exponent for sect163k1.
TEST(ASN1, ReadsTheNumbersOfCurves) {
  const struct {
    std::string curve;
    const char *element, *value;
  } cases[] = {
      {"secp160k1", "PrimeP", "00FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFEFFFFAC73"},
      {"sect233k1", "Trinomial", "4A"},
      {"sect163k1", "k3", "07"},
  };
  for (const auto& c : cases) {
    const TBytes parameters = OpenSSL("ecparam -param_enc explicit -outform DER -name " + c.curve);
    TKvASN1Compiler compiler;
    ASSERT_TRUE(compiler.Parse(asn1_EC_DOMAIN_PARAMS_DESC, parameters)) << c.curve;
    EXPECT_EQ(compiler[c.element].AsString(), c.value);
  }
}

// Here encodings stand inside strings, in elements of any type, or bare where a string was expected.
TEST(ASN1, ReadsNestedEncodings) {
  // Key and certificate both go to standard output, so that one buffer can feed the pkcs12
  // command.
  const TBytes keyAndCertificate =
      OpenSSL("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout /dev/stdout -subj /CN=Host");
  const TBytes file = OpenSSL("pkcs12 -export -certpbe NONE -passout pass:", keyAndCertificate);
  TKvASN1Compiler container, safes;
  ASSERT_TRUE(container.Parse(asn1_PFX_DESC, file));
  // Each layer is an encoding inside a string of the layer above, so its bytes need another Parse:
  // first the container, then the list of safes, then the bags of each safe.
  ASSERT_TRUE(safes.Parse(asn1_AUTH_SAFE_DESC_EX, container["Content"].AsBytes()));
  std::string bags;
  for (const TKvLexemInfo& safe : safes["AuthSafes"].Values()) {
    TKvASN1Compiler contents;
    ASSERT_TRUE(contents.Parse(asn1_SAFE_CONTENTS_DESC_EX, safe["Content"].AsBytes()));
    for (const TKvLexemInfo& bag : contents["SafeBags"].Values()) bags += bag["BagID"].AsOID() + " ";
  }
  EXPECT_EQ(bags, "1.2.840.113549.1.12.10.1.3 1.2.840.113549.1.12.10.1.2 ");

  const TBytes bare = HexToBytes("300b300906022a03a003020105");
  ASSERT_TRUE(safes.Parse(asn1_AUTH_SAFE_DESC_EX, bare));
  // The content is the integer 02 01 05 itself, without an octet string around it, and AsBytes
  // then returns the whole encoding, tag and length included.
  EXPECT_EQ(Hex(safes["AuthSafes"].Values()[0]["Content"].AsBytes()), "02 01 05");
}

// What arrives from a server or a file may be damaged or forged. Each change sits in a block of memory of its exact
// size, so that the address sanitizer sees every step outside.
TEST(ASN1, SurvivesDamage) {
  // Tells whether the data parses and its values can be read as text. An EKvError is an ordinary
  // refusal; any other exception leaves the lambda and fails the test.
  const auto read = [](const TBytes& data) {
    try {
      TKvASN1Compiler certificate;
      if (!certificate.Parse(asn1_CERTIFICATE_DESC, data)) return false;
      for (const char* name : {"SerialNumber", "Issuer", "NotBefore", "Subject", "SignatureValue", "AttrType"})
        certificate[name].AsString();
      return true;
    } catch (const EKvError&) {
      return false;
    }
  };
  // Each string is put behind -newkey, so it must start with the type of the key.
  for (const std::string options : {
           "ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=Host -addext subjectAltName=DNS:a.example,IP:10.0.0.1",
           "ec -pkeyopt ec_paramgen_curve:P-256 -pkeyopt ec_param_enc:explicit -subj /CN=Host",
           "rsa:1024 -sigopt rsa_padding_mode:pss -days 20000 -subj /CN=Host",
           "ed25519 -utf8 -multivalue-rdn -subj '/C=US/O=Exämple/CN=Host+emailAddress=a@b.example'",
       }) {
    const TBytes whole = OpenSSL("req -x509 -nodes -keyout /dev/null -outform DER -newkey " + options);
    ASSERT_TRUE(read(whole)) << options;
    // No shorter beginning of a certificate may pass, because the outer length always promises
    // more than is there.
    for (size_t size = 0; size < whole.size(); ++size)
      EXPECT_FALSE(read(TBytes(whole.begin(), whole.begin() + size))) << size;
    for (size_t i = 0; i < whole.size(); ++i) {
      // What has a meaning of its own in a length, and what differs from the sound byte in one bit.
      std::vector<uint8_t> values = {0x00, 0x7F, 0x80, 0x81, 0x84, 0x88, 0xFF};
      // The shift binds tighter than the exclusive or, so this flips exactly one bit: 0x30 with
      // bit 0 becomes 0x31.
      for (int bit = 0; bit < 8; ++bit) values.push_back(whole[i] ^ 1 << bit);
      for (const uint8_t value : values) {
        TBytes changed = whole;
        changed[i] = value;
        // The result doesn't matter, since a changed letter in a name still gives a readable
        // certificate. What counts is that nothing crashes or throws another kind of exception.
        read(changed);
      }
    }
  }
}

TEST(ASN1Values, ObjectIdentifiers) {
  for (const char* text : {"1.2.840.113549.1.1.1", "2.5.4.3", "0.9.2342.19200300.100.1.25", "2.999.3",
                           "2.5.4.4294967299", "2.5.4.0.128.16384", "2.25.329800735698586629295641978511506172918"}) {
    // The 1 makes OpenSSL accept only numbers and not names. Its encoding is the reference for
    // both directions.
    ASN1_OBJECT* object = OBJ_txt2obj(text, 1);
    const TBytes expected(OBJ_get0_data(object), OBJ_get0_data(object) + OBJ_length(object));
    ASN1_OBJECT_free(object);
    EXPECT_EQ(EncodeOID(dtObjectIdentifier, text), expected) << text;
    EXPECT_EQ(DecodeOID(dtObjectIdentifier, expected), text);
  }
  // The first number is at most 2, and below 0 and 1 the second is at most 39, since both share
  // one value: 40 * first + second. The longest number above still fits in 128 bits; these 42
  // nines don't.
  for (const char* text : {"", "1", "1.2.x", "3.1", "1.40", "1.2.999999999999999999999999999999999999999999"})
    EXPECT_EQ(ErrorOf([&] { EncodeOID(dtObjectIdentifier, text); }), seCannotConvert) << text;
  // An empty part counts as 0, so this reads as 1.2.0.3.0, with 1 * 40 + 2 = 0x2a in front.
  EXPECT_EQ(Hex(EncodeOID(dtObjectIdentifier, "1.2..3.")), "2a 00 03 00");
  // The last two would be the common name's but for a group of zeros.
  for (const char* content : {"2a86", "55048003", "80550403"})
    EXPECT_EQ(ErrorOf([&] { DecodeOID(dtObjectIdentifier, HexToBytes(content)); }), seWrongDataFormat) << content;
}

TEST(ASN1Values, Texts) {
  const struct {
    TKvASN1DataType type;
    const char* text;
    const char* content;
  } cases[] = {
      {dtInteger, "00FF", "00 ff"},      {dtBit, "A5", "00 a5"},
      {dtOctetString, "0a 1b", "0a 1b"}, {dtBoolean, "True", "ff"},
      {dtUTF8String, "ü", "c3 bc"},      {dtTeletexString, "ü", "fc"},
      {dtBMPString, "ü", "00 fc"},       {dtUniversalString, "ü😀", "00 00 00 fc 00 01 f6 00"},
  };
  // The same character takes one, two or four bytes depending on the string type. A bit string
  // gets a leading zero for no unused bits, which decoding takes away again.
  for (const auto& c : cases) {
    EXPECT_EQ(Hex(EncodeText(c.type, c.text)), c.content);
    EXPECT_EQ(DecodeText(c.type, EncodeText(c.type, c.text)), c.text);
  }
  // Separators are optional. In the last text, xa gives 0a, and the single digit at the end gives
  // no byte.
  for (const char* text : {"0A:1B", "0a1b", "xa 1b:2"})
    EXPECT_EQ(Hex(EncodeText(dtOctetString, text)), "0a 1b") << text;
  EXPECT_EQ(Hex(EncodeText(dtNull, "0a")), "");
  // A boolean without content reads as False instead of raising an error.
  EXPECT_EQ(DecodeText(dtBoolean, {}), "False");
}

TEST(ASN1Values, Integers) {
  EXPECT_EQ(Hex(EncodeInteger(dtInteger, 128)), "00 80");
  EXPECT_EQ(Hex(EncodeInteger(dtInteger, 0x123456)), "12 34 56");
  // Numbers are treated as unsigned: a negative one is written as zero, and ff below reads as 255,
  // not -1.
  EXPECT_EQ(Hex(EncodeInteger(dtInteger, -5)), "00");
  EXPECT_EQ(DecodeInteger(dtEnumerated, HexToBytes("ff")), 255);
  EXPECT_EQ(Hex(EncodeBigInteger(dtInteger, HexToBytes("8001"))), "00 80 01");
  // Leading zeros are removed, but one byte always remains, so that zero doesn't become empty.
  EXPECT_EQ(Hex(DecodeBigInteger(dtInteger, HexToBytes("0000"))), "00");
  // Nine bytes are refused for their length alone, although their value here is zero.
  EXPECT_EQ(ErrorOf([] { DecodeInteger(dtInteger, TBytes(9)); }), seCannotConvert);
  EXPECT_EQ(ErrorOf([] { DecodeInteger(dtUTF8String, TBytes(1)); }), seCannotConvert);
}

TEST(ASN1Values, Times) {
  using namespace std::chrono;
  // An empty time marks content that must be refused, so 1970-01-01 00:00:00 itself can't be
  // tested in this table. Two-digit years up to 49 belong to the 2000s, and those from 50 to the
  // 1900s.
  const struct {
    TKvASN1DataType type;
    const char* content;
    sys_seconds time;
  } cases[] = {
      {dtUTCTime, "491231235959Z", sys_days(2050y / 1 / 1) - 1s},
      {dtUTCTime, "500101000000Z", sys_days(1950y / 1 / 1)},
      {dtGeneralizedTime, "20500229000000Z", {}},
      {dtGeneralizedTime, "20520229123456Z", sys_days(2052y / 2 / 29) + 12h + 34min + 56s},
      {dtUTCTime, "4912312359x9Z", {}},
      {dtUTCTime, "491231235959+", {}},
  };
  for (const auto& c : cases) {
    if (c.time == sys_seconds{}) {
      EXPECT_EQ(ErrorOf([&] { DecodeTime(c.type, AsBytes(c.content)); }), seWrongDataFormat) << c.content;
      continue;
    }
    EXPECT_EQ(DecodeTime(c.type, AsBytes(c.content)), c.time) << c.content;
    EXPECT_EQ(AsText(EncodeTime(c.type, c.time)), c.content);
  }
  // A complete time zone offset is valid in form but not supported, hence a different error than
  // for the bare plus sign in the table.
  EXPECT_EQ(ErrorOf([] { DecodeTime(dtUTCTime, AsBytes("491231235959+0100")); }), seCannotConvert);
  // Two digits can express only the years 1950 to 2049, and the four of GeneralizedTime end at
  // 9999.
  for (const sys_days unwritable : {sys_days(1949y / 12 / 31), sys_days(2050y / 1 / 1), sys_days(20000y / 1 / 1)})
    EXPECT_EQ(ErrorOf([&] { EncodeTime(dtUTCTime, unwritable); }), seCannotConvert);
  EXPECT_EQ(ErrorOf([] { EncodeTime(dtGeneralizedTime, sys_days(10000y / 1 / 1)); }), seCannotConvert);

  // Text is local, by the rules of the date itself: an hour more in summer, whenever it is read.
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  // Makes the C library read TZ again. The setting stays for the rest of the process, so later
  // tests run in this zone too.
  tzset();
  EXPECT_EQ(DecodeText(dtUTCTime, AsBytes("240701120000Z")), "2024-07-01 14:00:00");
  EXPECT_EQ(DecodeText(dtUTCTime, AsBytes("240101120000Z")), "2024-01-01 13:00:00");
  // The way back applies summer time as well: 14:00 local time is 12:00 UTC.
  EXPECT_EQ(AsText(EncodeText(dtUTCTime, "2024-07-01 14:00:00")), "240701120000Z");
}
