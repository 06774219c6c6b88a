// What a connection to a MySQL server is opened with.
#pragma once

#include "SQL/ConnectionString.h"
#include "Transport/Options.h"

namespace rynx {

// mpPipe is the server's Unix-domain socket.
enum class TMyProtocol : uint8_t { mpDefault, mpTCP, mpPipe, mpMemory, mpSSL, mpHttp, mpSSLHttp };
using enum TMyProtocol;

// The values here are the defaults of the keywords.
struct TMySQLSettings {
  std::string Username;
  std::string Password;
  int32_t ConnectionTimeout = 15;  // seconds
  bool UseUnicode = false;
  std::string Charset;
  std::string Server;  // a host, or the path of a socket
  std::string Database;
  int32_t Port = 3306;
  bool Compress = false;
  TMyProtocol Protocol = mpDefault;
  TIPVersion IPVersion = ivIPv4;
  bool Interactive = false;
  TSSLOptions SSL;
  THttpOptions Http;
  TProxyOptions Proxy;
  TSSHOptions SSH;
  bool MappingTimeStampAsVarChar = false;

  // The back end, which no keyword reaches: the embedded server, else our own protocol, else the client library.
  bool Embedded = false;
  bool Direct = true;
  std::vector<std::string> EmbParams;  // see SetEmbParams

  TMySQLSettings() {
    SSL.IgnoreServerCertificateValidity = true;
    SSL.IgnoreServerCertificateConstraints = true;
    SSH.Port = 22;
  }
};

std::span<const TKeyword<TMySQLSettings>> MySQLKeywords();

}  // namespace rynx
