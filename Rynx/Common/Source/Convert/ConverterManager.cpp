#include "Convert/ConverterManager.h"

namespace rynx {
namespace {

uint32_t KeyOf(TDataType source, TDataType dest) {
  return static_cast<uint32_t>(source) << 16 | static_cast<uint32_t>(dest);
}

}  // namespace

void TConverterManager::AddOnDemandConverter(TDataType source, TDataType dest, const TOnDemandConverter& converter) {
  if (!onDemand_.emplace(KeyOf(source, dest), converter).second)
    throw EDataTypeMappingError("List does not allow duplicates");
}

const TOnDemandConverter* TConverterManager::DetectOnDemandConverter(TDataType source, TDataType dest) const {
  const auto found = onDemand_.find(KeyOf(source, dest));
  return found == onDemand_.end() ? nullptr : &found->second;
}

}  // namespace rynx
