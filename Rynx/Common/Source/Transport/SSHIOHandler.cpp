#include "Transport/SSHIOHandler.h"

#include <unistd.h>

#include <algorithm>
#include <thread>

#include "Base/Files.h"
#include "Base/Text.h"
#include "Secure/FileStorage.h"
#include "Transport/VioSsh.h"

namespace rynx {
namespace {

using namespace kelvorn;

// A file that is there may be in another program's hands for a moment.
TSecretBytes ReadKeyFile(const std::string& path, const TDeadline& deadline) {
  constexpr int kTries = 10, kPause = 500;
  constexpr int kForGood[] = {EACCES, EPERM, EISDIR};
  for (int tried = 1;; ++tried) {
    try {
      return ReadFile(path);
    } catch (const EFileError& error) {
      const bool mayChange = std::ranges::count(kForGood, error.ErrorCode()) == 0 && access(path.c_str(), F_OK) == 0;
      if (tried == kTries || !mayChange || deadline.HasPassed()) throw;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(Earlier(deadline, TDeadline(kPause)).Left()));
  }
}

// The keys by which one SSH host is known.
class TKnownHost {
 public:
  TKnownHost(const std::string& host, const TSSHOptions& ssh, const TDeadline& deadline)
      : host_(host),
        itemName_(host + "861690563F1B"),
        pinnedBy_(ssh.ServerKey),
        needsFolder_(!ssh.Path.empty()),
        accepted_(ssh.AcceptedKey),
        warning_(ssh.Warning) {
    if (host.find('/') != host.npos) throw EKvError(seWrongHostname);
    if (needsFolder_) storage_.SetPath(ssh.Path);
    if (WasAccepted()) {
      keys_ = TKvSSHKey::ImportPublic(AsBytes(*accepted_), host_);
    } else if (!pinnedBy_.empty()) {
      keys_ = TKvSSHKey::ImportPublic(ReadKeyFile(pinnedBy_, deadline), pinnedBy_);
    } else if (HasFolder()) {
      Load();
    }
  }

  std::vector<std::string> KeyTypes() const {
    std::vector<std::string> types;
    for (const TKvSSHKey& key : keys_) types.push_back(key.TypeName());
    return types;
  }

  // Throws for another key than the known ones.
  void Check(const TKvSSHKey& shown) {
    if (keys_.empty() && !Store({shown}, false)) Load();
    if (keys_.empty()) keys_ = {shown};
    if (std::ranges::none_of(keys_, [&](const TKvSSHKey& known) { return known.Equals(shown); }))
      throw EKvError(seHostKeyNotVerifed,
                     Format("%s. The SSH server '%s' has the key %s, not %s.", ErrorText(seHostKeyNotVerifed), host_,
                            shown.Fingerprint(), Expectation()));
    if (WasAccepted()) return;
    if (!pinnedBy_.empty()) Store(keys_, true);
    if (accepted_) *accepted_ = shown.PublicLine();
  }

 private:
  bool WasAccepted() const { return accepted_ && !accepted_->empty(); }

  std::string Expectation() const {
    if (WasAccepted()) return "the one that it had when the connection was opened";
    if (!pinnedBy_.empty()) return Format("the one in \"%s\"", pinnedBy_);
    return Format(
        "the one that it had before, which \"%s\" holds. If you know that its key has been changed, delete that file",
        storage_.FileOf(itemName_));
  }

  // A service may have been started in a folder that it cannot even look into.
  bool HasFolder() const { return needsFolder_ || access(StartFolder().c_str(), X_OK) == 0; }

  void Load() {
    if (const TKvStorageItem* item = storage_.Keys().Find(itemName_))
      keys_ = TKvSSHKey::ImportPublic(item->Data, item->Origin);
  }

  // False where another connection has stored a key in the meantime.
  bool Store(const std::vector<TKvSSHKey>& keys, bool replace) {
    const std::string lines = Join(keys, "", [](const TKvSSHKey& key) { return key.PublicLine(); });
    const TKvStorageItem item{itemName_, ToBytes(AsBytes(lines))};
    try {
      const TKvStorageItem* stored = replace ? storage_.Keys().Find(itemName_) : nullptr;
      if (!stored || stored->Data != item.Data) storage_.Keys().Add(item, !replace);
    } catch (const EFileError& error) {
      if (needsFolder_) throw;
      if (!replace && warning_)
        *warning_ = error.Message() +
                    ". So the SSH server was believed without a check. Name its key with \"SSH Server Key\", or a "
                    "folder for learnt keys with \"SSH Storage Path\"";
    } catch (const EKvError& error) {
      if (error.ErrorCode() == seDuplicateObjName) return false;
      throw;
    }
    return true;
  }

  const std::string host_;
  const std::string itemName_;
  const std::string pinnedBy_;
  const bool needsFolder_;
  const std::shared_ptr<std::string> accepted_;
  const std::shared_ptr<std::string> warning_;
  TKvFileStorage storage_;
  std::vector<TKvSSHKey> keys_;
};

TKvSSHClientOptions LoginOptions(const TSSHOptions& ssh, const TDeadline& deadline) {
  TKvSSHClientOptions options;
  options.User = ssh.Username;
  if (!ssh.ClientKey.empty()) {
    options.PrivateKey =
        TKvSSHKey::ImportPrivate(ReadKeyFile(ssh.ClientKey, deadline), ssh.ClientKeyPassword, ssh.ClientKey);
    options.Authentication = {atPublicKey};
    return options;
  }
  options.Password = ssh.Password;
  options.Authentication = {atPassword, atKeyboardInteractive};
  options.OnAuthenticationPrompt = [password = ssh.Password](auto&, auto& responses) {
    if (!responses.empty()) responses[0] = password;
  };
  return options;
}

}  // namespace

std::unique_ptr<TZnVio> TODBCSSHIOHandler::CreateHandle(const TZnRoute& route) {
  constexpr int32_t kUsualPort = 22;
  TZnRoute toSshServer = route;
  toSshServer.Server = route.SSH.Hostname.empty() ? "localhost" : route.SSH.Hostname;
  toSshServer.Port = route.SSH.Port == 0 ? kUsualPort : route.SSH.Port;
  toSshServer.IsLocal = false;

  const auto host = std::make_shared<TKnownHost>(toSshServer.Server, route.SSH, route.Deadline);
  auto options = [host, login = LoginOptions(route.SSH, route.Deadline)] {
    TKvSSHClientOptions options = login;
    options.HostKeyTypes = host->KeyTypes();
    options.OnServerKeyValidate = [host](const TKvSSHKey& key) {
      host->Check(key);
      return true;
    };
    return options;
  };
  return std::make_unique<TZnVioSsh>(CreateBelow(toSshServer), std::move(options), route.Server, route.Port);
}

}  // namespace rynx
