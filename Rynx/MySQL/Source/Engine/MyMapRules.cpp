/*
 * Decides which type a column is held in when the program has asked for another than the usual.
 * AddRule checks each rule and keeps them in the order they came. Detect picks the rule for a
 * column, and DetectFetchConverter looks up in kFetchConverters whether the type it wants can be
 * had, and through which type. The answer is dtUnknown both when no rule fits and when the table
 * has no row for the wish.
 */
#include "Engine/MyMapRules.h"

#include <algorithm>

#include "Base/Text.h"

namespace rynx {
namespace {

// In the table this stands for the wanted type itself. It can't be confused with a failed search,
// since no Wanted list contains dtUnknown.
constexpr TDataType kAsWanted = dtUnknown;
constexpr std::initializer_list<TDataType> kIntegers = {dtInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64};
constexpr std::initializer_list<TDataType> kIntegersAndBool = {dtBool,  dtInt8,   dtInt16, dtUInt16,
                                                               dtInt32, dtUInt32, dtInt64};
constexpr std::initializer_list<TDBType> kLargeObjects = {
    dbTinyBlob, dbBlob, dbMediumBlob, dbLongBlob, dbTinyText, dbText, dbMediumText, dbLongText, dbJSON};

// What columns are held in when another type than the usual is wanted. The first row that fits decides.
constexpr struct TFetchConverter {
  // The column's type, the wanted type, the length and the scale must all fit. Order matters: an
  // unsigned TINYINT of length 3 wanted as dtInt16 meets the row for signed types first and stays
  // dtInt16, though a later row would make it dtUInt8.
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
    {{dbIntegerUnsigned, dbBigintUnsigned}, {dtInt64}, kAsWanted},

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
    {{dbBinary, dbVarbinary}, {dtBytes, dtVarBytes}, kAsWanted},
    {{dbChar, dbVarchar, dbBinary, dbVarbinary, dbEnum, dbSet}, {dtAStr, dtWStr}, kAsWanted},

    {kLargeObjects, {dtMemo, dtAStr}, dtMemo},
    {kLargeObjects, {dtWideMemo, dtWStr}, dtWideMemo},
};

template <class T>
bool IsAmong(std::initializer_list<T> list, T value) {
  return std::ranges::find(list, value) != list.end();
}

// A DECIMAL of length 7 and scale 0 that is wanted as dtInt64 comes as dtInt32, which has room for
// its digits. With scale 2 no integer row fits, and the answer is dtUnknown.
TDataType DetectFetchConverter(TDBType type, uint32_t length, uint32_t scale, TDataType wanted) {
  for (const TFetchConverter& row : kFetchConverters)
    if (IsAmong(row.DBTypes, type) && IsAmong(row.Wanted, wanted) && row.Length.Contains(length) &&
        row.Scale.Contains(scale))
      return row.DataType == kAsWanted ? wanted : row.DataType;
  return dtUnknown;
}

// A rule needs a database type or a field name. One with a name alone is done here, as there is no
// type to test its ranges against. A range equal to TRange() counts as not given.
void Check(const TMapRule& rule) {
  if (rule.DBType == dbUnknown) {
    if (rule.FieldName.empty()) throw EInvalidDBTypeMapping("Database type is not defined");
    return;
  }
  const TDBTypeInfo* const info = FindTypeInfo(rule.DBType);
  if (!info)
    throw EInvalidDBTypeMapping(kelvorn::Format("Unsupported database type: %d", static_cast<int>(rule.DBType)));
  if (!info->HasLength && rule.Length != TRange())
    throw EInvalidDBTypeMapping(
        kelvorn::Format("Length can't be specified for the \"%s\" database type", info->Name));
  if (!info->HasScale && rule.Scale != TRange())
    throw EInvalidDBTypeMapping(kelvorn::Format("Scale can't be specified for the \"%s\" database type", info->Name));
}

}  // namespace

void TMyMapRules::AddRule(TMapRule rule) {
  // Throws before the rule is stored, so a refused one leaves the others as they were.
  Check(rule);
  rules_.push_back(std::move(rule));
}

TDataType TMyMapRules::Detect(std::string_view fieldName, TDBType type, uint32_t length, uint32_t scale) const {
  const auto fitsType = [&](const TMapRule& rule) {
    return rule.DBType == type && rule.Length.Contains(length) && rule.Scale.Contains(scale);
  };
  const auto fitsName = [&](const TMapRule& rule) {
    return !rule.FieldName.empty() && kelvorn::EqualsNoCase(rule.FieldName, fieldName) &&
           (rule.DBType == dbUnknown || fitsType(rule));
  };
  // A rule that names the field wins over one that fits by type, even if it was added later; among
  // equals the first added wins. Names match in any letter case.
  auto rule = std::ranges::find_if(rules_, fitsName);
  if (rule == rules_.end()) rule = std::ranges::find_if(rules_, fitsType);
  return rule == rules_.end() ? dtUnknown : DetectFetchConverter(type, length, scale, rule->DataType);
}

}  // namespace rynx
