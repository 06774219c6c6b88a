// The client's side of SSH, over any link. libssh does the work.
#pragma once

#include <vector>

#include "Secure/SSHKey.h"
#include "Secure/SSHSession.h"

struct ssh_channel_struct;

namespace kelvorn {

enum class TKvSSHAuthentication : uint8_t { atPublicKey, atPassword, atKeyboardInteractive };
using enum TKvSSHAuthentication;

struct TKvSSHClientOptions {
  std::string User;
  std::string Password;
  std::optional<TKvSSHKey> PrivateKey;
  // Tried one after the other, until the server lets us in.
  std::vector<TKvSSHAuthentication> Authentication = {atPassword};
  // For keyboard-interactive: there is one response for each prompt, at first empty.
  std::function<void(const std::vector<std::string>& prompts, std::vector<std::string>& responses)>
      OnAuthenticationPrompt;

  // A server has several keys. It is asked for one of these types first.
  std::vector<std::string> HostKeyTypes;
  // Whether to believe a server with this key, asked before anything secret is sent. It may throw an error that says
  // more than a refusal. Without it, no server is believed.
  std::function<bool(const TKvSSHKey& key)> OnServerKeyValidate;
};

// One login, with its channels for one thread at a time. Destroying it sends nothing.
class TKvSSHClient {
 public:
  // Throws EKvError: seHostKeyNotVerifed, seAuthenticationFailed, seConnectionTimeout and others.
  TKvSSHClient(TKvLink link, const TKvSSHClientOptions& options);

  // Shows a server, which may drop a client that says nothing, that we are still there. The bytes go through `send`.
  bool SendKeepAlive(const std::function<bool(TByteView)>& send);

 private:
  friend class TKvSSHChannel;

  void CheckHostKey(const TKvSSHClientOptions& options);
  void LogIn(const TKvSSHClientOptions& options);
  int Authenticate(TKvSSHAuthentication way, const TKvSSHClientOptions& options);
  void AnswerPrompts(const TKvSSHClientOptions& options);

  TKvSSHSession session_;
};

// A TCP connection that the SSH server makes for us. It lasts as long as its client.
class TKvSSHChannel {
 public:
  // It is the server that looks the name up. Throws EKvError.
  TKvSSHChannel(TKvSSHClient& client, const std::string& destHost, int32_t destPort);

  // As Receive and Send of a link. The parts travel together.
  std::optional<size_t> ReadNoWait(void* to, size_t count);
  bool WriteBuffer(std::span<const TByteView> parts);
  // Whether ReadNoWait would find bytes, or the end. Waits for the link once, for at most that long, so that the
  // answer may be no before the time is over.
  bool Readable(int milliseconds);
  // Tells the other end that we will send no more.
  void Shutdown();

  // Why the channel has failed; empty where it has just ended, or where the link knows.
  std::string LastError() const { return session_.Failure(); }

 private:
  bool WriteAll(TByteView bytes);
  bool HasEnded() const;

  TKvSSHSession& session_;
  ssh_channel_struct* const handle_;
  TBytes gathered_ = TBytes(128 << 10);
};

}  // namespace kelvorn
