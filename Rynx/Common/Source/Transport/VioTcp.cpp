/*
 * Opens TCP connections as a client and takes them in as a server. Connect opens a socket to the
 * proxy, or to the server where there is none, and a proxy is then negotiated with over that same
 * socket. The listening side goes through Bind, Listen and Accept in this order, and CreateNew
 * makes a separate transport from what Accept returns. Connecting and binding both run through
 * Try, which turns a SocketException into the last error and false.
 */
#include "Transport/VioTcp.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

namespace rynx {

using kelvorn::Format;

namespace {

// The system would take the number's last 16 bits, and lead us to somebody else.
void CheckPort(int32_t port, int32_t lowest = 1) {
  // 70000, for one, would become 4464 (70000 - 65536).
  if (port < lowest || port > 0xFFFF) throw SocketException(Format("%d is not a port", port));
}

// The system lets a connection leave from any address by itself. Bound to one of these, which are also where a
// transport listens by default, it would reach servers of one family only.
bool IsAnyAddress(const std::string& address) {
  return address.empty() || address == "::" || address == "0.0.0.0";
}

}  // namespace

TZnVioTcp::TZnVioTcp(std::string host, int32_t port, TIPVersion version, TProxyOptions proxy,
                     std::string providerName)
    : host_(std::move(host)),
      port_(port),
      version_(version),
      proxy_(std::move(proxy)),
      providerName_(std::move(providerName)) {}

void TZnVioTcp::RefuseWhileConnected(const char* setting) {
  if (Connected()) Fail(Format("Cannot change %s for the active connection", setting));
}

void TZnVioTcp::SetHost(std::string host) {
  RefuseWhileConnected("host");
  host_ = std::move(host);
}

void TZnVioTcp::SetBindAddress(std::string address) {
  RefuseWhileConnected("host");
  bindAddress_ = std::move(address);
}

void TZnVioTcp::SetPort(int32_t port) {
  RefuseWhileConnected("port");
  port_ = port;
}

void TZnVioTcp::SetIPVersion(TIPVersion version) {
  RefuseWhileConnected("TCP/IP version");
  version_ = version;
}

bool TZnVioTcp::UsesProxy() const {
  // A host name is enough to mean a proxy, except where SOCKS is off and HTTP is denied: then no
  // protocol is left to ask it in.
  return !proxy_.Hostname.empty() && !(proxy_.SocksVersion == svNoSocks && proxy_.DenyHttp);
}

void TZnVioTcp::Connect() {
  // Needed here as well, because the scope in TryConnect ends before the proxy is asked.
  const TDeadlineScope connecting(*this, TDeadline::OfSeconds(ConnectionTimeout()));
  if (!TryConnect()) throw SocketException(LastError(), LastErrorCode());
  try {
    if (UsesProxy()) AskProxy(*this, proxy_, host_, port_, version_, providerName_);
  } catch (...) {
    // The socket to the proxy is still open; left so, Connected would be true and the setters
    // would refuse.
    CloseSocket();
    throw;
  }
}

bool TZnVioTcp::TryConnect() {
  const TDeadlineScope connecting(*this, TDeadline::OfSeconds(ConnectionTimeout()));
  return Try(&TZnVioTcp::OpenToNextHop);
}

bool TZnVioTcp::Try(void (TZnVioTcp::*step)()) {
  try {
    (this->*step)();
    return true;
  } catch (const SocketException& error) {
    // CheckPort throws without noting anything, so the error is noted here. Exceptions of other
    // types pass through.
    SetLastError(error.Message(), error.ErrorCode());
    CloseSocket();
    return false;
  }
}

void TZnVioTcp::OpenToNextHop() {
  if (host_.empty()) host_ = "localhost";
  const std::string& host = UsesProxy() ? proxy_.Hostname : host_;
  const int32_t port = UsesProxy() ? proxy_.Port : port_;
  // Behind a proxy these are two different ports, and the server's is not used until AskProxy.
  CheckPort(port_);
  CheckPort(port);
  const std::vector<TSocketAddress> none;
  // An address that is already known replaces the list in Open, so the lookup is spared.
  const auto addresses = KnowsAddress() ? none : Resolve(host, port, version_);
  // Port 0 leaves the choice of the local port to the system.
  Open(addresses, host, IsAnyAddress(bindAddress_) ? none : Resolve(bindAddress_, 0, version_));
  remote_.Length = sizeof remote_.Storage;
  getpeername(GetSocket(), remote_.Get(), &remote_.Length);

  TrySetOption(IPPROTO_TCP, TCP_NODELAY, 1);
  // A peer that vanished without a word is noticed after 15 seconds and ten questions a second apart.
  TrySetOption(SOL_SOCKET, SO_KEEPALIVE, 1);
  TrySetOption(IPPROTO_TCP, TCP_KEEPIDLE, 15);
  TrySetOption(IPPROTO_TCP, TCP_KEEPINTVL, 1);
  TrySetOption(IPPROTO_TCP, TCP_KEEPCNT, 10);
}

void TZnVioTcp::ShutDown(int how) {
  if (Connected()) shutdown(GetSocket(), how);
}

void TZnVioTcp::AcknowledgeNow() {
  // The option does not last: the system may go back to delaying, so one call is not enough for a
  // whole connection.
  TrySetOption(IPPROTO_TCP, TCP_QUICKACK, 1);
}

void TZnVioTcp::Bind() {
  if (!TryBind()) throw SocketException(LastError(), LastErrorCode());
}

bool TZnVioTcp::TryBind() {
  // Tested outside Try, which would close the socket that is open.
  if (Connected()) throw SocketException("Socket error");
  return Try(&TZnVioTcp::OpenAtBindAddress);
}

void TZnVioTcp::OpenAtBindAddress() {
  if (bindAddress_.empty()) bindAddress_ = version_ == ivIPv4 ? "0.0.0.0" : "::";
  CheckPort(port_, 0);
  // Port 0 stays 0 in here; LocalSockAddr asks the system and gets the port that it chose.
  remote_ = ResolveHost(bindAddress_, port_, version_).front();
  OpenBound(remote_, bindAddress_);
}

void TZnVioTcp::Listen(int backlog) {
  RequireSocket();
  // Accepted sockets inherit this: closing one waits up to five seconds for unsent data to go out.
  const linger fiveSeconds{1, 5};
  setsockopt(GetSocket(), SOL_SOCKET, SO_LINGER, &fiveSeconds, sizeof fiveSeconds);
  if (listen(GetSocket(), backlog) == 0) return;
  const int code = errno;
  CloseSocket();
  FailWith("Error on listening for incoming connection", code);
}

TZnVioTcp::TAccepted TZnVioTcp::Accept() {
  RequireSocket();
  // OpenBound leaves the socket non-blocking, so without a client accept4 gives EAGAIN and
  // WaitForInput does the waiting. If the client is gone again by then, another round follows.
  for (;;) {
    TAccepted accepted{-1, {{}, sizeof(sockaddr_storage)}};
    accepted.Handle = accept4(GetSocket(), accepted.Peer.Get(), &accepted.Peer.Length, SOCK_CLOEXEC);
    if (accepted.Handle >= 0) return accepted;
    const int code = errno;
    if (code != EAGAIN || !WaitForInput(-1))
      FailWith("Error on accepting of incoming connection attempt", code == EAGAIN ? ETIMEDOUT : code);
  }
}

std::unique_ptr<TZnVioTcp> TZnVioTcp::CreateNew(const TAccepted& accepted) {
  auto vio = std::make_unique<TZnVioTcp>();
  // Comes first, so that the new object closes the handle if a later step throws.
  vio->ReplaceSocket(accepted.Handle);
  vio->version_ = version_;
  vio->remote_ = accepted.Peer;
  vio->TrySetOption(IPPROTO_TCP, TCP_NODELAY, 1);
  vio->SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, GetSocketOption(SOL_SOCKET, SO_KEEPALIVE));
  return vio;
}

void TZnVioTcp::WriteSocksResponse(const std::string& host, int32_t port) {
  // A copy, so that the settings for outgoing connections keep their own SOCKS version.
  TProxyOptions options = proxy_;
  options.SocksVersion = socksVersion_;
  rynx::WriteSocksResponse(*this, options, host, port, version_);
}

TSocketAddress TZnVioTcp::LocalSockAddr() const {
  RequireSocket();
  TSocketAddress address{{}, sizeof(sockaddr_storage)};
  if (getsockname(GetSocket(), address.Get(), &address.Length) == 0) return address;
  const int code = errno;
  // Thrown directly, since Fail is not const; the last error stays as it was.
  throw SocketException(Format("Socket error.\r\nSocket Error Code = %d($%X)", code, code), code);
}

TSocketAddress TZnVioTcp::RemoteSockAddr() const {
  RequireSocket();
  return remote_;
}

}  // namespace rynx
