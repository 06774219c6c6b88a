// The addresses of sockets, and those that the name of a host stands for.
#pragma once

#include <sys/socket.h>

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "Transport/Deadline.h"
#include "Transport/Options.h"

namespace rynx {

struct TSocketAddress {
  sockaddr_storage Storage;
  socklen_t Length;

  const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&Storage); }
  sockaddr* Get() { return reinterpret_cast<sockaddr*>(&Storage); }

  // Of an IP address; for another kind they throw SocketException.
  std::string IPBytes() const;  // as it travels: 4 or 16
  int32_t Port() const;
};

// 4 bytes in dotted decimal; 16 as eight groups of four hexadecimal digits, none left out.
std::string IPText(std::string_view bytes);

// In the order in which to try them. Throws SocketException, also when the deadline has passed before a name server
// has answered. There is at least one, unless the look-up was aborted.
std::vector<TSocketAddress> ResolveHost(const std::string& host, int32_t port, TIPVersion version,
                                        const TDeadline& deadline = {}, const std::atomic<bool>* aborted = nullptr);

}  // namespace rynx
