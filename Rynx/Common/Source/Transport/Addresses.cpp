#include "Transport/Addresses.h"

#include <netdb.h>
#include <netinet/in.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <future>
#include <memory>
#include <sstream>

#include "Async/Thread.h"
#include "Base/Text.h"
#include "Transport/Vio.h"

namespace rynx {

namespace {

// The bytes of an address and of its port, the more significant one first.
std::pair<std::string_view, in_port_t> PartsOf(const sockaddr_storage& storage) {
  const auto bytesOf = [](const auto& ip) { return std::string_view(reinterpret_cast<const char*>(&ip), sizeof ip); };
  const auto& v4 = reinterpret_cast<const sockaddr_in&>(storage);
  const auto& v6 = reinterpret_cast<const sockaddr_in6&>(storage);
  if (storage.ss_family == AF_INET) return {bytesOf(v4.sin_addr), v4.sin_port};
  if (storage.ss_family == AF_INET6) return {bytesOf(v6.sin6_addr), v6.sin6_port};
  throw SocketException("Unknown socket error");
}

}  // namespace

std::string TSocketAddress::IPBytes() const {
  return std::string(PartsOf(Storage).first);
}

int32_t TSocketAddress::Port() const {
  return ntohs(PartsOf(Storage).second);
}

std::string IPText(std::string_view bytes) {
  if (bytes.size() == 4) return kelvorn::Join(bytes, ".", [](uint8_t byte) { return std::to_string(byte); });
  std::string text;
  for (size_t at = 0; at + 2 <= bytes.size(); at += 2)
    text += kelvorn::Format(at == 0 ? "%.4X" : ":%.4X", kelvorn::LoadBigEndian<uint16_t>(&bytes[at]));
  return text;
}

namespace {

// Where the system usually looks before it asks a name server.
bool IsInHostsFile(const std::string& host) {
  std::ifstream file("/etc/hosts");
  for (std::string line; std::getline(file, line);) {
    if (line.find(host) == line.npos) continue;
    std::istringstream words(line.substr(0, line.find('#')));
    for (std::string word; words >> word;)
      if (word == host) return true;
  }
  return false;
}

// An address, or a name that no name server is asked for.
bool IsKnownHere(const std::string& host) {
  if (kelvorn::EqualsNoCase(host, "localhost")) return true;
  addrinfo hints{};
  hints.ai_flags = AI_NUMERICHOST;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return IsInHostsFile(host);
  freeaddrinfo(found);
  return true;
}

struct TFound {
  int Code;  // 0: there are addresses
  std::vector<TSocketAddress> Addresses;
};

TFound LookUp(const std::string& host, int32_t port, TIPVersion version) {
  addrinfo hints{};
  // The usual case asks the name server one question instead of two. An IPv6 address speaks for itself.
  hints.ai_family = version == ivIPv4 && host.find(':') == host.npos ? AF_INET : AF_UNSPEC;
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = AI_NUMERICSERV;
  addrinfo* found = nullptr;
  const int code = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found);
  if (code != 0) return {code, {}};
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);

  std::vector<TSocketAddress> addresses;
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    TSocketAddress& address = addresses.emplace_back();
    std::memcpy(&address.Storage, entry->ai_addr, entry->ai_addrlen);
    address.Length = entry->ai_addrlen;
  }
  const int preferred = version == ivIPv6 ? AF_INET6 : AF_INET;
  std::stable_partition(addresses.begin(), addresses.end(),
                        [&](const TSocketAddress& address) { return address.Storage.ss_family == preferred; });
  return {code, std::move(addresses)};
}

// Nothing ends a look-up early. So it gets a thread, which is left behind when time is up or nobody wants to know,
// and which shares nothing with the others but this.
struct TLookup {
  std::packaged_task<TFound()> Task;
  kelvorn::TKvThread Thread;
};

TFound LookUpWithin(const std::string& host, int32_t port, TIPVersion version, const TDeadline& deadline,
                    const std::atomic<bool>* aborted) {
  constexpr int kLookAround = 50;
  const auto lookup = std::make_shared<TLookup>();
  lookup->Task = decltype(lookup->Task)([=] { return LookUp(host, port, version); });
  auto found = lookup->Task.get_future();
  lookup->Thread.Start([lookup] { lookup->Task(); });
  while (found.wait_for(std::chrono::milliseconds(Earlier(deadline, TDeadline(kLookAround)).Left())) !=
         std::future_status::ready) {
    if (aborted && *aborted) return {};
    if (deadline.HasPassed())
      throw SocketException(kelvorn::Format("Cannot connect to server on host '%s': Connection timed out", host),
                            ETIMEDOUT);
  }
  return found.get();
}

}  // namespace

std::vector<TSocketAddress> ResolveHost(const std::string& host, int32_t port, TIPVersion version,
                                        const TDeadline& deadline, const std::atomic<bool>* aborted) {
  const bool isQuick = (!deadline.IsLimited() && !aborted) || IsKnownHere(host);
  TFound found = isQuick ? LookUp(host, port, version) : LookUpWithin(host, port, version, deadline, aborted);
  if (found.Code != 0)
    throw SocketException(kelvorn::Format("Unknown host '%s'.\r\nSocket Error Code: %d($%X)", host, found.Code,
                                          static_cast<uint32_t>(found.Code)),
                          found.Code);
  return std::move(found.Addresses);
}

}  // namespace rynx
