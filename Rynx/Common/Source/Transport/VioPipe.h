// The server on this machine without a network: its Unix-domain socket.
#pragma once

#include "Transport/VioSocket.h"

namespace rynx {

class TMySqlVioPipe : public TZnVioSocket {
 public:
  // A server that begins with "/" is the path of its socket. An empty one, ".", or another name for this machine
  // means the socket that MYSQL_UNIX_PORT names, or else the first usual one that exists.
  explicit TMySqlVioPipe(std::string server) : server_(std::move(server)) {}
  ~TMySqlVioPipe() override { Close(); }

  void Connect() override;

 private:
  std::string server_;
};

}  // namespace rynx
