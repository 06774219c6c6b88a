#include "Transport/Proxy.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include "Transport/Addresses.h"

namespace rynx {

using kelvorn::Format;

namespace {

constexpr const char* kDenied = "Socks access denided";  // spelled as it always was: applications may look for it
constexpr size_t kLargestHead = 1020;

void Send(TZnVio& vio, const std::string& request) {
  if (vio.Write(kelvorn::AsBytes(request)) < request.size())
    throw SocketException(vio.LastError(), vio.LastErrorCode());
}

// Exactly so many bytes: what follows them belongs to the server.
std::string Receive(TZnVio& vio, size_t count) {
  std::string answer(count, '\0');
  if (vio.Read(answer.data(), count) < count)
    throw SocketException(vio.LastError().empty() ? "The proxy closed the connection" : vio.LastError(),
                          vio.LastErrorCode());
  return answer;
}

std::string PortBytes(int32_t port) {
  return {static_cast<char>(port >> 8), static_cast<char>(port)};
}

std::string WithLength(const std::string& text) {
  if (text.size() > 255) throw SocketException("Too long for a Socks proxy: " + text.substr(0, 20) + "...");
  return static_cast<char>(text.size()) + text;
}

// The first address of the host, as it travels: 4 or 16 bytes.
std::string AddressBytes(const std::string& host, TIPVersion version) {
  const TSocketAddress address = ResolveHost(host, 0, version).front();
  if (address.Storage.ss_family == AF_INET6) {
    const auto& v6 = reinterpret_cast<const sockaddr_in6&>(address.Storage).sin6_addr;
    return {reinterpret_cast<const char*>(&v6), sizeof v6};
  }
  const auto& v4 = reinterpret_cast<const sockaddr_in&>(address.Storage).sin_addr;
  return {reinterpret_cast<const char*>(&v4), sizeof v4};
}

void AskSocks4(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port) {
  Send(vio, "\4\1" + PortBytes(port) + AddressBytes(host, ivIPv4) + proxy.Username + '\0');
  if (Receive(vio, 8)[1] != 90) throw SocketException(kDenied);
}

std::string Socks5Address(const TProxyOptions& proxy, const std::string& host, TIPVersion version) {
  in_addr dotted;
  if (!proxy.ResolveDNS && inet_pton(AF_INET, host.c_str(), &dotted) != 1) return '\3' + WithLength(host);
  const std::string address = AddressBytes(host, version);
  return (address.size() == 4 ? '\1' : '\4') + address;
}

void AskSocks5(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port, TIPVersion version) {
  // The ways to log in that we offer: 0 for none, 2 for user name and password.
  using namespace std::string_literals;
  Send(vio, proxy.Username.empty() ? "\5\1\0"s : "\5\2\0\2"s);
  const std::string chosen = Receive(vio, 2);
  if (chosen[0] != 5 || chosen[1] == '\xFF') throw SocketException(kDenied);
  if (chosen[1] == 2) {
    Send(vio, '\1' + WithLength(proxy.Username) + WithLength(proxy.Password));
    if (Receive(vio, 2)[1] != 0) throw SocketException(kDenied);
  }

  Send(vio, "\5\1\0"s + Socks5Address(proxy, host, version) + PortBytes(port));
  const std::string answer = Receive(vio, 4);
  if (answer[1] != 0) throw SocketException(Format("%s [%d]", kDenied, static_cast<uint8_t>(answer[1])));
  // The address that the proxy uses itself is of no interest, but stands before the server's first byte.
  const auto type = static_cast<uint8_t>(answer[3]);
  if (type != 1 && type != 3 && type != 4) throw SocketException(Format("Unknown Socks address type [%d]", type));
  const size_t length = type == 1 ? 4 : type == 4 ? 16 : static_cast<uint8_t>(Receive(vio, 1)[0]);
  Receive(vio, length + 2);
}

void AskHttp(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port) {
  const bool login = !proxy.Username.empty();
  const std::string name = host.find(':') == host.npos ? host : "[" + host + "]";
  std::string request = Format("CONNECT %s:%d HTTP/1.%d\r\n", name, port, login ? 1 : 0);
  if (login) {
    const std::string pair = proxy.Username + ":" + proxy.Password;
    request += "Proxy-Authorization: Basic " + kelvorn::Base64Encode(kelvorn::AsBytes(pair)) + "\r\n";
  }
  Send(vio, request + "\r\n");

  std::string head;
  while (!head.ends_with("\r\n\r\n")) {
    if (head.size() == kLargestHead) throw SocketException("HTTP response is too large");
    head += Receive(vio, 1);
  }
  head.resize(head.size() - 4);
  const std::string protocol = head.substr(0, 9);
  if (protocol != "HTTP/1.1 " && protocol != "HTTP/1.0 ") throw SocketException("Unknown HTTP version: " + protocol);
  if (head.compare(9, 3, "200") != 0) throw SocketException("HTTP error: " + head.substr(9));
}

}  // namespace

void AskProxy(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port, TIPVersion version) {
  switch (proxy.SocksVersion) {
    case svNoSocks:
      return AskHttp(vio, proxy, host, port);
    case svSocks4:
      return AskSocks4(vio, proxy, host, port);
    case svSocks5:
      return AskSocks5(vio, proxy, host, port, version);
  }
}

}  // namespace rynx
