#include "Protocol/MySqlTransport.h"

#include "Http/VioHttp.h"
#include "Transport/SSHIOHandler.h"
#include "Transport/SSLIOHandler.h"

namespace rynx {
namespace {

using kelvorn::EKvError;

constexpr const char* kWhomToBelieve =
    "Name the certificate of the server's authority with \"SSL CA Cert\", or accept any server with "
    "\"Trust Server Certificate=True\".";

constexpr struct {
  kelvorn::TKvErrorCode Error;
  const char* Advice;
} kAdvice[] = {
    {kelvorn::seCertNotTrusted, kWhomToBelieve},
    {kelvorn::seCertSignatureNotValid, kWhomToBelieve},
    {kelvorn::seCertCANotValid, kWhomToBelieve},
    {kelvorn::seInvalidSubjectName,
     "Connect by a name that the certificate has, or give \"SSL CA Cert\" and "
     "\"Ignore Server Certificate Constraints=True\"."},
    {kelvorn::seCertKeyUsageNotValid, "\"Ignore Server Certificate Constraints=True\" accepts it."},
    {kelvorn::seCertNotValidityPeriod, "\"Ignore Server Certificate Validity=True\" accepts it."},
    {kelvorn::seInsecureSignature, "\"Ignore Server Certificate Insecurity=True\" accepts it."},
};

// The web server of a tunnel has a certificate of its own, and a keyword of its own.
const char* TunnelAdvice(const SocketException& failure) {
  try {
    std::rethrow_if_nested(failure);
  } catch (const EKvError& cause) {
    for (const auto& known : kAdvice)
      if (known.Error == cause.ErrorCode() && known.Error != kelvorn::seInsecureSignature)
        return ". \"Http Trust Server Certificate=True\" accepts any web server.";
  } catch (const std::exception&) {
  }
  return "";
}

TZnRoute RouteOf(const TMySqlOptions& options, const TDeadline& deadline) {
  constexpr int32_t kUsualPort = 3306;
  return {.Server = options.Host.empty() ? "localhost" : options.Host,
          .Port = options.Port == 0 ? kUsualPort : options.Port,
          .IsLocal = UsesLocalSocket(options),
          .IPVersion = options.IPVersion,
          .Http = options.Http,
          .Proxy = options.Proxy,
          .SSL = options.SSL,
          .SSH = options.SSH,
          .ReachedAddress = options.ReachedAddress,
          .Deadline = deadline};
}

// Null where the bytes travel as they are.
std::unique_ptr<TZnIOHandler> HandlerFor(const TZnRoute& route) {
  std::unique_ptr<TZnIOHandler> handler;
  if (route.Http.Enabled && !route.IsLocal) handler = std::make_unique<THttpTunnelIOHandler>();
  if (route.SSH.Enabled) handler = std::make_unique<TODBCSSHIOHandler>(std::move(handler));
  if (route.SSL.Enabled) handler = std::make_unique<TODBCSSLIOHandler>(std::move(handler));
  return handler;
}

const char* NameOf(const TZnRoute& route) {
  if (route.SSL.Enabled) return "SSL";
  if (route.SSH.Enabled) return "SSH";
  if (route.IsLocal) return "pipes";
  return route.Http.Enabled ? "HTTP" : "TCP/IP";
}

}  // namespace

bool UsesLocalSocket(const TMySqlOptions& options) {
  if (options.SSH.Enabled) return false;
  return options.Host.starts_with('/') || (options.Protocol == MYSQL_PROTOCOL_PIPE && !options.SSL.Enabled);
}

TTransport OpenTransport(const TMySqlOptions& options, const TDeadline& deadline) {
  if (options.Protocol == MYSQL_PROTOCOL_SSL && !options.SSL.Enabled)
    throw EMySqlException(2046, "Can't create SSL connection");
  const TZnRoute route = RouteOf(options, deadline);
  const auto handler = HandlerFor(route);
  const bool isOffered = options.Protocol != MYSQL_PROTOCOL_MEMORY && options.Protocol != MYSQL_PROTOCOL_SOCKET;
  if (!isOffered && !handler && !route.IsLocal) throw EMySqlException(2046);

  std::unique_ptr<TZnVio> vio = handler ? std::make_unique<TZnVioHandler>(*handler, route) : CreateLink(route);
  vio->SetTimeout(options.ConnectTimeout);
  vio->SetSendTimeout(options.ConnectTimeout);
  vio->SetDeadline(deadline);
  try {
    vio->Connect();
  } catch (const SocketException& error) {
    throw EMySqlException(2003, error.Message() + TunnelAdvice(error), {route.Server, error.ErrorCode()});
  }
  return {std::move(vio), route.Server + " via " + NameOf(route)};
}

void StartTls(TZnVio& vio) {
  try {
    vio.SetIsSecure(true);
  } catch (const SocketException& error) {
    const EMySqlException lost(2013, error.Message());
    throw error.ErrorCode() == ETIMEDOUT ? EMySqlException::Timeout(lost.ErrorCode(), lost.Message()) : lost;
  } catch (const EKvError& error) {
    for (const auto& known : kAdvice)
      if (known.Error == error.ErrorCode()) throw EKvError(known.Error, error.Message() + ". " + known.Advice);
    throw;
  }
  if (!vio.IsSecure()) throw EKvError(kelvorn::seConnectionNotSecure);
}

}  // namespace rynx
