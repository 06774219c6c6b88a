// Ordered lists of keys with values: the fields of an HTTP head, tables of names.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "Base/Errors.h"
#include "Base/ListIndex.h"
#include "Base/Text.h"

namespace kelvorn {

// Keys are compared without regard to the case of ASCII letters. They may repeat, and a lookup finds the first. Once
// sorted, the list is a dictionary: Add keeps the order and refuses a key that is there. An index that is none throws
// EArgumentOutOfRangeException.
template <class TValue>
class TKeyValueList {
 public:
  struct TItem {
    std::string Key;
    TValue Value;
    bool operator==(const TItem&) const = default;
  };

  TKeyValueList() = default;
  TKeyValueList(const TKeyValueList& source) : items_(source.items_), isSorted_(source.isSorted_) {}
  // Takes the items as if each were added; the list's own checks, order and handler stay.
  TKeyValueList& operator=(const TKeyValueList& source) {
    if (&source == this) return *this;
    Update([&] {
      Clear();
      AddStrings(source);
    });
    return *this;
  }
  virtual ~TKeyValueList() = default;

  size_t Count() const { return items_.size(); }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }
  const std::string& GetKey(size_t index) const { return ItemAt(items_, index).Key; }
  const TValue& GetValue(size_t index) const { return ItemAt(items_, index).Value; }

  std::optional<size_t> IndexOf(std::string_view key) const {
    const auto hasKey = [&](const TItem& item) { return EqualsNoCase(item.Key, key); };
    const auto found = isSorted_ ? PlaceOf(key) : std::find_if(begin(), end(), hasKey);
    return found != end() && hasKey(*found) ? std::optional<size_t>(found - begin()) : std::nullopt;
  }
  // Null when there is no such key.
  const TValue* TryGetValue(std::string_view key) const {
    const auto index = IndexOf(key);
    return index ? &items_[*index].Value : nullptr;
  }
  // Empty when there is no such key.
  TValue GetName(std::string_view key) const {
    const TValue* value = TryGetValue(key);
    return value ? *value : TValue();
  }

  // Returns the index of the new item.
  size_t Add(std::string_view key, TValue value) {
    if (isSorted_ && IndexOf(key)) throw Exception(Format("String \"%s\" is already in the list", key));
    const size_t index = isSorted_ ? PlaceOf(key) - begin() : Count();
    Insert(index, key, std::move(value));
    return index;
  }
  // A sorted list whose order this breaks is an unsorted one afterwards, so that every key is still found.
  void Insert(size_t index, std::string_view key, TValue value) {
    if (index > Count()) ThrowListIndexError(index);
    BeforeInsert(key, value);
    isSorted_ = isSorted_ && PlaceOf(key) == begin() + index;
    items_.insert(begin() + index, {std::string(key), std::move(value)});
    ItemsMoved();
  }
  void AddStrings(const TKeyValueList& source) {
    Update([&] {
      for (size_t i = 0, count = source.Count(); i < count; ++i) Add(source.GetKey(i), source.GetValue(i));
    });
  }
  // Lines of the form key=value. One without "=" has neither.
  void AddStrings(std::span<const std::string> lines) requires std::same_as<TValue, std::string> {
    Update([&] {
      for (std::string_view line : lines) {
        if (line.find('=') == line.npos) line = {};
        const std::string_view key = TakeToken(line, "=");
        Add(key, std::string(line));
      }
    });
  }

  void SetValue(size_t index, TValue value) {
    ItemAt(items_, index).Value = std::move(value);
    Changed();
  }
  // A new key goes to the end.
  void SetName(std::string_view key, TValue value) {
    if (const auto index = IndexOf(key)) return SetValue(*index, std::move(value));
    Insert(Count(), key, std::move(value));
  }

  void Delete(size_t index) {
    EraseAt(items_, index);
    ItemsMoved();
  }
  void Remove(std::string_view key) {
    if (const auto index = IndexOf(key)) Delete(*index);
  }
  void Clear() {
    items_.clear();
    ItemsMoved();
  }
  void Sort() {
    std::ranges::stable_sort(items_, IsBefore, &TItem::Key);
    isSorted_ = true;
    ListChanged();
  }

  // Called after each change; between BeginUpdate and EndUpdate only once, at the outermost end.
  std::function<void()> OnUpdate;
  void BeginUpdate() { ++updateCount_; }
  void EndUpdate() {
    --updateCount_;
    Changed();
  }

 protected:
  // Refuses an item by throwing.
  virtual void BeforeInsert(std::string_view, const TValue&) {}
  // Indexes that were kept are void.
  virtual void ListChanged() {}

 private:
  static bool IsBefore(std::string_view a, std::string_view b) {
    const auto upper = [](char c) { return static_cast<uint8_t>(AsciiUpper(c)); };
    return std::ranges::lexicographical_compare(a, b, {}, upper, upper);
  }
  auto PlaceOf(std::string_view key) const { return std::ranges::lower_bound(items_, key, IsBefore, &TItem::Key); }

  void Changed() {
    if (updateCount_ == 0 && OnUpdate) OnUpdate();
  }
  void ItemsMoved() {
    ListChanged();
    Changed();
  }
  template <class TChange>
  void Update(TChange change) {
    BeginUpdate();
    try {
      change();
    } catch (...) {
      EndUpdate();
      throw;
    }
    EndUpdate();
  }

  std::vector<TItem> items_;
  bool isSorted_ = false;
  int updateCount_ = 0;
};

using TStrValueStringList = TKeyValueList<std::string>;
using TIntValueStringList = TKeyValueList<int32_t>;

// Told how far a long piece of work has come; the total is -1 where it is not known. Setting `cancel` ends the work.
using TKvOnProgressEvent = std::function<void(int64_t total, int64_t current, bool& cancel)>;

}  // namespace kelvorn
