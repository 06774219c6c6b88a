// Connection strings, and tables of keywords that say which member of a settings struct each value goes to.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "SQL/Properties.h"
#include "SQL/ScrambledPassword.h"

namespace rynx {

// A keyword as written, and its value out of its quotes.
struct TKeywordValue {
  std::string Name;
  std::string Value;
};
using TKeywordValues = std::vector<TKeywordValue>;

// Splits at each ";", and there at the first "=". A value that begins with "{" or a double quote runs to the closing
// one and may hold any character; a doubled closing one in it stands for itself. A value without a name has an empty
// name, a name without "=" an empty value. Only a name that comes again and may not, and a ";" behind an opening
// quote that does not hold the whole value, are an EConnectionStringError.
TKeywordValues ParseConnectionString(std::string_view text, bool allowDuplicate = true);

// A value out of its braces or double quotes. Others stay as they are.
std::string UnquoteValue(std::string_view value);

// Appends name=value, with ";" in front where something stands before it.
void AppendKeyword(std::string& text, std::string_view name, std::string_view value);

// A keyword that has no effect: its value does not convert, or it has no name.
class EConnectionStringError : public kelvorn::Exception {
 public:
  explicit EConnectionStringError(std::string message, bool endsConnect = false)
      : Exception(std::move(message)), endsConnect_(endsConnect) {}

  // To go on without the setting could mean to go on without encryption.
  bool EndsConnect() const { return endsConnect_; }

 private:
  bool endsConnect_;
};

// The names of an enumeration's values, the default first. A name may be read with the prefix too.
struct TValueNames {
  std::span<const std::string_view> Names;
  std::string_view Prefix = {};
};

// The forms of a value: text as it is, decimal integers, True and False (read also as numbers), and the names of an
// enumeration, for which a function NamesOf stands beside it. A name it does not know reads as the default.
void ReadValue(std::string_view text, std::string& value);
void ReadValue(std::string_view text, int32_t& value);
void ReadValue(std::string_view text, bool& value);
size_t FindValueName(std::string_view text, const TValueNames& names);
template <class TEnum>
requires std::is_enum_v<TEnum>
void ReadValue(std::string_view text, TEnum& value) {
  value = static_cast<TEnum>(FindValueName(text, NamesOf(value)));
}

inline std::string WriteValue(const std::string& value) {
  return value;
}
inline std::string WriteValue(int32_t value) {
  return std::to_string(value);
}
inline std::string WriteValue(bool value) {
  return value ? "True" : "False";
}
template <class TEnum>
requires std::is_enum_v<TEnum> std::string WriteValue(TEnum value) {
  return std::string(NamesOf(value).Names[static_cast<size_t>(value)]);
}

enum class TKeywordKind : uint8_t { kkText, kkPassword, kkInteger, kkBoolean, kkChoice };
using enum TKeywordKind;

// What a keyword is, whatever settings it belongs to.
struct TConnectionStringParam {
  TPropertyCode Code;
  std::array<std::string_view, 6> Names;  // the first one is written; all are read, in any letter case
  TKeywordKind Kind = kkText;
  std::span<const std::string_view> Choices = {};
  bool IsSecurity = false;  // a value that does not convert ends the connect

  bool IsNamed(std::string_view name) const {
    for (const std::string_view known : Names)
      if (!known.empty() && kelvorn::EqualsNoCase(known, name)) return true;
    return false;
  }
};

template <class TSettings>
struct TKeyword : TConnectionStringParam {
  void (*Read)(std::string_view text, TSettings& settings);
  std::string (*Write)(const TSettings& settings);
  // A table of keywords is a table of properties too. A password is in the clear there.
  decltype(TProperty<TSettings>::Set) Set;
  decltype(TProperty<TSettings>::Get) Get;
};

// A row of a keyword table, for the setting at the end of the path: <&TMySettings::SSL, &TSSLOptions::CA>.
template <auto First, auto... Rest>
constexpr auto Keyword(TPropertyCode code, auto... names) {
  using TSettings = decltype(OwnerOf(First));
  using TValue = std::remove_reference_t<decltype(SettingAt<First, Rest...>(std::declval<TSettings&>()))>;
  const auto property = Property<First, Rest...>(code);
  TKeyword<TSettings> keyword{
      {code, {names...}},
      [](std::string_view text, TSettings& settings) { ReadValue(text, SettingAt<First, Rest...>(settings)); },
      [](const TSettings& settings) { return WriteValue(SettingAt<First, Rest...>(settings)); },
      property.Set,
      property.Get};
  if constexpr (std::is_integral_v<TValue>) keyword.Kind = std::is_same_v<TValue, bool> ? kkBoolean : kkInteger;
  if constexpr (std::is_enum_v<TValue>) {
    keyword.Kind = kkChoice;
    keyword.Choices = NamesOf(TValue()).Names;
  }
  return keyword;
}

template <auto... Members>
constexpr auto SecurityKeyword(TPropertyCode code, auto... names) {
  auto keyword = Keyword<Members...>(code, names...);
  keyword.IsSecurity = true;
  return keyword;
}

template <auto... Members>
constexpr auto PasswordKeyword(TPropertyCode code, auto... names) {
  auto keyword = Keyword<Members...>(code, names...);
  keyword.Kind = kkPassword;
  keyword.Read = [](std::string_view text, auto& settings) {
    SettingAt<Members...>(settings) = UnscramblePassword(text);
  };
  keyword.Write = [](const auto& settings) { return ScramblePassword(SettingAt<Members...>(settings)); };
  return keyword;
}

// The same row, for a keyword whose values have rules of their own.
template <class TSettings>
constexpr auto ReadBy(void (*read)(std::string_view, TSettings&), TKeyword<TSettings> keyword) {
  keyword.Read = read;
  return keyword;
}

// Reads one value into the settings; an empty one says nothing. False when the table does not know the keyword.
// Throws EConnectionStringError, and then the setting is as it was.
bool ReadKeyword(const auto& table, const TKeywordValue& given, auto& settings) {
  for (const auto& keyword : table) {
    if (!keyword.IsNamed(given.Name)) continue;
    try {
      if (!given.Value.empty()) keyword.Read(given.Value, settings);
    } catch (const kelvorn::Exception& cause) {
      throw EConnectionStringError(kelvorn::Format("Invalid connection parameter or value:\r\n  %s=%s\r\n%s",
                                                   keyword.Names[0], given.Value, cause.Message()),
                                   keyword.IsSecurity);
    }
    return true;
  }
  return false;
}

// Appends the keywords of all settings that differ from the defaults.
void WriteKeywords(const auto& table, const auto& settings, const auto& defaults, std::string& text) {
  for (const auto& keyword : table)
    if (const std::string value = keyword.Write(settings); value != keyword.Write(defaults))
      AppendKeyword(text, keyword.Names[0], value);
}

}  // namespace rynx
