// OpenSSL's objects with owners, and the forms in which files hold them. For the units of this folder.
#pragma once

#include <openssl/x509.h>

#include <memory>
#include <string>
#include <vector>

#include "Certificates/Certificate.h"
#include "Secure/Storage.h"

namespace kelvorn {

template <auto kFree>
struct TFreeWith {
  void operator()(auto* object) const { kFree(object); }
};
template <class T, auto kFree>
using TOwned = std::unique_ptr<T, TFreeWith<kFree>>;

using TX509 = TOwned<X509, X509_free>;
using TPrivateKey = TOwned<EVP_PKEY, EVP_PKEY_free>;

// OpenSSL's words for its last error. Empties the thread's queue of errors, which the host program uses too.
std::string TakeOpenSSLError();

// One in DER or any number in PEM, but at least one. Fails with seNonCertificate.
std::vector<TX509> DecodeCertificates(const TKvStorageItem& item);
// In DER or PEM, without a password. Fails with seBrokenKey.
TPrivateKey DecodePrivateKey(const TKvStorageItem& item);

// The DER encoding of an object, by its i2d function.
template <class TResult = TBytes, class T>
TResult Encode(const T* object, int (*encode)(const T*, uint8_t**)) {
  TResult der(std::max(encode(object, nullptr), 0));
  uint8_t* end = der.data();
  if (!der.empty()) encode(object, &end);
  return der;
}
// The other way, by its d2i function. Null for data that are something else.
template <class T>
T* Decode(TByteView der, T* (*decode)(T**, const uint8_t**, long)) {
  const uint8_t* start = der.data();
  return der.empty() ? nullptr : decode(nullptr, &start, static_cast<long>(der.size()));
}

}  // namespace kelvorn
