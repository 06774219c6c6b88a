// Asking a proxy for the way to the real server, and being asked as one. All these throw SocketException.
#pragma once

#include "Transport/Options.h"
#include "Transport/Vio.h"

namespace rynx {

// `vio` is connected to the proxy; afterwards it speaks with host:port.
void AskProxy(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port, TIPVersion version,
              const std::string& userAgent);

// Where a SOCKS client wants to go.
struct TSocksRequest {
  std::string Host;
  int32_t Port;
};

// Asks for no login. `socksVersion` becomes the client's as soon as that is known.
TSocksRequest ReadSocksRequest(TZnVio& vio, TZnSocksVersion& socksVersion);
// Grants the request, in the version that `proxy` names.
void WriteSocksResponse(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port,
                        TIPVersion version);

}  // namespace rynx
