// Lines and gathered writes over a connection that knows only bytes.
#pragma once

#include <iosfwd>

#include "Async/Cancellation.h"
#include "Base/Encoding.h"

namespace rynx {

// For one thread at a time. An exception of a read loses nothing: what has come of a line waits for the next call.
class TZnWebHandler {
 public:
  TZnWebHandler() = default;
  TZnWebHandler(const TZnWebHandler&) = delete;
  TZnWebHandler& operator=(const TZnWebHandler&) = delete;
  virtual ~TZnWebHandler() = default;

  virtual bool IsValid() const = 0;
  [[noreturn]] virtual void RaiseLastError() const = 0;
  bool WaitForData(int milliseconds) { return Buffered() != 0 || WaitForInput(milliseconds); }

  // Between these two, small writes leave together.
  void BeginWriteBuffering() { isWriteBuffering_ = true; }
  void EndWriteBuffering();
  void Write(kelvorn::TByteView bytes);
  void WriteLine(std::string_view text, const kelvorn::Encoding& encoding = kelvorn::Encoding::Default);

  // What is buffered, and what one read of the connection adds. Without a target the bytes are dropped.
  size_t Read(void* to, size_t count);
  size_t Read(std::ostream& stream, size_t count);
  // Up to CR LF, without them. Empty when the connection is not valid; its last error when it ends before.
  std::string ReadLine(const kelvorn::TKvCancellationToken* token = nullptr,
                       const kelvorn::Encoding& encoding = kelvorn::Encoding::Default);

  size_t Buffered() const { return readEnd_ - readStart_; }
  // Reads once if fewer bytes are buffered and some come in time; a negative time reads nothing. Returns Buffered().
  size_t CheckForDataOnSource(size_t needed, int milliseconds);
  void ClearBuffer();

 protected:
  // Writes all, or throws.
  virtual void InternalWrite(kelvorn::TByteView bytes) = 0;
  // One read; 0 at the end and on a failure.
  virtual size_t ReadNoWait(void* to, size_t count) = 0;
  virtual bool WaitForInput(int /*milliseconds*/) { return false; }

 private:
  kelvorn::TByteView Unread() const { return {readBuffer_.data() + readStart_, Buffered()}; }
  kelvorn::TByteView Take(size_t count);
  bool Fill();
  void Flush();

  kelvorn::TBytes readBuffer_;
  size_t readStart_ = 0;
  size_t readEnd_ = 0;
  kelvorn::TBytes writeBuffer_;
  bool isWriteBuffering_ = false;
};

}  // namespace rynx
