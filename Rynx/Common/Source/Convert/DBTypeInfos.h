// The catalogue of the servers' column types, against which mapping rules are checked.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Convert/ConverterManager.h"

namespace rynx {

class EInvalidDBTypeMapping : public EDataTypeMappingError {
 public:
  using EDataTypeMappingError::EDataTypeMappingError;
};

// Each kind of server has a hundred codes.
constexpr uint16_t GetDBProvider(TDBType type) {
  return static_cast<uint16_t>(type) / 100 * 100;
}

struct TDBTypeInfo {
  TDBType DBType;
  std::string Name;
  bool HasLength;  // rules may be for some lengths only
  bool HasScale;
};

// Changed by one thread; then any number may look things up. What they find stays good until the next change.
class TDBTypeInfos {
 public:
  // Does nothing for a code that is there already.
  void Add(TDBType type, std::string_view name, bool hasLength, bool hasScale);
  void Delete(size_t index);
  void Clear() { infos_.clear(); }

  // In the order in which they were added.
  size_t GetCount() const { return infos_.size(); }
  const TDBTypeInfo& GetTypeInfo(size_t index) const;

  // Null for an unknown type.
  const TDBTypeInfo* FindTypeInfo(TDBType type) const;
  // The name in any letter case, with or without blanks around it. Provider 0 is any.
  const TDBTypeInfo* FindTypeInfo(std::string_view name, uint16_t provider = 0) const;

  // Why there can be no rule for these lengths and scales of a type, if that is so. Code 0 names no type.
  std::optional<EInvalidDBTypeMapping> Check(TDBType type, TRange length, TRange scale, bool isDBTypeRequired) const;

 private:
  std::vector<TDBTypeInfo> infos_;
};

}  // namespace rynx
