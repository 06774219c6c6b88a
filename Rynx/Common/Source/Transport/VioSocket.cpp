#include "Transport/VioSocket.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/time.h>
#include <sys/uio.h>
#include <unistd.h>

namespace rynx {

using kelvorn::Format;

namespace {

// Signals that the host program gets neither end the wait nor prolong it.
bool WaitFor(int socket, short events, const TDeadline& deadline) {
  pollfd entry{socket, events, 0};
  int ready;
  do ready = poll(&entry, 1, deadline.Left());
  while (ready < 0 && errno == EINTR);
  return ready > 0;
}

std::string Describe(const std::string& failure, int code) {
  return Format("%s:\r\n%s.\r\nSocket Error Code: %d($%X)", failure, kelvorn::SystemErrorText(code), code, code);
}

constexpr const char* kAborted = "Socket was aborted";

}  // namespace

void TZnVioSocket::Open(const std::vector<TSocketAddress>& addresses, const std::string& target) {
  DropBuffer();
  const TDeadline deadline = Within(ConnectionTimeout());
  int code = 0;
  auto untried = static_cast<int>(addresses.size());
  for (const TSocketAddress& address : addresses) {
    // Each address gets an equal share of the time that is left, so that a silent one does not use up all.
    const int left = deadline.Left();
    code = TryAddress(address, left < 0 ? left : left / untried--);
    if (code == 0 || aborted_) break;
  }
  if (code == 0 && !aborted_) return;

  const bool created = Connected();
  CloseSocket();
  if (aborted_) throw SocketException(kAborted, ECONNABORTED);
  if (!created) throw SocketException(Describe("Cannot create TCP/IP socket", code), code);
  const std::string failure = Format("Cannot connect to server on host '%s'", target);
  throw SocketException(code == ETIMEDOUT ? failure + ": Connection timed out" : Describe(failure, code), code);
}

// Returns 0, or the errno of what went wrong.
int TZnVioSocket::TryAddress(const TSocketAddress& address, int milliseconds) {
  const int made = socket(address.Storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (made < 0) return errno;
  ReplaceSocket(made);
  if (aborted_) return ECONNABORTED;  // there was no socket yet to wake us through

  const TDeadline deadline(milliseconds);
  while (connect(made, address.Get(), address.Length) != 0) {
    if (errno == EAGAIN && address.Storage.ss_family == AF_UNIX) {
      // The queue of a local server is full, and nothing tells when it has room again.
      if (deadline.Left() == 0 || aborted_) return ETIMEDOUT;
      poll(nullptr, 0, 10);
      continue;
    }
    if (errno != EINPROGRESS && errno != EINTR) return errno;
    if (!WaitFor(made, POLLOUT, deadline)) return ETIMEDOUT;
    int code = 0;
    socklen_t length = sizeof code;
    getsockopt(made, SOL_SOCKET, SO_ERROR, &code, &length);
    if (code != 0) return code;
    break;
  }
  fcntl(made, F_SETFL, 0);  // from now on a call that waits is one call, not three
  return 0;
}

void TZnVioSocket::ReplaceSocket(int socket) {
  const std::lock_guard guard(lock_);
  if (socket_ >= 0) close(socket_);
  socket_ = socket;
  appliedReceiveTimeout_ = appliedSendTimeout_ = 0;
}

void TZnVioSocket::Close() {
  CloseSocket();
  DropBuffer();
  aborted_ = false;
}

// Closing would not wake a reader, and the number could soon belong to another file of the process.
void TZnVioSocket::Abort() {
  const std::lock_guard guard(lock_);
  aborted_ = true;
  if (socket_ >= 0) shutdown(socket_, SHUT_RDWR);
}

void TZnVioSocket::Shutdown() {
  if (socket_ >= 0) shutdown(socket_, SHUT_WR);
}

size_t TZnVioSocket::Available() {
  int count = 0;
  return Buffered() + (ioctl(socket_, FIONREAD, &count) == 0 ? count : 0);
}

void TZnVioSocket::SetOption(int level, int name, int value) {
  setsockopt(socket_, level, name, &value, sizeof value);
}

// Returns the flags for the call. The kernel's time-outs know nothing of a deadline: under one, MayRetry does the
// waiting.
int TZnVioSocket::ApplyTimeout(int option, int seconds, int& applied) {
  if (Deadline().IsLimited()) return MSG_DONTWAIT;
  seconds = std::max(seconds, 0);  // the system takes one below 0 for no patience at all
  if (seconds == applied) return 0;
  const timeval time{seconds, 0};
  setsockopt(socket_, SOL_SOCKET, option, &time, sizeof time);
  applied = seconds;
  return 0;
}

bool TZnVioSocket::IsOverdue(const char* failure) {
  if (!Deadline().HasPassed()) return false;
  SetLastError(Describe(failure, ETIMEDOUT), ETIMEDOUT, true);
  return true;
}

size_t TZnVioSocket::ReadNoWait(void* to, size_t count) {
  ClearLastError();
  constexpr const char* kFailure = "Error on data reading from the connection";
  if (IsOverdue(kFailure)) return 0;
  const int flags = ApplyTimeout(SO_RCVTIMEO, ReceiveTimeout(), appliedReceiveTimeout_);
  for (;;) {
    const ssize_t came = recv(socket_, to, count, flags);
    if (came > 0) return came;
    if (came == 0 && !aborted_) return 0;
    if (!MayRetry(POLLIN, ReceiveTimeout(), kFailure)) return 0;
  }
}

size_t TZnVioSocket::Write(std::span<const TByteView> parts) {
  ClearLastError();
  constexpr const char* kFailure = "Error on data writing to the connection";
  if (IsOverdue(kFailure)) return 0;
  const int flags = ApplyTimeout(SO_SNDTIMEO, SendTimeout(), appliedSendTimeout_);
  size_t total = 0;
  size_t first = 0;    // the part that holds the next byte to send,
  size_t skipped = 0;  // and how many of its bytes are gone
  while (first < parts.size()) {
    iovec pieces[16];
    msghdr message{};
    message.msg_iov = pieces;
    for (size_t i = first; i < parts.size() && message.msg_iovlen < std::size(pieces); ++i) {
      const TByteView piece = i == first ? parts[i].subspan(skipped) : parts[i];
      pieces[message.msg_iovlen++] = {const_cast<uint8_t*>(piece.data()), piece.size()};
    }
    const ssize_t sent = sendmsg(socket_, &message, MSG_NOSIGNAL | flags);
    if (sent < 0) {
      if (MayRetry(POLLOUT, SendTimeout(), kFailure)) continue;
      break;
    }
    total += sent;
    for (skipped += sent; first < parts.size() && skipped >= parts[first].size(); ++first)
      skipped -= parts[first].size();
  }
  return total;
}

// After a call that failed: whether to make it again. If not, the reason is noted.
bool TZnVioSocket::MayRetry(short events, int timeout, const char* failure) {
  int code = errno;
  if (aborted_) {
    SetLastError(kAborted, ECONNABORTED);
    return false;
  }
  if (code == EINTR || (code == EAGAIN && Deadline().IsLimited())) {
    // Another call would start the kernel's time-out anew: with a regular signal it would never pass.
    if (WaitFor(socket_, events, Within(timeout))) return true;
    code = EAGAIN;
  }
  const bool timedOut = code == EAGAIN;
  if (timedOut) code = ETIMEDOUT;
  SetLastError(Describe(failure, code), code, timedOut);
  return false;
}

bool TZnVioSocket::WaitForInput(int milliseconds) {
  if (!Connected()) throw SocketException("Socket not connected");
  return WaitFor(socket_, POLLIN, Earlier(Deadline(), TDeadline(milliseconds)));
}

}  // namespace rynx
