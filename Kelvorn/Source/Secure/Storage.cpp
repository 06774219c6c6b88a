/*
 * Keeps the items of each kind in memory and fills the lists on demand: one name at a time on
 * lookup, the rest when the whole list is asked for, after which a miss no longer reaches the
 * storage.
 */
#include "Secure/Storage.h"

#include "Base/Errors.h"

namespace kelvorn {

TKvStorageItem* TKvStorageList::Lookup(const std::string& name) {
  for (TKvStorageItem& item : items_)
    if (item.ItemName == name) return &item;
  if (isComplete_) return nullptr;
  auto loaded = storage_.LoadItem(kind_, name);
  return loaded ? &items_.emplace_back(std::move(*loaded)) : nullptr;
}

const TKvStorageItem* TKvStorageList::Find(const std::string& name) {
  return Lookup(name);
}

const std::deque<TKvStorageItem>& TKvStorageList::Items() {
  if (!isComplete_)
    for (const std::string& name : storage_.ItemNames(kind_)) Lookup(name);
  isComplete_ = true;
  return items_;
}

const TKvStorageItem& TKvStorageList::Add(TKvStorageItem item, bool refuseDuplicate) {
  if (item.ItemName.empty()) throw EKvError(seObjNameMissing);
  // Lookup also asks the storage, so a duplicate that was not loaded yet is found too.
  TKvStorageItem* const known = Lookup(item.ItemName);
  if (known && refuseDuplicate) throw EKvError(seDuplicateObjName);
  // Saved before the list changes: if this throws, the list still has the old item.
  storage_.SaveItem(kind_, item);
  return known ? *known = std::move(item) : items_.emplace_back(std::move(item));
}

void TKvStorageList::Clear() {
  for (const TKvStorageItem& item : Items()) storage_.DeleteItem(kind_, item.ItemName);
  items_.clear();
}

void TKvStorage::Invalidate() {
  for (TKvStorageList& list : lists_) {
    list.items_.clear();
    list.isComplete_ = false;
  }
}

}  // namespace kelvorn
