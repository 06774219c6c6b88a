/*
 * Keeps the value or the array of values of a named parameter with its null state, and finds
 * parameters by name. The methods keep at least one item in the vector, which is why the first can
 * be read without a check. The null flag lies over a single value; the calls that make an array
 * reset it.
 */
#include "SQL/ParamList.h"

#include <algorithm>
#include <utility>

#include "Base/Errors.h"
#include "Data/Blob.h"

namespace rynx {

size_t TNamedParam::Checked(size_t index) const {
  if (index >= values_.size()) throw kelvorn::Exception("Array index out of range");
  return index;
}

void TNamedParam::EmptyArray() {
  if (values_.size() > 1) std::ranges::fill(values_, Variant());
}

void TNamedParam::SetDataType(TDataType type) {
  // exchange stores the new type and returns the old one, so setting the same type again keeps the
  // array.
  if (std::exchange(dataType_, type) != type) EmptyArray();
}

void TNamedParam::SetSize(int32_t size) {
  if (std::exchange(size_, size) != size) EmptyArray();
}

void TNamedParam::SetArraySize(size_t size) {
  size = std::max<size_t>(size, 1);
  if (size == values_.size()) return;
  values_.assign(size, Variant());
  isSetNull_ = false;
}

void TNamedParam::Assign(const TNamedParam& source) {
  Name = source.Name;
  ParamType = source.ParamType;
  SubDataType = source.SubDataType;
  IsBound = source.IsBound;
  ConvertEOL = source.ConvertEOL;
  National = source.National;
  // Written past SetDataType, so an array here keeps its items; SetNull below leaves an array
  // alone as well.
  dataType_ = source.dataType_;
  size_ = source.size_;
  SetNull(source.GetNull());
}

void TNamedParam::Clear() {
  SetArraySize(1);
  if (TBlob* const blob = GetItemObject(0)) blob->Clear();
}

void TNamedParam::SetValue(Variant value) {
  // An empty array becomes one empty value, so that the vector keeps its first item.
  const auto* const array = value.Get<std::vector<Variant>>();
  if (array && !array->empty())
    values_ = *array;
  else
    values_.assign(1, array ? Variant() : std::move(value));
  isSetNull_ = false;
}

void TNamedParam::SetItemValue(size_t index, Variant value) {
  values_[Checked(index)] = std::move(value);
  isSetNull_ = false;
}

void TNamedParam::SetNull(bool isNull) {
  if (values_.size() > 1) return;
  isSetNull_ = isNull;
  // A plain value is lost here and stays null after SetNull(false); a large object is just hidden
  // by the flag.
  if (isNull && !GetItemObject(0)) values_[0] = TNull();
}

bool TNamedParam::GetItemNull(size_t index) const {
  // Read before the flag is looked at, so that a wrong index throws in either case.
  const Variant& value = GetItemValue(index);
  if (isSetNull_) return true;
  if (const auto* const blob = value.Get<std::shared_ptr<TBlob>>()) return !*blob || (*blob)->IsNull();
  return value.IsEmpty() || value.IsNull();
}

void TNamedParam::SetItemNull(size_t index) {
  if (TBlob* const blob = GetItemObject(index))
    blob->Clear();
  else
    values_[index] = TNull();
}

TBlob* TNamedParam::GetItemObject(size_t index) const {
  const auto* const blob = GetItemValue(index).Get<std::shared_ptr<TBlob>>();
  // The pointer does not own the object; the shared_ptr in the variant does.
  return blob ? blob->get() : nullptr;
}

void TNamedParam::CheckObject() {
  if (!IsObjectValue()) return;
  for (size_t i = 0; i < values_.size(); ++i)
    if (!GetItemObject(i)) values_[i] = std::make_shared<TBlob>(dataType_ == dtWideMemo);
}

std::optional<size_t> TParamDescs::IndexByName(std::string_view name) const {
  const auto found =
      std::ranges::find_if(*this, [name](auto& param) { return kelvorn::EqualsNoCase(param.Name, name); });
  return found == end() ? std::nullopt : std::optional<size_t>(found - begin());
}

TNamedParam* TParamDescs::FindParam(std::string_view name) {
  const auto index = IndexByName(name);
  return index ? &(*this)[*index] : nullptr;
}

TNamedParam& TParamDescs::ParamByName(std::string_view name) {
  if (TNamedParam* const param = FindParam(name)) return *param;
  throw kelvorn::ArgumentException(kelvorn::Format("Parameter %s not found", name));
}

}  // namespace rynx
