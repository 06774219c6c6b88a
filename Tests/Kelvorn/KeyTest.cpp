/*
 * Uses keys made by the openssl program to encrypt, sign and verify, and checks which key texts
 * are accepted. Signatures are verified with the matching key, or recovered and compared by the
 * peer, and wrong keys, hashes or parameters must be turned down. Failures are expected as an
 * error code or a false result, with nothing left in OpenSSL's error queue.
 */
#include "Crypto/Key.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include "ErrorOf.h"
#include "Identity.h"

using namespace kelvorn;

namespace {

TEST(Key, EncryptsWithRSA) {
  const TBytes keyText = OpenSSL("genrsa 1024");
  const TKvKey key = TKvKey::Private(keyText);
  const TBytes message = ToBytes(AsBytes("a password"));
  for (const TKvPaddingMode padding : {pmPKCS2, pmOAEP}) {
    // As MySQL servers send theirs.
    const TKvKey publicKey = TKvKey::Public(OpenSSL("pkey -pubout", keyText));
    const TSecretBytes decrypted = key.Decrypt(publicKey.Encrypt(message, padding), padding);
    EXPECT_EQ(TBytes(decrypted.begin(), decrypted.end()), message);
    // The public half cannot decrypt.
    EXPECT_EQ(ErrorOf([&] { publicKey.Decrypt(message, padding); }), seCannotDecryptData);
    // The key has 1024 bits, or 128 bytes, and padding needs part of that room, so a message of
    // 128 bytes is too long.
    EXPECT_EQ(ErrorOf([&] { publicKey.Encrypt(TBytes(128), padding); }), seErrorEncryptingData);
  }
}

TEST(Key, IsReadInAnyFormat) {
  const TBytes key = OpenSSL("ecparam -name prime256v1 -genkey -noout");
  const TBytes locked = OpenSSL("pkcs8 -topk8 -passout pass:secret", key);
  const TBytes hash(32, 7);
  const TKvKey publicKey = TKvKey::Public(OpenSSL("pkey -pubout -outform DER", key));
  // The unlocked forms get the password as well, and it must not disturb them. ECDSA signatures
  // differ from call to call, so they are verified rather than compared.
  for (const TBytes& text : {key, OpenSSL("pkey -outform DER", key), OpenSSL("ec -outform DER", key), locked})
    EXPECT_TRUE(
        publicKey.VerifyHashSign(hash, TKvKey::Private(text, "secret").SignHash(hash, haSHA2_256), haSHA2_256));

  // A locked key without its password or with a wrong one, a public key taken for a private one
  // and the reverse, and an empty text all give the same error.
  EXPECT_EQ(ErrorOf([&] { TKvKey::Private(locked); }), seBrokenKey);
  EXPECT_EQ(ErrorOf([&] { TKvKey::Private(locked, "wrong"); }), seBrokenKey);
  EXPECT_EQ(ErrorOf([&] { TKvKey::Private(OpenSSL("pkey -pubout", key)); }), seBrokenKey);
  EXPECT_EQ(ErrorOf([&] { TKvKey::Public(key); }), seBrokenKey);
  EXPECT_EQ(ErrorOf([&] { TKvKey::Public({}); }), seBrokenKey);
  // Has to follow the failures above, as those are what could leave entries in the queue.
  EXPECT_EQ(ERR_peek_error(), 0u) << "errors are left to the host program";
}

TEST(Key, SignsTheOldestHashes) {
  const TFolder folder;
  const std::string file = folder.Write("key", OpenSSL("genrsa 1024"));
  const TKvKey key = TKvKey::Private(OpenSSL("pkey -in " + file));
  // 16 bytes, the digest size of MD2, MD4 and MD5, so the check with haMD5 below fails for the
  // algorithm and not for the length.
  const TBytes hash(16, 7);
  for (const auto& [algorithm, name] : {std::pair(haMD2, "md2"), std::pair(haMD4, "md4")}) {
    const TBytes signature = key.SignHash(hash, algorithm);
    EXPECT_TRUE(key.VerifyHashSign(hash, signature, algorithm));
    EXPECT_FALSE(key.VerifyHashSign(TBytes(16, 8), signature, algorithm));
    EXPECT_FALSE(key.VerifyHashSign(hash, signature, haMD5));

    // Recovers the signed structure, which names the hash algorithm and ends with the hash. The
    // hash is made of the byte 07, so the case of hex letters cannot matter in the comparison.
    const TBytes info = OpenSSL("pkeyutl -verifyrecover -inkey " + file, signature);
    const std::string parsed(AsText(OpenSSL("asn1parse -inform DER", info)));
    EXPECT_NE(parsed.find(name), parsed.npos) << parsed;
    EXPECT_TRUE(parsed.ends_with(BytesToHex(hash) + '\n')) << parsed;
  }
}

TEST(Key, SignsMessagesWithEd25519) {
  const TFolder folder;
  const std::string file = folder.Write("key", OpenSSL("genpkey -algorithm ed25519"));
  // Ed25519 signs the message itself, so it is passed in place of a hash, with haNone. The same
  // key and message always give the same signature, which allows a direct comparison with the
  // peer's.
  const TByteView message = AsBytes("a message");
  const TBytes signature = OpenSSL("pkeyutl -sign -rawin -inkey " + file + " -in " + folder.Write("in", message));
  EXPECT_EQ(TKvKey::Private(OpenSSL("pkey -in " + file)).SignHash(message, haNone), signature);
  const TKvKey publicKey = TKvKey::Public(OpenSSL("pkey -pubout -in " + file));
  EXPECT_TRUE(publicKey.VerifyHashSign(message, signature, haNone));
  EXPECT_FALSE(publicKey.VerifyHashSign(AsBytes("another"), signature, haNone));
}

TEST(Key, ChecksTheSaltOfPSS) {
  const TKvKey key = TKvKey::Private(OpenSSL("genrsa 1024"));
  const TBytes hash(32, 7);
  TKvPSSParams pss{haSHA2_256, haSHA2_256, 32};
  const TBytes signature = key.SignHash(hash, haSHA2_256, pss);
  EXPECT_TRUE(key.VerifyHashSign(hash, signature, haSHA2_256, pss));
  // As an int, the last two are -2, which accepts any salt.
  for (const int64_t length : {int64_t{20}, int64_t{-2}, int64_t{0xFFFFFFFE}}) {
    // Only the expected salt length changes, while the signature keeps its salt of 32 bytes.
    pss.SaltLength = length;
    EXPECT_FALSE(key.VerifyHashSign(hash, signature, haSHA2_256, pss)) << length;
  }
}

// Whoever reads PEM with its headers can be made to ask for a password at the terminal.
TEST(Key, OfAServerAsksForNoPassword) {
  std::string text(AsText(OpenSSL("pkey -pubout", OpenSSL("genrsa 1024"))));
  // The headers go right behind the BEGIN line and end with an empty line, as PEM requires. They
  // claim an encrypted text, and the key must be refused without a prompt.
  text.insert(text.find('\n') + 1,
              "Proc-Type: 4,ENCRYPTED\nDEK-Info: AES-128-CBC,00112233445566778899AABBCCDDEEFF\n\n");
  EXPECT_EQ(ErrorOf([&] { TKvKey::Public(AsBytes(text)); }), seBrokenKey);
}

}  // namespace
