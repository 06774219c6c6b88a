#include "Http/SecureConnection.h"

#include "Base/Text.h"
#include "Http/ConnectionPool.h"
#include "Transport/SSLIOHandler.h"
#include "Transport/VioTcp.h"

namespace rynx {

using kelvorn::Exception;

namespace {

TZnRoute RouteOf(const TKvSecureConnectionParameters& parameters) {
  return {.Server = parameters.Hostname,
          .Port = parameters.Port,
          .IPVersion = parameters.IPVersion,
          .Proxy = parameters.ProxyOptions,
          .SSL = parameters.SSLOptions};
}

TZnVio::TNotifyEvent EventOf(std::function<void()> handler) {
  if (!handler) return {};
  return [handler = std::move(handler)](TZnVio&) { handler(); };
}

constexpr const char* kNotAvailable = "Secure connection is not available";

}  // namespace

bool TKvSecureConnectionParameters::Equals(const TKvSecureConnectionParameters& other) const {
  const auto key = [](auto& p) {
    return std::tie(p.Port, p.IPVersion, p.ProviderName, p.BindAddress, p.IsSecure, p.SSLOptions,
                    p.ConnectionGroupName, p.MinPoolSize, p.MaxPoolSize, p.ConnectionLifeTime);
  };
  return key(*this) == key(other) && kelvorn::EqualsNoCase(Hostname, other.Hostname) &&
         kelvorn::EqualsNoCase(Site, other.Site) && ProxyOptions.Equals(other.ProxyOptions);
}

void TKvSecureConnection::CreateVio(const TKvSecureConnectionParameters& parameters) {
  if (parameters.IsSecure && !parameters.IOHandler) throw Exception(kNotAvailable);
  const TZnRoute route = RouteOf(parameters);
  Adopt(parameters.IsSecure ? parameters.IOHandler->CreateHandle(route) : CreateLink(route), parameters);
  if (TZnVioTcp* tcp = Tcp()) tcp->SetProviderName(parameters.ProviderName);
  if (!parameters.BindAddress.empty()) Bind(parameters.BindAddress);
}

void TKvSecureConnection::InitVio(const TKvSecureConnectionParameters& parameters,
                                  std::unique_ptr<TZnVio> transport) {
  if (!transport) throw Exception("Invalid input arguments");
  if (parameters.IsSecure) {
    auto* const handler = dynamic_cast<TODBCSSLIOHandler*>(parameters.IOHandler.get());
    if (!handler) throw Exception(kNotAvailable);
    transport = handler->CreateHandleOver(std::move(transport), RouteOf(parameters));
  }
  Adopt(std::move(transport), parameters);
}

void TKvSecureConnection::Adopt(std::unique_ptr<TZnVio> transport, const TKvSecureConnectionParameters& parameters) {
  if (vio_) throw Exception("Secure connection is already created");
  vio_ = std::move(transport);
  tls_ = dynamic_cast<TZnVioTls*>(vio_.get());
  isDisconnected_ = false;
  SetReadWriteTimeout(parameters.Timeout);
}

TZnVio& TKvSecureConnection::Vio() const {
  if (!vio_) throw kelvorn::InvalidOperationException("Secure connection is not created");
  return *vio_;
}

TZnVioTcp* TKvSecureConnection::Tcp() const {
  return dynamic_cast<TZnVioTcp*>(tls_ ? &tls_->Below() : vio_.get());
}

TZnVioTls& TKvSecureConnection::Tls(kelvorn::TKvErrorCode otherwise) const {
  if (!tls_) throw kelvorn::EKvError(otherwise);
  return *tls_;
}

void TKvSecureConnection::Connect(const kelvorn::TKvCancellationToken* token) {
  TZnVio& vio = Vio();
  kelvorn::TKvCancellationToken::TRegistration interruption;
  if (token) interruption = token->Register([this] { Abort(); });
  connectionTime_ = std::chrono::steady_clock::now();
  vio.Connect();
  isDisconnected_ = false;
  isConnected_ = true;
}

void TKvSecureConnection::Disconnect() {
  isDisconnected_ = true;
  if (vio_) vio_->Close();
  if (const auto pool = std::move(pool_)) {
    pool->Invalidate();
    pool->GivePlaceBack();
  }
}

void TKvSecureConnection::Abort() {
  if (!isDisconnected_.exchange(true) && vio_) vio_->Abort();
}

bool TKvSecureConnection::CheckIsConnected() {
  return isConnected_ = IsValid() && vio_->Connected();
}

void TKvSecureConnection::SetReadWriteTimeout(int seconds) {
  Vio().SetTimeout(seconds);
  Vio().SetSendTimeout(seconds);
}

void TKvSecureConnection::RaiseLastError() const {
  if (vio_ && !vio_->LastError().empty()) throw SocketException(vio_->LastError(), vio_->LastErrorCode());
  throw SocketException(
      "Error on data reading from the connection: \r\nAn existing connection was forcibly closed by the remote host");
}

bool TKvSecureConnection::MayHaveBeenCut() const {
  return tls_ && tls_->Client() && !tls_->Client()->IsShutDownByPeer();
}

void TKvSecureConnection::InternalWrite(TByteView bytes) {
  if (Vio().Write(bytes) < bytes.size()) RaiseLastError();
}

size_t TKvSecureConnection::ReadNoWait(void* to, size_t count) {
  TZnVio& vio = Vio();
  if (!patience_) return vio.ReadSome(to, count);

  // What has come may be half a TLS record. A patience that is over already must still let a whole one be read.
  const auto limitToPatience = [&] {
    vio.SetDeadline(patience_->IsLimited() ? TDeadline(std::max(patience_->Left(), 10)) : TDeadline());
  };
  const TDeadlineScope restoring(vio, {});  // its own deadline is for the reads without patience
  limitToPatience();
  if (vio.Connected() && !vio.WaitForData(patience_->Left())) throw EStillWaiting();
  const int timeout = vio.ReceiveTimeout();
  vio.SetReceiveTimeout(0);
  limitToPatience();
  const size_t came = vio.ReadSome(to, count);
  vio.SetReceiveTimeout(timeout);
  if (came == 0 && vio.TimedOut()) throw EStillWaiting();
  return came;
}

bool TKvSecureConnection::WaitForInput(int milliseconds) {
  return vio_ && vio_->Connected() && vio_->WaitForData(milliseconds);
}

void TKvSecureConnection::SetIsSecure(bool value) {
  if (value == IsSecure()) return;
  ClearBuffer();  // what has come unprotected is not the server's word
  Vio().SetIsSecure(value);
}

void TKvSecureConnection::Renegotiate() {
  if (IsSecure()) vio_->Renegotiate();
}

void TKvSecureConnection::SetDisableCloseSocketOnShutdownAlert(bool value) {
  if (tls_) tls_->SetDisableCloseSocketOnShutdownAlert(value);
}

std::optional<kelvorn::TKvSSLSessionInfo> TKvSecureConnection::SessionInfo() const {
  if (!tls_ || !tls_->Client()) return std::nullopt;
  return tls_->Client()->SessionInfo();
}

void TKvSecureConnection::AssignSession(const kelvorn::TKvSSLSessionInfo& session) {
  Tls(kelvorn::seConnectionNotSecure).AssignSession(session);
}

void TKvSecureConnection::AssignSession(const TKvSecureConnection& source) {
  TZnVioTls& own = Tls(kelvorn::seConnectionNotSecure);
  const kelvorn::TKvSSLClient* client = source.Tls(kelvorn::seSourceConnectionNotSecure).Client();
  if (client && client->SessionInfo().IsResumable()) own.AssignSession(client->SessionInfo());
}

void TKvSecureConnection::Bind(const std::string& address) {
  if (TZnVioTcp* tcp = Tcp()) tcp->SetBindAddress(address);
}

void TKvSecureConnection::SetSocketOption(int level, int name, int value) {
  if (TZnVioTcp* tcp = Tcp()) tcp->SetSocketOption(level, name, value);
}

std::string TKvSecureConnection::GetLocalIP() const {
  return Tcp() ? Tcp()->GetLocalIP() : "";
}

std::string TKvSecureConnection::GetRemoteIP() const {
  return Tcp() ? Tcp()->GetRemoteIP() : "";
}

int32_t TKvSecureConnection::GetLocalPort() const {
  return Tcp() ? Tcp()->GetLocalPort() : 0;
}

int32_t TKvSecureConnection::GetRemotePort() const {
  return Tcp() ? Tcp()->GetRemotePort() : 0;
}

void TKvSecureConnection::SetAfterDisconnect(std::function<void()> handler) {
  Vio().SetOnClose(EventOf(std::move(handler)));
}

void TKvSecureConnection::SetOnAsyncReceive(std::function<void()> handler) {
  const bool isWanted = handler != nullptr;
  Vio().SetOnAsyncReceive(EventOf(std::move(handler)));
  Vio().SetNonBlocking(isWanted);
}

}  // namespace rynx
