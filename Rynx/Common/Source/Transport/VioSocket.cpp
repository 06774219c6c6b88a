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

// Signals that the host program gets neither end the wait nor prolong it. Returns what poll does.
int WaitFor(int socket, short events, const TDeadline& deadline) {
  pollfd entry{socket, events, 0};
  int ready;
  do ready = poll(&entry, 1, deadline.Left());
  while (ready < 0 && errno == EINTR);
  return ready;
}

std::string Describe(const std::string& failure, int code) {
  return Format("%s:\r\n%s.\r\nSocket Error Code: %d($%X)", failure, kelvorn::SystemErrorText(code), code, code);
}

constexpr const char* kAborted = "Socket was aborted";
constexpr const char* kNoSocket = "Cannot create TCP/IP socket";
constexpr const char* kNoOption = "Error on retrieving socket options";

}  // namespace

void TZnVioSocket::Open(std::vector<TSocketAddress> addresses, const std::string& target,
                        const std::vector<TSocketAddress>& sources) {
  Reset();
  if (KnowsAddress()) addresses = {*reached_};
  const TDeadline deadline = Within(ConnectionTimeout());
  int code = 0;
  auto untried = static_cast<int>(addresses.size());
  for (const TSocketAddress& address : addresses) {
    // Each address gets an equal share of the time that is left, so that a silent one does not use up all.
    const int left = deadline.Left();
    code = TryAddress(address, sources, left < 0 ? left : left / untried--);
    if (code == 0 && reached_) *reached_ = address;
    if (code == 0 || aborted_) break;
  }
  if (code == 0 && !aborted_) return;

  const bool created = Connected();
  CloseSocket();
  if (aborted_) Fail(kAborted, ECONNABORTED);
  if (!created) FailWith(kNoSocket, code);
  const std::string failure = Format("Cannot connect to server on host '%s'", target);
  Fail(code == ETIMEDOUT ? failure + ": Connection timed out" : Describe(failure, code), code);
}

void TZnVioSocket::OpenBound(const TSocketAddress& address, const std::string& name) {
  Reset();
  if (const int code = CreateSocket(address.Storage.ss_family)) FailWith(kNoSocket, code);
  TrySetOption(SOL_SOCKET, SO_REUSEADDR, 1);
  if (bind(socket_, address.Get(), address.Length) == 0) return;
  const int code = errno;
  CloseSocket();
  FailWith(Format("Cannot bind to address '%s'", name), code);
}

void TZnVioSocket::Reset() {
  if (IsClosedByReceiveThread()) Close();
  DropBuffer();
  ClearLastError();
}

// Here and below: returns 0, or the errno of what went wrong.
int TZnVioSocket::CreateSocket(int family) {
  const int made = socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (made < 0) return errno;
  ReplaceSocket(made);
  // Before the connection is made: its first packet tells the peer how far the window can grow.
  if (sendBuffer_ != kOwnChoice && sendBuffer_ > 0) TrySetOption(SOL_SOCKET, SO_SNDBUF, sendBuffer_);
  if (receiveBuffer_ != kOwnChoice) TrySetOption(SOL_SOCKET, SO_RCVBUF, receiveBuffer_);
  return 0;
}

int TZnVioSocket::TryAddress(const TSocketAddress& address, const std::vector<TSocketAddress>& sources,
                             int milliseconds) {
  const int family = address.Storage.ss_family;
  if (const int code = CreateSocket(family)) return code;
  if (aborted_) return ECONNABORTED;  // there was no socket yet to wake us through
  const int made = socket_;
  if (!sources.empty()) {
    const auto source = std::ranges::find(sources, family, [](auto& each) { return each.Storage.ss_family; });
    if (source == sources.end()) return EAFNOSUPPORT;
    if (bind(made, source->Get(), source->Length) != 0) return errno;
  }

  const TDeadline deadline(milliseconds);
  while (connect(made, address.Get(), address.Length) != 0) {
    if (errno == EAGAIN && family == AF_UNIX) {
      // The queue of a local server is full, and nothing tells when it has room again.
      if (deadline.Left() == 0 || aborted_) return ETIMEDOUT;
      poll(nullptr, 0, 10);
      continue;
    }
    if (errno != EINPROGRESS && errno != EINTR) return errno;
    if (WaitFor(made, POLLOUT, deadline) <= 0) return ETIMEDOUT;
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
  CloseWith([this] {
    CloseSocket();
    DropBuffer();
    aborted_ = false;
  });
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
  RequireSocket();
  int count = 0;
  if (ioctl(socket_, FIONREAD, &count) != 0) FailWith(kNoOption, errno);
  return Buffered() + count;
}

int TZnVioSocket::GetSocketOption(int level, int name) {
  RequireSocket();
  int value = 0;
  socklen_t length = sizeof value;
  if (getsockopt(socket_, level, name, &value, &length) != 0) FailWith(kNoOption, errno);
  return value;
}

void TZnVioSocket::SetSocketOption(int level, int name, int value) {
  RequireSocket();
  if (!TrySetOption(level, name, value)) FailWith("Error on setting socket options", errno);
}

bool TZnVioSocket::TrySetOption(int level, int name, int value) {
  return setsockopt(socket_, level, name, &value, sizeof value) == 0;
}

void TZnVioSocket::SetSendBuffer(int bytes) {
  if (std::exchange(sendBuffer_, bytes) != bytes && Connected() && bytes > 0)
    SetSocketOption(SOL_SOCKET, SO_SNDBUF, bytes);
}

void TZnVioSocket::SetReceiveBuffer(int bytes) {
  if (std::exchange(receiveBuffer_, bytes) != bytes && Connected()) SetSocketOption(SOL_SOCKET, SO_RCVBUF, bytes);
}

void TZnVioSocket::RequireSocket() const {
  if (!Connected()) throw SocketException(kelvorn::ErrorText(kelvorn::seSocketNotConnected));
}

void TZnVioSocket::Fail(const std::string& message, int code) {
  SetLastError(message, code);
  throw SocketException(message, code);
}

void TZnVioSocket::FailWith(const std::string& failure, int code) {
  Fail(Describe(failure, code), code);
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
  if (socket_ < 0) {
    SetLastError(kelvorn::ErrorText(kelvorn::seSocketNotConnected), 0);
    return 0;
  }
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
  if (socket_ < 0) {
    SetLastError(Format("%s: Invalid socket", kFailure), 0);
    return 0;
  }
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
    if (WaitFor(socket_, events, Within(timeout)) > 0) return true;
    code = EAGAIN;
  }
  const bool timedOut = code == EAGAIN;
  if (timedOut) code = ETIMEDOUT;
  SetLastError(Describe(failure, code), code, timedOut);
  return false;
}

bool TZnVioSocket::WaitForInput(int milliseconds) {
  RequireSocket();
  const int ready = WaitFor(socket_, POLLIN, Earlier(Deadline(), TDeadline(milliseconds)));
  if (ready < 0) FailWith("Error on data waiting from the connection", errno);
  return ready > 0;
}

}  // namespace rynx
