#include "Convert/DBTypeInfos.h"

#include <algorithm>

#include "Base/ListIndex.h"
#include "Base/Text.h"

namespace rynx {

void TDBTypeInfos::Add(TDBType type, std::string_view name, bool hasLength, bool hasScale) {
  if (!FindTypeInfo(type)) infos_.push_back({type, std::string(name), hasLength, hasScale});
}

void TDBTypeInfos::Delete(size_t index) {
  kelvorn::EraseAt(infos_, index);
}

const TDBTypeInfo& TDBTypeInfos::GetTypeInfo(size_t index) const {
  return kelvorn::ItemAt(infos_, index);
}

const TDBTypeInfo* TDBTypeInfos::FindTypeInfo(TDBType type) const {
  const auto found = std::ranges::find(infos_, type, &TDBTypeInfo::DBType);
  return found == infos_.end() ? nullptr : &*found;
}

const TDBTypeInfo* TDBTypeInfos::FindTypeInfo(std::string_view name, uint16_t provider) const {
  const auto found = std::ranges::find_if(infos_, [&](const TDBTypeInfo& info) {
    return kelvorn::CompareNoCase(kelvorn::Trim(info.Name), kelvorn::Trim(name)) == 0 &&
           (!provider || provider == GetDBProvider(info.DBType));
  });
  return found == infos_.end() ? nullptr : &*found;
}

std::optional<EInvalidDBTypeMapping> TDBTypeInfos::Check(TDBType type, TRange length, TRange scale,
                                                         bool isDBTypeRequired) const {
  const auto invalid = [](const char* format, const auto&... args) {
    return EInvalidDBTypeMapping(kelvorn::Format(format, args...));
  };
  if (type == TDBType{} && isDBTypeRequired) return invalid("Database type is not defined");
  if (type == TDBType{}) return std::nullopt;
  const TDBTypeInfo* const info = FindTypeInfo(type);
  if (!info) return invalid("Unsupported database type: %d", static_cast<int>(type));
  if (!info->HasLength && length != TRange())
    return invalid("Length can't be specified for the \"%s\" database type", info->Name);
  if (!info->HasScale && scale != TRange())
    return invalid("Scale can't be specified for the \"%s\" database type", info->Name);
  return std::nullopt;
}

}  // namespace rynx
