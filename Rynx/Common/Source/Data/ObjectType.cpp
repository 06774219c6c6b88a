#include "Data/ObjectType.h"

#include <algorithm>
#include <utility>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Data/NumberText.h"

namespace rynx {
namespace {

// Takes the first step off the path, but not the point behind it.
std::optional<TAttributeChain::TStep> TakeStep(const TObjectType& type, std::string_view& path) {
  path.remove_prefix(std::min(path.find_first_not_of(' '), path.size()));
  std::string_view name = path.substr(0, path.find_first_of(".["));
  size_t length = name.size();
  std::optional<int> index;
  if (path.starts_with('[')) {
    const size_t end = path.find(']');
    const auto number = end == path.npos ? std::nullopt : TextToInt64(path.substr(1, end - 1));
    if (!number || !std::in_range<int>(*number)) return std::nullopt;
    index = static_cast<int>(*number);
    name = "ELEMENT";
    length = end + 1;
  }
  path.remove_prefix(length);
  for (const TAttribute& attribute : type.Attributes)
    if (kelvorn::CompareNoCase(attribute.Name, name) == 0) return TAttributeChain::TStep{&attribute, index};
  return std::nullopt;
}

std::optional<TAttributeChain> ParseAttributeChain(const TObjectType* type, std::string_view path) {
  TAttributeChain chain;
  while (type) {
    const auto step = TakeStep(*type, path);
    if (!step) break;
    chain.Steps.push_back(*step);
    if (path.empty()) return chain;
    if (path.starts_with('.')) path.remove_prefix(1);
    type = IsObjectDataType(step->Attribute->DataType) ? step->Attribute->ObjectType.get() : nullptr;
  }
  return std::nullopt;
}

}  // namespace

std::string TAttributeChain::AsString() const {
  std::string text;
  for (const TStep& step : Steps)
    text += step.Index ? GetArrayFieldName(*step.Index) : (text.empty() ? "" : ".") + step.Attribute->Name;
  return text;
}

const TAttribute* TObjectType::FindAttribute(std::string_view path) const {
  const auto chain = ParseAttributeChain(this, path);
  return chain ? chain->Steps.back().Attribute : nullptr;
}

const TAttribute& TObjectType::GetAttribute(std::string_view path) const {
  return *GetAttributeChain(path).Steps.back().Attribute;
}

TAttributeChain TObjectType::GetAttributeChain(std::string_view path) const {
  if (auto chain = ParseAttributeChain(this, path)) return std::move(*chain);
  throw kelvorn::Exception(kelvorn::Format("Attribute %s not found", path));
}

std::string GetArrayFieldName(int index) {
  return '[' + std::to_string(index) + ']';
}

TChildFieldPath GetChildFieldPath(const TFieldDescs& fields, size_t field) {
  std::string path = fields[field].Name;
  for (field = *fields[field].ParentField; fields[field].ParentField; field = *fields[field].ParentField)
    path = fields[field].Name + (fields[field].DataType == dtArray ? "" : ".") + path;
  return {field, path};
}

}  // namespace rynx
