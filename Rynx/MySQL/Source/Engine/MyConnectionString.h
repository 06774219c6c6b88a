// What a connection to a MySQL server is opened with.
#pragma once

#include "SQL/ConnectionString.h"
#include "Transport/Options.h"

namespace rynx {

// mpPipe is the server's Unix-domain socket.
enum class TMyProtocol : uint8_t { mpDefault, mpTCP, mpPipe, mpMemory, mpSSL, mpHttp, mpSSLHttp };
using enum TMyProtocol;

enum class TSortType : uint8_t;
enum class TTimeKind : uint8_t { tkLocal, tkUTC };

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

  // These have no keyword.
  bool CheckBackslashes = false;  // sql_mode is read after the login
  bool BooleanAsBit = false;      // see TMyLiterals
  // For those who read and write values.
  bool OptimizedBigInt = false;
  bool NullForZeroDelphiDate = false;
  bool ConvertEOL = false;
  TSortType DefaultSortType{};
  // These are only kept: nothing of MySQL's depends on them.
  bool CheckPrecision = false;
  bool EnableBCD = false;
  bool EnableFMTBCD = false;
  bool UuidWithBraces = true;
  bool DisconnectedMode = false;
  TTimeKind TimeKind = TTimeKind::tkLocal;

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
// False when the code is not that of a member.
bool TrySetSetting(TMySQLSettings& settings, TPropertyCode code, const Variant& value);

}  // namespace rynx
