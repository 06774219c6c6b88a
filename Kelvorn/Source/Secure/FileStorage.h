// Public keys in a folder, each in a file that is named as its item.
#pragma once

#include <sys/stat.h>

#include <set>

#include "Secure/Storage.h"

namespace kelvorn {

// Items of other kinds exist only in its lists. Several processes may share a folder: nobody sees half a file, and a
// key that has appeared since we found none is not replaced: adding it fails with seDuplicateObjName. What goes wrong
// with a file is an EFileError, and so is one that another user may have written.
class TKvFileStorage : public TKvStorage {
 public:
  // At first ".". One that begins with a dot lies under StartFolder. The folder is made when it is first written to.
  const std::string& Path() const { return path_; }
  void SetPath(std::string_view path);

  // Throws EKvError for a name that would lead out of the folder.
  std::string FileOf(const std::string& itemName) const;

 protected:
  std::vector<std::string> ItemNames(TKvItemKind kind) override;
  std::optional<TKvStorageItem> LoadItem(TKvItemKind kind, const std::string& name) override;
  void SaveItem(TKvItemKind kind, const TKvStorageItem& item) override;
  void DeleteItem(TKvItemKind kind, const std::string& name) override;

 private:
  bool IsChosen() const { return !path_.empty() && path_ != "."; }
  std::string Folder() const;
  const char* WhyNotToBelieve(const struct stat& file) const;

  std::string path_ = ".";
  std::set<std::string> knownFiles_;  // that we have read or written
};

}  // namespace kelvorn
