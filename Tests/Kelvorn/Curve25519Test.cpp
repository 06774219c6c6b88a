/*
 * Checks X25519 and Ed25519 against published vectors and, with random keys, against OpenSSL. Keys
 * and signatures are compared byte by byte, which works for signatures because Ed25519 derives its
 * nonce from the seed and the message instead of drawing it. The remaining tests change one part
 * of a valid signature, message or key and expect a refusal. Random inputs differ from run to run,
 * so a failure there may not come back with the next run.
 */
#include "Crypto/Curve25519.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "Crypto/BigInteger.h"
#include "Crypto/Random.h"

using namespace kelvorn;

namespace {

// The text must have exactly 64 digits: std::ranges::copy does not check the size of the target,
// and fewer digits would leave the last bytes unset.
TBytes32 FromHex(const char* hex) {
  TBytes32 bytes;
  std::ranges::copy(HexToBytes(hex), bytes.begin());
  return bytes;
}

TBytes32 RandomBytes32() {
  TBytes32 bytes;
  TKvRandom::Random(bytes);
  return bytes;
}

using TPeerKey = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
// OpenSSL takes the 32 raw bytes for both types, for Ed25519 the seed and not the scalar made from
// it, and derives the public half itself.
TPeerKey PrivateKey(int type, const TBytes32& bytes) {
  return {EVP_PKEY_new_raw_private_key(type, nullptr, bytes.data(), bytes.size()), EVP_PKEY_free};
}
TBytes32 PublicKey(const TPeerKey& key) {
  TBytes32 bytes;
  // On entry the size tells OpenSSL how much room there is.
  size_t size = bytes.size();
  EXPECT_EQ(EVP_PKEY_get_raw_public_key(key.get(), bytes.data(), &size), 1);
  return bytes;
}

}  // namespace

// RFC 7748, section 5.2
TEST(X25519, MultipliesThePublishedPoints) {
  const char* const kPoint = "e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c";
  const TBytes32 scalar = FromHex("a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4");
  const TBytes32 expected = FromHex("c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552");
  TBytes32 point = FromHex(kPoint);
  EXPECT_EQ(X25519ScalarMult(scalar, point), expected);
  // The last byte turns from 0x4c into 0xcc, and the result must stay the same.
  point[31] |= 0x80;
  EXPECT_EQ(X25519ScalarMult(scalar, point), expected) << "the highest bit does not count";

  // Each result is the next scalar, each scalar the next point.
  TBytes32 k = kX25519BasePoint, u = k;
  // The product is computed from the old k and u before std::exchange stores it in k and hands the
  // old k to u.
  for (int i = 0; i < 1000; ++i) u = std::exchange(k, X25519ScalarMult(k, u));
  EXPECT_EQ(k, FromHex("684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51"));
}

TEST(X25519, GivesZeroForZero) {
  EXPECT_EQ(X25519ScalarMult(RandomBytes32(), {}), TBytes32{});
}

TEST(X25519, DerivesThePublicKeysOfThePeer) {
  for (int i = 0; i < 50; ++i) {
    // The secret is random in all its bits, so X25519ScalarMult has to fix the bits that the
    // standard prescribes by itself, as OpenSSL does.
    const TBytes32 secret = RandomBytes32();
    EXPECT_EQ(X25519ScalarMult(secret, kX25519BasePoint), PublicKey(PrivateKey(EVP_PKEY_X25519, secret)));
  }
}

// RFC 8032, section 7.1
TEST(Ed25519, SignsThePublishedMessages) {
  const struct {
    const char *seed, *publicKey, *message, *signature;
  } cases[] = {
      {"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
       "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
       "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bb"
       "e2"
       "4655141438e7a100b"},
      {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
       "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c", "72",
       "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302"
       "ae"
       "eb00d291612bb0c00"},
  };
  for (const auto& c : cases) {
    const TBytes32 seed = FromHex(c.seed), publicKey = Ed25519CalcPublicKey(seed);
    EXPECT_EQ(BytesToHex(publicKey), c.publicKey);
    EXPECT_EQ(BytesToHex(Ed25519Sign(HexToBytes(c.message), seed, publicKey)), c.signature);
  }
}

