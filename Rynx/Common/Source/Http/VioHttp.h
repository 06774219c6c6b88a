// A TCP connection that travels as HTTP requests to a script on a web server.
#pragma once

#include <atomic>

#include "Base/Process.h"
#include "Http/TunnelScript.h"

namespace rynx {

// A read or write that fails closes the tunnel, because nobody knows what has arrived. A read that times out does
// not: its request stays open, and the next one waits on for the same answer.
class TZnVioHttp final : public TZnVio {
 public:
  // To the route's server, by its HTTP and proxy options. The handler runs TLS for an https URL.
  TZnVioHttp(std::shared_ptr<TZnIOHandler> ioHandler, const TZnRoute& route);
  ~TZnVioHttp() override;

  // Throws HttpException, with the failure of the start request nested in it.
  void Connect() override;
  void Close() override;
  // May be asked while another thread writes, and so perhaps closes the tunnel: the keep-alive of SSH does.
  bool Connected() const override { return isOpen_ && !hasKeepAliveFailed_ && !IsClosedByReceiveThread(); }
  void Abort() override { abort_.Cancel(); }

  using TZnVio::Write;
  size_t Write(std::span<const TByteView> parts) override;

  // Throws SocketException while the tunnel is open.
  void SetIPVersion(TIPVersion version);

  // Milliseconds of silence after which we tell a script that waits for so many seconds that we are still there.
  static uint32_t KeepAliveInterval(int32_t notificationTime, int receiveTimeout);

 private:
  class TKeepAlive;
  struct TAsking;

  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override;

  std::optional<TRelay> TryConnect(std::exception_ptr& failure);
  [[noreturn]] void RefuseConnect(const std::exception_ptr& cause);
  int RequestTimeout() const;
  bool IsUsable();
  void Fail(const std::exception& error);
  void CloseRelay();

  size_t Receive(void* to, size_t count, const TDeadline& patience, bool asksFirst);
  void AwaitRelay(const TDeadline& patience);

  TTunnelScript script_;
  kelvorn::TKvCancellationToken abort_;
  kelvorn::TProcessMark process_;
  std::atomic<bool> isOpen_ = false;
  std::atomic<bool> hasKeepAliveFailed_ = false;
  std::unique_ptr<TKeepAlive> keepAlive_;  // while the relay is open
  std::unique_ptr<TAsking> asking_;        // until a read begins
  std::optional<TScriptCall> reading_;     // until its answer has ended
  std::optional<uint8_t> nextByte_;        // which a wait has taken from it
  int emptyAnswers_ = 0;                   // in a row
};

// Its handles are TZnVioHttp. It is the innermost of a chain: its requests make their own connections.
class THttpTunnelIOHandler : public TZnIOHandler {
 public:
  std::unique_ptr<TZnVio> CreateHandle(const TZnRoute& route) override;
};

}  // namespace rynx
