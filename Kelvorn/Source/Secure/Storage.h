// Keys, certificates and revocation lists, kept under names.
#pragma once

#include <array>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "Base/Secret.h"

namespace kelvorn {

enum class TKvItemKind : uint8_t { ikKey, ikUser, ikCertificate, ikCRL };
using enum TKvItemKind;

// What a file of its kind would hold. It is decoded by the client that uses it.
struct TKvStorageItem {
  std::string ItemName;
  TBytes Data;                // the public part: a key, a revocation list, or a certificate and others behind it
  TSecretBytes PrivateKey{};  // where it is at hand; no storage saves it
  std::string Origin{};       // the file that it was imported from, for messages
};

class TKvStorage;

// The items of one kind. They stay where they are until the list is cleared or the storage invalidated.
class TKvStorageList {
 public:
  // Null without one. Loads no other item.
  const TKvStorageItem* Find(const std::string& name);
  const std::deque<TKvStorageItem>& Items();
  size_t GetCount() { return Items().size(); }

  // Saves the item through the storage. One of that name is replaced, or with `refuseDuplicate` is an error.
  const TKvStorageItem& Add(TKvStorageItem item, bool refuseDuplicate = false);
  // Deletes all items.
  void Clear();

 private:
  friend class TKvStorage;
  TKvStorageList(TKvStorage& storage, TKvItemKind kind) : storage_(storage), kind_(kind) {}
  TKvStorageItem* Lookup(const std::string& name);

  TKvStorage& storage_;
  const TKvItemKind kind_;
  std::deque<TKvStorageItem> items_;
  bool isComplete_ = false;
};

// As it stands, a storage whose items exist only in its lists. Descendants keep them somewhere.
class TKvStorage {
 public:
  TKvStorage() = default;
  TKvStorage(const TKvStorage&) = delete;
  TKvStorage& operator=(const TKvStorage&) = delete;
  virtual ~TKvStorage() = default;

  TKvStorageList& List(TKvItemKind kind) { return lists_[static_cast<size_t>(kind)]; }
  TKvStorageList& Keys() { return List(ikKey); }
  TKvStorageList& Users() { return List(ikUser); }
  TKvStorageList& Certificates() { return List(ikCertificate); }
  TKvStorageList& CRLs() { return List(ikCRL); }

  // Forgets what the lists hold; it is loaded again when it is asked for.
  virtual void Invalidate();

 protected:
  friend class TKvStorageList;
  virtual std::vector<std::string> ItemNames(TKvItemKind) { return {}; }
  // Nothing where there is no such item; one that cannot be read is an error.
  virtual std::optional<TKvStorageItem> LoadItem(TKvItemKind, const std::string& /*name*/) { return {}; }
  virtual void SaveItem(TKvItemKind, const TKvStorageItem&) {}
  virtual void DeleteItem(TKvItemKind, const std::string& /*name*/) {}

 private:
  std::array<TKvStorageList, 4> lists_{{{*this, ikKey}, {*this, ikUser}, {*this, ikCertificate}, {*this, ikCRL}}};
};

using TKvMemoryStorage = TKvStorage;

}  // namespace kelvorn