TEST(Ed25519, SignsLikeThePeer) {
  for (size_t size = 0; size < 50; ++size) {
    const TBytes32 seed = RandomBytes32(), publicKey = Ed25519CalcPublicKey(seed);
    const TBytes message = TKvRandom::Random(size);
    const TPeerKey peer = PrivateKey(EVP_PKEY_ED25519, seed);
    EXPECT_EQ(publicKey, PublicKey(peer));

    std::array<uint8_t, 64> expected;
    size_t signatureSize = expected.size();
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> signer(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // The digest stays null because Ed25519 hashes by itself and wants the whole message in one
    // call.
    ASSERT_EQ(EVP_DigestSignInit(signer.get(), nullptr, nullptr, nullptr, peer.get()), 1);
    ASSERT_EQ(EVP_DigestSign(signer.get(), expected.data(), &signatureSize, message.data(), size), 1);
    EXPECT_EQ(Ed25519Sign(message, seed, publicKey), expected);
    EXPECT_TRUE(Ed25519Verify(message, expected, publicKey));
  }
}

TEST(Ed25519, RefusesWhatIsNotTheSignature) {
  const TBytes32 seed = RandomBytes32(), publicKey = Ed25519CalcPublicKey(seed), other = RandomBytes32();
  const TByteView message = AsBytes("message");
  const auto signature = Ed25519Sign(message, seed, publicKey);
  ASSERT_TRUE(Ed25519Verify(message, signature, publicKey));
  EXPECT_FALSE(Ed25519Verify(AsBytes("massage"), signature, publicKey));
  EXPECT_FALSE(Ed25519Verify(message, signature, Ed25519CalcPublicKey(other)));
  EXPECT_FALSE(Ed25519Verify(message, TByteView(signature).first(63), publicKey));
  // Bytes 0 and 31 are the ends of the signature's point, 32 and 63 those of its answer. At 63 the
  // change sets bit 253 of the answer, which lies above the order of about 2^252.
  for (const size_t at : {0, 31, 32, 63}) {
    auto changed = signature;
    changed[at] ^= 0x20;
    EXPECT_FALSE(Ed25519Verify(message, changed, publicKey)) << at;
  }
  EXPECT_FALSE(Ed25519Verify(message, signature, {2})) << "the curve has no point with y = 2";

  // The hash in this signature covers the other public key while the answer comes from our seed,
  // so it fits neither key.
  const auto foreign = Ed25519Sign(message, seed, Ed25519CalcPublicKey(other));
  EXPECT_FALSE(Ed25519Verify(message, foreign, publicKey));
  EXPECT_FALSE(Ed25519Verify(message, foreign, Ed25519CalcPublicKey(other)));
}

TEST(Ed25519, TakesUnreducedAnswersOfUpTo253Bits) {
  const TBigInteger order("1000000000000000000000000000000014DEF9DEA2F79CD65812631A5CF5D3ED", 16);
  // The fixed seed makes the answer S the same in each run, so the sizes of the sums below do not
  // depend on chance.
  const TBytes32 seed = {1}, publicKey = Ed25519CalcPublicKey(seed);
  auto signature = Ed25519Sign({}, seed, publicKey);
  const auto answer = std::span(signature).last(32);
  for (const bool fits : {true, false}) {
    // Adding the order L leaves the equation true, so only the range decides: S + L still fits
    // into 253 bits, while S + 2L is above 2^253. The span points into signature, so each round
    // changes it in place and adds to the round before.
    TBigInteger::PutBigIntegerLE(TBigInteger::FromBytesLE(answer) + order, answer);
    EXPECT_EQ(Ed25519Verify({}, signature, publicKey), fits);
  }
}
