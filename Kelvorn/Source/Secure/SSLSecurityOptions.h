// What a TLS client forgives.
#pragma once

namespace kelvorn {

struct TKvSSLSecurityOptions {
  // Expired, or not yet valid.
  bool IgnoreServerCertificateValidity = false;
  // Made for another use. Also made for another name, unless the system's authorities are all that vouches for it:
  // anybody can have a certificate of theirs for some name.
  bool IgnoreServerCertificateConstraints = false;
  // A weak signature.
  bool IgnoreServerCertificateInsecurity = false;
  // Any issuer.
  bool TrustServerCertificate = false;
  // The server as its own issuer.
  bool TrustSelfSignedCertificate = false;

  bool operator==(const TKvSSLSecurityOptions&) const = default;
};

}  // namespace kelvorn
