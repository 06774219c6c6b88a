// What a TLS client offers, and whom it believes.
#pragma once

#include <bitset>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "Secure/SSLSecurityOptions.h"
#include "Secure/Storage.h"

namespace kelvorn {

class TKvCertificate;

enum class TKvSSLProtocol : uint8_t { spTls1, spTls11, spTls12, spTls13 };
using enum TKvSSLProtocol;

// All versions from the one to the other.
struct TKvSSLProtocols {
  TKvSSLProtocol Oldest = spTls11;
  TKvSSLProtocol Newest = spTls13;
};

// What can be wrong with a server's certificate.
enum TKvCertificateStatus : uint8_t {
  csExpired,
  csInvalidKeyUsage,
  csInvalidBasicConstraints,
  csInvalidSubjectName,
  csInsecureSignature,
  csInvalidSignature,
  csUntrustedRoot,
  csRevoked,
  csUnknownCriticalExtension,
  csOtherError,
};
using TKvCertificateStatusSet = std::bitset<csOtherError + 1>;

// Has the last word on the server's certificate: the handshake goes on if it leaves no error. The chain begins with
// the certificate itself.
using TKvRemoteCertificateValidationEvent = std::function<void(
    const TKvCertificate& certificate, std::span<const TKvCertificate> chain, TKvCertificateStatusSet& errors)>;

struct TKvSSLClientOptions {
  std::string CipherSuites;  // for the versions before 1.3, in OpenSSL's words; empty: its own choice
  TKvSSLProtocols Protocols;
  bool DisableInsertEmptyFragment = false;

  // Without a CACertName the authorities in the storage are believed, and if it has none, the system's. Without a
  // CertName its first certificate that has a key is ours.
  std::shared_ptr<TKvStorage> Storage;
  std::string CACertName;
  std::string CertName;
  std::string CAFolder;  // more authorities, in files that are named by their hashes

  TKvSSLSecurityOptions SecurityOptions;
  TKvRemoteCertificateValidationEvent OnServerCertificateValidation;

  // Adds these files to the storage, as the authorities and as our certificate, where a file is given and there is no
  // name yet. Without a file of its own the key is in the certificate's. Throws EFileError.
  void ImportFiles(const std::string& ca, const std::string& certificate, const std::string& key);
};

}  // namespace kelvorn
