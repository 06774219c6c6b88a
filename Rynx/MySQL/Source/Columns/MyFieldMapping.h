// Mapping on demand: a field is held in one type, and its values are read and written in the one that a rule wants.
#pragma once

#include "Columns/MyFieldDesc.h"
#include "Data/Variant.h"

namespace rynx {

class TFieldMapping {
 public:
  // Nothing where no rule fits, where the field is what the rule wants, or where no converter leads there.
  static std::optional<TFieldMapping> Detect(const TMySQLFieldDesc& field, const TFieldContext& context);

  TDataType GetMapDataType() const { return rule_.DataType; }
  int32_t GetMapLength() const { return mapped_.Length; }
  int32_t GetMapScale() const { return mapped_.Scale; }

  // From a value as ReadFieldValue gives it to the mapped type, and back. NULL stays NULL. Unless the rule ignores
  // errors, a value that does not get there whole is an EDataMappingError.
  Variant GetFieldData(const Variant& held) const { return Convert(held, held_, mapped_, get_); }
  Variant PutFieldData(const Variant& mapped) const { return Convert(mapped, mapped_, held_, put_); }

 private:
  struct TSide {
    TDataType Type;
    int32_t Length;
    int32_t Scale;
  };

  TFieldMapping() = default;
  Variant Convert(const Variant& value, const TSide& from, const TSide& to, TConvertProcedure convert) const;

  std::string fieldName_;
  TMapRule rule_;
  TSide held_, mapped_;
  TConvertProcedure get_ = nullptr, put_ = nullptr;  // null where both types have one form in memory
};

}  // namespace rynx
