/*
 * Builds the chain of transports for a route, from the bottom up. CreateBelow gives a handler the
 * handle of its internal handler or, without one, the link that CreateLink picks. Nothing connects
 * until Connect is called on the finished handle.
 */
#include "Transport/IOHandler.h"

#include "Transport/VioPipe.h"
#include "Transport/VioTcp.h"

namespace rynx {

std::unique_ptr<TZnVio> CreateLink(const TZnRoute& route) {
  std::unique_ptr<TZnVioSocket> link;
  if (route.IsLocal)
    link = std::make_unique<TMySqlVioPipe>(route.Server);
  else if (route.Http.Enabled)
    throw kelvorn::InvalidOperationException("The HTTP tunnel needs its handler");
  else
    link = std::make_unique<TZnVioTcp>(route.Server, route.Port, route.IPVersion, route.Proxy);
  link->ShareAddress(route.ReachedAddress);
  return link;
}

std::unique_ptr<TZnVio> TZnIOHandler::Connect(const TZnRoute& route) {
  auto handle = CreateHandle(route);
  handle->Connect();
  return handle;
}

std::unique_ptr<TZnVio> TZnIOHandler::CreateBelow(const TZnRoute& route) {
  return internalIOHandler_ ? internalIOHandler_->CreateHandle(route) : CreateLink(route);
}

void TZnVioHandler::SetIsSecure(bool value) {
  if (!Connected()) return;
  // Only the change from plain to secure needs this, and it has to come before the layer below
  // switches.
  if (value && !IsSecure()) RefuseReadAhead();
  Below().SetIsSecure(value);
}

void TZnVioHandler::Renegotiate() {
  if (Connected()) Below().Renegotiate();
}

}  // namespace rynx
