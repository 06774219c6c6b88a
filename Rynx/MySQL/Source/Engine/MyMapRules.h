// Rules by which columns are held in other types than usual.
#pragma once

#include <string>
#include <vector>

#include "Convert/ConverterManager.h"
#include "Engine/MyTypeMap.h"

namespace rynx {

class EInvalidDBTypeMapping : public EDataTypeMappingError {
 public:
  using EDataTypeMappingError::EDataTypeMappingError;
};

// Lengths or scales, both ends included.
struct TRange {
  uint32_t Min = 0;
  uint32_t Max = UINT32_MAX;

  constexpr bool Contains(uint32_t value) const { return Min <= value && value <= Max; }
  constexpr bool operator==(const TRange&) const = default;
};

// The type that is wanted for the columns of a server type, or for one column by its name. A rule with both counts
// for the type's other columns as well, after the rules for their names.
struct TMapRule {
  TDBType DBType = dbUnknown;  // dbUnknown for any type; Length and Scale count for nothing then
  TDataType DataType = dtUnknown;
  TRange Length = {};
  TRange Scale = {};
  std::string FieldName = {};  // in any letter case; empty for all columns
};

class TMyMapRules {
 public:
  // Throws EInvalidDBTypeMapping for a rule that its server type rules out.
  void AddRule(TMapRule rule);

  // The type to hold a column in, for the first rule that fits it. Rules for its name go before those for its type.
  // dtUnknown when the column keeps its usual type: without a rule, or where nothing leads to what the rule wants.
  TDataType Detect(std::string_view fieldName, TDBType type, uint32_t length, uint32_t scale) const;

 private:
  std::vector<TMapRule> rules_;
};

}  // namespace rynx
