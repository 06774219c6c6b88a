#include "Transport/SsoStorage.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "Base/Files.h"
#include "Base/Text.h"

namespace rynx {
namespace {

using namespace kelvorn;

constexpr std::string_view kWallets = "\\Software\\ORACLE\\WALLETS\\";

// What stands before the last separator, and what behind it.
std::pair<std::string_view, std::string_view> SplitAtLast(std::string_view text, char separator) {
  const size_t at = text.rfind(separator);
  if (at == text.npos) return {{}, text};
  return {text.substr(0, at), text.substr(at + 1)};
}

std::string ConfigurationFolder() {
  if (const char* folder = std::getenv("XDG_CONFIG_HOME"); folder && *folder) return folder;
  const char* const home = std::getenv("HOME");
  return std::string(home ? home : "") + "/.config";
}

}  // namespace

void TODBCSsoStorage::Invalidate() {
  TKvStorage::Invalidate();
  wallet_.reset();
}

void TODBCSsoStorage::Set(std::string& setting, std::string_view value) {
  if (setting == Trim(value)) return;
  setting = Trim(value);
  Invalidate();
}

const TKvPKCS12Processor& TODBCSsoStorage::LoadWallet() {
  if (wallet_) return *wallet_;
  TKvPKCS12Processor processor;
  if (const auto content = ReadWallet()) {
    TByteView data = *content;
    const std::string password = TKvPKCS12Processor::ImportPasswordFromSSO(data);
    processor.ImportFrom(data, password);
  }
  return wallet_.emplace(std::move(processor));
}

std::vector<std::string> TODBCSsoStorage::ItemNames(TKvItemKind kind) {
  std::vector<std::string> names;
  for (const TKvStorageItem& item : LoadWallet().Items(kind)) names.push_back(item.ItemName);
  return names;
}

std::optional<TKvStorageItem> TODBCSsoStorage::LoadItem(TKvItemKind kind, const std::string& name) {
  for (const TKvStorageItem& item : LoadWallet().Items(kind))
    if (item.ItemName == name) return item;
  return {};
}

void TODBCSsoFileStorage::SetFullWalletPath(std::string_view location) {
  location = Trim(location);
  const std::string_view last = SplitAtLast(location, '/').second;
  const bool isFile = last.find('.') != last.npos && !last.ends_with('.');
  SetPath(isFile ? location.substr(0, location.size() - last.size()) : location);
  SetFileName(isFile ? last : kUsualName);
}

std::optional<TSecretBytes> TODBCSsoFileStorage::ReadWallet() {
  std::string folder = path_.starts_with('.') ? StartFolder() + path_ : path_;
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return ReadFile(folder + fileName_);
}

TODBCSsoRegStorage::TODBCSsoRegStorage()
    : rootKey_(ConfigurationFolder()), keyPath_(std::string(kWallets) + "DEFAULT") {}

void TODBCSsoRegStorage::SetFullWalletRegPath(std::string_view location) {
  auto [key, value] = SplitAtLast(location, '\\');
  const bool isWholeKey = key.find('\\') != key.npos;
  if (key.empty())
    key = std::exchange(value, {});
  else if (isWholeKey && FolderOf(location))
    std::tie(key, value) = std::pair(location, "");
  SetKeyPath(std::string(isWholeKey ? "" : kWallets).append(key));
  SetValueName(value.empty() ? kUsualName : value);
}

std::optional<std::string> TODBCSsoRegStorage::FolderOf(std::string_view key) const {
  std::string folder = Format("/%s/", key);
  std::ranges::replace(folder, '\\', '/');
  if (folder.find("/../") != folder.npos) return {};  // no key lies outside the root
  folder.insert(0, rootKey_);
  if (access(folder.c_str(), X_OK) != 0) return {};
  return folder;
}

std::optional<TSecretBytes> TODBCSsoRegStorage::ReadWallet() {
  const auto folder = FolderOf(keyPath_);
  if (!folder) return {};
  const std::string file = *folder + valueName_;
  const bool hasValue = valueName_.find('/') == valueName_.npos && access(file.c_str(), F_OK) == 0;
  return hasValue ? ReadFile(file) : TSecretBytes();
}

}  // namespace rynx
