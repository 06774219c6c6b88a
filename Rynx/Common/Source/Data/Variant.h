// One value of any type: what travels in parameters, properties and rows that are not read column by column.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "Base/Bytes.h"
#include "Data/Bcd.h"
#include "Data/DateTime.h"

namespace rynx {

class TBlob;

// Empty is not yet set; null is the NULL of SQL. Neither is an empty text.
struct TNull {};

class Variant {
 public:
  using TValue = std::variant<std::monostate, TNull, bool, int64_t, uint64_t, double, TCurrency, TBcd, TDateTime,
                              TODBCDate, TODBCTime, TSQLTimeStamp, TSQLTimeStampOffset, std::string, std::u16string,
                              kelvorn::TBytes, std::shared_ptr<TBlob>, std::vector<Variant>>;

  Variant() = default;
  // Integers are held in 64 bits, every other value as the type that it has.
  template <class T>
  requires std::is_arithmetic_v<T> Variant(T number) : value_(static_cast<TNumber<T>>(number)) {}
  template <class T>
  requires(!std::is_arithmetic_v<T> && std::constructible_from<TValue, T>) Variant(T value)
      : value_(std::move(value)) {}
  Variant(std::string_view text) : value_(std::string(text)) {}

  bool IsEmpty() const { return value_.index() == 0; }
  bool IsNull() const { return Is<TNull>(); }
  template <class T>
  bool Is() const {
    return std::holds_alternative<T>(value_);
  }
  // The value itself, or null when it is held as something else.
  template <class T>
  const T* Get() const {
    return std::get_if<T>(&value_);
  }
  const TValue& Value() const { return value_; }

  // Conversions answer nothing where there is no sensible value: for null, for a text that is something else, for a
  // number out of range. Empty counts as 0, and true as -1.

  // Fractions are rounded, halves to even.
  std::optional<int64_t> ToInt64() const;
  std::optional<uint64_t> ToUInt64() const;
  std::optional<double> ToDouble() const;
  std::optional<bool> ToBool() const;
  std::optional<TBcd> ToBcd() const;
  // A date or a time structure is taken as it is, also when it names no real moment.
  std::optional<TSQLTimeStamp> ToSQLTimeStamp() const;

  // In UTF-8. Numbers and dates are written so that reading them gives the same value; empty and null give no text at
  // all. There is nothing for bytes, large objects and arrays.
  std::optional<std::string> ToText() const;

 private:
  template <class T>
  using TNumber = std::conditional_t<std::is_same_v<T, bool>, bool,
                                     std::conditional_t<std::is_floating_point_v<T>, double,
                                                        std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>>>;

  TValue value_;
};

}  // namespace rynx
