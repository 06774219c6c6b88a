/*
 * Checks object identifiers, the algorithm identifiers that hold them and the signature settings
 * derived from those, then compares the cipher tables and primitives with OpenSSL. Converting an
 * identifier to a signature identifier works out its hash, padding mode and PSS parameters, and
 * later changes work them out again. ErrorOf turns a failure into a code, so that a test can go on
 * to look at the state a refused or failed call leaves behind.
 */
#include "Certificates/AlgorithmIdentifier.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/objects.h>

#include "ASN1/Compiler.h"
#include "Crypto/CipherFactory.h"
#include "ErrorOf.h"
#include "Hex.h"
#include "OpenSSL.h"

using namespace kelvorn;

TEST(OId, KeepsValueAndNameTogether) {
  TKvOId oid("2.5.4.3");
  EXPECT_EQ(oid.FriendlyName(), "CN");
  oid.SetValue("1.2.3.4");
  EXPECT_EQ(oid.FriendlyName(), "1.2.3.4");
  oid.SetFriendlyName("ou");
  EXPECT_EQ(oid.Value(), "2.5.4.11");
  oid.SetFriendlyName("no such name");
  EXPECT_EQ(oid.Value(), "2.5.4.11");
  EXPECT_EQ(oid.FriendlyName(), "no such name");
}

// Each change adds the old name with ">" and then the new one with a space. Setting what is
// already there, or assigning the object to itself, adds nothing, and changing a copy is not heard
// here. Assignment from another object is announced even when the contents are equal, hence the
// final "o>o".
TEST(OId, AnnouncesChangesOnly) {
  TKvOId oid("2.5.4.3");
  std::string seen;
  oid.SetBeforeChange([&](const TKvOId& sender) { seen += sender.FriendlyName() + ">"; });
  oid.SetAfterChange([&](const TKvOId& sender) { seen += sender.FriendlyName() + " "; });
  oid.SetValue("2.5.4.3");
  oid.SetFriendlyName("CN");
  oid = std::as_const(oid);
  TKvOId(oid).SetValue("1.2");
  EXPECT_EQ(seen, "");
  oid.SetValue("2.5.4.6");
  oid.SetFriendlyName("o");
  oid = TKvOId(oid);
  EXPECT_EQ(seen, "CN>C C>o o>o ");
}

TEST(AlgorithmIdentifier, ChangesOnlyByParsingWhileReadOnly) {
  using T = TKvSignatureAlgorithmIdentifier;
  T algorithm{TKvASN1AlgorithmIdentifier("1.3.101.112")};
  algorithm.SetReadOnly(true);
  // The SetValue entry assigns the OID already held and must be refused too, as must changes made
  // through the Algorithm member instead of the identifier's own methods.
  void (*const changes[])(T&) = {
      [](T& a) { a.Clear(); },
      [](T& a) { a.InitAsRSA(); },
      [](T& a) { a.SetAlgorithm(TKvOId("1.2")); },
      [](T& a) {
        a.SetParameters({5, 0});
      },
      [](T& a) { a.Algorithm.SetValue("1.3.101.112"); },
      [](T& a) { a.Algorithm.SetFriendlyName("RSA"); },
  };
  for (const auto change : changes) EXPECT_EQ(ErrorOf([&] { change(algorithm); }), seChangingReadOnlyObject);
  EXPECT_EQ(algorithm.Algorithm.Value(), "1.3.101.112");
  EXPECT_TRUE(algorithm.Parameters().empty());
  EXPECT_NO_THROW(T(algorithm).CheckReadOnly());

  // The hex is a public key structure with an empty bit string, in which the algorithm part
  // varies. Parsing gets past the read-only flag, but the flag must still be set afterwards, on
  // failure as well.
  const auto parse = [&](const char* hex) {
    const TBytes data = HexToBytes(hex);
    TKvASN1Compiler key;
    EXPECT_TRUE(key.Parse(asn1_EC_PUBLIC_KEY_DESC, data));
    const TKvErrorCode error = ErrorOf([&] { algorithm.Parse(key["Algorithm"]); });
    EXPECT_EQ(ErrorOf([&] { algorithm.CheckReadOnly(); }), seChangingReadOnlyObject);
    return error;
  };
  EXPECT_EQ(parse("3008300306012a030100"), seUnknownHashAlgorithm);
  EXPECT_EQ(parse("3012300d06092a864886f70d01010b0500030100"), seSuccess);
  EXPECT_EQ(algorithm.HashAlgorithm(), haSHA2_256);
  EXPECT_EQ(Hex(algorithm.Parameters()), "05 00");
}

