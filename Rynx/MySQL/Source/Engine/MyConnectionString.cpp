#include "Engine/MyConnectionString.h"

namespace rynx {
namespace {

constexpr std::string_view kProtocols[] = {"mpDefault", "mpTCP",  "mpPipe",   "mpMemory",
                                           "mpSSL",     "mpHttp", "mpSSLHttp"};
constexpr std::string_view kIPVersions[] = {"ivIPv4", "ivIPv6", "ivIPBoth"};

}  // namespace

constexpr TValueNames NamesOf(TMyProtocol) {
  return {kProtocols};
}
constexpr TValueNames NamesOf(TIPVersion) {
  return {kIPVersions};
}

namespace {

// An unknown name stands for the default, but not one that wishes for encryption: that would be lost without a word.
void ReadProtocol(std::string_view text, TMySQLSettings& settings) {
  TMyProtocol protocol;
  ReadValue(text, protocol);
  const std::string lower = kelvorn::ToLower(text);
  for (const char* wish : {"ssl", "tls", "https"})
    if (protocol == mpDefault && lower.find(wish) != lower.npos)
      throw kelvorn::Exception("Wrong or unknown protocol");
  settings.Protocol = protocol;
}

}  // namespace

std::span<const TKeyword<TMySQLSettings>> MySQLKeywords() {
  using S = TMySQLSettings;
  // The driver manager keeps the keyword PWD, and no other, out of the files that it stores connection strings in.
  static constexpr TKeyword<S> kKeywords[] = {
      Keyword<&S::Username>(propUsername, "User ID", "UserID", "UID", "User", "User Name", "UserName"),
      PasswordKeyword<&S::Password>(propPassword, "PWD", "Password"),
      Keyword<&S::ConnectionTimeout>(propConnectionTimeout, "Connection Timeout", "ConnectionTimeout",
                                     "Connect Timeout", "ConnectTimeout"),
      Keyword<&S::UseUnicode>(propUseUnicode, "Use Unicode", "UseUnicode"),
      Keyword<&S::Charset>(propCharset, "Character Set", "CharacterSet", "Charset"),
      Keyword<&S::Server>(propServer, "Data Source", "Host", "Server"),
      Keyword<&S::Database>(propDatabase, "Database"),
      Keyword<&S::Port>(propPort, "Port"),
      Keyword<&S::Compress>(propCompress, "Compress"),
      ReadBy(ReadProtocol, SecurityKeyword<&S::Protocol>(propProtocol, "Protocol")),
      Keyword<&S::IPVersion>(propIPVersion, "IP Version", "IPVersion"),
      Keyword<&S::Interactive>(propInteractive, "Interactive"),

      SecurityKeyword<&S::SSL, &TSSLOptions::Enabled>(propUseSSL, "Use SSL", "UseSSL"),
      SecurityKeyword<&S::SSL, &TSSLOptions::CA>(propSSLCA, "SSL CA Cert", "SSL CACert"),
      SecurityKeyword<&S::SSL, &TSSLOptions::Cert>(propSSLCert, "SSL Cert"),
      SecurityKeyword<&S::SSL, &TSSLOptions::Key>(propSSLKey, "SSL Key"),
      SecurityKeyword<&S::SSL, &TSSLOptions::IgnoreServerCertificateValidity>(propSSLIgnoreServerCertificateValidity,
                                                                              "Ignore Server Certificate Validity",
                                                                              "SSLIgnoreServerCertificateValidity"),
      SecurityKeyword<&S::SSL, &TSSLOptions::IgnoreServerCertificateConstraints>(
          propSSLIgnoreServerCertificateConstraints, "Ignore Server Certificate Constraints",
          "SSLIgnoreServerCertificateConstraints"),
      SecurityKeyword<&S::SSL, &TSSLOptions::TrustServerCertificate>(
          propSSLTrustServerCertificate, "Trust Server Certificate", "SSLTrustServerCertificate"),
      SecurityKeyword<&S::SSL, &TSSLOptions::IgnoreServerCertificateInsecurity>(
          propSSLIgnoreServerCertificateInsecurity, "Ignore Server Certificate Insecurity",
          "SSLIgnoreServerCertificateInsecurity"),

      SecurityKeyword<&S::Http, &THttpOptions::Enabled>(propUseHttp, "Use Http", "UseHttp"),
      Keyword<&S::Http, &THttpOptions::Url>(propHttpUrl, "Http Url"),
      Keyword<&S::Http, &THttpOptions::Username>(propHttpUsername, "Http User Name", "Http Username"),
      PasswordKeyword<&S::Http, &THttpOptions::Password>(propHttpPassword, "Http Password"),
      SecurityKeyword<&S::Http, &THttpOptions::TrustServerCertificate>(
          propHttpTrustServerCertificate, "Http Trust Server Certificate", "HttpTrustServerCertificate"),

      Keyword<&S::Proxy, &TProxyOptions::Hostname>(propProxyHostname, "Proxy Host Name", "Proxy Hostname"),
      Keyword<&S::Proxy, &TProxyOptions::Port>(propProxyPort, "Proxy Port"),
      Keyword<&S::Proxy, &TProxyOptions::Username>(propProxyUsername, "Proxy User Name", "Proxy Username"),
      PasswordKeyword<&S::Proxy, &TProxyOptions::Password>(propProxyPassword, "Proxy Password"),

      SecurityKeyword<&S::SSH, &TSSHOptions::Enabled>(propUseSSH, "Use SSH", "UseSSH"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Hostname>(propSSHHostname, "SSH Host name", "SSH Hostname"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Port>(propSSHPort, "SSH Port"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Username>(propSSHUsername, "SSH User Name", "SSH Username"),
      PasswordKeyword<&S::SSH, &TSSHOptions::Password>(propSSHPassword, "SSH Password"),
      SecurityKeyword<&S::SSH, &TSSHOptions::ClientKey>(propSSHClientKey, "SSH Client Key", "SSH ClientKey"),
      PasswordKeyword<&S::SSH, &TSSHOptions::ClientKeyPassword>(propSSHClientKeyPassword, "SSH Client Key Password",
                                                                "SSH ClientKeyPassword"),
      SecurityKeyword<&S::SSH, &TSSHOptions::ServerKey>(propSSHServerKey, "SSH Server Key", "SSH ServerKey"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Path>(propSSHStoragePath, "SSH Storage Path", "SSH StoragePath",
                                                   "SSHStoragePath"),

      Keyword<&S::MappingTimeStampAsVarChar>(propMappingTimeStampAsVarChar, "Mapping TimeStamp as VarChar",
                                             "MappingTimeStampAsVarChar"),
  };
  return kKeywords;
}

}  // namespace rynx
