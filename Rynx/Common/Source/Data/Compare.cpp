#include "Data/Compare.h"

#include <charconv>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Data/DateTime.h"
#include "Data/LongDecimal.h"
#include "Data/NumberText.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

using TOrder = std::weak_ordering;

TOrder Found(bool isFound) {
  return isFound ? TOrder::equivalent : TOrder::greater;
}

TOrder CompareTexts(std::string_view a, std::string_view b, TCompareOptions options) {
  if (!options.Has(coOrdinalCompare)) {
    const TOrder order = kelvorn::CompareNoCase(a, b);
    if (order != 0 || options.Has(coCaseInsensitive)) return order;
  }
  return a <=> b;
}

std::optional<double> NumberOf(TValueKind kind, std::string_view text) {
  if (kind != vkBool) return TextToDouble(text);
  const auto truth = TextToBool(text);
  return truth ? std::optional<double>(*truth) : std::nullopt;
}

// Nothing when neither is a number.
std::optional<TOrder> CompareNumbers(TValueKind kindA, std::string_view a, TValueKind kindB, std::string_view b) {
  const auto x = NumberOf(kindA, a), y = NumberOf(kindB, b);
  if (!x && !y) return std::nullopt;
  if (!x || !y) return !x <=> !y;
  if (*x != *y) return *x < *y ? TOrder::less : TOrder::greater;
  if (kindA == vkBool || kindB == vkBool) return TOrder::equivalent;
  // More digits than a double holds may still make a difference.
  const auto exactX = TLongDecimal::Read(a), exactY = TLongDecimal::Read(b);
  return exactX && exactY ? *exactX <=> *exactY : TOrder::equivalent;
}

// Nanoseconds on a line that also has room for 0000-00-00, 2024-02-30 and -838:59:59.
using TMoment = __int128;
constexpr TMoment kSecond = 1'000'000'000;

TMoment MomentOfDay(int64_t year, int64_t month, int64_t day) {
  return ((year * 13 + month) * 32 + day) * 86400 * kSecond;
}

TMoment MomentOfMSecs(int64_t msecs) {
  const TODBCDate date = DateOfDay(static_cast<int32_t>(msecs / kMSecsPerDay));
  return MomentOfDay(date.Year, date.Month, date.Day) + msecs % kMSecsPerDay * 1'000'000;
}

class TMomentReader {
 public:
  explicit TMomentReader(std::string_view text) : text_(text) {}

  std::optional<TMoment> Read() {
    const TMoment moment = text_.find('-', 1) < text_.find(':') ? DateAndTime() : MomentOfDay(1899, 12, 30) + Time();
    return isGood_ && text_.empty() ? std::optional(moment) : std::nullopt;
  }

 private:
  TMoment DateAndTime() {
    const TODBCDate date{static_cast<int16_t>(Number()), NumberBehind('-'), NumberBehind('-')};
    const TMoment day = MomentOfDay(date.Year, date.Month, date.Day);
    if (!Take(' ')) return day;
    const TMoment time = Time();
    if (!Take(' ')) return day + time;
    const TMoment utc = time - Time();
    const auto msecs = IsValidDate(date) ? DayOfDate(date) * kMSecsPerDay + static_cast<int64_t>(utc / 1'000'000) : 0;
    return msecs > 0 ? MomentOfMSecs(msecs) + utc % 1'000'000 : day + utc;
  }

  TMoment Time() {
    const bool negative = !Take('+') && Take('-');
    TMoment time = Number() * 3600 * kSecond;
    time += NumberBehind(':') * 60 * kSecond;
    if (Take(':')) time += Number() * kSecond;
    if (Take('.'))
      for (int64_t unit = kSecond; !text_.empty() && kelvorn::IsDigit(text_[0]); text_.remove_prefix(1))
        time += (text_[0] - '0') * (unit /= 10);
    return negative ? -time : time;
  }

