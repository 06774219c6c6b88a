#include "Convert/ConverterManager.h"

#include <algorithm>

namespace rynx {
namespace {

constexpr const char* kDuplicate = "List does not allow duplicates";

uint32_t KeyOf(TDataType source, TDataType dest) {
  return static_cast<uint32_t>(source) << 16 | static_cast<uint32_t>(dest);
}

}  // namespace

EDataMappingError::EDataMappingError(std::string_view fieldName, TConvertStatus status, std::string_view valueText)
    : EDataTypeMappingError(kelvorn::Format("Field: %s\r\n", fieldName) +
                            kelvorn::Format(ConvertStatusMessages[static_cast<size_t>(status)], valueText)) {}

void TConverterManager::AddOnDemandConverter(TDataType source, TDataType dest, const TOnDemandConverter& converter) {
  if (!onDemand_.emplace(KeyOf(source, dest), converter).second) throw EDataTypeMappingError(kDuplicate);
}

void TConverterManager::AddFetchConverter(const TFetchConverter& converter) {
  const auto isSame = [&converter](const TFetchConverter& other) {
    return other.DBType == converter.DBType && other.DestDataType == converter.DestDataType &&
           other.Length == converter.Length && other.Scale == converter.Scale;
  };
  if (std::ranges::any_of(fetch_, isSame)) throw EDataTypeMappingError(kDuplicate);
  fetch_.push_back(converter);
}

void TConverterManager::CloneOnDemandSourceConverter(TDataType source, TDataType dest, TDataType newSource) {
  if (const auto* converter = DetectOnDemandConverter(source, dest))
    AddOnDemandConverter(newSource, dest, *converter);
}

void TConverterManager::CloneOnDemandDestConverter(TDataType source, TDataType dest, TDataType newDest) {
  if (const auto* converter = DetectOnDemandConverter(source, dest))
    AddOnDemandConverter(source, newDest, *converter);
}

void TConverterManager::CloneOnDemandConverters(TDataType type, TDataType newType) {
  for (const auto& [key, converter] : std::vector(onDemand_.begin(), onDemand_.end())) {
    const auto source = static_cast<TDataType>(key >> 16), dest = static_cast<TDataType>(key & 0xFFFF);
    if (source == type)
      AddOnDemandConverter(newType, dest, converter);
    else if (dest == type)
      AddOnDemandConverter(source, newType, converter);
  }
}

const TOnDemandConverter* TConverterManager::DetectOnDemandConverter(TDataType source, TDataType dest) const {
  const auto found = onDemand_.find(KeyOf(source, dest));
  return found == onDemand_.end() ? nullptr : &found->second;
}

const TFetchConverter* TConverterManager::DetectFetchConverter(TDBType type, uint32_t length, uint32_t scale,
                                                               TDataType dest) const {
  const auto found = std::ranges::find_if(fetch_, [&](const TFetchConverter& converter) {
    return converter.DBType == type && converter.DestDataType == dest && converter.Length.Contains(length) &&
           converter.Scale.Contains(scale);
  });
  return found == fetch_.end() ? nullptr : &*found;
}

}  // namespace rynx
