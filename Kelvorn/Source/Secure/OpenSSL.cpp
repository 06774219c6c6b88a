#include "Secure/OpenSSL.h"

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

// exit() would free OpenSSL's tables under the threads that it does not end. This works only before the first use, so
// it is done when the library is loaded.
[[maybe_unused]] const int isLeftAsItIs = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

TOwned<BIO, BIO_free> Reader(TByteView data) {
  return TOwned<BIO, BIO_free>(
      BIO_new_mem_buf(data.empty() ? "" : AsText(data).data(), static_cast<int>(data.size())));
}

// Without a function of ours, OpenSSL would ask at the terminal.
int NoPassword(char*, int, int, void*) {
  return -1;
}

EKvError ErrorIn(const TKvStorageItem& item, TKvErrorCode code, std::string_view what = {}) {
  return EKvError(code, Format("%s: %s%s", ErrorText(code), what, item.Origin.empty() ? item.ItemName : item.Origin));
}

}  // namespace

std::string TakeOpenSSLError() {
  const char* const reason = ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
  return reason ? reason : "";
}

std::vector<TX509> DecodeCertificates(const TKvStorageItem& item) {
  std::vector<TX509> certificates;
  const auto reader = Reader(item.Data);
  while (X509* const next = PEM_read_bio_X509(reader.get(), nullptr, NoPassword, nullptr))
    certificates.emplace_back(next);
  if (certificates.empty())
    if (X509* const only = Decode(item.Data, d2i_X509)) certificates.emplace_back(only);
  ERR_clear_error();
  if (certificates.empty()) throw ErrorIn(item, seNonCertificate);
  return certificates;
}

TPrivateKey DecodePrivateKey(const TKvStorageItem& item) {
  TPrivateKey key(PEM_read_bio_PrivateKey(Reader(item.PrivateKey).get(), nullptr, NoPassword, nullptr));
  if (!key) key.reset(Decode(item.PrivateKey, d2i_AutoPrivateKey));
  ERR_clear_error();
  if (!key) throw ErrorIn(item, seBrokenKey, "there is no private key without a password for ");
  return key;
}

}  // namespace kelvorn
