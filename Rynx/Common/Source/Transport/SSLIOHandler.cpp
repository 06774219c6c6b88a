#include "Transport/SSLIOHandler.h"

#include <algorithm>

#include "Base/Text.h"
#include "Certificates/Certificate.h"
#include "Transport/SsoStorage.h"

namespace rynx {
namespace {

using namespace kelvorn;

constexpr const char* kCipherSuites =
    "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-RSA-AES128-GCM-SHA256:ECDHE-RSA-AES256-SHA:ECDHE-RSA-AES128-SHA:"
    "ECDHE-RSA-AES256-SHA384:ECDHE-RSA-AES128-SHA256:"
    "DHE-RSA-AES256-GCM-SHA384:DHE-RSA-AES128-GCM-SHA256:DHE-RSA-AES256-SHA:DHE-RSA-AES128-SHA:"
    "DHE-RSA-AES256-SHA256:DHE-RSA-AES128-SHA256:"
    "AES256-GCM-SHA384:AES128-GCM-SHA256:AES256-SHA:AES128-SHA:AES256-SHA256:AES128-SHA256";

// A wallet goes before the handler's storage, whose names mean nothing in it.
void ChooseStorage(const TSSLOptions& ssl, TKvSSLClientOptions& options) {
  if (!ssl.WalletPath.empty()) {
    const auto wallet = std::make_shared<TODBCSsoFileStorage>();
    wallet->SetFullWalletPath(ssl.WalletPath);
    options.Storage = wallet;
  } else if (!ssl.WalletReg.empty()) {
    const auto wallet = std::make_shared<TODBCSsoRegStorage>();
    wallet->SetFullWalletRegPath(ssl.WalletReg);
    options.Storage = wallet;
  } else if (options.Storage) {
    return;
  } else {
    options.Storage = std::make_shared<TKvMemoryStorage>();
  }
  options.CACertName = options.CertName = {};
}

// "CN=db, O=Example, ST=Texas": the parts of the subject in any order, each letter for letter.
bool HasSubject(const TKvCertificate& certificate, std::string_view name) {
  std::vector<std::string> actual, wanted;
  for (const auto& level : certificate.SubjectName()) actual.emplace_back(Trim(level.ToString()));
  for (size_t start = 0, end; start <= name.size(); start = end + 1) {
    end = std::min(name.find(',', start), name.size());
    std::string& part = wanted.emplace_back(Trim(name.substr(start, end - start)));
    if (part.starts_with("ST=")) part.erase(1, 1);
  }
  return std::ranges::is_permutation(actual, wanted);
}

TKvSSLClientOptions ClientOptions(TKvSSLClientOptions options, const TSSLOptions& ssl) {
  ChooseStorage(ssl, options);
  options.ImportFiles(ssl.CA, ssl.Cert, ssl.Key);
  options.SecurityOptions = ssl;
  if (!options.CACertName.empty()) options.SecurityOptions.IgnoreServerCertificateInsecurity = true;
  if (!ssl.ServerCertDN.empty())
    options.OnServerCertificateValidation = [name = ssl.ServerCertDN, next = options.OnServerCertificateValidation](
                                                const TKvCertificate& certificate, auto chain, auto& errors) {
      if (!HasSubject(certificate, name)) errors.set(csInvalidSubjectName);
      if (next) next(certificate, chain, errors);
    };
  return options;
}

}  // namespace

TODBCSSLIOHandler::TODBCSSLIOHandler(std::unique_ptr<TZnIOHandler> internalIOHandler)
    : TZnIOHandler(std::move(internalIOHandler)) {
  Options.CipherSuites = kCipherSuites;
  Options.Protocols = {spTls1, spTls13};
  Options.DisableInsertEmptyFragment = true;
}

std::unique_ptr<TZnVio> TODBCSSLIOHandler::CreateHandle(const TZnRoute& route) {
  return CreateHandleOver(CreateBelow(route), route);
}

std::unique_ptr<TZnVioTls> TODBCSSLIOHandler::CreateHandleOver(std::unique_ptr<TZnVio> link, const TZnRoute& route) {
  std::string hostName = route.SSL.IdentityDNSName;
  if (hostName.empty()) hostName = route.IsLocal || route.Server.empty() ? "localhost" : route.Server;
  return std::make_unique<TZnVioTls>(std::move(link), ContextFor(route.SSL), std::move(hostName));
}

std::shared_ptr<const TKvSSLContext> TODBCSSLIOHandler::ContextFor(const TSSLOptions& ssl) {
  const std::lock_guard guard(lock_);
  if (!context_ || !contextOptions_.Equals(ssl)) {
    context_ = std::make_shared<TKvSSLContext>(ClientOptions(Options, ssl));
    contextOptions_ = ssl;
  }
  return context_;
}

}  // namespace rynx
