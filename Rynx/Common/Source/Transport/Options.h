// How a connection reaches its server, as its settings say.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <tuple>

#include "Secure/SSLSecurityOptions.h"
#include "Transport/Deadline.h"

namespace rynx {

struct TSocketAddress;

// The address family to use. ivIPv6 prefers IPv6 and ivIPBoth IPv4; both take the other family where a host has no
// address of the first.
enum class TIPVersion : uint8_t { ivIPv4, ivIPv6, ivIPBoth };
using enum TIPVersion;

// svNoSocks: an HTTP proxy.
enum class TZnSocksVersion : uint8_t { svNoSocks, svSocks4, svSocks5 };
using enum TZnSocksVersion;

struct TProxyOptions {
  std::string Hostname;  // empty: no proxy
  int32_t Port = 0;
  std::string Username;
  std::string Password;
  TZnSocksVersion SocksVersion = svNoSocks;
  bool ResolveDNS = true;  // false leaves the server's name to a SOCKS5 proxy
  bool DenyHttp = false;   // connect directly where the proxy is an HTTP one

  // Here and below: whether a connection that was made with the one will do for the other.
  bool Equals(const TProxyOptions& other) const {
    const auto key = [](auto& o) {
      return std::tie(o.Hostname, o.Port, o.Username, o.Password, o.SocksVersion, o.DenyHttp);
    };
    return key(*this) == key(other);
  }
};

struct THttpOptions {
  bool Enabled = false;
  std::string Url;  // of the tunnel script
  std::string Username;
  std::string Password;
  bool TrustServerCertificate = false;

  bool Equals(const THttpOptions& other) const {
    const auto key = [](auto& o) { return std::tie(o.Url, o.Username, o.Password, o.TrustServerCertificate); };
    return key(*this) == key(other);
  }
};

struct TSSLOptions : kelvorn::TKvSSLSecurityOptions {
  bool Enabled = false;
  std::string CA;  // files
  std::string Cert;
  std::string Key;
  std::string Cipher;
  std::string WalletPath;
  std::string WalletReg;
  std::string ServerCertDN;
  std::string IdentityDNSName;

  bool operator==(const TSSLOptions&) const = default;
  bool Equals(const TSSLOptions& other) const { return *this == other; }
};

struct TSSHOptions {
  bool Enabled = false;
  std::string Hostname;
  int32_t Port = 0;
  std::string Username;
  std::string Password;
  std::string ClientKey;
  std::string ClientKeyPassword;
  std::string ServerKey;
  std::string Path;  // folder of the stored keys
  // Where copies of the options share one, their first connection leaves the server's key in it, and the later ones
  // believe no other, whatever the files say by then.
  std::shared_ptr<std::string> AcceptedKey{};
  // Where there is one, a connection that has had to believe any key leaves a warning in it.
  std::shared_ptr<std::string> Warning{};
};

// The whole way to a server.
struct TZnRoute {
  std::string Server;
  int32_t Port = 0;
  bool IsLocal = false;  // by its Unix-domain socket
  TIPVersion IPVersion = ivIPv4;
  THttpOptions Http{};
  TProxyOptions Proxy{};
  TSSLOptions SSL{};
  TSSHOptions SSH{};
  // As with the SSH server's key: copies that share it all go to the host that the first connection has reached.
  std::shared_ptr<TSocketAddress> ReachedAddress{};
  TDeadline Deadline{};  // of reading the key files
};

}  // namespace rynx
