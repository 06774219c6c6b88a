#include "Secure/FileStorage.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "Base/Files.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

// Here and below: returns 0, or the errno of what went wrong. The name ends in XXXXXX, and is completed.
int WriteNewFile(std::string& name, TByteView content) {
  const int file = mkostemp(name.data(), O_CLOEXEC);
  if (file < 0) return errno;
  fchmod(file, 0644);  // it is public, and other accounts may share the folder
  errno = ENOSPC;      // which a short write does not say
  const bool isWhole = write(file, content.data(), content.size()) == std::ssize(content) && fsync(file) == 0;
  const int code = isWhole ? 0 : errno;
  close(file);
  return code;
}

int MoveIntoPlace(const std::string& from, const std::string& to, bool mayReplace) {
  if (!mayReplace && link(from.c_str(), to.c_str()) == 0) return 0;
  if (!mayReplace && errno == EEXIST) return EEXIST;
  // Some file systems have no links.
  return rename(from.c_str(), to.c_str()) == 0 ? 0 : errno;
}

// The folder may hold anything else too.
bool IsKeyFile(const std::filesystem::directory_entry& entry) {
  std::error_code ignored;
  char start[7] = {};
  if (entry.is_regular_file(ignored)) std::ifstream(entry.path()).read(start, sizeof start - 1);
  return std::string_view(start).starts_with("ssh-") || std::string_view(start) == "ecdsa-";
}

}  // namespace

void TKvFileStorage::SetPath(std::string_view path) {
  path_ = Trim(path);
  Invalidate();
}

std::string TKvFileStorage::Folder() const {
  if (!IsChosen()) return StartFolder();
  return (path_.starts_with('.') ? StartFolder() : "") + path_ + (path_.ends_with('/') ? "" : "/");
}

std::string TKvFileStorage::FileOf(const std::string& itemName) const {
  if (itemName.find_first_of(std::string_view("/\0", 2)) != itemName.npos)
    throw EKvError(seInvalidInputArgs, Format("\"%s\" cannot be the name of a file", itemName));
  return Folder() + itemName;
}

// Whoever can write to a learnt key chooses the server that is believed. Null where that is nobody else.
const char* TKvFileStorage::WhyNotToBelieve(const struct stat& file) const {
  if (!S_ISREG(file.st_mode)) return "It is not a regular file";
  if (file.st_mode & (S_IWGRP | S_IWOTH)) return "Other users can write to it";
  // A folder that was named may be there for several accounts, unless everybody may put a file into it.
  struct stat folder;
  const bool isShared = IsChosen() && stat(Folder().c_str(), &folder) == 0 && !(folder.st_mode & S_IWOTH);
  if (!isShared && file.st_uid != geteuid() && file.st_uid != 0) return "It belongs to another user";
  return nullptr;
}

std::vector<std::string> TKvFileStorage::ItemNames(TKvItemKind kind) {
  std::vector<std::string> names;
  std::error_code noFolder;
  if (kind == ikKey)
    for (const auto& entry : std::filesystem::directory_iterator(Folder(), noFolder))
      if (IsKeyFile(entry)) names.push_back(entry.path().filename());
  return names;
}

std::optional<TKvStorageItem> TKvFileStorage::LoadItem(TKvItemKind kind, const std::string& name) {
  if (kind != ikKey) return {};
  const std::string file = FileOf(name);
  struct stat status;
  if (lstat(file.c_str(), &status) != 0 && (errno == ENOENT || errno == ENOTDIR)) return {};
  const auto check = [&](const struct stat& found) {
    if (const char* reason = WhyNotToBelieve(found)) throw EFileError("take the SSH key in", file, EPERM, reason);
  };
  TKvStorageItem item{.ItemName = name, .Data = ToBytes(ReadFile(file, check)), .Origin = file};
  knownFiles_.insert(file);
  return item;
}

void TKvFileStorage::SaveItem(TKvItemKind kind, const TKvStorageItem& item) {
  if (kind != ikKey) return;
  const std::string file = FileOf(item.ItemName);
  std::error_code shownByWriting;
  std::filesystem::create_directories(Folder(), shownByWriting);

  std::string draft = Folder() + ".keyXXXXXX";
  int code = WriteNewFile(draft, item.Data);
  if (code == 0) code = MoveIntoPlace(draft, file, knownFiles_.contains(file));
  unlink(draft.c_str());
  if (code == EEXIST) throw EKvError(seDuplicateObjName);
  if (code != 0) throw EFileError("create", file, code);
  knownFiles_.insert(file);
}

void TKvFileStorage::DeleteItem(TKvItemKind kind, const std::string& name) {
  if (kind != ikKey) return;
  const std::string file = FileOf(name);
  if (unlink(file.c_str()) != 0 && errno != ENOENT) throw EFileError("delete", file, errno);
  knownFiles_.erase(file);
}

}  // namespace kelvorn
