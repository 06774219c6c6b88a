#include "Crypto/Hash.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/provider.h>

#include <memory>
#include <numeric>

#include "Base/Errors.h"
#include "Crypto/HMAC.h"

using namespace kelvorn;

namespace {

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
    {"MD4", Make<THash_MD4>, 16},         {"MD5", Make<THash_MD5>, 16},
    {"SHA1", Make<THash_SHA1>, 20},       {"SHA224", Make<THash_SHA2_224>, 28},
    {"SHA256", Make<THash_SHA2_256>, 32}, {"SHA384", Make<THash_SHA2_384>, 48},
    {"SHA512", Make<THash_SHA2_512>, 64}, {"SHA512-256", Make<THash_SHA2_512_256>, 32},
};

// MD4 is found among OpenSSL's old algorithms only.
struct TPeer {
  TPeer() : old_(OSSL_PROVIDER_load(nullptr, "legacy")), usual_(OSSL_PROVIDER_load(nullptr, "default")) {}
  ~TPeer() {
    OSSL_PROVIDER_unload(usual_);
    OSSL_PROVIDER_unload(old_);
  }

  static TBytes Digest(const char* name, TByteView message) {
    TBytes digest(EVP_MAX_MD_SIZE);
    size_t size = 0;
    EXPECT_TRUE(EVP_Q_digest(nullptr, name, nullptr, message.data(), message.size(), digest.data(), &size)) << name;
    digest.resize(size);
    return digest;
  }

  static TBytes Hmac(const char* name, TByteView key, TByteView message) {
    TBytes mac(EVP_MAX_MD_SIZE);
    size_t size = 0;
    EXPECT_TRUE(EVP_Q_mac(nullptr, "HMAC", nullptr, name, nullptr, key.empty() ? "" : AsText(key).data(), key.size(),
                          message.data(), message.size(), mac.data(), mac.size(), &size))
        << name;
    mac.resize(size);
    return mac;
  }

 private:
  OSSL_PROVIDER* old_;
  OSSL_PROVIDER* usual_;
};

TBytes Counting(size_t size) {
  TBytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), uint8_t{1});
  return bytes;
}

}  // namespace

TEST(Hash, AgreesWithThePeerAtEveryLength) {
  const TPeer peer;
  const TBytes text = Counting(300);
  for (const auto& function : kFunctions) {
    const auto hash = function.Create();
    EXPECT_EQ(hash->HashSize(), function.HashSize);
    for (size_t size = 0; size <= text.size(); ++size) {
      const TByteView message(text.data(), size);
      ASSERT_EQ(hash->ComputeHash(message), peer.Digest(function.Name, message)) << function.Name << " of " << size;
    }
  }
}

TEST(Hash, DoesNotDependOnTheCuts) {
  const TPeer peer;
  const TBytes text = Counting(20000);
  for (const auto& function : kFunctions) {
    const auto hash = function.Create();
    const TBytes expected = peer.Digest(function.Name, text);
    for (const size_t piece : {1, 63, 64, 65, 127, 129, 4096}) {
      for (TByteView rest = text; !rest.empty(); rest = rest.subspan(std::min(piece, rest.size())))
        hash->UpdateHash(rest.first(std::min(piece, rest.size())));
      EXPECT_EQ(hash->FinishHash(), expected) << function.Name << " in pieces of " << piece;
    }
  }
}

TEST(Hash, InitializeForgetsTheMessageBegun) {
  THash_SHA1 hash;
  hash.UpdateHash(AsBytes("left behind"));
  hash.Initialize();
  const auto expected = Digest<THash_SHA1>(AsBytes("a"), AsBytes("bc"));
  EXPECT_EQ(hash.ComputeHash(AsBytes("abc")), TBytes(expected.begin(), expected.end()));
}

TEST(Hmac, AgreesWithThePeerForKeysAroundABlock) {
  const TPeer peer;
  const TBytes message = Counting(200);
  for (const auto& function : kFunctions)
    for (const size_t keySize : {0, 1, 20, 63, 64, 65, 127, 128, 129, 200}) {
      const TBytes key = Counting(keySize);
      THMAC mac(function.Create(), key);
      EXPECT_EQ(mac.HashSize(), function.HashSize);
      for (const TByteView part : {TByteView(message), TByteView(), TByteView(message).first(64)})
        EXPECT_EQ(mac.ComputeHash(part), peer.Hmac(function.Name, key, part)) << function.Name << " key " << keySize;
    }
}

TEST(Hmac, NeedsAHash) {
  EXPECT_THROW(THMAC(nullptr, {}), EKvError);
}
