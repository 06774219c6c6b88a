#include "Transport/VioTcp.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "Transport/Proxy.h"

namespace rynx {

namespace {

// The system would take the number's last 16 bits, and lead us to somebody else.
void CheckPort(int32_t port) {
  if (port < 1 || port > 0xFFFF) throw SocketException(kelvorn::Format("%d is not a port", port));
}

}  // namespace

TZnVioTcp::TZnVioTcp(std::string host, int32_t port, TIPVersion version, TProxyOptions proxy)
    : host_(host.empty() ? "localhost" : std::move(host)), port_(port), version_(version), proxy_(std::move(proxy)) {
  if (proxy_.SocksVersion == svNoSocks && proxy_.DenyHttp) proxy_.Hostname.clear();
}

void TZnVioTcp::Connect() {
  CheckPort(port_);
  if (proxy_.Hostname.empty()) return ConnectTo(host_, port_);
  CheckPort(proxy_.Port);
  ConnectTo(proxy_.Hostname, proxy_.Port);
  try {
    AskProxy(*this, proxy_, host_, port_, version_);
  } catch (...) {
    CloseSocket();
    throw;
  }
}

void TZnVioTcp::ConnectTo(const std::string& host, int32_t port) {
  Open(ResolveHost(host, port, version_), host);
  SetOption(IPPROTO_TCP, TCP_NODELAY, 1);
  // A peer that vanished without a word is noticed after 15 seconds and ten questions a second apart.
  SetOption(SOL_SOCKET, SO_KEEPALIVE, 1);
  SetOption(IPPROTO_TCP, TCP_KEEPIDLE, 15);
  SetOption(IPPROTO_TCP, TCP_KEEPINTVL, 1);
  SetOption(IPPROTO_TCP, TCP_KEEPCNT, 10);
}

}  // namespace rynx
