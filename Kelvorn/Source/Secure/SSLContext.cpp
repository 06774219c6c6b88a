/*
 * Turns the options into the SSL_CTX from which clients make their connections. The constructor
 * sets the versions and ciphers, hands verification to TKvSSLClient::VerifyServer, and then loads
 * the authorities and our own certificate. A bad cipher list, an unknown name or a key that does
 * not fit throws here, before there is any connection. LoadAuthorities also records in
 * hasOwnAuthorities_ whether the options or the system decide who is believed.
 */
#include <openssl/err.h>
#include <openssl/ssl.h>

#include "Base/Errors.h"
#include "Secure/OpenSSL.h"
#include "Secure/SSLClient.h"

namespace kelvorn {
namespace {

constexpr int VersionOf(TKvSSLProtocol protocol) {
  // The reverse of TKvSSLSessionInfo::Protocol: spTls12 is 2, and 0x0301 + 2 is 0x0303.
  return TLS1_VERSION + static_cast<int>(protocol);
}

// Reading it takes ten times as long as a handshake, so the process does it once, and only when it must.
X509_STORE* SystemAuthorities() {
  static X509_STORE* const store = [] {
    X509_STORE* const made = X509_STORE_new();
    X509_STORE_set_default_paths(made);
    return made;
  }();
  return store;
}

const TKvStorageItem& CertificateNamed(const TKvSSLClientOptions& options, const std::string& name) {
  if (!options.Storage) throw EKvError(seStorageNoSet);
  const TKvStorageItem* const item = options.Storage->Certificates().Find(name);
  if (!item) throw EKvError(seCannotFindCertificate);
  return *item;
}

// The storage's certificates that have a private key, or those that have none.
std::vector<const TKvStorageItem*> CertificatesOf(const TKvSSLClientOptions& options, bool withKey) {
  std::vector<const TKvStorageItem*> found;
  if (options.Storage)
    for (const TKvStorageItem& item : options.Storage->Certificates().Items())
      if (item.PrivateKey.empty() != withKey) found.push_back(&item);
  return found;
}

void Check(long result, TKvErrorCode code) {
  // OpenSSL reports failure as 0 or, in some calls, as a negative number.
  if (result <= 0) throw EKvError(code, Format("%s: %s", ErrorText(code), TakeOpenSSLError()));
}

}  // namespace

TKvSSLContext::TKvSSLContext(TKvSSLClientOptions options)
    : options_(std::move(options)), handle_(SSL_CTX_new(TLS_client_method()), SSL_CTX_free) {
  Check(handle_ != nullptr, seInternalError);
  // Any higher level rules out the versions before 1.2. What is too weak is refused by the client's own checks.
  SSL_CTX_set_security_level(Handle(), 0);
  SSL_CTX_set_min_proto_version(Handle(), VersionOf(options_.Protocols.Oldest));
  SSL_CTX_set_max_proto_version(Handle(), VersionOf(options_.Protocols.Newest));
  if (!options_.CipherSuites.empty())
    Check(SSL_CTX_set_cipher_list(Handle(), options_.CipherSuites.c_str()), seInvalidCipherAlgorithm);
  if (options_.DisableInsertEmptyFragment) SSL_CTX_set_options(Handle(), SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS);
  // Without SSL_VERIFY_PEER a client would go on with the handshake even after VerifyServer has
  // returned 0.
  SSL_CTX_set_verify(Handle(), SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_cert_verify_callback(Handle(), TKvSSLClient::VerifyServer, nullptr);
  LoadAuthorities();
  LoadOwnCertificate();
  ERR_clear_error();
}

void TKvSSLContext::LoadAuthorities() {
  X509_STORE* const store = SSL_CTX_get_cert_store(Handle());
  // A name picks that one item, even if it has a key. Without a name, items with keys are left
  // out, since they are ours and not authorities.
  const auto authorities = options_.CACertName.empty()
                               ? CertificatesOf(options_, false)
                               : std::vector{&CertificateNamed(options_, options_.CACertName)};
  for (const TKvStorageItem* item : authorities)
    for (const TX509& certificate : DecodeCertificates(*item)) X509_STORE_add_cert(store, certificate.get());
  if (!options_.CAFolder.empty()) Check(X509_STORE_load_path(store, options_.CAFolder.c_str()), seKeyPathNotFound);

  hasOwnAuthorities_ = !authorities.empty() || !options_.CAFolder.empty();
  if (!hasOwnAuthorities_) {
    // The system's store is shared by the whole process, so no flags or lists may be added to it.
    // This call releases the context's former store, and `store` must not be used after it.
    if (!options_.SecurityOptions.TrustServerCertificate) SSL_CTX_set1_cert_store(Handle(), SystemAuthorities());
    return;
  }
  // Whoever is named need not be a root: the server's own certificate will do.
  X509_STORE_set_flags(store, X509_V_FLAG_PARTIAL_CHAIN);
  if (!options_.Storage) return;
  for (const TKvStorageItem& item : options_.Storage->CRLs().Items()) {
    const TOwned<X509_CRL, X509_CRL_free> list(Decode(item.Data, d2i_X509_CRL));
    Check(list && X509_STORE_add_crl(store, list.get()), seWrongCRLContext);
    // Set only once there is a list: with these flags a certificate whose issuer has no list is
    // refused, and without any lists that would be every server.
    X509_STORE_set_flags(store, X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
  }
}

void TKvSSLContext::LoadOwnCertificate() {
  const auto own = options_.CertName.empty() ? CertificatesOf(options_, true)
                                             : std::vector{&CertificateNamed(options_, options_.CertName)};
  // Having no certificate is no error, as most servers ask for none.
  if (own.empty()) return;
  const TKvStorageItem& item = *own.front();
  // Only an item chosen by CertName can get here without a key.
  if (item.PrivateKey.empty()) throw EKvError(seCertificateMustBePrivate);
  const auto chain = DecodeCertificates(item);
  const TPrivateKey key = DecodePrivateKey(item);
  Check(X509_check_private_key(chain[0].get(), key.get()), seBrokenKey);
  Check(SSL_CTX_use_certificate(Handle(), chain[0].get()), seWrongCertContext);
  Check(SSL_CTX_use_PrivateKey(Handle(), key.get()), seBrokenKey);
  // The issuers are attached to the certificate that was set last, so ours has to be in place
  // before them.
  for (const TX509& issuer : std::span(chain).subspan(1)) SSL_CTX_add1_chain_cert(Handle(), issuer.get());
}

}  // namespace kelvorn
