/*
 * Decides whether a TLS client goes on with the server whose certificate it has been shown.
 * CheckServerCertificate verifies the chain, collects the faults in one set instead of stopping at
 * the first, and adds its own findings on host name and signature strength. It then takes out what
 * the options forgive, lets the event see the rest and throws for the gravest fault left.
 * CheckResumedServer sets up a chain for a resumed session and takes the same path. The
 * certificates passed around are borrowed from the chain, which must outlive their use.
 */
#include "Secure/ServerCertificate.h"

#include <arpa/inet.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "Base/Errors.h"
#include "Secure/OpenSSL.h"

namespace kelvorn {
namespace {

// The gravest first: the name or age of a certificate says nothing while anybody may have made it.
constexpr struct {
  // The first row whose status is still in the set decides the error: expired and untrusted
  // together give seCertNotTrusted. A status without a row here would raise no error at all.
  TKvCertificateStatus Status;
  TKvErrorCode Error;
} kFaults[] = {
    {csRevoked, seCertificateIsRevoked},
    {csUntrustedRoot, seCertNotTrusted},
    {csInvalidSignature, seCertSignatureNotValid},
    {csInvalidBasicConstraints, seCertCANotValid},
    {csUnknownCriticalExtension, seUnknownCriticalExtension},
    {csOtherError, seCertificateNotValid},
    {csInvalidSubjectName, seInvalidSubjectName},
    {csInvalidKeyUsage, seCertKeyUsageNotValid},
    {csExpired, seCertNotValidityPeriod},
    {csInsecureSignature, seInsecureSignature},
};

std::optional<TKvCertificateStatus> StatusOf(int error, bool isIssuer) {
  switch (error) {
    case X509_V_ERR_UNABLE_TO_GET_CRL:  // lists count for the authorities that have one
    case X509_V_ERR_CRL_HAS_EXPIRED:    // and what they revoke stays revoked
      return {};
    case X509_V_ERR_CERT_NOT_YET_VALID:
    case X509_V_ERR_CERT_HAS_EXPIRED:
      return csExpired;
    // At depth 0 this concerns the server's own certificate, and ignoring constraints forgives it.
    // From depth 1 up it concerns an issuer, which the options forgive only along with trust.
    case X509_V_ERR_INVALID_PURPOSE:
      return isIssuer ? csInvalidBasicConstraints : csInvalidKeyUsage;
    case X509_V_ERR_INVALID_CA:
    case X509_V_ERR_KEYUSAGE_NO_CERTSIGN:
    case X509_V_ERR_PATH_LENGTH_EXCEEDED:
    case X509_V_ERR_PERMITTED_VIOLATION:
    case X509_V_ERR_EXCLUDED_VIOLATION:
      return csInvalidBasicConstraints;
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
    case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_CERT_UNTRUSTED:
      return csUntrustedRoot;
    case X509_V_ERR_CERT_SIGNATURE_FAILURE:
      return csInvalidSignature;
    case X509_V_ERR_CERT_REVOKED:
      return csRevoked;
    case X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION:
      return csUnknownCriticalExtension;
    // No option forgives csOtherError, so an error that is not listed above still counts against
    // the server.
    default:
      return csOtherError;
  }
}

// Lets OpenSSL go on after each fault, so that one which is forgiven hides no other.
TKvCertificateStatusSet VerifyChain(X509_STORE_CTX* chain) {
  TKvCertificateStatusSet faults;
  X509_STORE_CTX_set_app_data(chain, &faults);
  X509_STORE_CTX_set_verify_cb(chain, [](int isWell, X509_STORE_CTX* chain) {
    if (isWell) return 1;
    if (const auto status = StatusOf(X509_STORE_CTX_get_error(chain), X509_STORE_CTX_get_error_depth(chain) > 0))
      static_cast<TKvCertificateStatusSet*>(X509_STORE_CTX_get_app_data(chain))->set(*status);
    return 1;
  });
  // The callback accepts every fault, so a result of 0 or less means that verification itself
  // broke down. It must not pass for an empty set of faults.
  if (X509_verify_cert(chain) <= 0) faults.set(csOtherError);
  return faults;
}

// The server's certificate comes first, taken from the context, so the list is never empty.
// Without a built chain sk_X509_num gives -1 and nothing is added. The loop starts at 1 because
// entry 0 is the server's certificate again.
std::vector<X509*> CertificatesOf(X509_STORE_CTX* chain) {
  std::vector<X509*> certificates{X509_STORE_CTX_get0_cert(chain)};
  const STACK_OF(X509)* const built = X509_STORE_CTX_get0_chain(chain);
  for (int i = 1; i < sk_X509_num(built); ++i) certificates.push_back(sk_X509_value(built, i));
  return certificates;
}

bool IsSelfSigned(X509* certificate) {
  return X509_self_signed(certificate, 0) == 1;
}

bool IsFor(X509* certificate, const std::string& hostName) {
  if (IsIPAddress(hostName)) return X509_check_ip_asc(certificate, hostName.c_str(), 0) == 1;
  // To OpenSSL a name that begins with a dot stands for all names below it.
  return !hostName.empty() && !hostName.starts_with('.') &&
         X509_check_host(certificate, hostName.data(), hostName.size(), 0, nullptr) == 1;
}

// MD5 and SHA-1 are below the limit. What a root says about itself needs no signature.
bool HasWeakSignature(const std::vector<X509*>& certificates) {
  constexpr int kStrongBits = 80;
  for (X509* certificate : certificates) {
    // The server's own certificate is checked even when it is self-signed.
    if (certificate != certificates[0] && IsSelfSigned(certificate)) continue;
    int bits = 0;
    // A signature that OpenSSL cannot rate counts as weak.
    if (!X509_get_signature_info(certificate, nullptr, nullptr, &bits, nullptr) || bits < kStrongBits) return true;
  }
  return false;
}

TKvCertificateStatusSet Forgiven(const TKvSSLContext& context, X509* certificate) {
  const TKvSSLSecurityOptions& options = context.Options().SecurityOptions;
  const bool isTrusted =
      options.TrustServerCertificate || (options.TrustSelfSignedCertificate && IsSelfSigned(certificate));
  TKvCertificateStatusSet forgiven;
  forgiven[csExpired] = options.IgnoreServerCertificateValidity;
  forgiven[csInvalidKeyUsage] = options.IgnoreServerCertificateConstraints;
  // Ignoring constraints is not enough here: with the system's authorities and no trust option, a
  // wrong name remains a fault.
  forgiven[csInvalidSubjectName] =
      options.IgnoreServerCertificateConstraints && (isTrusted || context.HasOwnAuthorities());
  forgiven[csInsecureSignature] = options.IgnoreServerCertificateInsecurity;
  forgiven[csUntrustedRoot] = forgiven[csInvalidSignature] = forgiven[csInvalidBasicConstraints] = isTrusted;
  return forgiven;
}

}  // namespace

void CheckServerCertificate(X509_STORE_CTX* chain, const TKvSSLContext& context, const std::string& hostName) {
  // Verifying builds the chain, so this has to come before CertificatesOf.
  TKvCertificateStatusSet faults = VerifyChain(chain);
  const std::vector<X509*> certificates = CertificatesOf(chain);
  faults[csInvalidSubjectName] = !IsFor(certificates[0], hostName);
  faults[csInsecureSignature] = HasWeakSignature(certificates);
  ERR_clear_error();  // a fault that is forgiven would make the next time-out look like a failure
  faults &= ~Forgiven(context, certificates[0]);

  // The event gets the faults that the options left, and encoded certificates with the server's
  // own in front.
  if (const auto& event = context.Options().OnServerCertificateValidation) {
    std::vector<TKvCertificate> list;
    for (const X509* certificate : certificates) list.emplace_back(Encode(certificate, i2d_X509));
    event(list[0], list, faults);
  }
  for (const auto& fault : kFaults)
    if (faults[fault.Status]) throw EKvError(fault.Error);
}

void CheckResumedServer(const SSL* ssl, const TKvSSLContext& context, const std::string& hostName) {
  const TOwned<X509_STORE_CTX, X509_STORE_CTX_free> chain(X509_STORE_CTX_new());
  // A context made by hand has no purpose yet. The "ssl_server" defaults make the verification ask
  // for a certificate fit for a TLS server.
  if (!chain ||
      !X509_STORE_CTX_init(chain.get(), SSL_CTX_get_cert_store(context.Handle()), SSL_get0_peer_certificate(ssl),
                           SSL_get_peer_cert_chain(ssl)) ||
      !X509_STORE_CTX_set_default(chain.get(), "ssl_server"))
    throw std::bad_alloc();
  CheckServerCertificate(chain.get(), context, hostName);
}

// An in6_addr has 16 bytes, which also hold the 4 of an IPv4 address. An address in brackets, as
// in "[::1]", is not recognised.
bool IsIPAddress(const std::string& hostName) {
  in6_addr address;
  return inet_pton(AF_INET, hostName.c_str(), &address) == 1 || inet_pton(AF_INET6, hostName.c_str(), &address) == 1;
}

}  // namespace kelvorn
