// A TLS server that shows any of a family of certificates, and what a client makes of it.
#pragma once

#include <openssl/ssl.h>

#include "Base/Files.h"
#include "Kelvorn/Identity.h"
#include "Support/ScriptedServer.h"
#include "Support/TcpPair.h"
#include "Transport/SSLIOHandler.h"

using namespace kelvorn;
using namespace rynx;

// Certificates as files NAME.pem, each with those of its issuers behind it.
class TPki : public TFolder {
 public:
  TPki() {
    for (const char* key : {"key", "ca.key"}) OpenSSL("genrsa -out " + *this / key + " 2048");
    const std::string leaf = "-addext basicConstraints=CA:false -addext subjectAltName=DNS:db.test,IP:127.0.0.1 ";
    Issue("ca", "", "");
    Issue("system", "", "");
    setenv("SSL_CERT_FILE", (*this / "system.pem").c_str(), true);
    Issue("good", "ca", leaf);
    Issue("client", "ca", leaf);
    Issue("public", "system", leaf);
    Issue("own", "", leaf);
    Issue("middle", "ca", "");
    Issue("below", "middle", leaf);
    Issue("forged", "good", leaf);
    Issue("expired", "ca", leaf, "-days 0");
    Issue("weak", "system", leaf, "-sha1");
    Issue("mail", "ca", leaf + "-addext extendedKeyUsage=emailProtection");
    Issue("strange", "ca", leaf + "-addext 1.2.3.4=critical,DER:0500");
  }

 private:
  // "ca" has a key of its own; the others share one, which saves making a dozen.
  void Issue(const std::string& name, const std::string& issuer, const std::string& extensions,
             const std::string& options = {}) const {
    const auto keyOf = [this](const std::string& owner) { return *this / (owner == "ca" ? "ca.key" : "key"); };
    const std::string key = keyOf(name);
    const TBytes request = OpenSSL("req -new -subj /ST=Texas/O=Example/CN=" + name + " -key " + key + " " +
                                   (extensions.empty() ? "-addext basicConstraints=CA:true" : extensions));
    const std::string signer =
        issuer.empty() ? "-key " + key : "-CA " + *this / (issuer + ".pem") + " -CAkey " + keyOf(issuer);
    TBytes pem = OpenSSL("x509 -req -copy_extensions copy " + signer + " " + options, request);
    if (!issuer.empty()) std::ranges::copy(ReadFile(*this / (issuer + ".pem")), std::back_inserter(pem));
    Write(name + ".pem", pem);
  }
};

inline const TPki& Pki() {
  static const TPki pki;
  return pki;
}

inline std::string Pem(const std::string& name) {
  return name.empty() ? "" : Pki() / (name + ".pem");
}

using TPrepare = std::function<void(SSL*)>;
using TScript = TScriptedServer::TScript;

// Asks for the client's certificate, and takes any.
inline void Curious(SSL* tls) {
  SSL_set_verify(tls, SSL_VERIFY_PEER, [](int, X509_STORE_CTX*) { return 1; });
}

inline void SayWhoCame(TScriptedClient& client) {
  char name[32] = "nobody";
  if (X509* const certificate = SSL_get0_peer_certificate(client.Tls()))
    X509_NAME_get_text_by_NID(X509_get_subject_name(certificate), NID_commonName, name, sizeof name);
  client.SendBytes(name);
}

// Shows that certificate, and goes on if the client does.
inline TScript Serving(const std::string& name, TScript then = {}, TPrepare prepare = {}) {
  return [=, certificate = Pem(name)](TScriptedClient& client) {
    if (!client.StartTls(certificate, Pki() / "key", prepare)) return;
    then ? then(client) : client.SendBytes("hello");
  };
}

inline TZnRoute RouteTo(const TScriptedServer& server, TSSLOptions ssl = {}) {
  return {.Server = "127.0.0.1", .Port = server.Port(), .SSL = std::move(ssl)};
}

inline TSSLOptions Believing(const std::string& authority) {
  TSSLOptions ssl;
  ssl.CA = Pem(authority);
  return ssl;
}

// All that the server says, or why it is not listened to.
inline std::string Outcome(const TScript& script, const TSSLOptions& ssl,
                           TODBCSSLIOHandler&& handler = TODBCSSLIOHandler()) {
  const TScriptedServer server({script});
  try {
    TZnVioHandler vio(handler, RouteTo(server, ssl));
    vio.Connect();
    vio.SetIsSecure(true);
    return Take(vio, 100);
  } catch (const Exception& error) {
    return error.Message();
  }
}
