// Files that hold keys, certificates and revocation lists together (PKCS #12).
#pragma once

#include "Secure/Storage.h"

namespace kelvorn {

class TKvPKCS12Processor {
 public:
  // Takes the header off an auto-login wallet and returns the password of what remains. The only wallets that are
  // understood have no header and an empty password; others fail with seWrongPKCS12Context.
  static std::string ImportPasswordFromSSO(TByteView& data);

  // Fails with seWrongPKCS12Context, or for a wrong password and damage with sePKCS12DataBroken.
  void ImportFrom(TByteView data, const std::string& password);

  // What was read, in DER, named by kind and number. A certificate has its private key with it.
  const std::vector<TKvStorageItem>& Items(TKvItemKind kind) const { return items_[static_cast<size_t>(kind)]; }

 private:
  std::array<std::vector<TKvStorageItem>, 4> items_;
};

}  // namespace kelvorn
