// The ways to a server that have a protocol of their own: a chain of handlers makes the chain of transports.
#pragma once

#include <memory>
#include <string_view>

#include "Transport/Options.h"
#include "Transport/VioLayer.h"

namespace rynx {

// The transport at the bottom of a chain, not connected yet: the local socket or TCP. It never goes round a tunnel
// that the route asks for, but throws.
std::unique_ptr<TZnVio> CreateLink(const TZnRoute& route);

class TZnIOHandler {
 public:
  // Its protocol runs inside the connections of the internal handler, where there is one.
  explicit TZnIOHandler(std::unique_ptr<TZnIOHandler> internalIOHandler = nullptr)
      : internalIOHandler_(std::move(internalIOHandler)) {}
  virtual ~TZnIOHandler() = default;

  virtual std::string_view HandlerType() const { return {}; }

  // The handle of a new connection, not connected yet, so that it can be given its time-outs and be aborted while it
  // connects. It does not need the handler any more.
  virtual std::unique_ptr<TZnVio> CreateHandle(const TZnRoute& route) = 0;
  // The same, connected.
  std::unique_ptr<TZnVio> Connect(const TZnRoute& route);

 protected:
  // What a handle runs over.
  std::unique_ptr<TZnVio> CreateBelow(const TZnRoute& route);

 private:
  const std::unique_ptr<TZnIOHandler> internalIOHandler_;
};

// A handler's connection as a transport that answers for it also while it is closed.
class TZnVioHandler final : public TZnVioLayer {
 public:
  TZnVioHandler(TZnIOHandler& handler, const TZnRoute& route)
      : TZnVioLayer(handler.CreateHandle(route)), host_(route.Server), port_(route.Port) {}

  const std::string& Host() const { return host_; }
  int32_t Port() const { return port_; }
  TZnVio& Handle() { return Below(); }

  bool IsSecure() const override { return Below().IsSecure(); }
  void SetIsSecure(bool value) override;
  void Renegotiate() override;

 private:
  bool CanReceiveAsync() const override { return false; }
  bool WaitForInput(int milliseconds) override { return Connected() && TZnVioLayer::WaitForInput(milliseconds); }

  std::string host_;
  int32_t port_;
};

}  // namespace rynx
