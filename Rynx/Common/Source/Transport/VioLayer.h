// A transport that runs over another one, which it owns.
#pragma once

#include <memory>

#include "Base/Process.h"
#include "Secure/Link.h"
#include "Transport/Vio.h"

namespace rynx {

// As it stands it passes the bytes on as they are; a descendant puts its protocol in between, and calls Close in its
// destructor. Time-outs, the deadline and Abort reach every link of a chain from its top.
class TZnVioLayer : public TZnVio {
 public:
  explicit TZnVioLayer(std::unique_ptr<TZnVio> below) : below_(std::move(below)) {}

  // Connects the link below and then opens the layer, both within the one connection time-out.
  void Connect() override;
  void Close() override;
  bool Connected() const override { return below_->Connected() && !IsClosedByReceiveThread(); }
  void Abort() override { below_->Abort(); }
  void Shutdown() override { below_->Shutdown(); }

  using TZnVio::Write;
  size_t Write(std::span<const TByteView> parts) override;

 protected:
  // The link below is connected. After an exception both are closed.
  virtual void Open() {}
  // The last words to the peer, for which there is a second. Not in a forked child: they would end the parent's
  // connection.
  virtual void SayGoodbye() {}
  // Frees what Open has made, and sends nothing. Also called where nothing is open.
  virtual void Release() {}

  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override { return Below().WaitForData(milliseconds); }

  // With our time-outs and deadline as they are now.
  TZnVio& Below();
  const TZnVio& Below() const { return *below_; }
  // The same for a client of Kelvorn/Secure. What goes wrong there becomes our last error.
  kelvorn::TKvLink Link();
  // For a client's read that gave nothing, and for its write of which Write returns the result. The client's reason
  // becomes the last error, unless the link has given a better one.
  void NoteFailedRead(const std::string& reason);
  size_t NoteWrite(std::span<const TByteView> parts, bool isSent, const std::string& reason);
  // Whether this process is a forked child of the one that connected.
  bool IsInherited() const { return process_.IsInherited(); }

 private:
  void NoteFailure(const char* failure, const std::string& reason);
  void TakeLastError() { SetLastError(below_->LastError(), below_->LastErrorCode(), below_->TimedOut()); }

  const std::unique_ptr<TZnVio> below_;
  kelvorn::TProcessMark process_;
};

}  // namespace rynx