  bool Take(char c) {
    if (!text_.starts_with(c)) return false;
    text_.remove_prefix(1);
    return true;
  }

  uint16_t Number() {
    uint16_t number = 0;
    const auto [end, error] = std::from_chars(text_.data(), text_.data() + text_.size(), number);
    isGood_ &= error == std::errc();
    text_.remove_prefix(end - text_.data());
    return number;
  }

  uint16_t NumberBehind(char separator) {
    isGood_ &= Take(separator);
    return Number();
  }

  std::string_view text_;
  bool isGood_ = true;
};

// A number counts the days, as TDateTime does.
std::optional<TMoment> MomentOf(TDataType type, std::string_view text) {
  if (!IsNumber(KindOf(type))) return TMomentReader(text).Read();
  const auto days = TextToDouble(text);
  const int64_t msecs = days ? TDateTime{*days}.MSecs() : 0;
  return msecs ? std::optional(MomentOfMSecs(msecs)) : std::nullopt;
}

// Nothing when neither is a date or a time.
std::optional<TOrder> CompareMoments(TDataType typeA, std::string_view a, TDataType typeB, std::string_view b) {
  constexpr TMoment DateTimeCompareTolerance = 993'600;  // 1.15e-8 days
  const auto countsMSecs = [](TDataType type) { return type >= dtDate && type <= dtDateTime; };
  const auto x = MomentOf(typeA, a), y = MomentOf(typeB, b);
  if (!x && !y) return std::nullopt;
  if (!x || !y) return !x <=> !y;
  const TMoment tolerance = countsMSecs(typeA) || countsMSecs(typeB) ? DateTimeCompareTolerance : 0;
  return *x < *y - tolerance ? TOrder::less : *x > *y + tolerance ? TOrder::greater : TOrder::equivalent;
}

// The text in braces, whose order is that of the numbers in a GUID.
std::string GuidText(TDataType type, std::string_view value) {
  if (type != dtODBCGuid || value.size() != 16) return std::string(value);
  kelvorn::TBytes bytes;
  for (const int i : {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15}) bytes.push_back(value[i]);
  std::string text = kelvorn::BytesToHex(bytes);
  for (const int at : {20, 16, 12, 8}) text.insert(at, 1, '-');
  return '{' + text + '}';
}

// Byte strings of a fixed length are filled up with zeros.
TOrder ComparePadded(std::string_view a, std::string_view b, TCompareOptions options) {
  std::string_view& longer = a.size() > b.size() ? a : b;
  while (a.size() != b.size() && longer.back() == '\0') longer.remove_suffix(1);
  return CompareByteValues(a, b, options);
}

TOrder CompareVariants(TTypedValue a, TTypedValue b, TCompareOptions options) {
  const TValueKind kindA = KindOf(a.Type), kindB = KindOf(b.Type);
  if (kindA == vkBytes && kindB == vkBytes && a.Text.size() != b.Text.size()) return a.Text.size() <=> b.Text.size();
  if (kindA == kindB || (IsNumber(kindA) && IsNumber(kindB)) || (IsMoment(kindA) && IsMoment(kindB)))
    return CompareValues(a.Type, {a.Text.data(), a.Text.size()}, b.Type, {b.Text.data(), b.Text.size()}, options);
  if ((kindA == vkText || kindB == vkText) && kindA != vkBytes && kindB != vkBytes)
    return CompareAnsiValues(a.Text, b.Text, options);
  return kindA <=> kindB;
}

uint64_t KeyOfNumber(std::optional<double> number) {
  constexpr uint64_t kSign = uint64_t{1} << 63;
  if (!number) return UINT64_MAX;
  const auto bits = std::bit_cast<uint64_t>(*number == 0 ? 0.0 : *number);
  return bits & kSign ? ~bits : bits | kSign;
}

uint64_t KeyOfBytes(std::string_view bytes) {
  char first[sizeof(uint64_t)] = {};
  bytes.copy(first, sizeof first);
  return kelvorn::LoadBigEndian<uint64_t>(first);
}

}  // namespace

