#include "Columns/MyMapRules.h"

#include <algorithm>

#include "Base/Text.h"

namespace rynx {
namespace {

constexpr TDataType kAsWanted = dtUnknown;
constexpr std::initializer_list<TDataType> kIntegers = {dtInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64};
constexpr std::initializer_list<TDataType> kIntegersAndBool = {dtBool,  dtInt8,   dtInt16, dtUInt16,
                                                               dtInt32, dtUInt32, dtInt64};
constexpr std::initializer_list<TDBType> kLargeObjects = {
    dbTinyBlob, dbBlob, dbMediumBlob, dbLongBlob, dbTinyText, dbText, dbMediumText, dbLongText, dbJSON};

// What columns are held in when another type than the usual is wanted. The first row that fits decides.
constexpr struct {
  std::initializer_list<TDBType> DBTypes;
  std::initializer_list<TDataType> Wanted;
  TDataType DataType;
  TRange Length = {};
  TRange Scale = {};
} kFetchConverters[] = {
    {{dbBit}, kIntegersAndBool, dtUInt16, {1, 8}},
    {{dbBit}, kIntegersAndBool, dtUInt32, {9, 32}},
    {{dbBit}, kIntegersAndBool, dtInt64, {33, 64}},
    {{dbTinyint}, kIntegersAndBool, dtInt8, {1, 4}},
    {{dbTinyint}, kIntegersAndBool, dtInt16, {5}},

    // Unsigned columns for programs that know signed types only.
    {{dbTinyintUnsigned, dbYear}, {dtInt16}, kAsWanted},
    {{dbSmallintUnsigned, dbMediumintUnsigned}, {dtInt32}, kAsWanted},
    {{dbIntegerUnsigned}, {dtInt64}, kAsWanted},

    {{dbMediumintUnsigned}, {dtUInt32}, kAsWanted},
    {{dbTinyintUnsigned}, kIntegersAndBool, dtUInt8, {1, 3}},
    {{dbTinyintUnsigned}, kIntegersAndBool, dtUInt16, {4}},
    {{dbBigint, dbBigintUnsigned}, kIntegers, dtInt64},  // whatever the length: it only says how wide to show them
    {{dbBigintUnsigned}, {dtFMTBCD, dtAStr}, kAsWanted},

    {{dbDecimal}, kIntegers, dtInt16, {1, 4}, {0, 0}},
    {{dbDecimal}, kIntegers, dtInt32, {5, 9}, {0, 0}},
    {{dbDecimal}, kIntegers, dtInt64, {10}, {0, 0}},
    {{dbDecimal}, {dtAStr, dtFloat, dtBCD, dtFMTBCD}, kAsWanted},

    {{dbTimestamp}, {dtAStr}, kAsWanted},
    {{dbTime}, {dtDateTime, dtDate, dtBytes, dtVarBytes}, dtDateTime},

    {{dbChar, dbVarchar}, {dtBytes, dtVarBytes}, dtVarBytes},
    {{dbChar}, {dtOtherAStr}, dtAStr},
    {{dbChar}, {dtOtherWStr}, dtWStr},
    {{dbBinary, dbVarbinary}, {dtBytes, dtVarBytes}, kAsWanted},
    {{dbChar, dbVarchar, dbBinary, dbVarbinary, dbEnum, dbSet}, {dtAStr, dtWStr}, kAsWanted},

    {kLargeObjects, {dtMemo, dtAStr}, dtMemo},
    {kLargeObjects, {dtWideMemo, dtWStr}, dtWideMemo},
};

bool FitsType(const TMapRule& rule, TDBType type, uint32_t length, uint32_t scale) {
  return rule.DBType == type && rule.Length.Contains(length) && rule.Scale.Contains(scale);
}

const char* DefaultFormat(TDataType type) {
  if (type == dtDate) return TMyConverterManager::GetDateFormat();
  if (type == dtTime) return TMyConverterManager::GetTimeFormat();
  const bool isMoment = type == dtDateTime || type == dtSQLTimeStamp || type == dtSQLTimeStampOffset;
  return isMoment ? TMyConverterManager::GetDateTimeFormat() : "";
}

}  // namespace

TMyConverterManager::TMyConverterManager() {
  for (const auto& row : kFetchConverters)
    for (const TDBType type : row.DBTypes)
      for (const TDataType wanted : row.Wanted)
        AddFetchConverter({type, wanted, row.DataType == kAsWanted ? wanted : row.DataType, row.Length, row.Scale});
}

TDBTypeInfos& DBTypeInfos() {
  static TDBTypeInfos* const infos = [] {
    auto* const made = new TDBTypeInfos;
    for (const TMyTypeInfo& info : MyTypeInfos()) made->Add(info.DBType, info.Name, info.HasLength, info.HasScale);
    return made;
  }();
  return *infos;
}

const TMyConverterManager& TMyMapRules::GetConverterManager() {
  static const auto* const manager = new TMyConverterManager;
  return *manager;
}

const TMapRule* TMyMapRules::AddRule(TMapRule rule) {
  if (const auto error = DBTypeInfos().Check(rule.DBType, rule.Length, rule.Scale, rule.FieldName.empty())) {
    if (IgnoreInvalidRules) return nullptr;
    throw *error;
  }
  if (rule.Format.empty()) rule.Format = DefaultFormat(rule.DataType);
  return &rules_.emplace_back(std::move(rule));
}

const TMapRule* TMyMapRules::DetectFieldNameMapRule(std::string_view fieldName, TDBType type, uint32_t length,
                                                    uint32_t scale) const {
  const auto found = std::ranges::find_if(rules_, [&](const TMapRule& rule) {
    return !rule.FieldName.empty() && kelvorn::CompareNoCase(rule.FieldName, fieldName) == 0 &&
           (rule.DBType == dbUnknown || FitsType(rule, type, length, scale));
  });
  return found == rules_.end() ? nullptr : &*found;
}

const TMapRule* TMyMapRules::DetectDBTypeMapRule(TDBType type, uint32_t length, uint32_t scale) const {
  const auto found = std::ranges::find_if(
      rules_, [&](const TMapRule& rule) { return rule.DBType != dbUnknown && FitsType(rule, type, length, scale); });
  return found == rules_.end() ? nullptr : &*found;
}

TDataType TMyMapRules::Detect(std::string_view fieldName, TDBType type, uint32_t length, uint32_t scale) const {
  const TMapRule* rule = DetectFieldNameMapRule(fieldName, type, length, scale);
  if (!rule) rule = DetectDBTypeMapRule(type, length, scale);
  if (!rule) return dtUnknown;
  const TFetchConverter* const converter =
      GetConverterManager().DetectFetchConverter(type, length, scale, rule->DataType);
  return converter ? converter->InternalDataType : dtUnknown;
}

}  // namespace rynx
