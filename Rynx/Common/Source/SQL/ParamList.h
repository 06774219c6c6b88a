// The parameters of a command that holds its own text, with their values.
#pragma once

#include <deque>

#include "Data/DataTypes.h"
#include "Data/Variant.h"
#include "SQL/NamedParams.h"

namespace rynx {

class TZnEncryptor;

constexpr bool IsAllowedArrayType(TDataType type) {
  return type <= dtWideMemo;
}

// Has one value, or an array with one for each execution of a batch. An index beyond them raises an error.
class TNamedParam {
 public:
  std::string Name;
  TParamDirection ParamType = pdUnknown;
  uint16_t SubDataType = 0;
  int32_t Precision = 0;
  int32_t Scale = 0;
  bool IsBound = true;
  bool ConvertEOL = false;
  bool National = false;

  // A change of one of these three empties an array.
  TDataType GetDataType() const { return dataType_; }
  void SetDataType(TDataType type);
  int32_t GetSize() const { return size_; }
  void SetSize(int32_t size);
  size_t GetArraySize() const { return values_.size(); }
  void SetArraySize(size_t size);

  // The values leave encrypted, also what is written into a large object later; here they stay as they were given.
  // It must stay in place; null for none.
  void SetEncryptor(TZnEncryptor* encryptor) { encryptor_ = encryptor; }
  TZnEncryptor* GetEncryptor() const { return encryptor_; }

  // Takes the other's description, apart from precision and scale, and whether it is null, as by SetNull.
  void Assign(const TNamedParam& source);
  // One value again; a large object stays, emptied.
  void Clear();

  // An array of variants is the array; any other value is the only one from now on.
  Variant GetValue() const { return values_.size() > 1 ? Variant(values_) : values_[0]; }
  void SetValue(Variant value);
  const Variant& GetItemValue(size_t index) const { return values_[Checked(index)]; }
  void SetItemValue(size_t index, Variant value);

  // Empty values are null, and so are large objects that nothing was written to.
  bool GetNull() const { return values_.size() == 1 && GetItemNull(0); }
  // Of a single value. A large object stays with its content, and is the value again when this is taken back.
  void SetNull(bool isNull);
  bool GetItemNull(size_t index) const;
  // A large object stays, emptied.
  void SetItemNull(size_t index);

  bool IsObjectValue() const { return IsBlobDataType(dataType_) || dataType_ == dtObject; }
  // Null where the value is something else.
  TBlob* GetItemObject(size_t index) const;
  // Of such a type, gives each value that is no large object a new one.
  void CheckObject();

 private:
  size_t Checked(size_t index) const;
  void EmptyArray();

  TDataType dataType_ = dtUnknown;
  int32_t size_ = 0;
  bool isSetNull_ = false;  // the single value, whatever it holds
  TZnEncryptor* encryptor_ = nullptr;
  std::vector<Variant> values_ = std::vector<Variant>(1);
};

// They stay in place while more are added.
struct TParamDescs : std::deque<TNamedParam> {
  // The first with this name, in any letter case.
  std::optional<size_t> IndexByName(std::string_view name) const;
  TNamedParam* FindParam(std::string_view name);
  // Raises an error when there is none.
  TNamedParam& ParamByName(std::string_view name);
};

}  // namespace rynx
