/*
 * Compares the hash functions and HMAC with OpenSSL, the peer, over many message, key and piece
 * sizes. The table kFunctions pairs the peer's name of a function with a way to create ours, and
 * most tests run through it; MD2 is checked against published digests instead. Objects are used
 * again for message after message, so the tests also show that a finished hash starts afresh. Two
 * small tests of byte helpers follow at the end.
 */
#include "Crypto/Hash.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <memory>
#include <numeric>

#include "Base/Errors.h"
#include "Crypto/ByteHelpers.h"
#include "Crypto/HMAC.h"
#include "OldAlgorithms.h"

using namespace kelvorn;

namespace {

// A plain function for each class, so that the table can hold its address and a test can create a
// new object from it.
template <class THash>
std::unique_ptr<THashAlgorithm> Make() {
  return std::make_unique<THash>();
}

struct TFunction {
  const char* Name;  // as OpenSSL knows it
  std::unique_ptr<THashAlgorithm> (*Create)();
  size_t HashSize;
};
constexpr TFunction kFunctions[] = {
    {"MD4", Make<THash_MD4>, 16},
    {"MD5", Make<THash_MD5>, 16},
    {"SHA1", Make<THash_SHA1>, 20},
    {"SHA224", Make<THash_SHA2_224>, 28},
    {"SHA256", Make<THash_SHA2_256>, 32},
    {"SHA384", Make<THash_SHA2_384>, 48},
    {"SHA512", Make<THash_SHA2_512>, 64},
    {"SHA512-256", Make<THash_SHA2_512_256>, 32},
    {"BLAKE2B-512", Make<THash_Blake2b>, 64},
};

struct TPeer : TOldAlgorithms {
  TBytes Digest(const char* name, TByteView message) const {
    // Room for the largest digest, cut to the size which the peer reports. Mac does the same.
    TBytes digest(EVP_MAX_MD_SIZE);
    size_t size = 0;
    EXPECT_TRUE(EVP_Q_digest(nullptr, name, nullptr, message.data(), message.size(), digest.data(), &size)) << name;
    digest.resize(size);
    return digest;
  }

  // The peer offers the keyed form as a MAC, with the wanted digest size passed as a parameter.
  TBytes Blake2b(size_t hashSize, TByteView key, TByteView message) const {
    const OSSL_PARAM params[] = {OSSL_PARAM_construct_size_t("size", &hashSize), OSSL_PARAM_construct_end()};
    return Mac("BLAKE2BMAC", nullptr, params, key, message);
  }

  TBytes Hmac(const char* name, TByteView key, TByteView message) const {
    return Mac("HMAC", name, nullptr, key, message);
  }

 private:
  // HMAC needs the name of its hash and no parameters, the keyed BLAKE2b the other way round; what
  // does not apply is null.
  static TBytes Mac(const char* name, const char* hash, const OSSL_PARAM* params, TByteView key, TByteView message) {
    TBytes mac(EVP_MAX_MD_SIZE);
    size_t size = 0;
    // An empty key may have a null pointer, which OpenSSL would take for no key at all, so an
    // empty text with length 0 stands in for it.
    EXPECT_TRUE(EVP_Q_mac(nullptr, name, nullptr, hash, params, key.empty() ? "" : AsText(key).data(), key.size(),
                          message.data(), message.size(), mac.data(), mac.size(), &size))
        << name;
    mac.resize(size);
    return mac;
  }
};

// 1, 2, 3 and so on; after 255 comes 0, so the bytes repeat after 256.
TBytes Counting(size_t size) {
  TBytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), uint8_t{1});
  return bytes;
}

}  // namespace

TEST(Hash, AgreesWithThePeerAtEveryLength) {
  const TPeer peer;
  // 300 bytes go past two blocks of 128, so the messages end at every position within a block, for
  // functions with 64-byte blocks too.
  const TBytes text = Counting(300);
  for (const auto& function : kFunctions) {
    const auto hash = function.Create();
    EXPECT_EQ(hash->HashSize(), function.HashSize);
    for (size_t size = 0; size <= text.size(); ++size) {
      const TByteView message(text.data(), size);
      // Stops at the first difference, as the lengths after it would mostly differ as well.
      ASSERT_EQ(hash->ComputeHash(message), peer.Digest(function.Name, message)) << function.Name << " of " << size;
    }
  }
}

