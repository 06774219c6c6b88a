// TCP to a server, directly or through a proxy.
#pragma once

#include "Transport/VioSocket.h"

namespace rynx {

class TZnVioTcp : public TZnVioSocket {
 public:
  // An empty host is this machine.
  TZnVioTcp(std::string host, int32_t port, TIPVersion version = ivIPv4, TProxyOptions proxy = {});

  void Connect() override;

 private:
  void ConnectTo(const std::string& host, int32_t port);

  std::string host_;
  int32_t port_;
  TIPVersion version_;
  TProxyOptions proxy_;
};

}  // namespace rynx
