// A connection that begins plain and can be switched to TLS.
#pragma once

#include "Secure/SSLClient.h"
#include "Transport/VioLayer.h"

namespace rynx {

class TZnVioTls : public TZnVioLayer {
 public:
  // `hostName` is what the server's certificate must be for.
  TZnVioTls(std::unique_ptr<TZnVio> below, std::shared_ptr<const kelvorn::TKvSSLContext> context,
            std::string hostName)
      : TZnVioLayer(std::move(below)), context_(std::move(context)), hostName_(std::move(hostName)) {}
  ~TZnVioTls() override { TZnVioTls::Close(); }

  bool IsSecure() const override { return client_ != nullptr; }
  // The handshake has the connection time-out. When it fails the connection is closed, and EKvError is thrown, or
  // SocketException where it was the link below that failed.
  void SetIsSecure(bool value) override;
  void Renegotiate() override;
  void Shutdown() override;

  using TZnVio::Write;
  size_t Write(std::span<const TByteView> parts) override;

  // Null while TLS does not run.
  const kelvorn::TKvSSLClient* Client() const { return client_.get(); }
  // The next handshake offers to resume this session.
  void AssignSession(kelvorn::TKvSSLSessionInfo session) { session_ = std::move(session); }
  // When the peer ends TLS, the stream has ended. With this, one read says so, and then the connection goes on plain.
  void SetDisableCloseSocketOnShutdownAlert(bool value);

  // The link below, for its addresses and socket options.
  using TZnVioLayer::Below;

 protected:
  void SayGoodbye() override;
  void Release() override { client_.reset(); }
  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override;

 private:
  void StartTls();
  void StopTls();

  const std::shared_ptr<const kelvorn::TKvSSLContext> context_;
  const std::string hostName_;
  std::optional<kelvorn::TKvSSLSessionInfo> session_;
  std::unique_ptr<kelvorn::TKvSSLClient> client_;
  bool staysOpenAfterTls_ = false;
};

}  // namespace rynx