TOrder CompareAnsiValues(std::string_view key, std::string_view value, TCompareOptions options) {
  if (options.Has(coPartialCompare)) {
    if (!options.Has(coCaseInsensitive)) return Found(value.find(key) != value.npos);
    return Found(kelvorn::UpperCase(value).find(kelvorn::UpperCase(key)) != std::string::npos);
  }
  if (options.Has(coPartialKey) && !key.empty()) {
    const size_t characters = kelvorn::CountCharacters(key);
    value = value.substr(0, kelvorn::BytesOfCharacters(value, characters));
    if (kelvorn::CountCharacters(value) < characters) return Found(false);
  }
  return CompareTexts(key, value, options);
}

TOrder CompareWideValues(std::string_view key, std::string_view value, TCompareOptions options) {
  return key.empty() && options.Has(coPartialKey) ? Found(true) : CompareAnsiValues(key, value, options);
}

TOrder CompareByteValues(std::string_view key, std::string_view value, TCompareOptions options) {
  if (options.Has(coPartialCompare)) return Found(value.find(key) != value.npos);
  if (!options.Has(coPartialKey)) return key <=> value;
  return value.size() < key.size() ? Found(false) : key <=> value.substr(0, key.size());
}

TOrder CompareValues(TDataType keyType, const TWireValue& key, TDataType type, const TWireValue& value,
                     TCompareOptions options) {
  if (key.IsNull() || value.IsNull())
    return options.Has(coInvertNullOrder) ? key.IsNull() <=> value.IsNull() : value.IsNull() <=> key.IsNull();
  const std::string_view a = key.Text(), b = value.Text();
  const TValueKind kindA = KindOf(keyType), kindB = KindOf(type);
  const auto either = [=](TValueKind kind) { return kindA == kind || kindB == kind; };

  if (either(vkNone)) throw kelvorn::EConvertError();
  if (keyType == type && a == b) return TOrder::equivalent;
  if (either(vkVariant)) return CompareVariants(TTypedValue::Of(keyType, a), TTypedValue::Of(type, b), options);
  if (keyType == dtBytes || type == dtBytes) return ComparePadded(a, b, options);
  if (either(vkBytes)) return CompareByteValues(a, b, options);
  if (either(vkGuid)) {
    const auto text = [](TDataType type, std::string_view value) { return kelvorn::ToUpper(GuidText(type, value)); };
    return CompareByteValues(text(keyType, a), text(type, b), options);
  }
  const bool seeksText = kindA == vkText && (options.Has(coPartialKey) || options.Has(coPartialCompare));
  if (!seeksText && (kindA != vkText || kindB != vkText)) {
    const auto order = IsMoment(kindA) || IsMoment(kindB)
                           ? CompareMoments(keyType, a, type, b)
                           : CompareNumbers(kindA == vkText ? kindB : kindA, a, kindB == vkText ? kindA : kindB, b);
    if (order) return *order;
  }
  const bool isWide = keyType == dtWStr || keyType == dtExtWStr || keyType == dtWideMemo;
  return isWide ? CompareWideValues(a, b, options) : CompareAnsiValues(a, b, options);
}

uint64_t SortKey(TDataType type, std::string_view value, TCompareOptions options) {
  const TValueKind kind = KindOf(type);
  if (IsNumber(kind)) return KeyOfNumber(NumberOf(kind, value));
  if (IsMoment(kind)) {
    const auto moment = MomentOf(type, value);
    return KeyOfNumber(moment ? std::optional(static_cast<double>(*moment)) : std::nullopt);
  }
  if (kind == vkBytes || (kind == vkText && options.Has(coOrdinalCompare))) return KeyOfBytes(value);
  if (kind != vkText) return 0;
  return KeyOfBytes(kelvorn::UpperCase(value.substr(0, kelvorn::BytesOfCharacters(value, sizeof(uint64_t)))));
}

}  // namespace rynx
