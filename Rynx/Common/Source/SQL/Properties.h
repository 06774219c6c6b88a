// SetProp and GetProp: the settings of an object by their numbers, over a table that says where each one is kept.
//
//   constexpr TProperty<TLoader> kProperties[] = {
//       Property<&TLoader::Options, &TOptions::QuoteNames>(propQuoteNames),
//       SetOnly(Property<&TLoader::Options, &TOptions::Lock>(propLock)),
//       Accessors<&TLoader::SetTimeout, &TLoader::Timeout>(propCommandTimeout),
//       Accessors<nullptr, &TLoader::RowsAffected>(propRowsAffected),
//       {propPort, [](TLoader& loader, const Variant& value) { ... }, [](TLoader& loader) { return Variant(...); }},
//   };
//   void TLoader::SetProp(TPropertyCode code, const Variant& value) { SetProperty(kProperties, *this, code, value); }
//   Variant TLoader::GetProp(TPropertyCode code) { return GetProperty(kProperties, *this, code); }
#pragma once

#include <source_location>
#include <utility>

#include "Base/Errors.h"
#include "Data/Variant.h"
#include "SQL/PropertyCodes.h"

namespace rynx {

// A code that the object does not have, or not in that direction: a mistake of the calling code.
struct EAssertionFailed : kelvorn::Exception {
  explicit EAssertionFailed(TPropertyCode code, std::source_location where = std::source_location::current())
      : Exception(kelvorn::Format("%d (ZnAccess, line %d)", static_cast<int32_t>(code), where.line())) {}
};

// An enumeration that keywords name has its last value by that.
template <class TEnum>
requires requires {
  NamesOf(TEnum());
}
constexpr TEnum LastOf(TEnum) {
  return static_cast<TEnum>(NamesOf(TEnum()).Names.size() - 1);
}

// A value as the type of its setting, or EConvertError. An enumeration travels as its ordinal, and needs a function
// beside it that names its last value: constexpr TColor LastOf(TColor).
template <class T>
T FromVariant(const Variant& value) {
  if constexpr (std::is_same_v<T, bool>) {
    if (const auto flag = value.ToBool()) return *flag;
  } else if constexpr (std::is_enum_v<T>) {
    const auto ordinal = value.ToInt64();
    if (ordinal && *ordinal >= 0 && *ordinal <= static_cast<int64_t>(LastOf(T()))) return static_cast<T>(*ordinal);
  } else if constexpr (std::is_integral_v<T>) {
    if (const auto number = value.ToInt64(); number && std::in_range<T>(*number)) return static_cast<T>(*number);
  } else {
    if (auto text = value.ToText(); text && !value.IsNull()) return *std::move(text);
  }
  throw kelvorn::EConvertError("Could not convert the variant into the type of the property");
}

template <class T>
Variant ToVariant(const T& value) {
  if constexpr (std::is_enum_v<T>)
    return static_cast<int32_t>(value);
  else
    return value;
}

// Null for a direction that the property does not have.
template <class TOwner>
struct TProperty {
  TPropertyCode Code;
  void (*Set)(TOwner& owner, const Variant& value) = nullptr;
  Variant (*Get)(TOwner& owner) = nullptr;
};

// The setting that a path of members leads to.
template <auto... Members>
constexpr auto& SettingAt(auto& settings) {
  return (settings.*....*Members);
}

// The class of a member, and the type that a member function takes.
template <class TOwner, class TMember>
TOwner OwnerOf(TMember TOwner::*);
template <class TOwner, class TArgument>
std::remove_cvref_t<TArgument> ArgumentOf(void (TOwner::*)(TArgument));

// A row for the member at the end of the path.
template <auto First, auto... Rest>
constexpr auto Property(TPropertyCode code) {
  using TOwner = decltype(OwnerOf(First));
  using TValue = std::remove_reference_t<decltype(SettingAt<First, Rest...>(std::declval<TOwner&>()))>;
  return TProperty<TOwner>{
      code,
      [](TOwner& owner, const Variant& value) { SettingAt<First, Rest...>(owner) = FromVariant<TValue>(value); },
      [](TOwner& owner) { return ToVariant(SettingAt<First, Rest...>(owner)); }};
}

// A row for two member functions. One of them may be nullptr.
template <auto Setter, auto Getter = nullptr>
constexpr auto Accessors(TPropertyCode code) {
  constexpr bool kSets = !std::is_null_pointer_v<decltype(Setter)>;
  using TOwner = decltype(OwnerOf(std::conditional_t<kSets, decltype(Setter), decltype(Getter)>()));
  TProperty<TOwner> row{code};
  if constexpr (kSets)
    row.Set = [](TOwner& owner, const Variant& value) {
      // A view needs a text that outlives the call.
      using TArgument = decltype(ArgumentOf(Setter));
      using TValue = std::conditional_t<std::is_same_v<TArgument, std::string_view>, std::string, TArgument>;
      (owner.*Setter)(FromVariant<TValue>(value));
    };
  if constexpr (!std::is_null_pointer_v<decltype(Getter)>)
    row.Get = [](TOwner& owner) { return ToVariant((owner.*Getter)()); };
  return row;
}

template <class TOwner>
constexpr TProperty<TOwner> SetOnly(TProperty<TOwner> row) {
  return {row.Code, row.Set, nullptr};
}

// For a row's Set: takes any value and does nothing.
inline constexpr auto kNoEffect = [](auto&, const Variant&) {};

// For an object with several tables: these answer false, or nothing, where this one does not have the property.
bool TrySetProperty(const auto& table, auto& owner, TPropertyCode code, const Variant& value) {
  for (const auto& row : table)
    if (row.Code == code && row.Set) return row.Set(owner, value), true;
  return false;
}
std::optional<Variant> TryGetProperty(const auto& table, auto& owner, TPropertyCode code) {
  for (const auto& row : table)
    if (row.Code == code && row.Get) return row.Get(owner);
  return std::nullopt;
}

// After a failure the setting is as it was.
void SetProperty(const auto& table, auto& owner, TPropertyCode code, const Variant& value) {
  if (!TrySetProperty(table, owner, code, value)) throw EAssertionFailed(code);
}
Variant GetProperty(const auto& table, auto& owner, TPropertyCode code) {
  if (auto value = TryGetProperty(table, owner, code)) return *std::move(value);
  throw EAssertionFailed(code);
}

}  // namespace rynx
