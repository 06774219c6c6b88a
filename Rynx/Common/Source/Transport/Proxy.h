// Asking a proxy for the way to the real server.
#pragma once

#include "Transport/Options.h"
#include "Transport/Vio.h"

namespace rynx {

// `vio` is connected to the proxy; afterwards it speaks with host:port. Throws SocketException.
void AskProxy(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port, TIPVersion version);

}  // namespace rynx
