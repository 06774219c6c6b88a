// The few forms in which rows hold the values of the many data types.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "Data/DataTypes.h"

namespace rynx {

enum class TValueKind : uint8_t {
  vkNone,       // objects, and texts that only their source can read
  vkText,       // UTF-8
  vkBytes,      // as they are
  vkGuid,       // a text in braces; dtODBCGuid: its 16 bytes
  vkVariant,    // a TTypedValue
  vkBool,       // 0 or another number
  vkWhole,      // -12
  vkFloat,      // 1.5e+30
  vkDecimal,    // 12.50
  vkDate,       // 2024-01-31
  vkTime,       // 838:59:59.5
  vkTimeStamp,  // 2024-01-31 10:00:00.5, and perhaps " +02:00"
};
using enum TValueKind;

constexpr TValueKind KindOf(TDataType type) {
  // Each kind reaches from its type to the next one that is named.
  constexpr std::pair<TDataType, TValueKind> kinds[] = {
      {dtUnknown, vkText},    {dtOtherAStr, vkNone}, {dtInt8, vkWhole},    {dtSingle, vkFloat},
      {dtBCD, vkDecimal},     {dtDate, vkDate},      {dtTime, vkTime},     {dtDateTime, vkTimeStamp},
      {dtBool, vkBool},       {dtBytes, vkBytes},    {dtMemo, vkText},     {dtVariant, vkVariant},
      {dtObject, vkNone},     {dtGuid, vkGuid},      {dtODBCDate, vkDate}, {dtODBCTime, vkTime},
      {dtNumeric, vkDecimal}, {dtODBCGuid, vkGuid},  {dtBit, vkBool},      {dtIntervalYear, vkText},
  };
  const auto next = std::upper_bound(std::begin(kinds), std::end(kinds), type,
                                     [](TDataType type, const auto& kind) { return type < kind.first; });
  return next[-1].second;
}

constexpr bool IsNumber(TValueKind kind) {
  return kind >= vkBool && kind <= vkDecimal;
}
constexpr bool IsMoment(TValueKind kind) {
  return kind >= vkDate;
}

// A value of a dtVariant field: a zero byte and the code of its own type stand before it. Without them it is a text.
struct TTypedValue {
  TDataType Type;
  std::string_view Text;

  // Values of other fields have the type of their field.
  static constexpr TTypedValue Of(TDataType fieldType, std::string_view stored) {
    if (fieldType != dtVariant) return {fieldType, stored};
    if (stored.size() < 2 || stored[0] != '\0') return {dtAStr, stored};
    const TDataType type{static_cast<uint8_t>(stored[1])};
    return {type == dtVariant || KindOf(type) == vkNone ? dtAStr : type, stored.substr(2)};
  }
  std::string Stored() const { return std::string{'\0', static_cast<char>(Type)}.append(Text); }
};

}  // namespace rynx