TEST(SignatureAlgorithm, FollowsEachChange) {
  TKvSignatureAlgorithmIdentifier algorithm;
  algorithm = TKvASN1AlgorithmIdentifier("1.2.840.113549.1.1.10", HexToBytes("3000"));
  EXPECT_EQ(algorithm.PaddingMode(), pmPSS);
  algorithm.SetParameters(HexToBytes("3005a203020107"));
  EXPECT_EQ(algorithm.PSSParams().SaltLength, 7);
  algorithm.SetAlgorithm(TKvOId("1.2.840.10045.4.3.3"));
  EXPECT_EQ(algorithm.PaddingMode(), pmNone);
  EXPECT_EQ(algorithm.PSSParams().SaltLength, 20);

  // A plain RSA identifier names no hash, so the call fails after the OID and parameters have
  // already been replaced. Clear fails the same way with the OID emptied, and the hash stays at
  // SHA-384 from the last change that succeeded.
  EXPECT_EQ(ErrorOf([&] { algorithm.InitAsRSA(); }), seUnknownHashAlgorithm);
  EXPECT_EQ(Hex(algorithm.Parameters()), "05 00");
  EXPECT_EQ(ErrorOf([&] { algorithm.Clear(); }), seUnknownHashAlgorithm);
  EXPECT_EQ(algorithm.Algorithm.Value(), "");
  EXPECT_EQ(algorithm.HashAlgorithm(), haSHA2_384);
}

TEST(SignatureAlgorithm, FollowsFromTheIdentifier) {
  const struct {
    const char* oid;
    TKvHashAlgorithm hash;
    TKvPaddingMode padding;
  } cases[] = {
      {"1.2.840.113549.1.1.11", haSHA2_256, pmPKCS1},
      {"1.2.840.10045.4.3.3", haSHA2_384, pmNone},
      {"1.3.101.112", haNone, pmNone},
  };
  for (const auto& c : cases) {
    const TKvSignatureAlgorithmIdentifier algorithm{TKvASN1AlgorithmIdentifier(c.oid)};
    EXPECT_EQ(algorithm.HashAlgorithm(), c.hash) << c.oid;
    EXPECT_EQ(algorithm.PaddingMode(), c.padding) << c.oid;
  }
  const auto make = [](TKvASN1AlgorithmIdentifier identifier) {
    // Braces are needed: with parentheses this statement would declare a variable named identifier
    // and convert nothing.
    return ErrorOf([&] { TKvSignatureAlgorithmIdentifier{identifier}; });
  };
  EXPECT_EQ(make(TKvASN1AlgorithmIdentifier()), seUnknownHashAlgorithm);
  EXPECT_EQ(make(TKvASN1AlgorithmIdentifier::RSA()), seUnknownHashAlgorithm);
  // For PSS, an empty sequence of parameters stands for the defaults, but having no parameters at
  // all is an error.
  EXPECT_EQ(make(TKvASN1AlgorithmIdentifier("1.2.840.113549.1.1.10")), seInvalidInputArgs);
}

TEST(SignatureAlgorithm, ReadsPSSCertificates) {
  // The message and mask hashes differ so that mixing them up would show. The 1024-bit key is
  // large enough: PSS needs 48 + 32 + 2 = 82 of its 128 bytes.
  const TBytes certificate = OpenSSL(
      "req -x509 -newkey rsa:1024 -nodes -keyout /dev/null -outform DER -subj /CN=Host -sha384 "
      "-sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:32 -sigopt rsa_mgf1_md:sha256");
  TKvASN1Compiler compiler;
  ASSERT_TRUE(compiler.Parse(asn1_CERTIFICATE_DESC, certificate));
  const TKvSignatureAlgorithmIdentifier algorithm{TKvASN1AlgorithmIdentifier(compiler["SignatureAlgorithm"])};
  EXPECT_EQ(algorithm.PaddingMode(), pmPSS);
  EXPECT_EQ(algorithm.PSSParams().HashAlgorithm, haSHA2_384);
  EXPECT_EQ(algorithm.PSSParams().MaskGenHashAlgorithm, haSHA2_256);
  EXPECT_EQ(algorithm.PSSParams().SaltLength, 32);
}

