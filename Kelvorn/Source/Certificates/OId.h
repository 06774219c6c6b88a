// Object identifiers as values.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace kelvorn {

// The handlers and the protection from changes belong to the object, not to its value: no copy takes them along.
class TKvOId {
 public:
  using TOnChange = std::function<void(const TKvOId& sender)>;

  TKvOId() = default;
  explicit TKvOId(std::string_view value) { SetValue(value); }
  TKvOId(const TKvOId& source) : value_(source.value_), friendlyName_(source.friendlyName_) {}
  TKvOId(TKvOId&&) = default;
  // A change, also when the texts are the same.
  TKvOId& operator=(const TKvOId& source);

  // As dotted numbers.
  const std::string& Value() const { return value_; }
  void SetValue(std::string_view value);

  // "CN" for "2.5.4.3"; the numbers where there is no name.
  const std::string& FriendlyName() const { return friendlyName_.empty() ? value_ : friendlyName_; }
  // A known name sets the value too; any other changes the name alone.
  void SetFriendlyName(std::string_view name);

  // Called around each change. Setting the text that is there already is none.
  void SetBeforeChange(TOnChange handler) { beforeChange_ = std::move(handler); }
  void SetAfterChange(TOnChange handler) { afterChange_ = std::move(handler); }

  // While it is read-only, every attempt to set it fails with seChangingReadOnlyObject.
  bool ReadOnly() const { return readOnly_; }
  void SetReadOnly(bool value) { readOnly_ = value; }
  void CheckReadOnly() const;

 private:
  void Change(std::string value, std::string friendlyName);

  std::string value_;
  std::string friendlyName_;
  TOnChange beforeChange_, afterChange_;
  bool readOnly_ = false;
};

using TKvOIds = std::vector<TKvOId>;

}  // namespace kelvorn
