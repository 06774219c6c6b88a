#include "Transport/Addresses.h"

#include <netdb.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "Transport/Vio.h"

namespace rynx {

std::vector<TSocketAddress> ResolveHost(const std::string& host, int32_t port, TIPVersion version) {
  addrinfo hints{};
  // The usual case asks the name server one question instead of two.
  hints.ai_family = version == ivIPv4 ? AF_INET : AF_UNSPEC;
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = AI_NUMERICSERV;
  addrinfo* found = nullptr;
  const int code = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found);
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(code == 0 ? found : nullptr, freeaddrinfo);
  if (code != 0)
    throw SocketException(
        kelvorn::Format("Unknown host '%s'.\r\nSocket Error Code: %d($%X)", host, code, static_cast<uint32_t>(code)),
        code);

  std::vector<TSocketAddress> addresses;
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    TSocketAddress& address = addresses.emplace_back();
    std::memcpy(&address.Storage, entry->ai_addr, entry->ai_addrlen);
    address.Length = entry->ai_addrlen;
  }
  const int preferred = version == ivIPv6 ? AF_INET6 : AF_INET;
  std::stable_partition(addresses.begin(), addresses.end(),
                        [&](const TSocketAddress& address) { return address.Storage.ss_family == preferred; });
  return addresses;
}

}  // namespace rynx
