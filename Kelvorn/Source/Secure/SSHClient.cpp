/*
 * Logs in to an SSH server and carries TCP connections through it, with libssh. The client's
 * constructor keeps a strict order: options, handshake, host key, authentication, so that no
 * password goes out before the key is accepted. Calls that libssh wants repeated go through
 * session_.Drive, while reading and writing on a channel alternate between libssh and single turns
 * of the session. A channel holds a reference to its client's session and must not be used after
 * the client is gone.
 */
#include "Secure/SSHClient.h"

#include <libssh/libssh.h>

#include <algorithm>

namespace kelvorn {
namespace {

using TTurn = TKvSSHSession::TTurn;

// The fastest first; those in CBC mode are for servers that know no others.
constexpr const char* kCiphers =
    "aes256-gcm@openssh.com,aes128-gcm@openssh.com,aes256-ctr,aes192-ctr,aes128-ctr,chacha20-poly1305@openssh.com,"
    "aes256-cbc,aes192-cbc,aes128-cbc";

// RSA is the one key type here with several signature algorithms; the one with SHA-1 stands last.
constexpr struct {
  std::string_view KeyType, Algorithms;
} kSignatures[] = {
    {"ssh-ed25519", "ssh-ed25519"},
    {"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256"},
    {"ecdsa-sha2-nistp384", "ecdsa-sha2-nistp384"},
    {"ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521"},
    {"ssh-rsa", "rsa-sha2-512,rsa-sha2-256,ssh-rsa"},
};

// Moves the algorithms of the wanted types to the front and keeps the table's order otherwise. For
// "ssh-rsa" the list begins "rsa-sha2-512,rsa-sha2-256,ssh-rsa,ssh-ed25519". Nothing is left out,
// so a server without the wanted type can still be reached, and unknown types have no effect.
std::string SignatureAlgorithms(const std::vector<std::string>& firstKeyTypes) {
  std::string first, others;
  for (const auto& [keyType, algorithms] : kSignatures)
    (std::ranges::count(firstKeyTypes, keyType) > 0 ? first : others) += std::string(algorithms) + ",";
  first += others;
  // Drops the last comma. The table is not empty, so there is one.
  first.pop_back();
  return first;
}

}  // namespace

TKvSSHClient::TKvSSHClient(TKvLink link, const TKvSSHClientOptions& options) : session_(std::move(link)) {
  if (options.User.empty()) throw EKvError(seEmptyUsername);
  const std::pair<ssh_options_e, std::string> settings[] = {
      {SSH_OPTIONS_USER, options.User},
      {SSH_OPTIONS_CIPHERS_C_S, kCiphers},
      {SSH_OPTIONS_CIPHERS_S_C, kCiphers},
      {SSH_OPTIONS_HOSTKEYS, SignatureAlgorithms(options.HostKeyTypes)},
      {SSH_OPTIONS_PUBLICKEY_ACCEPTED_TYPES, SignatureAlgorithms({})},
  };
  // Must happen before Connect, since the handshake negotiates from these lists.
  for (const auto& [option, value] : settings)
    if (ssh_options_set(session_.Handle(), option, value.c_str()) != SSH_OK) throw session_.Error(seInvalidInputArgs);
  session_.Connect();
  CheckHostKey(options);
  LogIn(options);
}

void TKvSSHClient::CheckHostKey(const TKvSSHClientOptions& options) {
  ssh_key key = nullptr;
  if (ssh_get_server_publickey(session_.Handle(), &key) != SSH_OK) throw session_.Error(seHostKeysNotFound);
  const TKvSSHKey hostKey(key);
  if (!options.OnServerKeyValidate || !options.OnServerKeyValidate(hostKey)) throw EKvError(seHostKeyNotVerifed);
}

// A refusal or a partial success leads to the next way, an error ends the attempts. An empty list
// of ways fails like a refusal.
void TKvSSHClient::LogIn(const TKvSSHClientOptions& options) {
  for (const TKvSSHAuthentication way : options.Authentication) {
    const int result = Authenticate(way, options);
    if (result == SSH_AUTH_SUCCESS) return;
    if (result == SSH_AUTH_ERROR) break;
  }
  throw session_.Error(seAuthenticationFailed);
}

int TKvSSHClient::Authenticate(TKvSSHAuthentication way, const TKvSSHClientOptions& options) {
  if (way == atPublicKey && !options.PrivateKey) throw EKvError(sePrivateKeyNotFound);
  // A function rather than a call, because libssh answers SSH_AUTH_AGAIN when the same call has to
  // be made once more.
  const auto ask = [&, session = session_.Handle()] {
    if (way == atPublicKey) return ssh_userauth_publickey(session, nullptr, options.PrivateKey->Handle());
    if (way == atPassword) return ssh_userauth_password(session, nullptr, options.Password.c_str());
    return ssh_userauth_kbdint(session, nullptr, nullptr);
  };
  int result;
  // The last round may have no prompts, and wants its answer all the same.
  while ((result = session_.Drive(SSH_AUTH_AGAIN, ask)) == SSH_AUTH_INFO) AnswerPrompts(options);
  return result;
}

void TKvSSHClient::AnswerPrompts(const TKvSSHClientOptions& options) {
  const ssh_session session = session_.Handle();
  std::vector<std::string> prompts;
  for (int i = 0; i < ssh_userauth_kbdint_getnprompts(session); ++i) {
    const char* prompt = ssh_userauth_kbdint_getprompt(session, i, nullptr);
    prompts.emplace_back(prompt ? prompt : "");
  }
  // Without a callback these empty answers are sent, so the server still gets as many as it asked
  // for.
  std::vector<std::string> responses(prompts.size());
  if (options.OnAuthenticationPrompt) options.OnAuthenticationPrompt(prompts, responses);
  for (size_t i = 0; i < responses.size(); ++i) ssh_userauth_kbdint_setanswer(session, i, responses[i].c_str());
}

// SSH peers do not reply to an ignore message, so true speaks of the sending only, not of the
// server being alive.
bool TKvSSHClient::SendKeepAlive(const std::function<bool(TByteView)>& send) {
  return ssh_send_ignore(session_.Handle(), "") == SSH_OK && session_.Flush(send);
}

TKvSSHChannel::TKvSSHChannel(TKvSSHClient& client, const std::string& destHost, int32_t destPort)
    : session_(client.session_), handle_(ssh_channel_new(session_.Handle())) {
  // The server would take the number's last 16 bits, or drop us.
  if (destPort < 1 || destPort > 0xFFFF) throw EKvError(seWrongPort);
  // The address and port at the end name the origin of the connection, which SSH makes us state;
  // they are not where it leads.
  const auto open = [&] { return ssh_channel_open_forward(handle_, destHost.c_str(), destPort, "127.0.0.1", 0); };
  // The handle is tested first, so that a channel that could not be made is never opened.
  if (!handle_ || session_.Drive(SSH_AGAIN, open) != SSH_OK)
    throw EKvError(seOpenChannelError,
                   Format("%s. The SSH server does not lead to %s:%d: %s", ErrorText(seOpenChannelError), destHost,
                          destPort, ssh_get_error(session_.Handle())));
}

bool TKvSSHChannel::HasEnded() const {
  return ssh_channel_is_eof(handle_) || ssh_channel_is_closed(handle_);
}

std::optional<size_t> TKvSSHChannel::ReadNoWait(void* to, size_t count) {
  constexpr size_t kMost = 1 << 20;  // libssh opens its window as far as it is asked to read
  for (;;) {
    const int came = ssh_channel_read_nonblocking(handle_, to, std::min(count, kMost), 0);
    if (came > 0) return came;
    // Asked only after a read that found nothing, so bytes that arrived before the end are still
    // delivered.
    if (came < 0 || HasEnded()) return 0;
    const TTurn turn = session_.Turn();
    if (turn == TTurn::timedOut) return {};
    if (turn == TTurn::ended) return 0;
  }
}

// Only the first turn may wait. If it moved something that was not for this channel, the loop
// looks again with 0 milliseconds instead of starting the wait anew. A failed poll counts as
// readable, so that ReadNoWait gets to report it.
bool TKvSSHChannel::Readable(int milliseconds) {
  for (;; milliseconds = 0) {
    if (ssh_channel_poll(handle_, 0) != 0 || HasEnded()) return true;
    const TTurn turn = session_.Turn(milliseconds);
    if (turn != TTurn::moved) return turn == TTurn::ended;
  }
}

// Small parts become one write: 5 and 100 bytes go to WriteAll as 105. The buffer belongs to the
// channel and is overwritten by each call.
bool TKvSSHChannel::WriteBuffer(std::span<const TByteView> parts) {
  return WriteGathered(parts, gathered_, [this](TByteView bytes) { return WriteAll(bytes); });
}

// libssh takes no more than the server has room for, and learns of new room by receiving.
bool TKvSSHChannel::WriteAll(TByteView bytes) {
  while (!bytes.empty()) {
    int taken = ssh_channel_write(handle_, bytes.data(), bytes.size());
    // The call that takes in the channel's end answers 0 too. Only the next one tells, and nothing more would come.
    if (taken == 0) taken = ssh_channel_write(handle_, bytes.data(), bytes.size());
    // What was taken is flushed at once. If nothing was, a turn may bring news of more room, and
    // the same bytes are offered again.
    if (taken < 0 || !(taken > 0 ? session_.Flush() : session_.Turn() == TTurn::moved)) return false;
    bytes = bytes.subspan(taken);
  }
  return true;
}

// Closes our direction only; what the other end still sends can be read.
void TKvSSHChannel::Shutdown() {
  ssh_channel_send_eof(handle_);
  session_.Flush();
}

}  // namespace kelvorn
