// The order of the values of rows.
#pragma once

#include <compare>

#include "Base/EnumSet.h"
#include "Data/DataTypes.h"
#include "Data/Record.h"

namespace rynx {

// Without any, texts are in alphabetical order: case decides only between those that are otherwise the same.
enum class TCompareOption : uint8_t {
  coCaseInsensitive,
  coPartialKey,      // the key need only be the start of the value
  coPartialCompare,  // the key need only stand somewhere in the value
  coOrdinalCompare,  // by code points
  coInvertNullOrder,
};
using enum TCompareOption;
using TCompareOptions = kelvorn::TEnumSet<TCompareOption>;

// A key that finds no place in the value comes after it.
std::weak_ordering CompareAnsiValues(std::string_view key, std::string_view value, TCompareOptions options);
// For the wide types, where an empty key is the start of every value.
std::weak_ordering CompareWideValues(std::string_view key, std::string_view value, TCompareOptions options);
std::weak_ordering CompareByteValues(std::string_view key, std::string_view value, TCompareOptions options);

// NULL comes first. Numbers, dates and times are compared as such, also with texts that can be read as one; what
// cannot comes behind them. Raises an error for objects.
std::weak_ordering CompareValues(TDataType keyType, const TWireValue& key, TDataType type, const TWireValue& value,
                                 TCompareOptions options);

// A value, not NULL, in a nutshell, so that sorting reads it once: of two values of one type that with the smaller
// key comes first. Equal keys say nothing.
uint64_t SortKey(TDataType type, std::string_view value, TCompareOptions options);

}  // namespace rynx
