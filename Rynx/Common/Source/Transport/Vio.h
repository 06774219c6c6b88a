// The byte stream between the driver and a server, whatever carries it.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>

#include "Base/Bytes.h"
#include "Base/Errors.h"
#include "Transport/Deadline.h"

namespace rynx {

using kelvorn::TByteView;

// A transport failed. The code is an errno, for an unknown host that of getaddrinfo, or 0.
class SocketException : public kelvorn::Exception {
 public:
  explicit SocketException(std::string message, int32_t code = 0) : Exception(std::move(message)), code_(code) {}

  int32_t ErrorCode() const { return code_; }

 private:
  int32_t code_;
};

class TAsyncReceiveThread;

// Belongs to one thread, apart from Abort and the asynchronous receive. Time-outs are in seconds, 0 for none; they
// may change at any time.
class TZnVio {
 public:
  using TNotifyEvent = std::function<void(TZnVio& sender)>;

  TZnVio();
  TZnVio(const TZnVio&) = delete;
  TZnVio& operator=(const TZnVio&) = delete;
  virtual ~TZnVio();

  // Throws SocketException. After Close a transport may be connected again.
  virtual void Connect() = 0;
  virtual void Close() = 0;
  virtual bool Connected() const = 0;

  // For any thread: wakes the owner from whatever it waits for, and lets everything fail until the owner has
  // called Close.
  virtual void Abort() = 0;
  // Tells the peer that we will send no more, where the transport has a way to.
  virtual void Shutdown() {}

  // Whether TLS runs, and the switch to it on the open connection, which throws what the handshake has found wrong.
  // A transport without TLS stays as it is.
  virtual bool IsSecure() const { return false; }
  virtual void SetIsSecure(bool) {}
  // Agrees on new keys with the peer.
  virtual void Renegotiate() { throw kelvorn::NotSupportedException("Not overriden in an inherited class"); }

  // Waits for `count` bytes. Fewer mean that the stream has ended (LastError() is empty), has failed, or that the
  // receive time-out has passed; after a time-out no byte is lost, and the next Read goes on where this one stopped.
  size_t Read(void* to, size_t count) {
    if (count > static_cast<size_t>(end_ - next_)) return ReadBeyondBuffer(static_cast<uint8_t*>(to), count);
    std::copy_n(next_, count, static_cast<uint8_t*>(to));
    next_ += count;
    return count;
  }

  // One read: what was read ahead, or else what comes next, at least one byte and at most `count`. 0 as for Read.
  size_t ReadSome(void* to, size_t count) {
    return next_ == end_ ? ReadNoWait(to, count) : Read(to, std::min(count, Buffered()));
  }
  // Bytes that were read ahead.
  size_t Buffered() const { return end_ - next_; }
  // Bytes that can be read without waiting; 1 where the transport only knows that there are some.
  virtual size_t Available() { return next_ != end_ ? Buffered() : WaitForInput(0); }

  // Sends the parts one after the other, in one system call where that is possible. Returns the bytes sent; fewer
  // than the parts hold mean a failure or a time-out.
  virtual size_t Write(std::span<const TByteView> parts) = 0;
  size_t Write(TByteView bytes) { return Write(std::span(&bytes, 1)); }

  // Whether Read would find bytes, or the end of the stream, within that time; -1 waits without limit.
  bool WaitForData(int milliseconds) { return next_ != end_ || WaitForInput(milliseconds); }

  // Why the last Read or Write came up short.
  std::string LastError() const;
  int32_t LastErrorCode() const { return lastErrorCode_; }
  // It was our own time-out: the connection itself may be well.
  bool TimedOut() const { return timedOut_; }

  int ConnectionTimeout() const { return connectionTimeout_; }
  int ReceiveTimeout() const { return receiveTimeout_; }
  int SendTimeout() const { return sendTimeout_; }
  void SetConnectionTimeout(int seconds) { connectionTimeout_ = seconds; }
  void SetReceiveTimeout(int seconds) { receiveTimeout_ = seconds; }
  void SetSendTimeout(int seconds) { sendTimeout_ = seconds; }
  int Timeout() const { return receiveTimeout_; }
  void SetTimeout(int seconds) { connectionTimeout_ = receiveTimeout_ = seconds; }

