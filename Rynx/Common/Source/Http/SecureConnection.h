// The connection to a web server or proxy, which begins plain and can be switched to TLS.
#pragma once

#include <atomic>
#include <optional>

#include "Http/WebHandler.h"
#include "Secure/SSLClient.h"
#include "Transport/IOHandler.h"

namespace rynx {

class TKvConnectionPool;
class TZnVioTcp;
class TZnVioTls;

struct TKvSecureConnectionParameters {
  std::string Hostname;
  int32_t Port = 0;
  std::string Site;  // host and port that the connection serves; behind a proxy they are not those above
  TIPVersion IPVersion = ivIPv4;
  std::string ProviderName;
  std::string BindAddress;
  TProxyOptions ProxyOptions;
  int Timeout = 0;  // seconds

  bool IsSecure = false;  // it can be switched to TLS, by the handler
  TSSLOptions SSLOptions;
  std::shared_ptr<TZnIOHandler> IOHandler;

  std::string ConnectionGroupName;
  int MinPoolSize = 0;
  int MaxPoolSize = 100;
  std::chrono::milliseconds ConnectionLifeTime{0};  // 0: no limit

  // Whether both may share a pool. The time-out and the handler do not count, nor the case of host names.
  bool Equals(const TKvSecureConnectionParameters& other) const;
};

// The patience that a reader has set is over. No byte is lost, and the same call can be made again.
struct EStillWaiting : kelvorn::Exception {
  EStillWaiting() : Exception("The answer has not come yet") {}
};

// Belongs to one thread at a time, apart from Abort.
class TKvSecureConnection final : public TZnWebHandler {
 public:
  ~TKvSecureConnection() override {
    if (vio_) vio_->Close();  // first, for its receive thread
  }

  // One of these two comes first, and once. Neither connects.
  void CreateVio(const TKvSecureConnectionParameters& parameters);
  void InitVio(const TKvSecureConnectionParameters& parameters, std::unique_ptr<TZnVio> transport);

  void Connect(const kelvorn::TKvCancellationToken* token = nullptr);
  // A connection of a pool gives its place back, and has the pool look at the others.
  void Disconnect();
  // For any thread: whatever the owner waits for fails, and so does all that follows.
  void Abort();
  bool IsConnected() const { return isConnected_ && !isDisconnected_; }
  // The same after asking the transport.
  bool CheckIsConnected();
  bool IsValid() const override { return vio_ && !isDisconnected_; }
  std::chrono::steady_clock::time_point ConnectionTime() const { return connectionTime_; }

  bool IsPooled() const { return pool_ != nullptr; }
  // Nothing is under way any more: when its last holder lets go, a connection of a pool goes back to it.
  void TryReturnToPool() { isReusable_ = true; }

  void SetReadWriteTimeout(int seconds);
  void SetDeadline(const TDeadline& deadline) { Vio().SetDeadline(deadline); }
  // While there is one, reads know no time-out: they wait until then, and throw EStillWaiting.
  void SetPatience(const std::optional<TDeadline>& patience) { patience_ = patience; }
  // Whether the last read has failed, and not merely met the end.
  bool HasFailed() const { return !IsValid() || !vio_->LastError().empty(); }
  [[noreturn]] void RaiseLastError() const override;
  // Whether that end may be the work of somebody on the way, or of a fault: over TLS, a server says goodbye.
  bool MayHaveBeenCut() const;

  // The switch does nothing unless the parameters said IsSecure.
  bool IsSecure() const { return vio_ && vio_->IsSecure(); }
  void SetIsSecure(bool value);
  void Renegotiate();
  void SetDisableCloseSocketOnShutdownAlert(bool value);
  // Nothing while TLS does not run.
  std::optional<kelvorn::TKvSSLSessionInfo> SessionInfo() const;
  // The next handshake offers this session; that of a connection only if it can be resumed. Both throw EKvError for a
  // connection that is not secure.
  void AssignSession(const kelvorn::TKvSSLSessionInfo& session);
  void AssignSession(const TKvSecureConnection& source);

  // Of a connection over TCP; any other ignores the first two, and has empty addresses and port 0.
  void Bind(const std::string& address);
  void SetSocketOption(int level, int name, int value);
  std::string GetLocalIP() const;
  std::string GetRemoteIP() const;
  int32_t GetLocalPort() const;
  int32_t GetRemotePort() const;

  // Called once, when the transport is closed.
  void SetAfterDisconnect(std::function<void()> handler);
  // While there is one, it is called on a thread of the transport's whenever there is something to read.
  void SetOnAsyncReceive(std::function<void()> handler);

 private:
  friend TKvConnectionPool;

  void Adopt(std::unique_ptr<TZnVio> transport, const TKvSecureConnectionParameters& parameters);
  TZnVio& Vio() const;
  TZnVioTcp* Tcp() const;
  TZnVioTls& Tls(kelvorn::TKvErrorCode otherwise) const;

  void InternalWrite(TByteView bytes) override;
  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override;

  std::unique_ptr<TZnVio> vio_;
  TZnVioTls* tls_ = nullptr;  // the same, where it is that
  bool isConnected_ = false;
  std::atomic<bool> isDisconnected_ = false;
  std::chrono::steady_clock::time_point connectionTime_;
  std::optional<TDeadline> patience_;

  std::shared_ptr<TKvConnectionPool> pool_;  // while it is handed out
  uint64_t poolVersion_ = 0;
  bool isReusable_ = false;
};

}  // namespace rynx
