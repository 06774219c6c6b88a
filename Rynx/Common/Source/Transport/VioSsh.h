// A connection that an SSH server makes for us.
#pragma once

#include "Async/Timer.h"
#include "Secure/SSHClient.h"
#include "Transport/VioLayer.h"

namespace rynx {

// The link below leads to the SSH server. Connect throws EKvError, or SocketException where it was that link that
// failed.
class TZnVioSsh final : public TZnVioLayer {
 public:
  // The options are asked for at each connect.
  using TOptionsSource = std::function<kelvorn::TKvSSHClientOptions()>;

  TZnVioSsh(std::unique_ptr<TZnVio> below, TOptionsSource options, std::string destHost, int32_t destPort)
      : TZnVioLayer(std::move(below)),
        options_(std::move(options)),
        destHost_(std::move(destHost)),
        destPort_(destPort) {}
  ~TZnVioSsh() override { Close(); }

  void Shutdown() override;
  using TZnVio::Write;
  size_t Write(std::span<const TByteView> parts) override;

  // Nobody answers the server's questions while the application is idle, and it may drop a silent client. So a thread
  // sends a sign of life this often, in milliseconds. For the next connect.
  void SetKeepAliveInterval(uint32_t interval) { keepAliveInterval_ = interval; }

 private:
  void Open() override;
  void Release() override;
  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override;
  void KeepAlive(TZnVio& link);

  const TOptionsSource options_;
  const std::string destHost_;
  const int32_t destPort_;
  uint32_t keepAliveInterval_ = 15'000;

  std::mutex lock_;  // of the client, the channel and the link below, against the keep-alive
  std::optional<kelvorn::TKvSSHClient> client_;
  std::optional<kelvorn::TKvSSHChannel> channel_;
  std::optional<kelvorn::TKvIntervalProcessor> keepAlive_;
};

}  // namespace rynx
