// A TCP connection as one object that tells of its end.
#pragma once

#include <any>

#include "Transport/VioTcp.h"

namespace rynx {

// Settings, time-outs and addresses are those of Vio().
class TKvTCPConnection {
 public:
  using TNotifyEvent = std::function<void(TKvTCPConnection& sender)>;

  TKvTCPConnection() : TKvTCPConnection(new TZnVioTcp, true) {}
  // A transport that is only borrowed gets its own close handler back in the end. Null throws EKvError.
  TKvTCPConnection(TZnVioTcp* vio, bool isVioOwner);
  TKvTCPConnection(const TKvTCPConnection&) = delete;
  TKvTCPConnection& operator=(const TKvTCPConnection&) = delete;
  ~TKvTCPConnection();

  TZnVioTcp& Vio() const { return *vio_; }

  void Bind() { vio_->Bind(); }
  void Connect() { vio_->Connect(); }
  void Close() { vio_->Close(); }
  bool Connected() const { return vio_->Connected(); }
  bool IsClosed() const { return !Connected(); }

  // One read: what has come, at least a byte, unless the stream has ended or failed.
  size_t Read(void* to, size_t count) { return vio_->ReadSome(to, count); }
  size_t Write(TByteView bytes) { return vio_->Write(bytes); }
  bool WaitForData(int milliseconds) { return vio_->WaitForData(milliseconds); }

  std::string GetLocalIP() const { return vio_->GetLocalIP(); }
  std::string GetRemoteIP() const { return vio_->GetRemoteIP(); }
  int32_t GetLocalPort() const { return vio_->GetLocalPort(); }
  int32_t GetRemotePort() const { return vio_->GetRemotePort(); }

  // Called once, on the thread that closes the transport: in this order, and then the handler that the transport had
  // before. One that throws does not keep the others from running.
  TNotifyEvent OnInternalClose;
  TNotifyEvent OnClose;
  std::any Wrapper;  // for the owner's use

 private:
  void Closed();

  TZnVioTcp* const vio_;
  const bool isVioOwner_;
  TZnVio::TNotifyEvent oldOnClose_;
  bool hasClosed_ = false;
};

}  // namespace rynx
