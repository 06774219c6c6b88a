// Auto-login wallets: the keys, certificates and revocation lists of a client in one place.
#pragma once

#include "Secure/PKCS12.h"

namespace rynx {

// Reads the whole wallet when one of its lists is first asked for, and never changes it. After an error the next
// access tries again.
class TODBCSsoStorage : public kelvorn::TKvStorage {
 public:
  static constexpr const char* kUsualName = "cwallet.sso";

  void Invalidate() override;
  // Empties the lists. The wallet stays as it is, and the next access reads it again.
  void DeleteStorage() { Invalidate(); }

 protected:
  // Nothing: there is no wallet, and the lists stay empty.
  virtual std::optional<kelvorn::TSecretBytes> ReadWallet() = 0;
  // For the settings that say where the wallet is.
  void Set(std::string& setting, std::string_view value);

 private:
  const kelvorn::TKvPKCS12Processor& LoadWallet();
  std::vector<std::string> ItemNames(kelvorn::TKvItemKind kind) override;
  std::optional<kelvorn::TKvStorageItem> LoadItem(kelvorn::TKvItemKind kind, const std::string& name) override;

  std::optional<kelvorn::TKvPKCS12Processor> wallet_;
};

class TODBCSsoFileStorage : public TODBCSsoStorage {
 public:
  // A folder that begins with "." lies under kelvorn::StartFolder.
  const std::string& Path() const { return path_; }
  const std::string& FileName() const { return fileName_; }
  void SetPath(std::string_view value) { Set(path_, value); }
  void SetFileName(std::string_view value) { Set(fileName_, value); }

  // A file, if its name has an extension, or else the folder of one with the usual name.
  void SetFullWalletPath(std::string_view location);

 private:
  std::optional<kelvorn::TSecretBytes> ReadWallet() override;

  std::string path_ = ".";
  std::string fileName_ = kUsualName;
};

// This system has no registry. In its place a key is a folder below the root key, and a value is a file in it.
class TODBCSsoRegStorage : public TODBCSsoStorage {
 public:
  // The root key is the user's configuration folder.
  TODBCSsoRegStorage();

  const std::string& RootKey() const { return rootKey_; }
  const std::string& KeyPath() const { return keyPath_; }
  const std::string& ValueName() const { return valueName_; }
  void SetRootKey(std::string_view value) { Set(rootKey_, value); }
  void SetKeyPath(std::string_view value) { Set(keyPath_, value); }
  void SetValueName(std::string_view value) { Set(valueName_, value); }

  // "Name" or "Name\Value" among the usual keys of wallets, or a whole key with or without a value behind it.
  void SetFullWalletRegPath(std::string_view location);

 private:
  std::optional<kelvorn::TSecretBytes> ReadWallet() override;
  // Nothing where there is no such key.
  std::optional<std::string> FolderOf(std::string_view key) const;

  std::string rootKey_;
  std::string keyPath_;
  std::string valueName_ = kUsualName;
};

}  // namespace rynx
