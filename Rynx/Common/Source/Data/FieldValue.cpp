#include "Data/FieldValue.h"

#include <algorithm>

#include "Base/Encoding.h"
#include "Base/Errors.h"
#include "Base/Text.h"
#include "Data/Blob.h"
#include "Data/DateTimeText.h"
#include "Data/NumberText.h"

namespace rynx {
namespace {

enum class TValueKind : uint8_t { vkText, vkBytes, vkWhole, vkFloat, vkDecimal, vkDate, vkTime, vkTimeStamp };
using enum TValueKind;

// Each kind reaches from its type to that of the next line.
constexpr std::pair<TDataType, TValueKind> kKinds[] = {
    {dtUnknown, vkText},    {dtInt8, vkWhole},     {dtSingle, vkFloat},       {dtBCD, vkDecimal},
    {dtDate, vkDate},       {dtTime, vkTime},      {dtDateTime, vkTimeStamp}, {dtBool, vkWhole},
    {dtBytes, vkBytes},     {dtMemo, vkText},      {dtODBCDate, vkDate},      {dtODBCTime, vkTime},
    {dtNumeric, vkDecimal}, {dtODBCGuid, vkBytes}, {dtBit, vkWhole},          {dtIntervalYear, vkText},
};

TValueKind KindOf(TDataType type) {
  const auto next = std::upper_bound(std::begin(kKinds), std::end(kKinds), type,
                                     [](TDataType type, const auto& kind) { return type < kind.first; });
  return next[-1].second;
}

// Empty for a text that has no place in the kind's type.
Variant Read(TValueKind kind, std::string_view text) {
  const auto orEmpty = [](const auto& value) { return value ? Variant(*value) : Variant(); };
  switch (kind) {
    case vkText:
      return text;
    case vkBytes:
      return kelvorn::ToBytes(kelvorn::AsBytes(text));
    case vkWhole:
      if (const auto number = TextToInt64(text)) return *number;
      return orEmpty(TextToUInt64(text));
    case vkFloat:
      return orEmpty(TextToDouble(text));
    case vkDecimal:
      return orEmpty(TextToBcd(text));
    case vkDate:
    case vkTime:
    case vkTimeStamp:
      break;
  }
  const auto moment = ParseDateTime(text, InvariantFormatSettings);
  if (!moment || (kind == vkTime && moment->Fractions)) return {};
  return kind == vkDate ? Variant(moment->Date()) : kind == vkTime ? Variant(moment->Time()) : Variant(*moment);
}

std::string Write(const Variant& value) {
  if (const auto* truth = value.Get<bool>()) return *truth ? "1" : "0";
  if (const auto* bytes = value.Get<kelvorn::TBytes>()) return std::string(kelvorn::AsText(*bytes));
  if (const auto* blob = value.Get<std::shared_ptr<TBlob>>()) {
    const kelvorn::TByteView bytes = (*blob)->Bytes();
    return (*blob)->IsUnicode() ? kelvorn::Encoding::Unicode.GetString(bytes) : std::string(kelvorn::AsText(bytes));
  }
  if (auto text = value.ToText()) return *text;
  throw kelvorn::Exception("Cannot convert type");
}

// Dates and times as numbers in the same order: 2024-01-31 is 20240131000000, -25:10:00 is -251000.
std::string DigitsOf(TValueKind kind, std::string_view text) {
  std::string digits(text.substr(0, 1));
  for (const char c : text.substr(digits.size()))
    if (c != '-' && c != ':' && c != ' ') digits += c;
  return kind == vkDate ? digits + "000000" : digits;
}

std::optional<std::weak_ordering> CompareNumbers(std::string_view a, std::string_view b) {
  const auto x = TextToDouble(a), y = TextToDouble(b);
  if (!x || !y) return std::nullopt;
  if (*x != *y) return *x < *y ? std::weak_ordering::less : std::weak_ordering::greater;
  // More digits than a double holds may still make a difference.
  const auto exactX = TextToBcd(a), exactY = TextToBcd(b);
  return exactX && exactY ? CompareBcd(*exactX, *exactY) : std::weak_ordering::equivalent;
}

// Byte strings of a fixed length end in zeros.
std::string_view WithoutPadding(std::string_view bytes) {
  return bytes.substr(0, bytes.find_last_not_of('\0') + 1);
}

std::weak_ordering CompareTexts(std::string_view a, std::string_view b, TSortType sortType) {
  if (sortType != stBinary) {
    constexpr kelvorn::TLessNoCase less;
    if (less(a, b)) return std::weak_ordering::less;
    if (less(b, a)) return std::weak_ordering::greater;
    if (sortType == stCaseInsensitive) return std::weak_ordering::equivalent;
  }
  return a <=> b;
}

}  // namespace

Variant GetFieldAsVariant(const TFieldDesc& field, const TWireValue& value) {
  if (value.IsNull()) return TNull{};
  Variant read = Read(KindOf(field.DataType), value.Text());
  return read.IsEmpty() ? Variant(value.Text()) : read;
}

std::optional<std::string> PutFieldAsVariant(const TFieldDesc& field, const Variant& value) {
  if (value.IsNull() || value.IsEmpty()) return std::nullopt;
  std::string text = Write(value);
  if (KindOf(field.DataType) < vkDecimal) return text;
  if (text.find('e') != text.npos) text = BcdToText(TextToBcd(text).value());  // a large or a very small double
  if (text.find('.') == text.npos) text += '.';
  text.resize(text.find('.') + (field.Scale ? 1 + field.Scale : 0), '0');
  return text;
}

std::weak_ordering CompareValues(TDataType typeA, const TWireValue& a, TDataType typeB, const TWireValue& b,
                                 TSortType sortType) {
  if (a.IsNull() || b.IsNull()) return !a.IsNull() <=> !b.IsNull();
  if (typeA == dtBytes || typeB == dtBytes) return WithoutPadding(a.Text()) <=> WithoutPadding(b.Text());
  TValueKind kindA = KindOf(typeA), kindB = KindOf(typeB);
  if (kindA == vkBytes || kindB == vkBytes) return a.Text() <=> b.Text();
  if (kindA == vkText) kindA = kindB;
  if (kindB == vkText) kindB = kindA;
  if (kindA != vkText) {
    const bool areNumbers = kindA < vkDate && kindB < vkDate;
    const auto order = areNumbers ? CompareNumbers(a.Text(), b.Text())
                                  : CompareNumbers(DigitsOf(kindA, a.Text()), DigitsOf(kindB, b.Text()));
    if (order) return *order;
  }
  return CompareTexts(a.Text(), b.Text(), sortType);
}

}  // namespace rynx
