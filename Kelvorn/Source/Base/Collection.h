// A list that can be read and written as one text with commas, like the lists of algorithms in protocols.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "Base/ListIndex.h"
#include "Base/Text.h"

namespace kelvorn {

// An item prints its value and parses it; it refuses a text by throwing.
template <class T>
concept TKvCollectionItem = requires(T item, std::string_view text) {
  std::string(std::as_const(item).AsString());
  item.SetAsString(text);
};

// An index that is none throws EArgumentOutOfRangeException.
template <TKvCollectionItem TItem>
class TKvCollection {
 public:
  size_t Count() const { return items_.size(); }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }
  const TItem& GetItem(size_t index) const { return ItemAt(items_, index); }

  void SetItem(size_t index, TItem item) {
    ItemAt(items_, index) = std::move(item);
    Update();
  }
  void Add(TItem item) {
    items_.push_back(std::move(item));
    Update();
  }
  void Delete(size_t index) {
    EraseAt(items_, index);
    Update();
  }
  void Clear() { SetItems({}); }
  // Takes the items; the handler stays.
  void Assign(const TKvCollection& source) { SetItems(source.items_); }

  std::string AsString() const { return Join(items_, ",", std::mem_fn(&TItem::AsString)); }
  // Blanks around the parts, and empty parts, are dropped. When an item refuses its part, nothing changes.
  void SetAsString(std::string_view text) {
    if (text == AsString()) return;
    std::vector<TItem> items;
    for (const std::string& part : SplitToList(text, ',', true)) items.emplace_back().SetAsString(part);
    SetItems(std::move(items));
  }

  // Called once after each change.
  std::function<void()> OnChanged;

 private:
  void SetItems(std::vector<TItem> items) {
    items_ = std::move(items);
    Update();
  }
  void Update() const {
    if (OnChanged) OnChanged();
  }

  std::vector<TItem> items_;
};

}  // namespace kelvorn
