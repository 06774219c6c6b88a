// The way to the server that the options of a connection ask for.
#pragma once

#include <memory>
#include <string>

#include "Protocol/MySqlApi.h"
#include "Transport/Vio.h"

namespace rynx {

struct TTransport {
  std::unique_ptr<TZnVio> Vio;
  std::string HostInfo;  // "db1 via SSL"
};

// Connected, but TLS does not run yet. The transport keeps the deadline. A server that cannot be reached is error
// 2003, whatever layers lie above the link; their own errors pass as they are.
TTransport OpenTransport(const TMySqlOptions& options, const TDeadline& deadline);

// Whether that way is the server's Unix-domain socket.
bool UsesLocalSocket(const TMySqlOptions& options);

// Switches to TLS, or throws with advice where a keyword would help.
void StartTls(TZnVio& vio);

}  // namespace rynx
