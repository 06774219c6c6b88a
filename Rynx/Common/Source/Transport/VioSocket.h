// What the transports over a socket of the operating system have in common.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "Transport/Addresses.h"
#include "Transport/Vio.h"

namespace rynx {

class TZnVioSocket : public TZnVio {
 public:
  ~TZnVioSocket() override { CloseSocket(); }

  // A descendant calls it in its destructor, so that the receive thread never meets half an object.
  void Close() final;
  bool Connected() const override { return socket_ >= 0 && !IsClosedByReceiveThread(); }
  void Abort() override;
  void Shutdown() override;
  size_t Available() override;

  using TZnVio::Write;
  size_t Write(std::span<const TByteView> parts) override;

  // The descriptor, -1 without one. It stays ours.
  int GetSocket() const { return socket_; }
  // Of an open socket. They throw SocketException.
  int GetSocketOption(int level, int name);
  void SetSocketOption(int level, int name, int value);

  // The sizes of the system's buffers, in bytes. A new socket is left to size them itself while they stand at 8192.
  int SendBuffer() const { return sendBuffer_; }
  int ReceiveBuffer() const { return receiveBuffer_; }
  void SetSendBuffer(int bytes);
  void SetReceiveBuffer(int bytes);

  // The first connection of all sockets that share it leaves the address there that it has reached. The later ones
  // go to no other, whatever their names stand for by then.
  void ShareAddress(std::shared_ptr<TSocketAddress> reached) { reached_ = std::move(reached); }

 protected:
  bool KnowsAddress() const { return reached_ && reached_->Length > 0; }
  // Opens a socket to one of these addresses, in the place of the one before. The connection time-out covers them
  // all. `target` names the server in the messages. Where there are `sources`, the connection leaves from one of
  // them.
  void Open(std::vector<TSocketAddress> addresses, const std::string& target,
            const std::vector<TSocketAddress>& sources = {});
  // The same for a socket that is bound to the address, and never waits.
  void OpenBound(const TSocketAddress& address, const std::string& name);
  // Takes this descriptor over, in the place of the one before.
  void ReplaceSocket(int socket);
  // Gives up a connection that did not become usable.
  void CloseSocket() { ReplaceSocket(-1); }
  // Looks a host up, but not for longer than the deadline allows, nor behind an Abort: then there are no addresses,
  // and Open says why.
  std::vector<TSocketAddress> Resolve(const std::string& host, int32_t port, TIPVersion version) const {
    return ResolveHost(host, port, version, Deadline(), &aborted_);
  }
  // For options that we can do without.
  bool TrySetOption(int level, int name, int value);

  // These throw SocketException. The last two note it as the last error; FailWith says what the system says.
  void RequireSocket() const;
  [[noreturn]] void Fail(const std::string& message, int code = 0);
  [[noreturn]] void FailWith(const std::string& failure, int code);

  size_t ReadNoWait(void* to, size_t count) override;
  bool WaitForInput(int milliseconds) override;

 private:
  static constexpr int kOwnChoice = 8192;

  void Reset();
  int CreateSocket(int family);
  int TryAddress(const TSocketAddress& address, const std::vector<TSocketAddress>& sources, int milliseconds);
  int ApplyTimeout(int option, int seconds, int& applied);
  bool IsOverdue(const char* failure);
  bool MayRetry(short events, int timeout, const char* failure);

  // Only the owner changes the socket; the lock keeps Abort from one that is being closed.
  int socket_ = -1;
  std::mutex lock_;
  std::atomic<bool> aborted_ = false;
  int sendBuffer_ = kOwnChoice;
  int receiveBuffer_ = kOwnChoice;
  int appliedReceiveTimeout_ = 0;
  int appliedSendTimeout_ = 0;
  std::shared_ptr<TSocketAddress> reached_;
};

}  // namespace rynx
