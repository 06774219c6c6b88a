// Whether to believe the certificate that a server shows.
#pragma once

#include <openssl/x509_vfy.h>

#include "Secure/SSLClient.h"

namespace kelvorn {

// Builds and checks the chain that OpenSSL has prepared. Throws the gravest of the faults that neither the options
// nor their event forgive, as EKvError.
void CheckServerCertificate(X509_STORE_CTX* chain, const TKvSSLContext& context, const std::string& hostName);

// The same for the chain that a resumed session began with. It may have been shown for another name, or to a client
// that forgave more.
void CheckResumedServer(const ssl_st* ssl, const TKvSSLContext& context, const std::string& hostName);

bool IsIPAddress(const std::string& hostName);

}  // namespace kelvorn