  // Time-outs count anew for each wait, so a peer that drips bytes never meets them. The deadline is for all that is
  // done until it is taken back: when it has passed, connecting, reading and writing fail as timed out.
  const TDeadline& Deadline() const { return deadline_; }
  void SetDeadline(const TDeadline& deadline) { deadline_ = deadline; }

  // The next Close calls the handler, once, when it has done its work; what the handler throws is dropped.
  TNotifyEvent OnClose() const;
  void SetOnClose(TNotifyEvent handler);

  // Receiving on a thread of the transport's own, which is made on first use. Meanwhile the owner may write to a
  // socket; a transport with a protocol of its own is left to the callbacks. When one of them throws, or the receive
  // ends otherwise, the thread closes the transport.
  //
  // The callback is called when there is something to read. It calls EndReceive, which reads once into the buffer,
  // and then BeginReceive for more. 0 bytes end the receive; a failure is thrown as SocketException.
  void BeginReceive(std::span<uint8_t> buffer, std::function<void()> callback);
  size_t EndReceive();
  // The other way: OnAsyncReceive is called as long as there is something to read, or the stream's end to notice.
  // When it has been switched off, no call is under way.
  bool NonBlocking() const { return nonBlocking_; }
  void SetNonBlocking(bool value);
  TNotifyEvent OnAsyncReceive() const;
  void SetOnAsyncReceive(TNotifyEvent handler);
  // The thread ends the receive when it next wakes.
  void StopAsync();

 protected:
  // The frame of every Close: ends the receive thread, calls `close` and then OnClose. On the receive thread itself
  // it aborts the transport instead, since the owner may be using what `close` frees; that is left to the owner's
  // Close.
  void CloseWith(const std::function<void()>& close);
  bool IsClosedByReceiveThread() const { return isClosedByReceiveThread_; }
  virtual bool CanReceiveAsync() const { return true; }

  // The end of a wait that begins now and has this time-out.
  TDeadline Within(int seconds) const { return Earlier(deadline_, TDeadline::OfSeconds(seconds)); }

  // One read of at most `count` bytes, at least one unless the stream has ended or failed.
  virtual size_t ReadNoWait(void* to, size_t count) = 0;
  virtual bool WaitForInput(int milliseconds) = 0;

  void SetLastError(std::string text, int32_t code, bool timedOut = false);
  void ClearLastError() {
    if (hasError_) SetLastError({}, 0);
  }
  // Forgets what was read ahead: it belongs to the connection before.
  void DropBuffer() { next_ = end_ = buffer_; }
  // Before the switch to TLS: what was read ahead has come unprotected, and would be taken for the peer's own words.
  void RefuseReadAhead() const {
    if (next_ != end_) throw kelvorn::EKvError(kelvorn::seErrorHandshakeProcedure);
  }

 private:
  friend class TAsyncReceiveThread;

  size_t ReadBeyondBuffer(uint8_t* to, size_t count);
  TAsyncReceiveThread& ReceiveThread();

  const uint8_t* next_ = buffer_;
  const uint8_t* end_ = buffer_;
  int connectionTimeout_ = 0;
  int receiveTimeout_ = 30;
  int sendTimeout_ = 0;
  TDeadline deadline_;

  // What the owner shares with the receive thread. The lock is for the text and the handlers.
  mutable std::mutex lock_;
  std::string lastError_;
  std::atomic<int32_t> lastErrorCode_ = 0;
  std::atomic<bool> timedOut_ = false;
  std::atomic<bool> hasError_ = false;
  TNotifyEvent onClose_;
  TNotifyEvent onAsyncReceive_;
  std::atomic<bool> nonBlocking_ = false;
  std::atomic<bool> isClosedByReceiveThread_ = false;
  std::unique_ptr<TAsyncReceiveThread> receiveThread_;

  uint8_t buffer_[32768];  // read ahead; never cleared
};

// Holds a transport to a deadline for a while; an earlier one that it has already stays in force.
class TDeadlineScope {
 public:
  TDeadlineScope(TZnVio& vio, const TDeadline& deadline) : vio_(vio), before_(vio.Deadline()) {
    vio.SetDeadline(Earlier(before_, deadline));
  }
  TDeadlineScope(const TDeadlineScope&) = delete;
  TDeadlineScope& operator=(const TDeadlineScope&) = delete;
  ~TDeadlineScope() { vio_.SetDeadline(before_); }

 private:
  TZnVio& vio_;
  const TDeadline before_;
};

}  // namespace rynx
