// A session of libssh that runs over a link. For the SSH client and its channels.
#pragma once

#include <string>

#include "Base/Errors.h"
#include "Secure/Link.h"

struct ssh_session_struct;

namespace kelvorn {

// libssh wants a descriptor, so it gets one end of a socket pair, and whoever waits for it carries the bytes between
// the other end and the link. No thread is needed, and time-outs, signals and aborting stay those of the link. libssh
// never waits, and reads none of the user's or the system's SSH files.
class TKvSSHSession {
 public:
  enum class TTurn { moved, timedOut, ended };

  explicit TKvSSHSession(TKvLink link);
  TKvSSHSession(const TKvSSHSession&) = delete;
  TKvSSHSession& operator=(const TKvSSHSession&) = delete;
  // Sends nothing.
  ~TKvSSHSession();

  ssh_session_struct* Handle() const { return handle_; }

  // Agrees on keys with the server. Throws EKvError.
  void Connect();
  // Repeats a call of libssh as long as it answers `again`, and returns its last answer. Throws EKvError where the
  // link ends or times out before.
  int Drive(int again, const std::function<int()>& call);

  // For a call that could not go on: gives it something new to work on, for which it waits at most that long. -1
  // leaves the limit to the link.
  TTurn Turn(int milliseconds = -1);
  // Sends all that libssh has to say, over the link or in another way. After false the session is of no use.
  bool Flush() { return Flush(link_.Send); }
  bool Flush(const std::function<bool(TByteView)>& send);

  // Why the session is of no more use; empty where it is, or where only the link knows.
  std::string Failure() const;
  // The code's text, with libssh's last complaint behind it.
  EKvError Error(TKvErrorCode code) const;

 private:
  bool HasUnreadInput() const;
  TTurn Receive(int milliseconds);

  const TKvLink link_;
  TBytes buffer_;
  ssh_session_struct* handle_;
  int ourEnd_ = -1;
  uint64_t sent_ = 0;
  bool isBroken_ = false;
};

}  // namespace kelvorn
