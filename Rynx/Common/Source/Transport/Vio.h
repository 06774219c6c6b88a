// The byte stream between the driver and a server, whatever carries it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <utility>

#include "Base/Bytes.h"
#include "Base/Errors.h"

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

// Belongs to one thread, apart from Abort. Time-outs are in seconds, 0 for none; they may change at any time.
class TZnVio {
 public:
  TZnVio() = default;
  TZnVio(const TZnVio&) = delete;
  TZnVio& operator=(const TZnVio&) = delete;
  virtual ~TZnVio() = default;

  // Throws SocketException. After Close a transport may be connected again.
  virtual void Connect() = 0;
  virtual void Close() = 0;
  virtual bool Connected() const = 0;

  // For any thread: wakes the owner from whatever it waits for, and lets everything fail until the owner has
  // called Close.
  virtual void Abort() = 0;

  // Waits for `count` bytes. Fewer mean that the stream has ended (LastError() is empty), has failed, or that the
  // receive time-out has passed; after a time-out no byte is lost, and the next Read goes on where this one stopped.
  size_t Read(void* to, size_t count) {
    if (count > static_cast<size_t>(end_ - next_)) return ReadBeyondBuffer(static_cast<uint8_t*>(to), count);
    std::copy_n(next_, count, static_cast<uint8_t*>(to));
    next_ += count;
    return count;
  }

  // Sends the parts one after the other, in one system call where that is possible. Returns the bytes sent; fewer
  // than the parts hold mean a failure or a time-out.
  virtual size_t Write(std::span<const TByteView> parts) = 0;
  size_t Write(TByteView bytes) { return Write(std::span(&bytes, 1)); }

  // Whether Read would find bytes, or the end of the stream, within that time; -1 waits without limit.
  bool WaitForData(int milliseconds) { return next_ != end_ || WaitForInput(milliseconds); }

  // Why the last Read or Write came up short.
  const std::string& LastError() const { return lastError_; }
  int32_t LastErrorCode() const { return lastErrorCode_; }
  // It was our own time-out: the connection itself may be well.
  bool TimedOut() const { return timedOut_; }

  int ConnectionTimeout() const { return connectionTimeout_; }
  int ReceiveTimeout() const { return receiveTimeout_; }
  int SendTimeout() const { return sendTimeout_; }
  void SetConnectionTimeout(int seconds) { connectionTimeout_ = seconds; }
  void SetReceiveTimeout(int seconds) { receiveTimeout_ = seconds; }
  void SetSendTimeout(int seconds) { sendTimeout_ = seconds; }

 protected:
  // One read of at most `count` bytes, at least one unless the stream has ended or failed.
  virtual size_t ReadNoWait(void* to, size_t count) = 0;
  virtual bool WaitForInput(int milliseconds) = 0;

  void SetLastError(std::string text, int32_t code, bool timedOut = false) {
    lastError_ = std::move(text);
    lastErrorCode_ = code;
    timedOut_ = timedOut;
  }
  void ClearLastError() { SetLastError({}, 0); }
  // Forgets what was read ahead: it belongs to the connection before.
  void DropBuffer() { next_ = end_ = buffer_; }

 private:
  size_t ReadBeyondBuffer(uint8_t* to, size_t count);

  const uint8_t* next_ = buffer_;
  const uint8_t* end_ = buffer_;
  int connectionTimeout_ = 0;
  int receiveTimeout_ = 30;
  int sendTimeout_ = 0;
  int32_t lastErrorCode_ = 0;
  bool timedOut_ = false;
  std::string lastError_;
  uint8_t buffer_[32768];  // read ahead; never cleared
};

}  // namespace rynx
