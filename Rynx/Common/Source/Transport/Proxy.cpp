#include "Transport/Proxy.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <optional>

#include "Base/Text.h"
#include "Transport/Addresses.h"

namespace rynx {

using kelvorn::Format;
using namespace std::string_literals;

namespace {

constexpr const char* kDenied = "Socks access denided";  // spelled as it always was: applications may look for it
constexpr const char* kUnknownVersion = "Unknown Socks version";
constexpr const char* kUnknownCommand = "Unsupported Socks command type";
constexpr const char* kUnknownAddressType = "Unknown Socks address type";
constexpr size_t kLargestHead = 1020;
constexpr size_t kLargestRequest = 1024;

constexpr char kConnect = 1;
constexpr char kGranted = 90;                    // in SOCKS4
constexpr char kIPv4 = 1, kName = 3, kIPv6 = 4;  // the types of address in SOCKS5

void Send(TZnVio& vio, const std::string& request) {
  if (vio.Write(kelvorn::AsBytes(request)) < request.size())
    throw SocketException(vio.LastError(), vio.LastErrorCode());
}

// Exactly so many bytes: what follows them belongs to the connection that was asked for.
std::string Receive(TZnVio& vio, size_t count) {
  std::string answer(count, '\0');
  if (vio.Read(answer.data(), count) < count)
    throw SocketException(
        vio.LastError().empty() ? "The connection was closed during the proxy negotiation" : vio.LastError(),
        vio.LastErrorCode());
  return answer;
}

std::string PortBytes(int32_t port) {
  return {static_cast<char>(port >> 8), static_cast<char>(port)};
}

int32_t PortOf(std::string_view bytes) {
  return kelvorn::LoadBigEndian<uint16_t>(bytes.data());
}

std::string ReceiveWithLength(TZnVio& vio) {
  return Receive(vio, static_cast<uint8_t>(Receive(vio, 1)[0]));
}

std::string WithLength(const std::string& text, const char* what) {
  if (text.size() > 255) throw SocketException(Format("The %s is too long for a Socks proxy", what));
  return static_cast<char>(text.size()) + text;
}

// The first address of the host, as it travels.
std::string AddressBytes(const TZnVio& vio, const std::string& host, TIPVersion version) {
  return ResolveHost(host, 0, version, vio.Deadline()).front().IPBytes();
}

// What follows the type of a SOCKS5 address; nothing for a type that there is not.
std::optional<TSocksRequest> ReceiveSocks5Address(TZnVio& vio, char type) {
  if (type != kIPv4 && type != kName && type != kIPv6) return {};
  std::string host = type == kName ? ReceiveWithLength(vio) : IPText(Receive(vio, type == kIPv4 ? 4 : 16));
  return TSocksRequest{std::move(host), PortOf(Receive(vio, 2))};
}

void AskSocks4(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port) {
  const std::string address = AddressBytes(vio, host, ivIPv4);
  if (address.size() != 4) throw SocketException("A Socks4 proxy does not lead to an IPv6 address");
  Send(vio, "\4\1" + PortBytes(port) + address + proxy.Username + '\0');
  if (Receive(vio, 8)[1] != kGranted) throw SocketException(kDenied);
}

std::string Socks5Address(const TZnVio& vio, const TProxyOptions& proxy, const std::string& host,
                          TIPVersion version) {
  in_addr dotted;
  if (!proxy.ResolveDNS && inet_pton(AF_INET, host.c_str(), &dotted) != 1)
    return kName + WithLength(host, "host name");
  const std::string address = AddressBytes(vio, host, version);
  return (address.size() == 4 ? kIPv4 : kIPv6) + address;
}

void AskSocks5(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port, TIPVersion version) {
  // The ways to log in that we offer: 0 for none, 2 for user name and password.
  Send(vio, proxy.Username.empty() ? "\5\1\0"s : "\5\2\0\2"s);
  const std::string chosen = Receive(vio, 2);
  if (chosen[0] != 5 || chosen[1] == '\xFF') throw SocketException(kDenied);
  if (chosen[1] == 2) {
    Send(vio, '\1' + WithLength(proxy.Username, "user name") + WithLength(proxy.Password, "password"));
    if (Receive(vio, 2)[1] != 0) throw SocketException(kDenied);
  }

  Send(vio, "\5\1\0"s + Socks5Address(vio, proxy, host, version) + PortBytes(port));
  const std::string answer = Receive(vio, 4);
  if (answer[1] != 0) throw SocketException(Format("%s [%d]", kDenied, static_cast<uint8_t>(answer[1])));
  // The address that the proxy uses itself is of no interest, but stands before the server's first byte.
  if (!ReceiveSocks5Address(vio, answer[3]))
    throw SocketException(Format("%s [%d]", kUnknownAddressType, static_cast<uint8_t>(answer[3])));
}

// A line break would end our line, and begin one of the text's own.
void RefuseLineBreaks(const std::string& text, const char* what) {
  if (text.find_first_of("\r\n") != text.npos) throw SocketException(Format("The %s has a line break in it", what));
}

void AskHttp(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port,
             const std::string& userAgent) {
  RefuseLineBreaks(host, "host name");
  RefuseLineBreaks(userAgent, "provider name");
  const bool login = !proxy.Username.empty();
  const std::string name = host.find(':') == host.npos ? host : "[" + host + "]";
  std::string request = Format("CONNECT %s:%d HTTP/1.%d\r\n", name, port, login ? 1 : 0);
  if (!kelvorn::Trim(userAgent).empty()) request += "User-Agent: " + userAgent + "\r\n";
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

// These two begin behind the version.
TSocksRequest ReadSocks4Request(TZnVio& vio) {
  const std::string head = Receive(vio, 7);
  for (size_t size = 1 + head.size(); Receive(vio, 1)[0] != 0;)  // the user id
    if (++size == kLargestRequest) throw SocketException("Socks request is too large");
  if (head[0] != kConnect) throw SocketException(kUnknownCommand);
  return {IPText(head.substr(3)), PortOf(head.substr(1))};
}

TSocksRequest ReadSocks5Request(TZnVio& vio) {
  if (ReceiveWithLength(vio).find_first_of("\0\2"s) == std::string::npos)
    throw SocketException("Unsupported Socks auth type");
  Send(vio, "\5\0"s);
  const std::string head = Receive(vio, 4);
  if (head[0] != 5) throw SocketException(kUnknownVersion);
  if (head[1] != kConnect) throw SocketException(kUnknownCommand);
  const auto request = ReceiveSocks5Address(vio, head[3]);
  if (!request) throw SocketException(kUnknownAddressType);
  return *request;
}

}  // namespace

void AskProxy(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port, TIPVersion version,
              const std::string& userAgent) {
  switch (proxy.SocksVersion) {
    case svNoSocks:
      return AskHttp(vio, proxy, host, port, userAgent);
    case svSocks4:
      return AskSocks4(vio, proxy, host, port);
    case svSocks5:
      return AskSocks5(vio, proxy, host, port, version);
  }
}

TSocksRequest ReadSocksRequest(TZnVio& vio, TZnSocksVersion& socksVersion) {
  const char version = Receive(vio, 1)[0];
  if (version != 4 && version != 5) throw SocketException(kUnknownVersion);
  socksVersion = version == 4 ? svSocks4 : svSocks5;
  return version == 4 ? ReadSocks4Request(vio) : ReadSocks5Request(vio);
}

void WriteSocksResponse(TZnVio& vio, const TProxyOptions& proxy, const std::string& host, int32_t port,
                        TIPVersion version) {
  if (proxy.SocksVersion == svNoSocks) throw SocketException(kUnknownVersion);
  Send(vio, proxy.SocksVersion == svSocks4 ? std::string{0, kGranted, 0, 0, 0, 0, 0, 0}
                                           : "\5\0\0"s + Socks5Address(vio, proxy, host, version) + PortBytes(port));
}

}  // namespace rynx
