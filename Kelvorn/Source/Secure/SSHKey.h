// The keys of SSH, and the forms in which files hold them.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Base/Bytes.h"

struct ssh_key_struct;

namespace kelvorn {

// Copies share the key. Importing throws EKvError, which names the data by their `origin`.
class TKvSSHKey {
 public:
  // From OpenSSH's one line, the form of RFC 4716, or PEM; or all those that a known_hosts file has for its one host.
  // There is at least one.
  static std::vector<TKvSSHKey> ImportPublic(TByteView data, const std::string& origin);
  // From OpenSSH's own form or PEM. Never asks for the password.
  static TKvSSHKey ImportPrivate(TByteView data, const std::string& password, const std::string& origin);
  // Takes the key over.
  explicit TKvSSHKey(ssh_key_struct* key);

  // Whether the public parts are the same.
  bool Equals(const TKvSSHKey& other) const;
  std::string TypeName() const;     // "ssh-ed25519"
  std::string PublicLine() const;   // as in a .pub file
  std::string Fingerprint() const;  // "SHA256:...", as ssh-keygen -l prints it

  ssh_key_struct* Handle() const { return key_.get(); }

 private:
  std::shared_ptr<ssh_key_struct> key_;
};

}  // namespace kelvorn