// RFC 1319: the peer does not know MD2.
TEST(Hash, Md2DigestsThePublishedMessages) {
  const struct {
    const char *message, *digest;
  } cases[] = {
      {"", "8350e5a3e24c153df2275c9f80692773"},
      {"a", "32ec01ec4a6dac72c0ab96fb34c0b5d1"},
      {"abc", "da853b0d3f88d99b30283a69e6ded6bb"},
      {"message digest", "ab4f496bfb2a530b219ff33031fe06b0"},
      {"abcdefghijklmnopqrstuvwxyz", "4e8ddff3650292ab5a4108c3aa47940b"},
      {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "da33def2a42df13975352846c30338cd"},
      {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
       "d5976f79d83d3a0dc9806c3c66f3efd8"},
  };
  THash_MD2 hash;
  for (const auto& c : cases) EXPECT_EQ(BytesToHex(hash.ComputeHash(AsBytes(c.message))), c.digest) << c.message;
}

TEST(Hash, Blake2bTakesSizesAndKeys) {
  const TPeer peer;
  const TBytes key = Counting(64), text = Counting(300);
  THash_Blake2b hash;
  // The message sizes lie around the block of 128 bytes: a message of exactly 128 must keep its
  // block back as the last one, while 129 starts another.
  for (const size_t hashSize : {1, 20, 32, 64})
    for (const size_t keySize : {1, 32, 64})
      for (const size_t size : {0, 1, 128, 129, 256, 300}) {
        hash.InitSize(hashSize);
        hash.SetKey(TByteView(key).first(keySize));
        const TByteView message(text.data(), size);
        EXPECT_EQ(hash.ComputeHash(message), peer.Blake2b(hashSize, TByteView(key).first(keySize), message))
            << hashSize << " bytes, key " << keySize << ", message " << size;
      }
  // InitSize changes the length of the digests, but HashSize keeps reporting the full 64.
  hash.InitSize(32);
  EXPECT_EQ(hash.ComputeHash(text).size(), 32u);
  EXPECT_EQ(hash.HashSize(), 64u);
  // A digest has 1 to 64 bytes and a key at most 64; sizes beyond that are refused.
  EXPECT_THROW(hash.InitSize(0), EKvError);
  EXPECT_THROW(hash.InitSize(65), EKvError);
  EXPECT_THROW(hash.SetKey(Counting(65)), EKvError);
}

TEST(Hash, DoesNotDependOnTheCuts) {
  const TPeer peer;
  const TBytes text = Counting(20000);
  for (const auto& function : kFunctions) {
    const auto hash = function.Create();
    const TBytes expected = peer.Digest(function.Name, text);
    // Pieces just below, at and above the block sizes of 64 and 128 bytes leave the internal
    // buffer filled to changing degrees. The last piece is what remains: with 63 bytes, 317 pieces
    // cover 19,971 and 29 are left.
    for (const size_t piece : {1, 63, 64, 65, 127, 129, 4096}) {
      for (TByteView rest = text; !rest.empty(); rest = rest.subspan(std::min(piece, rest.size())))
        hash->UpdateHash(rest.first(std::min(piece, rest.size())));
      // FinishHash must leave the object ready for a new message, since the next piece size uses
      // it without a call of Initialize.
      EXPECT_EQ(hash->FinishHash(), expected) << function.Name << " in pieces of " << piece;
    }
  }
}

TEST(Hash, InitializeForgetsTheMessageBegun) {
  THash_SHA1 hash;
  hash.UpdateHash(AsBytes("left behind"));
  hash.Initialize();
  // Digest takes the message in parts and hashes them as one, here "abc".
  const auto expected = Digest<THash_SHA1>(AsBytes("a"), AsBytes("bc"));
  EXPECT_EQ(hash.ComputeHash(AsBytes("abc")), TBytes(expected.begin(), expected.end()));
}

