/*
 * Checks encrypted CMS messages against the openssl program in both directions: messages made here
 * are opened by the peer, and the peer's messages are decoded, changed and encoded again here. The
 * tests share one folder with three self-signed identities, two with RSA keys and one with an
 * elliptic curve key, and pick the recipient by its certificate. A message built here needs
 * Encrypt for a recipient before Encode succeeds, while a decoded one takes no further recipients.
 * The last tests spoil the padding and the encoding.
 */
#include "CMS/EnvelopedData.h"

#include <gtest/gtest.h>

#include "Damage.h"
#include "Identity.h"

using namespace kelvorn;

namespace {

// The bare line feeds matter: without -binary the cms command would turn them into CRLF, and the
// comparisons would fail.
const TBytes kContent = ToBytes(AsBytes("The quick brown fox\njumps over the lazy dog\n"));

// The static members are initialized in the order of their declaration, so Folder has to stay in
// front of the identities that write their files into it. They are made once and shared by the
// tests, hence const.
struct EnvelopedData : testing::Test {
  static inline const TFolder Folder;
  static inline const TIdentity RSA{Folder, "rsa", "rsa:2048"};
  static inline const TIdentity Other{Folder, "other", "rsa:1024"};
  static inline const TIdentity EC{Folder, "ec", "ec -pkeyopt ec_paramgen_curve:P-256"};

