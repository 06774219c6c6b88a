#include "Data/FieldDesc.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {

using kelvorn::ToLower;

size_t FieldByName(const TFieldDescs& fields, std::string_view name) {
  for (const auto member : {&TFieldDesc::Name, &TFieldDesc::ActualName}) {
    const auto found = std::find_if(fields.begin(), fields.end(), [=](const TFieldDesc& field) {
      return kelvorn::EqualsNoCase(field.*member, name);
    });
    if (found != fields.end()) return static_cast<size_t>(found - fields.begin());
  }
  throw kelvorn::Exception(kelvorn::Format("Field %s not found", name));
}

void MakeNamesUnique(const std::vector<TFieldDesc*>& fields) {
  std::unordered_set<std::string> taken;  // in lower case; filled when the first field needs another name
  const auto take = [&](const std::string& name) {
    if (taken.empty())
      for (const TFieldDesc* field : fields) taken.insert({ToLower(field->Name), ToLower(field->ActualName)});
    return taken.insert(ToLower(name)).second;
  };
  std::unordered_map<std::string, int> numbers;  // for each name, the one to try next
  numbers.reserve(fields.size());
  for (TFieldDesc* field : fields) {
    const std::string& name = field->Name;
    const auto [number, isFirst] = numbers.try_emplace(ToLower(name), name.empty() ? 0 : 1);
    if (isFirst && !name.empty()) continue;
    std::string unique;
    do {
      unique = name + '_' + std::to_string(number->second++);
    } while (!take(unique));
    field->Name = unique;
  }
}

}  // namespace rynx
