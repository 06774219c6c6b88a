// The keys of certificates and servers: RSA, DSA and elliptic curves. OpenSSL keeps them and works with them.
#pragma once

#include <memory>
#include <optional>

#include "Base/Secret.h"
#include "Certificates/RSAParams.h"

struct evp_pkey_st;

namespace kelvorn {

// Copies share the key, which never changes. Data that hold no key of these kinds fail with seBrokenKey.
class TKvKey {
 public:
  // A public key as certificates hold it (SubjectPublicKeyInfo), in DER or PEM.
  static TKvKey Public(TByteView data);
  // A private key, which has its public part with it, in any usual format. Never asks anybody for the password.
  static TKvKey Private(TByteView data, std::string_view password = {});

  TKvAsymmetricAlgorithm Algorithm() const { return algorithm_; }
  // Of the RSA modulus, the DSA prime or the curve.
  int BitCount() const;

  // Ed25519 does its own hashing: where others take a hash, it takes the message.
  bool SignsWholeMessages() const;

  // Signatures of a message by its hash. RSA asks which hash it is, and signs by PKCS #1 v1.5 or, with parameters, by
  // PSS, where they name the hash.
  TBytes SignHash(TByteView hash, TKvHashAlgorithm algorithm, const std::optional<TKvPSSParams>& pss = {}) const;
  bool VerifyHashSign(TByteView hash, TByteView signature, TKvHashAlgorithm algorithm,
                      const std::optional<TKvPSSParams>& pss = {}) const;

  // With pmPKCS2 or pmOAEP. Only RSA can encrypt.
  TBytes Encrypt(TByteView data, TKvPaddingMode padding = pmPKCS2) const;
  TSecretBytes Decrypt(TByteView data, TKvPaddingMode padding = pmPKCS2) const;

 private:
  TKvKey(evp_pkey_st* key, bool isPrivate);
  void CheckEncrypts() const;

  std::shared_ptr<evp_pkey_st> key_;
  TKvAsymmetricAlgorithm algorithm_;
  bool isPrivate_;
};

}  // namespace kelvorn
