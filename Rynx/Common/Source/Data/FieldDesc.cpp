#include "Data/FieldDesc.h"

#include <algorithm>
#include <map>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace rynx {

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
  const auto isTaken = [&fields](std::string_view name) {
    return std::any_of(fields.begin(), fields.end(), [name](const TFieldDesc* field) {
      return kelvorn::EqualsNoCase(field->Name, name) || kelvorn::EqualsNoCase(field->ActualName, name);
    });
  };
  std::map<std::string, int, kelvorn::TLessNoCase> numbers;  // that the next field of a name tries
  for (TFieldDesc* field : fields) {
    const std::string name = field->Name;
    const auto [number, isFirst] = numbers.try_emplace(name, name.empty() ? 0 : 1);
    if (isFirst && !name.empty()) continue;
    std::string unique;
    do {
      unique = name + '_' + std::to_string(number->second++);
    } while (isTaken(unique));
    field->Name = unique;
  }
}

}  // namespace rynx
