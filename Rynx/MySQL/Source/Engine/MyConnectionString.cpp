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
  static constexpr TKeyword<S> kProtocol = {
      {"Protocol"}, ReadProtocol, [](const S& settings) { return WriteValue(settings.Protocol); }, true};
  // The driver manager keeps the keyword PWD, and no other, out of the files that it stores connection strings in.
  static constexpr TKeyword<S> kKeywords[] = {
      Keyword<&S::Username>("User ID", "UserID", "UID", "User", "User Name", "UserName"),
      PasswordKeyword<&S::Password>("PWD", "Password"),
      Keyword<&S::ConnectionTimeout>("Connection Timeout", "ConnectionTimeout", "Connect Timeout", "ConnectTimeout"),
      Keyword<&S::UseUnicode>("Use Unicode", "UseUnicode"),
      Keyword<&S::Charset>("Character Set", "CharacterSet", "Charset"),
      Keyword<&S::Server>("Data Source", "Host", "Server"),
      Keyword<&S::Database>("Database"),
      Keyword<&S::Port>("Port"),
      Keyword<&S::Compress>("Compress"),
      kProtocol,
      Keyword<&S::IPVersion>("IP Version", "IPVersion"),
      Keyword<&S::Interactive>("Interactive"),

      SecurityKeyword<&S::SSL, &TSSLOptions::Enabled>("Use SSL", "UseSSL"),
      SecurityKeyword<&S::SSL, &TSSLOptions::CA>("SSL CA Cert", "SSL CACert"),
      SecurityKeyword<&S::SSL, &TSSLOptions::Cert>("SSL Cert"),
      SecurityKeyword<&S::SSL, &TSSLOptions::Key>("SSL Key"),
      SecurityKeyword<&S::SSL, &TSSLOptions::IgnoreServerCertificateValidity>("Ignore Server Certificate Validity",
                                                                              "SSLIgnoreServerCertificateValidity"),
      SecurityKeyword<&S::SSL, &TSSLOptions::IgnoreServerCertificateConstraints>(
          "Ignore Server Certificate Constraints", "SSLIgnoreServerCertificateConstraints"),
      SecurityKeyword<&S::SSL, &TSSLOptions::TrustServerCertificate>("Trust Server Certificate",
                                                                     "SSLTrustServerCertificate"),
      SecurityKeyword<&S::SSL, &TSSLOptions::IgnoreServerCertificateInsecurity>(
          "Ignore Server Certificate Insecurity", "SSLIgnoreServerCertificateInsecurity"),

      Keyword<&S::Http, &THttpOptions::Enabled>("Use Http", "UseHttp"),
      Keyword<&S::Http, &THttpOptions::Url>("Http Url"),
      Keyword<&S::Http, &THttpOptions::Username>("Http User Name", "Http Username"),
      PasswordKeyword<&S::Http, &THttpOptions::Password>("Http Password"),
      SecurityKeyword<&S::Http, &THttpOptions::TrustServerCertificate>("Http Trust Server Certificate",
                                                                       "HttpTrustServerCertificate"),

      Keyword<&S::Proxy, &TProxyOptions::Hostname>("Proxy Host Name", "Proxy Hostname"),
      Keyword<&S::Proxy, &TProxyOptions::Port>("Proxy Port"),
      Keyword<&S::Proxy, &TProxyOptions::Username>("Proxy User Name", "Proxy Username"),
      PasswordKeyword<&S::Proxy, &TProxyOptions::Password>("Proxy Password"),

      SecurityKeyword<&S::SSH, &TSSHOptions::Enabled>("Use SSH", "UseSSH"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Hostname>("SSH Host name", "SSH Hostname"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Port>("SSH Port"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Username>("SSH User Name", "SSH Username"),
      PasswordKeyword<&S::SSH, &TSSHOptions::Password>("SSH Password"),
      SecurityKeyword<&S::SSH, &TSSHOptions::ClientKey>("SSH Client Key", "SSH ClientKey"),
      PasswordKeyword<&S::SSH, &TSSHOptions::ClientKeyPassword>("SSH Client Key Password", "SSH ClientKeyPassword"),
      SecurityKeyword<&S::SSH, &TSSHOptions::ServerKey>("SSH Server Key", "SSH ServerKey"),
      SecurityKeyword<&S::SSH, &TSSHOptions::Path>("SSH Storage Path", "SSH StoragePath", "SSHStoragePath"),

      Keyword<&S::MappingTimeStampAsVarChar>("Mapping TimeStamp as VarChar", "MappingTimeStampAsVarChar"),
  };
  return kKeywords;
}

}  // namespace rynx
