/*
 * Proves the signing and checking of CMS messages against the openssl program, in both directions.
 * A test describes a signer, lets a message compute its signature, encodes it and hands the bytes
 * to openssl, or decodes what openssl has written and checks it with a certificate. The later
 * tests alter bytes, attributes or signatures and compare the error code that comes back. The
 * folder and the three common identities are made once and shared, so a test that needs an unusual
 * key makes its own.
 */
#include "CMS/SignedData.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "Damage.h"
#include "Identity.h"

using namespace kelvorn;

namespace {

const TBytes kContent = ToBytes(AsBytes("The quick brown fox\njumps over the lazy dog\n"));

// The static members are initialised in the order in which they stand, so the folder exists before
// the identities that write into it, and it goes away after them.
struct SignedData : testing::Test {
  static inline const TFolder Folder;
  static inline const TIdentity RSA{Folder, "rsa", "rsa:2048"};
  static inline const TIdentity EC{Folder, "ec", "ec -pkeyopt ec_paramgen_curve:P-521"};
  // A DSA key is made from domain parameters, so these are generated first and handed over as a
  // file.
  static inline const TIdentity DSA{Folder, "dsa", "dsa:" + Folder.Write("dsa", OpenSSL("dsaparam 1024"))};

  // A message of the openssl program.
  static TBytes SignByPeer(const TIdentity& signer, const std::string& options = "-nodetach") {
    // Without -binary openssl would turn the bare line feeds of the content into CR LF before
    // signing. A caller's options replace the default, so one that leaves out -nodetach gets a
    // message without its content.
    return OpenSSL("cms -sign -binary -outform DER -signer " + signer.CertificateFile + " -inkey " + signer.KeyFile +
                       " " + options,
                   kContent);
  }
  // Answers the content.
  static TBytes VerifyByPeer(TByteView message, const std::string& options = {}) {
    // -noverify skips the check of the signer's certificate chain, while the signature and the
    // digest are still checked.
    return OpenSSL("cms -verify -noverify -binary -inform DER " + options, message);
  }
};

TEST_F(SignedData, IsAcceptedByAPeer) {
  // Encode(false) leaves out the content, so openssl has to take it from this file.
  const std::string detached = "-content " + Folder.Write("content", kContent);
  for (const TKvCMSSignerInfo& signer : std::initializer_list<TKvCMSSignerInfo>{
           {.Certificate = RSA.Certificate},
           {.Certificate = RSA.Certificate, .SignatureAlgorithm = saRSA_PSS_Encryption},
           {.Certificate = RSA.Certificate,
           .SignerIdentifierType = sitSubjectKeyIdentifier,
           .DigestAlgorithm = haSHA2_384,
           .SignatureAlgorithm = saSHA384_RSA_Encryption},
           {.Certificate = EC.Certificate, .DigestAlgorithm = haSHA2_512},
           {.Certificate = DSA.Certificate, .DigestAlgorithm = haSHA1}})
    for (const TKvCMSIncludedAttributes attributes : {0b111, 0b000}) {
      TKvCMSSignerInfo info = signer;
      // With 0b111 the signature covers the signed attributes, the content's digest among them;
      // with 0b000 it covers the content directly. Five signers make ten messages, and openssl
      // gets each with and without its content.
      info.IncludedAttributes = attributes;
      TKvCMSSignedData message(kContent);
      message.ComputeSignature(info);
      EXPECT_EQ(VerifyByPeer(message.Encode()), kContent);
      EXPECT_EQ(VerifyByPeer(message.Encode(false), detached), kContent);
      TKvCMSSignedData::Decode(message.Encode()).CheckSignature(signer.Certificate);
    }
}

TEST_F(SignedData, IsSignedWithTheSignersOwnPSS) {
  // The two hashes differ and the salt has 11 bytes, so parameters derived from the content's
  // digest alone would not match these.
  const TKvASN1AlgorithmIdentifier pss("1.2.840.113549.1.1.10", TKvPSSParams{haSHA2_256, haSHA2_512, 11}.Encode());
  TKvCMSSignerInfo signer{.Certificate = RSA.Certificate, .SignatureAlgorithmIdentifier = pss};
  TKvCMSSignedData message(kContent);
  message.ComputeSignature(signer);
  EXPECT_EQ(message.Signatures.at(0).SignatureAlgorithmIdentifier.Parameters(), pss.Parameters());
  EXPECT_EQ(VerifyByPeer(message.Encode()), kContent);

  // The parameters still name SHA-256 for the content, so a digest by SHA-512 contradicts them.
  signer.DigestAlgorithm = haSHA2_512;
  EXPECT_EQ(ErrorOf([&] { message.ComputeSignature(signer); }), seInvalidSignatureAlgorithm);
}

TEST_F(SignedData, IsSignedAsAKeyForPSSDemands) {
  // A key of this kind may be used with PSS padding alone. This one leaves hashes and salt open,
  // while the next one prescribes them. With 1024 bits there are 128 bytes for the padding, and
  // the bound key needs 32 for the hash, 40 for the salt and 2 more, which is 74.
  const TIdentity free(Folder, "free", "rsa-pss -pkeyopt rsa_keygen_bits:1024");
  const TIdentity bound(Folder, "bound",
                        "rsa-pss -pkeyopt rsa_keygen_bits:1024 -pkeyopt rsa_pss_keygen_md:sha256 "
                        "-pkeyopt rsa_pss_keygen_mgf1_md:sha384 -pkeyopt rsa_pss_keygen_saltlen:40");
  for (const TIdentity& signer : {free, bound}) {
    TKvCMSSignedData message(kContent);
    // Naming no algorithm must lead to PSS here just as naming it does, as the key rules out the
    // older RSA padding.
    message.ComputeSignature({.Certificate = signer.Certificate});
    message.ComputeSignature({.Certificate = signer.Certificate, .SignatureAlgorithm = saRSA_PSS_Encryption});
    EXPECT_EQ(VerifyByPeer(message.Encode()), kContent);
    // The certificate is rebuilt from its encoded bytes and so has no private key, like the one
    // that a receiver holds.
    TKvCMSSignedData::Decode(SignByPeer(signer, "-nodetach -keyopt rsa_padding_mode:pss"))
        .CheckSignature(TKvCertificate(signer.Certificate.RawData()));
  }
  // A signature that names no parameters has those of the key.
  TKvCMSSignature signature({.Certificate = bound.Certificate}, kContent);
  // The check must now find SHA-384 for the mask in the key. The defaults of the standard, SHA-1
  // for both hashes, would not fit.
  signature.SignatureAlgorithmIdentifier.SetParameters({});
  EXPECT_EQ(ErrorOf([&] { signature.CheckSignature(bound.Certificate, kContent); }), seSuccess);
}

TEST_F(SignedData, MayBeSignedOverMD4) {
  // OpenSSL 3 keeps MD4 in its legacy provider. Naming a provider stops the default one from being
  // loaded by itself, so both are named.
  const std::string legacy = "-provider legacy -provider default";
  TKvCMSSignedData::Decode(SignByPeer(RSA, "-nodetach -md md4 " + legacy)).CheckSignature(RSA.Certificate);
  TKvCMSSignedData message(kContent);
  message.ComputeSignature({.Certificate = RSA.Certificate, .DigestAlgorithm = haMD4});
  EXPECT_EQ(AsText(message.Signatures.at(0).MessageDigest()),
            AsText(OpenSSL("dgst -md4 -binary " + legacy, kContent)));
}

TEST_F(SignedData, OfAPeerIsAccepted) {
  // With and without signed attributes, with PSS padding, and with a signer named by the key
  // identifier (-keyid) instead of issuer and serial number.
  const std::pair<const TIdentity&, const char*> cases[] = {
      {RSA, "-nodetach"},
      {RSA, "-nodetach -noattr"},
      {RSA, "-nodetach -keyopt rsa_padding_mode:pss -md sha512"},
      {RSA, "-nodetach -keyid"},
      {EC, "-nodetach"},
      {EC, "-nodetach -noattr -md sha384"},
      {DSA, "-nodetach"},
  };
  for (const auto& [signer, options] : cases) {
    const TKvCMSSignedData message = TKvCMSSignedData::Decode(SignByPeer(signer, options));
    EXPECT_EQ(message.ContentInfo().ContentBuffer, kContent);
    EXPECT_EQ(ErrorOf([&] { message.CheckSignature(signer.Certificate); }), seSuccess) << options;
    // openssl puts the signer's certificate into the message unless -nocerts is given, so the
    // message alone is enough to find it.
    const TKvCertificate* found = message.FindSigner(message.Signatures.at(0));
    ASSERT_NE(found, nullptr) << options;
    EXPECT_EQ(found->RawData(), signer.Certificate.RawData());
    // What was read can be written again.
    EXPECT_EQ(VerifyByPeer(message.Encode()), kContent) << options;
  }
}

TEST_F(SignedData, TellsWhatWasSigned) {
  // The signing time is carried in whole seconds. A signature made at 10.7 seconds says 10, which
  // would lie before an unrounded start of 10.5.
  const auto before = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
  const TKvCMSSignedData message = TKvCMSSignedData::Decode(SignByPeer(RSA));
  const TKvCMSSignature& signature = message.Signatures.at(0);
  // The object identifier of plain data, the content type that openssl signs unless told
  // otherwise.
  EXPECT_EQ(signature.ContentType(), "1.2.840.113549.1.7.1");
  EXPECT_EQ(signature.MessageDigest(), OpenSSL("dgst -sha256 -binary", kContent));
  EXPECT_GE(signature.SigningTime(), before);
  EXPECT_TRUE(signature.IncludedAttributes().all());
  // AES-256 in CBC mode, which openssl puts first in its list of capabilities.
  EXPECT_EQ(signature.SMIMEAttribute().at(0).OId.Value(), "2.16.840.1.101.3.4.1.42");
  // The signature names the same signer in both messages, but here there are no certificates to
  // find one among.
  EXPECT_EQ(TKvCMSSignedData::Decode(SignByPeer(RSA, "-nocerts")).FindSigner(signature), nullptr);
  EXPECT_EQ(TKvCMSSMIMEAttributes(signature.SMIMEAttribute().Encode()).size(), signature.SMIMEAttribute().size());
}

TEST_F(SignedData, SaysWhatTheSignerHasSet) {
  using namespace std::chrono;
  // The set of attributes starts empty, and the setters below add theirs to it.
  TKvCMSSignerInfo signer{.Certificate = RSA.Certificate, .IncludedAttributes = 0};
  // The parameters are an explicit NULL, 05 00, and must come back unchanged instead of being
  // dropped as meaningless.
  signer.DigestAlgorithmIdentifier.emplace("2.16.840.1.101.3.4.2.2", HexToBytes("0500"));  // SHA-384
  signer.SetContentType("1.2.3");
  // Replaces the first type, since an attribute of this kind may stand in a signature only once.
  signer.SetContentType("1.2.4");
  signer.SetMessageDigest(OpenSSL("dgst -sha384 -binary", kContent));
  TKvPKCS7Attribute& remarks = signer.SignedAttributes.emplace_back("1.2.6");
  // DER orders the values of a set by their bytes: "first" begins with 0C 05 and so precedes
  // "second" with 0C 06. They are added the other way round to make the encoder sort them.
  for (const char* remark : {"second", "first"}) remarks.AddValue(remark, dtUTF8String);
  signer.UnsignedAttributes.emplace_back("1.2.5").AddValue("note", dtUTF8String);
  // CMS writes the years 1950 to 2049 as UTCTime, with two digits, and other years as
  // GeneralizedTime, with four. These are the years on both sides of the two borders.
  for (const year when : {1949y, 1950y, 2049y, 2050y}) {
    signer.SetSigningTime(sys_days(when / 6 / 1));
    // The content has the type that the signer's attribute names, as CMS demands that the two
    // agree.
    TKvCMSSignedData message({kContent, "1.2.4"});
    message.ComputeSignature(signer);
    EXPECT_EQ(VerifyByPeer(message.Encode()), kContent);
    const TKvCMSSignature signature = TKvCMSSignedData::Decode(message.Encode()).Signatures.at(0);
    EXPECT_EQ(signature.SigningTime(), sys_days(when / 6 / 1));
    EXPECT_EQ(signature.UnsignedAttributes.at(0).Values.at(0).AsString(), "note");
    EXPECT_EQ(signature.ContentType(), "1.2.4");
    EXPECT_EQ(signature.DigestAlgorithmIdentifier.Parameters(), HexToBytes("0500"));
  }

  // The digest is given, so no content is needed.
  signer.SetSigningTime({});
  signer.IncludedAttributes.reset(ciaContentType);
  const TKvCMSSignature bare(signer, TKvCMSContent());
  // The enumerators are bit positions, hence the shift. The remark of type 1.2.6 has no bit in
  // this set.
  EXPECT_EQ(bare.IncludedAttributes(), 1 << ciaMessageDigest);
  EXPECT_EQ(ErrorOf([&] { bare.CheckSignature(RSA.Certificate, kContent); }), seSuccess);
}

TEST_F(SignedData, HasSeveralSigners) {
  TKvCMSSignedData message(kContent);
  message.ComputeSignature({.Certificate = RSA.Certificate});
  message.ComputeSignature({.Certificate = EC.Certificate, .DigestAlgorithm = haSHA1});
  message.ComputeSignature({.Certificate = RSA.Certificate, .SignerIdentifierType = sitSubjectKeyIdentifier});
  // The RSA signer appears twice, under two kinds of identifier, but its certificate is stored
  // once.
  EXPECT_EQ(message.Certificates.size(), 2u);
  EXPECT_EQ(VerifyByPeer(message.Encode()), kContent);

  // A broken signature is a matter of its signer alone.
  message.Signatures[0].Signature[5] ^= 1;
  // The third signature is by the same signer and still sound, which does not make up for the
  // broken first one.
  EXPECT_EQ(ErrorOf([&] { message.CheckSignature(RSA.Certificate); }), seInvalidSignature);
  EXPECT_EQ(ErrorOf([&] { message.CheckSignature(EC.Certificate); }), seSuccess);
  // A certificate that has signed nothing here gets an error of its own, so it is not mistaken for
  // a bad signature.
  EXPECT_EQ(ErrorOf([&] { message.CheckSignature(DSA.Certificate); }), seRecipientInfoNotFound);
}

TEST_F(SignedData, IsWrittenInLines) {
  TKvCMSSignedData message(TBytes(100'000, 7));
  message.ComputeSignature({.Certificate = RSA.Certificate});
  const TBytes der = message.Encode();
  message.CMSEncoding = cePEM;
  // Changing the encoding must not sign anew: the bytes inside the PEM text equal those written
  // before.
  EXPECT_EQ(OpenSSL("cms -cmsout -inform PEM -outform DER", message.Encode()), der);
  message.CMSEncoding = ceSMIME;
  // Without -A openssl expects base64 broken into lines, and it gets nothing else here, neither a
  // PEM frame nor a mail header.
  EXPECT_EQ(OpenSSL("base64 -d", message.Encode()), der);
}

TEST_F(SignedData, IsRefusedWhenItWasChanged) {
  const TBytes sound = SignByPeer(RSA);
  const TKvCMSSignature signature = TKvCMSSignedData::Decode(sound).Signatures.at(0);
  // A changed digest attribute spoils the signature as well, yet the digest is what gets reported,
  // so it is compared first. The last byte of the attributes lies outside the digest, so there it
  // is the signature that fails.
  const std::pair<TBytes, TKvErrorCode> cases[] = {
      {kContent, seInvalidMessageDigest},
      {signature.MessageDigest(), seInvalidMessageDigest},
      {signature.SignedAttributesData, seInvalidSignature},
      {signature.Signature, seInvalidSignature},
  };
  for (const auto& [part, error] : cases) {
    TBytes message = sound;
    const auto found = std::ranges::search(message, part);
    ASSERT_FALSE(found.empty());
    // Just the last byte of a part changes, so the part's own tag and length stay intact and the
    // message can still be read.
    found.back() ^= 1;
    EXPECT_EQ(ErrorOf([&] { TKvCMSSignedData::Decode(message).CheckSignature(RSA.Certificate); }), error);
  }
  // Bytes 0 to 3 are the outer tag and a length in long form, 4 and 5 the tag and length of the
  // identifier, and 6 to 14 its nine bytes, of which the last is 2 for signed data.
  TBytes another = sound;
  another[14] = 7;  // ends the object identifier of the type
  EXPECT_EQ(ErrorOf([&] { TKvCMSSignedData::Decode(another); }), seNotSignedData);
}

// It would pass for a message without content, whose signature is good.
TEST_F(SignedData, IsRefusedWithAContentThatCannotBeRead) {
  for (const uint8_t identifier : {0x24, 0x30}) {  // bytes in chunks, and a structure
    TBytes message = SignByPeer(RSA);
    // The content has 44 bytes, so its length takes one byte and its tag stands at content[-2].
    // The first two bytes of content become the header of an inner byte string over the other 42,
    // which keeps the structure well formed and every outer length right.
    uint8_t* const content = std::ranges::search(message, kContent).data();
    content[-2] = identifier;
    content[0] = 0x04;
    content[1] = kContent.size() - 2;
    std::stringstream stream{std::string(AsText(message))};
    EXPECT_EQ(ErrorOf([&] { TKvCMSSignedData::Decode(message); }), seWrongDataFormat);
    EXPECT_EQ(ErrorOf([&] { TKvCMSSignedData::Decode(stream); }), seWrongDataFormat);
  }
  // With -stream openssl itself writes the content in chunks, and this is refused in the same way.
  EXPECT_EQ(ErrorOf([&] { TKvCMSSignedData::Decode(SignByPeer(RSA, "-nodetach -stream")); }), seWrongDataFormat);
}

TEST_F(SignedData, WithoutItsContentIsCheckedAgainstOne) {
  const TKvCMSSignedData message = TKvCMSSignedData::Decode(SignByPeer(RSA, ""));
  const TKvCMSSignature& signature = message.Signatures.at(0);
  // The signature covers the attributes, so it can be checked while the content is absent. Whether
  // some content belongs to it is for CheckHash to say.
  EXPECT_EQ(ErrorOf([&] { message.CheckSignature(RSA.Certificate); }), seSuccess);
  EXPECT_EQ(ErrorOf([&] { signature.CheckHash(kContent); }), seSuccess);
  EXPECT_EQ(ErrorOf([&] { signature.CheckHash(AsBytes("another")); }), seInvalidMessageDigest);

  // Without attributes, nothing but the content can be checked.
  const TKvCMSSignedData bare = TKvCMSSignedData::Decode(SignByPeer(RSA, "-noattr"));
  EXPECT_EQ(ErrorOf([&] { bare.CheckSignature(RSA.Certificate); }), seContentDataNotFound);
  EXPECT_EQ(ErrorOf([&] { bare.Signatures.at(0).CheckSignature(RSA.Certificate, kContent); }), seSuccess);
}

TEST_F(SignedData, WithAttributesAloneCoversNoContent) {
  TKvCMSSignerInfo signer{.Certificate = RSA.Certificate};
  // The other attributes remain, so the signature would cover them and nothing that depends on the
  // content.
  signer.IncludedAttributes.reset(ciaMessageDigest);
  EXPECT_EQ(ErrorOf([&] { TKvCMSSignedData(kContent).ComputeSignature(signer); }), seMessageDigestNotExists);

  // Such a signature of someone else's verifies whatever content is put beside it.
  TKvCMSSignature forged({.Certificate = RSA.Certificate}, kContent);
  TKvPKCS7Attributes attributes = forged.SignedAttributes();
  // The identifier is that of the message digest attribute.
  std::erase_if(attributes, [](const auto& attribute) { return attribute.OId.Value() == "1.2.840.113549.1.9.4"; });
  forged.SignedAttributesData = attributes.Encode(asn1_SIGNED_ATTRS_DESC);
  // CMS signs the attributes under the ordinary tag of a set, which Encode gives without an
  // argument, and not under the tag that they bear in the message. The signature value is
  // therefore right, and the missing digest is the sole reason left for a refusal.
  forged.Signature = RSA.Certificate.Key().SignHash(OpenSSL("dgst -sha256 -binary", attributes.Encode()), haSHA2_256);
  EXPECT_EQ(ErrorOf([&] { forged.CheckSignature(RSA.Certificate, kContent); }), seMessageDigestNotExists);
}

// Nothing that is lost in reading the attributes, here the unused bits of a bit string, may count.
TEST_F(SignedData, KeepsItsAttributesAsTheyWereSigned) {
  TKvCMSSignedData message(kContent);
  message.ComputeSignature({.Certificate = RSA.Certificate});
  TKvCMSSignature& signature = message.Signatures.at(0);
  TBytes attributes = signature.SignedAttributesData;
  const TBytes another = HexToBytes("300B06032A030431040302049F");
  attributes.insert(attributes.begin() + 2, another.begin(), another.end());
  // The one-byte length is good up to 127. The three attributes of their own take 26, 30 and 49
  // bytes, and 105 plus these 13 is 118.
  attributes[1] += another.size();
  signature.SignedAttributesData = attributes;
  // In the message the set bears a tag of its own; what gets signed starts with 0x31, the tag of a
  // set.
  attributes[0] = 0x31;
  signature.Signature = RSA.Certificate.Key().SignHash(OpenSSL("dgst -sha256 -binary", attributes), haSHA2_256);
  const TKvCMSSignedData received = TKvCMSSignedData::Decode(message.Encode());
  EXPECT_EQ(received.Signatures.at(0).SignedAttributes().size(), 4u);
  EXPECT_EQ(ErrorOf([&] { received.CheckSignature(RSA.Certificate); }), seSuccess);
}

TEST_F(SignedData, TakesNoSignedMessageForASignedHash) {
  const TIdentity edwards(Folder, "edwards", "ed25519");
  TKvCMSSignedData message(kContent);
  // An Ed25519 key is refused as a signer, so the EC key signs first and the signature value is
  // exchanged afterwards. Without attributes the signature stands for the content itself.
  message.ComputeSignature({.Certificate = EC.Certificate, .IncludedAttributes = 0});
  TKvCMSSignature& signature = message.Signatures.at(0);
  // What the key's owner signed is a message of 32 bytes, not the content that they are the hash of.
  signature.Signature = edwards.Certificate.Key().SignHash(OpenSSL("dgst -sha256 -binary", kContent), haSHA2_256);
  EXPECT_EQ(ErrorOf([&] { signature.CheckSignature(edwards.Certificate, TKvCMSContent(kContent)); }),
            seInvalidSignatureAlgorithm);
}

TEST_F(SignedData, NeedsASoundSigner) {
  const TIdentity weak(Folder, "weak", "rsa:512"), edwards(Folder, "edwards", "ed25519");
  // In turn: a key that is too short, one that cannot sign hashes, a certificate without its
  // private key, an algorithm whose SHA-1 disagrees with the default digest SHA-256, two
  // algorithms for the wrong kind of key, and a digest that does not go with EC.
  const std::pair<TKvCMSSignerInfo, TKvErrorCode> cases[] = {
      {{.Certificate = weak.Certificate}, seSmallCertificateKeyLength},
      {{.Certificate = edwards.Certificate}, seInvalidSignatureAlgorithm},  // signs messages only, not hashes
      {{.Certificate = TKvCertificate(RSA.Certificate.RawData())}, seCannotSignData},
      {{.Certificate = RSA.Certificate, .SignatureAlgorithm = saSHA1_RSA_Encryption}, seInvalidSignatureAlgorithm},
      {{.Certificate = RSA.Certificate, .SignatureAlgorithm = saEC_SHA256}, seInvalidSignatureAlgorithm},
      {{.Certificate = EC.Certificate, .SignatureAlgorithm = saRSA_PSS_Encryption}, seInvalidSignatureAlgorithm},
      {{.Certificate = EC.Certificate, .DigestAlgorithm = haMD5}, seInvalidSignatureAlgorithm},
  };
  TKvCMSSignedData message(kContent);
  for (const auto& [signer, error] : cases) EXPECT_EQ(ErrorOf([&] { message.ComputeSignature(signer); }), error);
  // The signers shared one message, and no refused attempt may leave a half-made signature in it.
  EXPECT_EQ(ErrorOf([&] { message.Encode(); }), seDataNotSigned);
}

TEST_F(SignedData, MayBeDamaged) {
  // Damage that gets past Decode must also be survived by writing and checking, so the callback
  // goes on to both.
  ReadDamaged(SignByPeer(RSA), [](const TBytes& data) {
    const TKvCMSSignedData message = TKvCMSSignedData::Decode(data);
    message.Encode();
    message.CheckSignature(RSA.Certificate);
  });
}

}  // namespace
