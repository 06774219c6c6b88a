// OpenSSL with the algorithms that it no longer offers by itself: MD4, DES, Blowfish, CAST, RC2, RC4.
#pragma once

#include <openssl/provider.h>

struct TOldAlgorithms {
  TOldAlgorithms() : old(OSSL_PROVIDER_load(nullptr, "legacy")), usual(OSSL_PROVIDER_load(nullptr, "default")) {}
  ~TOldAlgorithms() {
    OSSL_PROVIDER_unload(usual);
    OSSL_PROVIDER_unload(old);
  }

 private:
  OSSL_PROVIDER *old, *usual;
};
