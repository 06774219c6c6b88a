/*
 * Runs TLS over a TCP connection, with certificates and key taken from files. The constructor puts
 * the TLS layer on top of a new TCP transport and builds the context once, from the files and the
 * cipher list. SetIsSecure then starts TLS through the base class and rewords a failed handshake.
 */
#include "Transport/VioTcpSSL.h"

#include "Base/Text.h"
#include "Transport/VioTcp.h"

namespace rynx {
namespace {

using namespace kelvorn;

std::shared_ptr<const TKvSSLContext> ContextOf(const TZnVioTcpSSL::TFiles& files, const std::string& cipher) {
  TKvSSLClientOptions options;
  options.CipherSuites = Trim(cipher);
  options.Storage = std::make_shared<TKvMemoryStorage>();
  options.ImportFiles(files.CA, files.Cert, files.Key);
  options.CAFolder = files.CAPath;
  const bool believesAny = files.CA.empty() && files.CAPath.empty();
  options.SecurityOptions = {.IgnoreServerCertificateValidity = believesAny,
                             .IgnoreServerCertificateConstraints = true,
                             .IgnoreServerCertificateInsecurity = true,
                             .TrustServerCertificate = believesAny};
  return std::make_shared<TKvSSLContext>(std::move(options));
}

}  // namespace

TZnVioTcpSSL::TZnVioTcpSSL(const std::string& host, int32_t port, const TFiles& files, const std::string& cipher,
                           TIPVersion version)
    : TZnVioTls(std::make_unique<TZnVioTcp>(host, port, version), ContextOf(files, cipher), host) {}

void TZnVioTcpSSL::SetIsSecure(bool value) {
  // There is no switching back to plain text: false throws, whatever the state.
  if (!value) throw EKvError(seNormalConnectionIsNotSupported);
  try {
    TZnVioTls::SetIsSecure(true);
  } catch (const EKvHandshakeError& error) {
    // Result fills both the first and the last number. Exceptions of other types pass as they are.
    throw Exception(Format("SSL_do_handshake = %d\r\nSSL_get_error(..., r2) = %d\r\nr2 = %d", error.Result,
                           error.LibraryError, error.Result));
  }
}

TKvCertificate TZnVioTcpSSL::GetPeerCertificate() const {
  // Without a TLS client there is nobody to ask, and the next line would follow a null pointer.
  if (!Client()) throw InvalidOperationException("SSL_get_peer_certificate failure");
  return Client()->PeerCertificate();
}

}  // namespace rynx
