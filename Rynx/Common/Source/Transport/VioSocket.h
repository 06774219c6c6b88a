// What the transports over a socket of the operating system have in common.
#pragma once

#include <atomic>
#include <mutex>

#include "Transport/Addresses.h"
#include "Transport/Vio.h"

namespace rynx {

class TZnVioSocket : public TZnVio {
 public:
  ~TZnVioSocket() override { TZnVioSocket::Close(); }

  void Close() override;
  bool Connected() const override { return socket_ >= 0; }
  void Abort() override;
  void Shutdown() override;
  size_t Available() override;

  using TZnVio::Write;
  size_t Write(std::span<const TByteView> parts) override;

 protected:
  // Opens a socket to one of these addresses, in the place of the one before. The connection time-out covers them
  // all. `target` names the server in the messages.
  void Open(const std::vector<TSocketAddress>& addresses, const std::string& target);
  // Gives up a connection that did not become usable.
  void CloseSocket() { ReplaceSocket(-1); }
  void SetOption(int level, int name, int value);

  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override;

 private:
  void ReplaceSocket(int socket);
  int TryAddress(const TSocketAddress& address, int milliseconds);
  int ApplyTimeout(int option, int seconds, int& applied);
  bool IsOverdue(const char* failure);
  bool MayRetry(short events, int timeout, const char* failure);

  // Only the owner changes the socket; the lock keeps Abort from one that is being closed.
  int socket_ = -1;
  std::mutex lock_;
  std::atomic<bool> aborted_ = false;
  int appliedReceiveTimeout_ = 0;
  int appliedSendTimeout_ = 0;
};

}  // namespace rynx