  // The message goes in as the input of the program, and the content comes back as its output; the
  // options say which key opens it.
  static TBytes DecryptByPeer(TByteView message, const std::string& options) {
    return OpenSSL("cms -decrypt -binary -inform DER " + options, message);
  }
  static std::string KeyOf(const TIdentity& recipient) {
    return "-recip " + recipient.CertificateFile + " -inkey " + recipient.KeyFile;
  }
};

TEST_F(EnvelopedData, IsReadByAPeer) {
  for (const TKvSymmetricAlgorithm algorithm : {saTripleDES_cbc, saAES128_cbc, saAES192_cbc, saAES256_cbc})
    for (const size_t size : {0, 1, 16, 100'000}) {
      // Sizes 0 and 16 are whole blocks, so the padding adds a full block there; size 1 leaves a
      // block nearly empty, and 100,000 bytes span many blocks.
      const TBytes content(size, 'x');
      TKvCMSEnvelopedData message(content, algorithm);
      // Of the four sizes just 1 is odd, so that one names the recipient by key identifier and the
      // others by issuer and serial number.
      message.Encrypt(RSA.Certificate, size % 2 ? sitSubjectKeyIdentifier : sitIssuerAndSerialNumber);
      message.Encrypt(Other.Certificate);
      const TBytes encoding = message.Encode();
      for (const TIdentity& recipient : {RSA, Other}) {
        EXPECT_EQ(DecryptByPeer(encoding, KeyOf(recipient)), content);
        // The message is decoded anew for each recipient, so the second one cannot profit from a
        // key found for the first.
        EXPECT_EQ(TKvCMSEnvelopedData::Decode(encoding).Decrypt(recipient.Certificate), content);
      }
    }
}

TEST_F(EnvelopedData, OfAPeerIsRead) {
  // The secret key has 16 bytes and goes by the identifier 0A0B, which is needed again for
  // decryption.
  const std::string password = "-pwri_password secret", secretKey = "-secretkey 000102030405060708090A0B0C0D0E0F";
  for (const std::string cipher : {"-des3", "-aes128", "-aes192", "-aes256"}) {
    // One message with four ways to its content key: a password, a shared key, an RSA certificate
    // and an EC certificate.
    const TBytes encoding = OpenSSL("cms -encrypt -binary -outform DER " + cipher + " " + password + " " + secretKey +
                                        " -secretkeyid 0A0B " + RSA.CertificateFile + " " + EC.CertificateFile,
                                    kContent);
    const TKvCMSEnvelopedData message = TKvCMSEnvelopedData::Decode(encoding);
    EXPECT_EQ(message.Decrypt(RSA.Certificate), kContent);
    // The other ways to the key are only passed on.
    EXPECT_EQ(message.RecipientInfos.size(), 4u);
    // It is the encoding made here that the peer opens, so the entries which Decrypt makes no use
    // of must survive decoding and encoding intact.
    for (const std::string& way : {KeyOf(RSA), KeyOf(EC), password, secretKey + " -secretkeyid 0A0B"})
      EXPECT_EQ(DecryptByPeer(message.Encode(), way), kContent) << way;
  }
}

TEST_F(EnvelopedData, GainsRecipientsAtAnyTime) {
  TKvCMSEnvelopedData message(kContent, saAES256_cbc);
  // Without a recipient nobody could open the message, so Encode refuses it.
  EXPECT_EQ(ErrorOf([&] { message.Encode(); }), seDataNotEncrypted);
  message.Encrypt(RSA.Certificate);
  // Encrypting twice for the same certificate, named the same way, leaves one entry, as the count
  // below shows.
  message.Encrypt(RSA.Certificate);
  message.Encode();
  EXPECT_EQ(message.RecipientInfos.size(), 1u);
  EXPECT_EQ(ErrorOf([&] { message.Decrypt(Other.Certificate); }), seRecipientInfoNotFound);
  // A recipient may still be added after Encode; the content key stays usable for both.
  message.Encrypt(Other.Certificate);
  for (const TIdentity& recipient : {RSA, Other}) EXPECT_EQ(message.Decrypt(recipient.Certificate), kContent);

  EXPECT_EQ(ErrorOf([&] { message.Encrypt(EC.Certificate); }), seECCannotEncrypt);
  // The same certificate gives another error here: a decoded message refuses a new recipient
  // before the kind of its key matters.
  EXPECT_EQ(ErrorOf([&] { TKvCMSEnvelopedData::Decode(message.Encode()).Encrypt(EC.Certificate); }),
            seInvalidOperation);
}

TEST_F(EnvelopedData, GivesAKeyToARecipientWhoHasNone) {
  TKvCMSEnvelopedData message(kContent, saAES128_cbc);
  // This entry names its recipient but holds no encrypted key yet. Encode therefore fails, and
  // Encrypt for the same certificate fills the entry instead of adding a second one.
  message.RecipientInfos.emplace_back(TKvCMSKeyTransRecipientInfo(TKvCMSSubjectIdentifier(RSA.Certificate)));
  EXPECT_EQ(ErrorOf([&] { message.Encode(); }), seDataNotEncrypted);
  message.Encrypt(RSA.Certificate);
  EXPECT_EQ(message.RecipientInfos.size(), 1u);
  EXPECT_EQ(DecryptByPeer(message.Encode(), KeyOf(RSA)), kContent);
}

TEST_F(EnvelopedData, NamesTheOriginatorOfAKeyAgreement) {
  // Returns a reference into the message, so that assignments through it change what Encode
  // writes. It throws if the first recipient is of another kind.
  const auto agreementOf = [](TKvCMSEnvelopedData & message) -> auto& {
    return std::get<TKvCMSKeyAgreeRecipientInfo>(message.RecipientInfos.at(0));
  };
  const TBytes encoding = OpenSSL("cms -encrypt -binary -outform DER -aes128 -keyid " + EC.CertificateFile, kContent);
  TKvCMSEnvelopedData message = TKvCMSEnvelopedData::Decode(encoding);
  // Nothing was changed, so the encoding must come back byte for byte.
  EXPECT_EQ(message.Encode(), encoding);
  // The peer makes a fresh key pair for the agreement and sends its public key along, rather than
  // naming a certificate.
  EXPECT_EQ(agreementOf(message).OriginatorIdentifier.OriginatorIdentifierOrKeyType(), oitPublicKeyInfo);
  EXPECT_TRUE(agreementOf(message).RecipientIdentifier.MatchesCertificate(EC.Certificate));

  for (const auto type : {oitIssuerAndSerialNumber, oitSubjectKeyIdentifier}) {
    // The message can no longer be decrypted with this originator, but the peer's -cmsout just
    // parses and rewrites it, which is enough to check the form.
    agreementOf(message).OriginatorIdentifier = TKvCMSOriginatorIdentifierOrKey(Other.Certificate, type);
    auto received = TKvCMSEnvelopedData::Decode(OpenSSL("cms -cmsout -inform DER -outform DER", message.Encode()));
    const TKvCMSOriginatorIdentifierOrKey& originator = agreementOf(received).OriginatorIdentifier;
    // Stops here on a mismatch, because the next line follows the pointer to the identifier.
    ASSERT_EQ(originator.OriginatorIdentifierOrKeyType(), type);
    EXPECT_TRUE(originator.Identifier->MatchesCertificate(Other.Certificate));
  }
  // A certificate can be named by either identifier, but it cannot stand for a bare public key, so
  // the constructor refuses that type.
  EXPECT_EQ(ErrorOf([] { TKvCMSOriginatorIdentifierOrKey(EC.Certificate, oitPublicKeyInfo); }), seInvalidInputArgs);
}

TEST_F(EnvelopedData, KeepsTheDatesOfKeysAndTheKeyingMaterial) {
  // The 32 digits are the hex of a 16-byte key. The lines below rely on the key agreement coming
  // first and the shared key second.
  auto message = TKvCMSEnvelopedData::Decode(
      OpenSSL("cms -encrypt -binary -outform DER -aes128 -keyid -secretkeyid 0A -secretkey " + std::string(32, '1') +
                  ' ' + EC.CertificateFile,
              kContent));
  const std::chrono::sys_seconds date(std::chrono::seconds(1'700'000'000));
  // A reference, so that the changes reach the message and the received values can be compared
  // with it afterwards.
  auto& agreement = std::get<TKvCMSKeyAgreeRecipientInfo>(message.RecipientInfos.at(0));
  agreement.RecipientIdentifier.KeyIdentifierDate = date;
  agreement.UserKeyingMaterial = TBytes{1, 2, 3};
  std::get<TKvCMSKEKRecipientInfo>(message.RecipientInfos.at(1)).Date = date;

  const auto received =
      TKvCMSEnvelopedData::Decode(OpenSSL("cms -cmsout -inform DER -outform DER", message.Encode()));
  const auto& agreed = std::get<TKvCMSKeyAgreeRecipientInfo>(received.RecipientInfos.at(0));
  EXPECT_EQ(agreed.RecipientIdentifier, agreement.RecipientIdentifier);
  EXPECT_EQ(agreed.UserKeyingMaterial, agreement.UserKeyingMaterial);
  EXPECT_EQ(std::get<TKvCMSKEKRecipientInfo>(received.RecipientInfos.at(1)).Date, date);
}

TEST_F(EnvelopedData, IsReadBesideAKeyAgreementWithNobody) {
  // Version, an originator's key identifier, an algorithm, and no keys.
  const TBytes nobody = HexToBytes("A110020103A003800107300406022A033000");
  // An ordinary message supplies the valid parts; the one under test is put together from them by
  // hand.
  TKvCMSEnvelopedData sent(kContent, saAES128_cbc);
  sent.Encrypt(RSA.Certificate);
  const TBytes plain = sent.Encode();
  TKvASN1Compiler parts, message;
  parts.Parse(asn1_ENVELOPED_DATA_DESC, plain);
  // Parsing the description alone gives an empty structure to fill in and build.
  message.Parse(asn1_ENVELOPED_DATA_DESC);
  for (const char* name : {"ContentType", "Version", "EncryptedContentInfo"})
    message[name].SetEncodedData(parts[name].EncodedData());
  // The agreement without keys goes in front, so the search for the RSA recipient has to get past
  // it.
  message["RecipientInfos"].AddValue()["RecipientInfo"].SetEncodedData(nobody);
  std::get<TKvCMSKeyTransRecipientInfo>(sent.RecipientInfos[0])
      .WriteTo(message["RecipientInfos"].AddValue()["RecipientInfo"]);

  const TKvCMSEnvelopedData received = TKvCMSEnvelopedData::Decode(message.Build());
  EXPECT_EQ(received.RecipientInfos.size(), 2u);
  EXPECT_EQ(received.Decrypt(RSA.Certificate), kContent);
  EXPECT_EQ(DecryptByPeer(received.Encode(), KeyOf(RSA)), kContent);
}

TEST_F(EnvelopedData, UsesAGivenVector) {
  // The bytes 04 10 announce an octet string of 16 bytes, the size of an AES block. With 04 08
  // below it is half a block, and the constructor refuses it.
  const TBytes parameters = HexToBytes("0410000102030405060708090A0B0C0D0E0F");
  const TKvCMSEnvelopedData message(kContent, TKvASN1AlgorithmIdentifier("2.16.840.1.101.3.4.1.2", parameters));
  EXPECT_EQ(message.ContentEncryptionAlgorithm().Parameters(), parameters);
  EXPECT_EQ(ErrorOf([] { TKvCMSEnvelopedData(kContent, saBlowfish_cbc); }), seCipherNotSupported);

  const TKvASN1AlgorithmIdentifier half("2.16.840.1.101.3.4.1.2", HexToBytes("04080001020304050607"));
  EXPECT_EQ(ErrorOf([&] { TKvCMSEnvelopedData(kContent, half); }), seInvalidInputArgs);
}

TEST_F(EnvelopedData, HasTheVersionOfItsParts) {
  // Reads the version out of the finished encoding, where Encode has put it.
  const auto versionOf = [](const TKvCMSEnvelopedData& message) {
    const TBytes encoding = message.Encode();
    TKvASN1Compiler compiler;
    compiler.Parse(asn1_ENVELOPED_DATA_DESC, encoding);
    return compiler["Version"].AsInteger();
  };
  TKvCMSEnvelopedData message(kContent, saAES128_cbc);
  message.Encrypt(RSA.Certificate);
  EXPECT_EQ(versionOf(message), 0);
  // The same certificate named by its key identifier counts as another recipient, and such an
  // entry raises the version from 0 to 2.
  message.Encrypt(RSA.Certificate, sitSubjectKeyIdentifier);
  EXPECT_EQ(versionOf(message), 2);
  // Only the entry with issuer and serial number remains, so the version 2 below comes from the
  // certificate and the attribute.
  message.RecipientInfos.pop_back();
  message.Certificates.push_back(EC.Certificate);
  message.UnprotectedAttributes.emplace_back("1.2.3.4").AddValue("note", dtUTF8String);
  EXPECT_EQ(versionOf(message), 2);

  const TKvCMSEnvelopedData received = TKvCMSEnvelopedData::Decode(message.Encode());
  EXPECT_EQ(received.Certificates.at(0).RawData(), EC.Certificate.RawData());
  EXPECT_EQ(received.UnprotectedAttributes.at(0).Values.at(0).AsString(), "note");
}

TEST_F(EnvelopedData, IsRefusedWithoutItsPadding) {
  TKvCMSEnvelopedData message(TBytes(20), saAES128_cbc);  // followed by 12 bytes of value 12
  message.Encrypt(RSA.Certificate);
  const TBytes sound = message.Encode();
  const size_t end = sound.size();
  // In this mode, a changed bit of a block changes that bit of the next one.
  for (const uint8_t last : {0, 1, 11, 12, 13, 17, 255}) {
    TBytes changed = sound;
    // The last 16 bytes are the final cipher block, so end - 17 is the last byte of the block
    // before it. Changing it by 12 ^ last turns the final padding byte from 12 into last: for 13
    // that flips the lowest bit, for 12 nothing. A final 1 is valid padding of one byte; 11 and 13
    // disagree with the twelves in front, and 0, 17 and 255 are no padding lengths for a block of
    // 16.
    changed[end - 17] ^= 12 ^ last;
    const auto decrypt = [&] { TKvCMSEnvelopedData::Decode(changed).Decrypt(RSA.Certificate); };
    EXPECT_EQ(ErrorOf(decrypt), last == 1 || last == 12 ? seSuccess : seIPCorruptData) << int{last};
  }
}

TEST_F(EnvelopedData, MayBeDamaged) {
  const TBytes sound = OpenSSL("cms -encrypt -binary -outform DER -aes128 -pwri_password secret " +
                                   RSA.CertificateFile + " " + EC.CertificateFile,
                               kContent);
  // Encoding and decrypting follow, so that damage which Decode lets pass also reaches the later
  // steps.
  ReadDamaged(sound, [](const TBytes& data) {
    const TKvCMSEnvelopedData message = TKvCMSEnvelopedData::Decode(data);
    message.Encode();
    message.Decrypt(RSA.Certificate);
  });
}

}  // namespace