TEST(Hash, PassesDataOnAndKeepsTheLastDigest) {
  const TBytes text = Counting(100), expected = TPeer().Digest("SHA256", text);
  THash_SHA2_256 hash;
  TBytes passed(60);
  // The output is 40 bytes too small. The call must fail before it takes in any data, or the
  // digest below would be wrong.
  EXPECT_THROW(hash.TransformBlock(text, passed), EKvError);
  EXPECT_EQ(hash.TransformBlock(TByteView(text).first(60), passed), 60u);
  EXPECT_EQ(passed, Counting(60));
  // There is no digest until the final block has been given.
  EXPECT_TRUE(hash.Hash().empty());
  EXPECT_EQ(hash.TransformFinalBlock(TByteView(text).subspan(60)), expected);

  // A message begun but not finished leaves the former digest in place.
  hash.Initialize();
  hash.TransformBlock(text);
  EXPECT_EQ(ToBytes(hash.Hash()), expected);
}

TEST(Hmac, AgreesWithThePeerForKeysAroundABlock) {
  const TPeer peer;
  const TBytes message = Counting(200);
  // Blocks have 64 or 128 bytes, depending on the function. A key up to that size is filled up
  // with zeros, a longer one is hashed first, so the sizes lie on both sides of both limits.
  for (const auto& function : kFunctions)
    for (const size_t keySize : {0, 1, 20, 63, 64, 65, 127, 128, 129, 200}) {
      const TBytes key = Counting(keySize);
      THMAC mac(function.Create(), key);
      EXPECT_EQ(mac.HashSize(), function.HashSize);
      // One object computes all three, so it must return to its keyed start after each message.
      for (const TByteView part : {TByteView(message), TByteView(), TByteView(message).first(64)})
        EXPECT_EQ(mac.ComputeHash(part), peer.Hmac(function.Name, key, part)) << function.Name << " key " << keySize;
    }
}

TEST(Hmac, ForgetsWhatItsHashWasFed) {
  // Longer than the 64-byte block of SHA1, so the key itself is hashed first, and leftover input
  // would already spoil that step.
  const TBytes key = Counting(100);
  auto used = Make<THash_SHA1>();
  used->UpdateHash(AsBytes("left behind"));
  EXPECT_EQ(THMAC(std::move(used), key).ComputeHash(key), TPeer().Hmac("SHA1", key, key));
}

TEST(Hmac, NeedsAHash) {
  EXPECT_THROW(THMAC(nullptr, {}), EKvError);
}

TEST(ByteHelpers, MixBits) {
  TBytes bytes = {0, 1, 255, 128};
  // The buffer is changed in place and the next state returned; an empty buffer gives back the
  // seed.
  EXPECT_EQ(LCGMixBuffer(7, bytes), 4217271619u);
  EXPECT_EQ(bytes, (TBytes{56, 222, 104, 251}));
  EXPECT_EQ(LCGMixBuffer(7, {}), 7u);
  // The order of the four bits is reversed: 0011 becomes 1100, so 3 gives 12 and 12 gives 3.
  EXPECT_EQ(ReverseNibble(1), 8);
  EXPECT_EQ(ReverseNibble(3), 12);
  EXPECT_EQ(ReverseNibble(12), 3);
}

TEST(ByteHelpers, CompareTheSecondBlockWithTheFirst) {
  const uint8_t low[] = {7, 1, 255}, high[] = {7, 200, 0};
  // The result is the first differing byte of the second block minus that of the first, 200 - 1 =
  // 199. The third bytes would give the opposite sign but are not reached.
  EXPECT_EQ(MemCompare(low, high, 3), 199);
  EXPECT_EQ(MemCompare(high, low, 3), -199);
  EXPECT_EQ(MemCompare(low, high, 1), 0);
  EXPECT_EQ(MemCompare(nullptr, nullptr, 0), 0);
}
