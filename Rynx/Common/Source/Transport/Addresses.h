// From the name of a host to the addresses to try.
#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <vector>

#include "Transport/Options.h"

namespace rynx {

struct TSocketAddress {
  sockaddr_storage Storage;
  socklen_t Length;

  const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&Storage); }
};

// In the order in which to try them, at least one. Throws SocketException.
std::vector<TSocketAddress> ResolveHost(const std::string& host, int32_t port, TIPVersion version);

}  // namespace rynx
