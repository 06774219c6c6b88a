// Rules by which columns are held in other types than usual.
#pragma once

#include <string>
#include <vector>

#include "Columns/MyTypeMap.h"
#include "Convert/DBTypeInfos.h"

namespace rynx {

// One for the process, which begins with the server's types. It decides only what rules may name, and is made for the
// first of them.
TDBTypeInfos& DBTypeInfos();

// Knows also what the server's columns can be held in.
class TMyConverterManager : public TConverterManager {
 public:
  TMyConverterManager();

  // Of dates and times as text, for a rule that names no format.
  static constexpr const char* GetDateFormat() { return "YYYY-MM-DD"; }
  static constexpr const char* GetTimeFormat() { return "HH:NN:SS"; }
  static constexpr const char* GetDateTimeFormat() { return "YYYY-MM-DD HH:NN:SS"; }
  static constexpr uint16_t GetDBProvider() { return rynx::GetDBProvider(dbBit); }
};

// The type that is wanted for the columns of a server type, or for one column by its name. A rule with both counts
// for the type's other columns as well, after the rules for their names.
struct TMapRule {
  TDBType DBType = dbUnknown;  // dbUnknown for any type; Length and Scale count for nothing then
  TDataType DataType = dtUnknown;
  TRange Length = {};
  TRange Scale = {};
  std::string FieldName = {};  // in any letter case; empty for all columns

  int32_t FieldLength = -1;  // of the mapped column; -1 for what follows from the column's own
  int32_t FieldScale = -1;
  bool IgnoreErrors = false;  // a value that does not fit is cut or replaced, and nothing is raised
  std::string Format = {};    // of dates and times as text
};

// The rules that these functions answer stay good until the next is added.
class TMyMapRules {
 public:
  bool Enabled = true;  // else the record set that has these rules converts no values, not by its connection's either
  bool IgnoreInvalidRules = false;

  // One for the process.
  static const TMyConverterManager& GetConverterManager();

  // Throws what the catalogue's Check says, or with IgnoreInvalidRules answers null and adds nothing.
  const TMapRule* AddRule(TMapRule rule);
  const std::vector<TMapRule>& Items() const { return rules_; }
  void SetItem(size_t index, TMapRule rule) { rules_.at(index) = std::move(rule); }

  // The first rule that fits a column by its name, or by its type; else null.
  const TMapRule* DetectFieldNameMapRule(std::string_view fieldName, TDBType type, uint32_t length,
                                         uint32_t scale) const;
  const TMapRule* DetectDBTypeMapRule(TDBType type, uint32_t length, uint32_t scale) const;

  // The type to hold a column in, for the first rule that fits it. Rules for its name go before those for its type.
  // dtUnknown when the column keeps its usual type: without a rule, or where nothing leads to what the rule wants.
  TDataType Detect(std::string_view fieldName, TDBType type, uint32_t length, uint32_t scale) const;

 private:
  std::vector<TMapRule> rules_;
};

}  // namespace rynx
