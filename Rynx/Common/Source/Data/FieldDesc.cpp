/*
 * Finds fields in a list by name, number or type, and gives new names to those that repeat. The
 * lookups share Find, a linear search that answers the index of the first match, so the order of
 * the list decides between equals. Indexes hold only as long as the list keeps its order.
 */
#include "Data/FieldDesc.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {

using kelvorn::UpperCase;

namespace {

template <class TTest>
std::optional<size_t> Find(const TFieldDescs& fields, TTest test) {
  const auto found = std::find_if(fields.begin(), fields.end(), test);
  return found == fields.end() ? std::nullopt : std::optional<size_t>(found - fields.begin());
}

}  // namespace

std::optional<size_t> FindField(const TFieldDescs& fields, std::string_view name) {
  const auto is = [name](const std::string& other) { return kelvorn::CompareNoCase(other, name) == 0; };
  if (const auto found = Find(fields, [&](const TFieldDesc& field) { return !field.ParentField && is(field.Name); }))
    return found;
  return Find(fields, [&](const TFieldDesc& field) { return is(field.Name) || is(field.ActualName); });
}

size_t FieldByName(const TFieldDescs& fields, std::string_view name) {
  if (const auto found = FindField(fields, name)) return *found;
  throw kelvorn::Exception(kelvorn::Format("Field %s not found", name));
}

std::optional<size_t> FieldByActualFieldNo(const TFieldDescs& fields, int actualFieldNo) {
  return Find(fields, [=](const TFieldDesc& field) { return field.ActualFieldNo == actualFieldNo; });
}

bool HasFields(const TFieldDescs& fields, std::initializer_list<TDataType> types) {
  return Find(fields, [=](const TFieldDesc& field) { return std::ranges::count(types, field.DataType) > 0; })
      .has_value();
}

bool IsEqualDataType(const TFieldDesc& a, const TFieldDesc& b) {
  // Blobs never count as equal, even of one type. Binary columns must also agree in length, while
  // a differing length of texts is ignored.
  return a.DataType == b.DataType && !IsBlobDataType(a.DataType) && (a.DataType != dtBytes || a.Length == b.Length);
}

void MakeNamesUnique(const std::vector<TFieldDesc*>& fields) {
  std::unordered_set<std::string> taken;  // in upper case; filled when the first field needs another name
  // Answers whether the name was still free, and reserves it if so.
  const auto take = [&](const std::string& name) {
    if (taken.empty())
      for (const TFieldDesc* field : fields) taken.insert({UpperCase(field->Name), UpperCase(field->ActualName)});
    return taken.insert(UpperCase(name)).second;
  };
  std::unordered_map<std::string, int> numbers;  // for each name, the one to try next
  numbers.reserve(fields.size());
  for (TFieldDesc* field : fields) {
    if (field->ParentField) continue;
    const std::string& name = field->Name;
    // The first holder of a name keeps it and sets the counter to 1; a missing name is numbered at
    // once, from 0. The count goes by upper case, so ID and id share it.
    const auto [number, isFirst] = numbers.try_emplace(UpperCase(name), name.empty() ? 0 : 1);
    if (isFirst && !name.empty()) continue;
    std::string unique;
    do {
      // Each try uses up a number: for ID, ID_1, ID the third field finds ID_1 taken and becomes
      // ID_2.
      unique = name + '_' + std::to_string(number->second++);
    } while (!take(unique));
    field->Name = unique;
  }
}

}  // namespace rynx