TEST(PSSParams, EncodeWhatIsNotDefault) {
  // Fields equal to their defaults are left out, so default parameters give an empty sequence,
  // while a salt length of 0 is written because the default is 20. In the last case the three
  // fields take 15 + 28 + 5 = 48 bytes, hex 30.
  const struct {
    TKvPSSParams params;
    const char* encoding;
  } cases[] = {
      {{}, "30 00"},
      {{haSHA1, haSHA1, 0, 0}, "30 05 a2 03 02 01 00"},
      {{haSHA1, haSHA1, 20, 1}, "30 05 a3 03 02 01 01"},
      {{haSHA2_256, haSHA2_256, 32, 0},
       "30 30 a0 0d 30 0b 06 09 60 86 48 01 65 03 04 02 01 a1 1a 30 18 06 09 2a 86 48 86 f7 0d 01 01 08 30 0b 06 09 "
       "60 86 48 01 65 03 04 02 01 a2 03 02 01 20"},
  };
  for (const auto& c : cases) {
    const TBytes encoding = c.params.Encode();
    EXPECT_EQ(Hex(encoding), c.encoding);
    EXPECT_EQ(TKvPSSParams::Decode(encoding).Encode(), encoding);
  }
  const TBytes otherMaskGenerator = HexToBytes("3008a106300406022a03");
  EXPECT_EQ(ErrorOf([&] { TKvPSSParams::Decode(otherMaskGenerator); }), seUnknownMGFId);
  EXPECT_EQ(ErrorOf([] { TKvPSSParams::Decode(HexToBytes("0500")); }), seWrongDataFormat);
}

TEST(OAEPParams, HashTheEmptyLabel) {
  TKvOAEPParams params;
  EXPECT_EQ(BytesToHex(params.GetEmptyStrHash()), "da39a3ee5e6b4b0d3255bfef95601890afd80709");
  params.HashAlgorithm = haMD5;
  EXPECT_EQ(TKvOAEPParams::Decode(params.Encode()).GetEmptyStrHash(), params.GetEmptyStrHash());
  params.HashAlgorithm = haNone;
  EXPECT_EQ(ErrorOf([&] { params.GetEmptyStrHash(); }), seInvalidHashAlgorithm);
}

TEST(CipherFactory, AgreesWithThePeerOnIdentifiers) {
  const auto nidOf = [](std::string_view oid) { return OBJ_txt2nid(std::string(oid).c_str()); };
  // Counting through int relies on the enumerators having consecutive values. OpenSSL must split
  // each signature OID into the same digest that the factory names.
  for (int i = static_cast<int>(saSHA1_RSA_Encryption); i <= static_cast<int>(saEC_SHA512); ++i) {
    const auto algorithm = static_cast<TKvSignatureAlgorithm>(i);
    if (algorithm == saDSA_Encryption) continue;
    const std::string_view oid = CipherFactory::SignatureAlgorithmToOid(algorithm);
    EXPECT_EQ(CipherFactory::OidToSignatureAlgorithm(oid), algorithm);
    int digest = 0, key = 0;
    EXPECT_TRUE(OBJ_find_sigid_algs(nidOf(oid), &digest, &key)) << oid;
    const TKvHashAlgorithm hash = CipherFactory::GetHashAlgFromSignAlg(algorithm);
    EXPECT_EQ(nidOf(CipherFactory::HashAlgorithmToOid(hash)), digest) << oid;
  }
  for (const TKvHashAlgorithm hash : {haSHA1, haSHA2_224, haSHA2_256, haSHA2_384, haSHA2_512, haMD5}) {
    const std::string_view oid = CipherFactory::HashAlgorithmToOid(hash);
    uint8_t expected[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_Digest("abc", 3, expected, &size, EVP_get_digestbynid(nidOf(oid)), nullptr);
    EXPECT_EQ(CipherFactory::CreateHash(hash)->ComputeHash(AsBytes("abc")), TBytes(expected, expected + size)) << oid;
  }
  for (const TKvSymmetricAlgorithm algorithm : {saAES128_cbc, saAES192_cbc, saAES256_cbc, saTripleDES_cbc}) {
    const std::string_view oid = CipherFactory::EncryptionAlgorithmToOid(algorithm);
    const EVP_CIPHER* cipher = EVP_get_cipherbynid(nidOf(oid));
    ASSERT_TRUE(cipher) << oid;
    EXPECT_EQ(EVP_CIPHER_get_mode(cipher), EVP_CIPH_CBC_MODE) << oid;
    EXPECT_EQ(EVP_CIPHER_get_key_length(cipher), static_cast<int>(CipherFactory::GetKeySize(algorithm))) << oid;
    EXPECT_EQ(EVP_CIPHER_get_block_size(cipher), static_cast<int>(CipherFactory::GetBlockSize(algorithm))) << oid;

    const TBytes key(CipherFactory::GetKeySize(algorithm), 'k'), iv(CipherFactory::GetBlockSize(algorithm), 'v');
    // Three equal blocks make the chaining visible, since without it they would encrypt alike.
    // Whole blocks and no final call mean that OpenSSL adds no padding, so the sizes match.
    TBytes data(3 * iv.size(), 'd'), expected(data.size());
    int size = 0;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit(context, cipher, key.data(), iv.data());
    EVP_EncryptUpdate(context, expected.data(), &size, data.data(), data.size());
    EVP_CIPHER_CTX_free(context);
    CipherFactory::CreateCipher(algorithm, key, iv)->EncodeBuffer(data);
    EXPECT_EQ(data, expected) << oid;
  }
}
