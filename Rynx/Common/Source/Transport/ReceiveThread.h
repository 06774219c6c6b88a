// The thread behind the asynchronous receive of a transport.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "Async/Thread.h"

namespace rynx {

class TZnVio;

// While it is armed it waits for the transport's data, and calls back. When it ends by itself, it closes the
// transport. A callback may do anything with the transport, even destroy it.
class TAsyncReceiveThread {
 public:
  explicit TAsyncReceiveThread(TZnVio& vio);
  ~TAsyncReceiveThread();

  // Whether the caller runs on the receive thread of this transport.
  static bool IsServing(const TZnVio& vio);

  bool IsArmed() const;
  void Restart(std::function<void()> callback, std::span<uint8_t> buffer = {});
  // Waits for a callback that runs on the thread. Returns the buffer that it was armed with.
  std::span<uint8_t> Pause();

  // It ends when it next wakes.
  void Terminate();
  bool IsTerminated() const;
  // For the owner who is closing the transport: aborts that to wake the thread, and waits for its end.
  void Dismiss();

 private:
  struct TState;

  const std::shared_ptr<TState> state_;  // the thread holds it too
  kelvorn::TProcessMark process_;
  kelvorn::TKvThread thread_;
};

}  // namespace rynx
