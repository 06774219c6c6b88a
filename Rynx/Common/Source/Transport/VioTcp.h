// TCP: to a server, directly or through a proxy, and from clients.
#pragma once

#include <memory>

#include "Transport/Proxy.h"
#include "Transport/VioSocket.h"

namespace rynx {

// What cannot be done throws SocketException, unless its name begins with Try: then LastError says why.
class TZnVioTcp : public TZnVioSocket {
 public:
  // An empty host is this machine. An HTTP proxy is told the provider's name as that of the user agent.
  explicit TZnVioTcp(std::string host = {}, int32_t port = 0, TIPVersion version = ivIPv4, TProxyOptions proxy = {},
                     std::string providerName = {});
  ~TZnVioTcp() override { Close(); }

  // None of these can be changed while there is a socket. The bind address is where to listen, and where a connection
  // leaves from; empty for any.
  const std::string& Host() const { return host_; }
  const std::string& BindAddress() const { return bindAddress_; }
  int32_t Port() const { return port_; }
  TIPVersion IPVersion() const { return version_; }
  void SetHost(std::string host);
  void SetBindAddress(std::string address);
  void SetPort(int32_t port);
  void SetIPVersion(TIPVersion version);

  TProxyOptions& ProxyOptions() { return proxy_; }
  const std::string& ProviderName() const { return providerName_; }
  void SetProviderName(std::string name) { providerName_ = std::move(name); }

  // The connection time-out covers the negotiation with a proxy too. TryConnect goes no further than to the proxy.
  void Connect() override;
  bool TryConnect();
  // SHUT_RD, SHUT_WR or SHUT_RDWR.
  void ShutDown(int how);
  // The system puts off acknowledging what has come, in the hope of an answer to go with it. This ends that wait.
  void AcknowledgeNow();

  // The listening side. Port 0 lets the system choose one; WaitForData tells whether a client is waiting.
  struct TAccepted {
    int Handle;
    TSocketAddress Peer;
  };
  void Bind();
  bool TryBind();
  void Listen(int backlog);
  // Waits for a client, until Abort. CreateNew takes its handle over.
  TAccepted Accept();
  std::unique_ptr<TZnVioTcp> CreateNew(const TAccepted& accepted);

  // A SOCKS proxy's side of an accepted connection.
  TSocksRequest ReadSocksRequest() { return rynx::ReadSocksRequest(*this, socksVersion_); }
  void WriteSocksResponse(const std::string& host, int32_t port);

  // The remote address of a socket that is only bound is its own.
  TSocketAddress LocalSockAddr() const;
  TSocketAddress RemoteSockAddr() const;
  std::string GetLocalIP() const { return IPText(LocalSockAddr().IPBytes()); }
  std::string GetRemoteIP() const { return IPText(RemoteSockAddr().IPBytes()); }
  int32_t GetLocalPort() const { return LocalSockAddr().Port(); }
  int32_t GetRemotePort() const { return RemoteSockAddr().Port(); }

 private:
  bool UsesProxy() const;
  void OpenToNextHop();
  void OpenAtBindAddress();
  void RefuseWhileConnected(const char* setting);
  bool Try(void (TZnVioTcp::*step)());

  std::string host_;
  std::string bindAddress_;
  int32_t port_;
  TIPVersion version_;
  TProxyOptions proxy_;
  std::string providerName_;
  TSocketAddress remote_{};                   // the system forgets it when the connection is lost
  TZnSocksVersion socksVersion_ = svNoSocks;  // of the client's request
};

}  // namespace rynx
