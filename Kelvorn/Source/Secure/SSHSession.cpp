#include "Secure/SSHSession.h"

#include <fcntl.h>
#include <libssh/libssh.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr size_t kReceiveAtOnce = 32 << 10;  // an empty socket pair is sure to take as much
constexpr size_t kSendAtOnce = 144 << 10;

}  // namespace

TKvSSHSession::TKvSSHSession(TKvLink link) : link_(std::move(link)), buffer_(kSendAtOnce), handle_(ssh_new()) {
  if (!handle_) throw std::bad_alloc();
  const bool no = false;
  ssh_options_set(handle_, SSH_OPTIONS_PROCESS_CONFIG, &no);
  for (const auto option : {SSH_OPTIONS_SSH_DIR, SSH_OPTIONS_KNOWNHOSTS, SSH_OPTIONS_GLOBAL_KNOWNHOSTS})
    ssh_options_set(handle_, option, "/dev/null");
  ssh_options_set(handle_, SSH_OPTIONS_HOST, "server");  // it insists on a name, for which it has no use
  ssh_set_blocking(handle_, 0);
}

// ssh_free closes libssh's end unless a failure has done so. After ssh_disconnect nobody could tell who has to.
TKvSSHSession::~TKvSSHSession() {
  ssh_free(handle_);
  if (ourEnd_ >= 0) close(ourEnd_);
}

void TKvSSHSession::Connect() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends) != 0)
    throw EKvError("Cannot create a socket pair: " + SystemErrorText(errno));
  ourEnd_ = ends[1];
  ssh_options_set(handle_, SSH_OPTIONS_FD, &ends[0]);
  const int result = Drive(SSH_AGAIN, [this] {
    const int step = ssh_connect(handle_);
    // It has made its end blocking, and would wait for ever for us to empty it.
    if (const int end = ssh_get_fd(handle_); end >= 0) fcntl(end, F_SETFL, O_NONBLOCK);
    return step;
  });
  if (result != SSH_OK) throw Error(seVerifyKeyExAlgFailed);
}

int TKvSSHSession::Drive(int again, const std::function<int()>& call) {
  for (;;) {
    if (const int result = call(); result != again) return result;
    const TTurn turn = Turn();
    if (turn == TTurn::timedOut) throw EKvError(seConnectionTimeout);
    if (turn == TTurn::ended) throw Error(seConnectionClosed);
  }
}

TKvSSHSession::TTurn TKvSSHSession::Turn(int milliseconds) {
  const uint64_t sentBefore = sent_;
  if (!Flush() || ssh_get_status(handle_) & (SSH_CLOSED | SSH_CLOSED_ERROR)) return TTurn::ended;
  return sent_ != sentBefore || HasUnreadInput() ? TTurn::moved : Receive(milliseconds);
}

// libssh takes little at each call. It gets more only when it has taken all, or the pair would overflow.
bool TKvSSHSession::HasUnreadInput() const {
  int count = 0;
  return ioctl(ssh_get_fd(handle_), FIONREAD, &count) == 0 && count > 0;
}

TKvSSHSession::TTurn TKvSSHSession::Receive(int milliseconds) {
  if (milliseconds >= 0 && !link_.WaitForData(milliseconds)) return TTurn::timedOut;
  const std::optional<size_t> came = link_.Receive(buffer_.data(), kReceiveAtOnce);
  if (!came) return TTurn::timedOut;
  if (*came == 0) return TTurn::ended;
  isBroken_ = send(ourEnd_, buffer_.data(), *came, MSG_NOSIGNAL) != static_cast<ssize_t>(*came);
  return isBroken_ ? TTurn::ended : TTurn::moved;
}

bool TKvSSHSession::Flush(const std::function<bool(TByteView)>& send) {
  while (!isBroken_) {
    // What libssh still holds goes first into the pair, so that all leaves together: in a tunnel, as one request.
    const auto isPending = [this] { return (ssh_get_status(handle_) & SSH_WRITE_PENDING) != 0; };
    if (isPending() && ssh_blocking_flush(handle_, 0) == SSH_ERROR) return false;
    const ssize_t size = std::max<ssize_t>(recv(ourEnd_, buffer_.data(), buffer_.size(), 0), 0);
    sent_ += size;
    if (size > 0) isBroken_ = !send({buffer_.data(), static_cast<size_t>(size)});
    if (static_cast<size_t>(size) < buffer_.size() && !isPending()) break;
  }
  return !isBroken_;
}

std::string TKvSSHSession::Failure() const {
  if (isBroken_) return ErrorText(seCannotWriteSocketData);
  return ssh_get_error_code(handle_) == SSH_FATAL ? ssh_get_error(handle_) : "";
}

EKvError TKvSSHSession::Error(TKvErrorCode code) const {
  const std::string reason = ssh_get_error(handle_);
  return EKvError(code, std::string(Trim(ErrorText(code))) + (reason.empty() ? "" : ": " + reason));
}

}  // namespace kelvorn
