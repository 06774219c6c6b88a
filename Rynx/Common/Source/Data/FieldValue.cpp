/*
 * Turns the digits, texts and bytes of a row into variants, and variants back into them.
 * GetFieldAsVariant goes through Read, where an empty variant means that the text has no place in
 * the type, and then hands out the text itself. PutFieldAsVariant picks a writer by the kind of
 * the field; the writers check, round and format, or throw EConvertError. AsTypedValue works
 * without a field: it names the type that fits a variant, and several writers use it to see what
 * they were given. The functions share no state.
 */
#include "Data/FieldValue.h"

#include <cfloat>
#include <charconv>
#include <cmath>

#include "Base/Arithmetic.h"
#include "Base/Errors.h"
#include "Base/Text.h"
#include "Base/TimeZone.h"
#include "Data/Blob.h"
#include "Data/DateTimeText.h"
#include "Data/NumberText.h"
#include "Data/Numeric.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

using kelvorn::EConvertError;
using kelvorn::TBytes;

constexpr int kCurrencyScale = 4;

// ---- Reading

// Those that are written, without the zeros at the end; 0 for a number with an exponent. The server's longest
// decimals have more than a TBcd keeps.
int FractionDigits(std::string_view number) {
  const size_t point = number.find('.');
  if (point == number.npos || number.find_first_of("eE") != number.npos) return 0;
  return static_cast<int>(number.find_last_not_of('0') - point);
}

std::optional<TCurrency> CurrencyOf(const TBcd& decimal) {
  TBcd scaled;
  if (!BcdRescale(decimal, scaled, TBcd::kMaxDigits, kCurrencyScale)) return std::nullopt;
  // Taking the four places off the scale without touching the digits multiplies by 10000: 12.5 is
  // rescaled to 12.5000 and becomes 125000. The rescaling has to come first, or the scale could be
  // less than what is subtracted.
  scaled.SignSpecialPlaces -= kCurrencyScale;
  const auto number = Variant(scaled).ToInt64();
  return number ? std::optional(TCurrency{*number}) : std::nullopt;
}

// -90 gives hour -1 and minute 30, while -30 gives hour 0 and minute -30.
TSQLTimeStampOffset WithOffset(const TSQLTimeStamp& moment, int minutes) {
  // The minute has a sign of its own only where the hour cannot carry it.
  const auto hour = static_cast<int16_t>(minutes / 60);
  return {moment, hour, static_cast<int16_t>(hour ? std::abs(minutes % 60) : minutes)};
}

// 2024-01-31 10:00:00 +02:00
std::optional<TSQLTimeStampOffset> ReadWithOffset(std::string_view text) {
  const size_t blank = text.rfind(' ');
  if (blank == text.npos || text.find_first_of("+-", blank) != blank + 1) return std::nullopt;
  const auto moment = ParseDateTime(text.substr(0, blank), InvariantFormatSettings);
  const auto offset = ParseDateTime(text.substr(blank + 2), InvariantFormatSettings);
  if (!moment || !offset) return std::nullopt;
  return WithOffset(*moment, (offset->Hour * 60 + offset->Minute) * (text[blank + 1] == '-' ? -1 : 1));
}

template <class T>
Variant OrEmpty(const std::optional<T>& value) {
  return value ? Variant(*value) : Variant();
}

Variant ReadMoment(TValueKind kind, std::string_view text) {
  if (const auto zoned = ReadWithOffset(text)) return *zoned;
  const auto moment = ParseDateTime(text, InvariantFormatSettings);
  // A time with a fraction is answered with empty, so that GetFieldAsVariant keeps the text and
  // the fraction is not lost.
  if (!moment || (kind == vkTime && moment->Fractions)) return {};
  return kind == vkDate ? Variant(moment->Date()) : kind == vkTime ? Variant(moment->Time()) : Variant(*moment);
}

// Empty for a text that has no place in the type.
Variant Read(TDataType type, std::string_view text) {
  if (type == dtODBCGuid) type = dtBytes;
  if (type == dtBit) type = dtUInt8;
  switch (const TValueKind kind = KindOf(type)) {
    case vkNone:
      throw EConvertError("Cannot convert type " + std::to_string(static_cast<int>(type)));
    case vkText:
      return text;
    case vkBytes:
      return kelvorn::ToBytes(kelvorn::AsBytes(text));
    case vkGuid:
      return text.empty() ? "{00000000-0000-0000-0000-000000000000}" : text;
    case vkBool:
      return OrEmpty(TextToBool(text));
    case vkWhole:
      // Signed comes first, so the unsigned type is left for what lies above the range of int64_t,
      // such as 18446744073709551615.
      if (const auto number = TextToInt64(text)) return *number;
      return OrEmpty(TextToUInt64(text));
    case vkFloat:
      return OrEmpty(TextToDouble(text));
    case vkDecimal: {
      const auto decimal = TextToBcd(text);
      // A scale below the digits that the text has means that TBcd dropped some; the text is then
      // kept instead.
      if (!decimal || decimal->Scale() < FractionDigits(text)) return {};
      return type == dtBCD ? OrEmpty(CurrencyOf(*decimal)) : *decimal;
    }
    default:
      return ReadMoment(kind, text);
  }
}

// ---- Writing

[[noreturn]] void RefuseType() {
  throw EConvertError();
}

[[noreturn]] void Refuse(TConvertStatus status, const Variant& value) {
  const auto text = value.ToText();
  if (!text) RefuseType();
  throw EConvertError(kelvorn::Format(ConvertStatusMessages[static_cast<int>(status)], *text));
}

bool IsText(const Variant& value) {
  return value.Is<std::string>() || value.Is<std::u16string>();
}

// The digits of a number, or a text without the blanks around it.
std::string NumberText(const Variant& value) {
  const auto text = value.ToText();
  if (!text || !(IsText(value) || IsNumber(KindOf(AsTypedValue(value).first))) || value.Is<bool>()) RefuseType();
  return std::string(kelvorn::Trim(*text));
}

std::string WriteText(const Variant& value) {
  return value.Is<bool>() ? *value.ToText() : AsTypedValue(value).second;
}

std::string WriteBytes(const TFieldDesc& field, const Variant& value) {
  auto [type, bytes] = AsTypedValue(value);
  if (KindOf(type) != vkBytes) throw EConvertError("Invalid VType");
  // A length of 0 sets no limit. Longer values are refused here, where FitToField would cut them;
  // a GUID needs exactly 16 bytes.
  const bool isLimited = (field.DataType == dtBytes || field.DataType == dtVarBytes) && field.Length > 0;
  if ((isLimited && bytes.size() > field.Length) || (field.DataType == dtODBCGuid && bytes.size() != 16))
    throw EConvertError("Invalid data size");
  return std::move(bytes);
}

// A bool goes only into types of one byte; for wider ones NumberText refuses it. A text is first
// read as a number, so that both share the range checks.
std::string WriteWhole(TDataType type, const Variant& value) {
  const int bits = static_cast<int>(FixedSize(type)) * 8;
  if (value.Is<bool>() && bits == 8) return *value.Get<bool>() ? "1" : "0";
  const std::string text = NumberText(value);
  const Variant number = IsText(value) ? Read(dtInt64, text) : value;
  if (number.IsEmpty()) Refuse(csInvalidIntegerValue, value);
  // This needs the signed types to stand together in TDataType, from dtInt8 to dtInt64.
  if (type >= dtInt8 && type <= dtInt64) {
    const auto whole = number.ToInt64();
    // Shifting out all but the sign bit leaves 0 or -1 if the number fits. With 16 bits, 32767 >>
    // 15 is 0 and -32768 >> 15 is -1, but 40000 >> 15 is 1 and is refused.
    if (whole && (*whole >> (bits - 1) == 0 || *whole >> (bits - 1) == -1)) return std::to_string(*whole);
  } else if (const auto whole = number.ToUInt64(); whole && *whole <= UINT64_MAX >> (64 - bits)) {
    return std::to_string(*whole);
  }
  Refuse(csValueOutOfRange, value);
}

std::string WriteBool(const Variant& value) {
  // Numbers are not reduced to 0 and 1: 5 stays 5, as long as it fits into 16 bits.
  if (!value.Is<bool>() && !IsText(value)) return WriteWhole(dtInt16, value);
  const auto truth = value.ToBool();
  if (!truth) Refuse(csInvalidBooleanValue, value);
  return *truth ? "1" : "0";
}

// Halves away from zero.
double Rounded(double number, int scale) {
  if (scale <= 0 || !std::isnormal(number) || std::abs(number) >= 0x1p50) return number;
  const double power = kelvorn::TenToPower(scale), scaled = number * power;
  // A number that has no more places than asked for is returned as it is, since the division could
  // change its last bits. 0.125 with scale 2 becomes 12.5, then 13, then 0.13; -0.125 becomes
  // -0.13.
  return scaled == std::trunc(scaled) ? number : std::trunc(scaled + std::copysign(0.5, scaled)) / power;
}

std::string WriteFloat(const TFieldDesc& field, const Variant& value, bool isDatabaseValue) {
  const std::string digits = NumberText(value);
  auto number = value.Is<double>() ? value.ToDouble() : TextToDouble(digits);
  if (!number) Refuse(csInvalidNumericValue, value);
  if (!isDatabaseValue) number = Rounded(*number, field.Scale);
  if (field.DataType != dtSingle) return *Variant(*number).ToText();
  // The check has to precede the cast, whose result is undefined for a double beyond the range of
  // float. to_chars then writes the shortest digits that give the same float back: 0.1 and not
  // 0.10000000149011612.
  if (std::abs(*number) > FLT_MAX) Refuse(csValueOutOfRange, value);
  char text[24];
  return {text, std::to_chars(text, text + sizeof text, static_cast<float>(*number)).ptr};
}

// Halves away from zero.
std::optional<TBcd> Rounded(const TBcd& decimal, int scale) {
  if (BcdFractionDigits(decimal) <= scale) return decimal;
  // A zero replaces the minus or is put in front, which leaves room for a last carry. 9.995 with
  // scale 2 becomes 09.995, is cut to 09.99 and carries up to 10.00. The sign comes back at the
  // end.
  std::string digits = BcdToText(decimal).replace(0, decimal.IsNegative(), "0");
  const size_t end = digits.find('.') + 1 + scale;
  bool carries = digits[end] >= '5';
  digits.resize(end);
  for (auto digit = digits.rbegin(); carries; ++digit) {
    if (*digit == '.') continue;
    carries = *digit == '9';
    *digit = carries ? '0' : static_cast<char>(*digit + 1);
  }
  return TextToBcd((decimal.IsNegative() ? "-" : "") + digits);
}

std::string WriteDecimal(const TFieldDesc& field, const Variant& value) {
  std::string text = NumberText(value);
  if (!TextToDouble(text)) Refuse(csInvalidNumericValue, value);
  auto decimal = TextToBcd(text);
  // Digits that TBcd dropped count only up to the field's scale: with a scale of 2, a text of many
  // more places is accepted if at least two of them were kept.
  if (decimal && decimal->Scale() < std::min<int>(FractionDigits(text), field.Scale)) decimal.reset();
  if (decimal && (field.Length > 0 || field.Scale > 0)) decimal = Rounded(*decimal, field.Scale);
  if (decimal && field.DataType == dtBCD) decimal = Rounded(*decimal, kCurrencyScale);
  if (!decimal || (field.DataType == dtBCD && !CurrencyOf(*decimal))) Refuse(csValueOutOfRange, value);
  text = BcdToText(*decimal);
  // Parsed only to learn whether it fits; the result is thrown away and the text is what goes out.
  if (TNumeric numeric; FixedSize(field.DataType) == sizeof numeric &&
                        NumericParseText(text, TBcd::kMaxDigits, BcdFractionDigits(*decimal), numeric) != csSuccess)
    throw EConvertError("Numeric overflow");
  // With a scale of 3, 12.5 gets two zeros and becomes 12.500, while 12 needs the point as well
  // and becomes 12.000.
  if (const int missing = field.Scale - BcdFractionDigits(*decimal); missing > 0)
    text += (BcdIsWhole(*decimal) ? "." : "") + std::string(missing, '0');
  return text;
}

// Whether a text is written as the server writes this kind, whatever its numbers are.
bool HasFormOf(TValueKind kind, std::string_view text) {
  std::string form;
  // Each run of digits shrinks to one 9: 0000-00-00 gives 9-9-9, and 838:59:59.5 gives 9:9:9.9,
  // which then loses its fraction.
  for (const char c : text)
    if (!kelvorn::IsDigit(c) || !form.ends_with('9')) form += kelvorn::IsDigit(c) ? '9' : c;
  if (kind != vkDate && form.ends_with(".9")) form.resize(form.size() - 2);
  if (kind == vkTime) return form == "9:9:9" || form == "-9:9:9";
  return form == (kind == vkDate ? "9-9-9" : "9-9-9 9:9:9");
}

std::string OffsetText(int minutes) {
  return kelvorn::Format(" %s%.2d:%.2d", minutes < 0 ? "-" : "+", std::abs(minutes) / 60, std::abs(minutes) % 60);
}

int DigitsOfFraction(uint32_t nanoseconds) {
  int digits = 9;
  for (; digits > 0 && nanoseconds % 10 == 0; nanoseconds /= 10) --digits;
  return digits;
}

std::string WriteMoment(const TFieldDesc& field, const Variant& value) {
  const TValueKind kind = KindOf(field.DataType);
  const auto* held = value.Get<TSQLTimeStampOffset>();
  const auto zoned = held ? *held : IsText(value) ? ReadWithOffset(*value.ToText()) : std::nullopt;
  const auto moment = zoned ? std::optional<TSQLTimeStamp>(*zoned) : value.ToSQLTimeStamp();
  if (!moment) {
    // Texts that no structure can hold, such as 0000-00-00, go out unchanged if they have the
    // server's form. Other values are refused.
    if (!IsText(value) || !HasFormOf(kind, *value.ToText())) Refuse(csInvalidDateTimeValue, value);
    return *value.ToText();
  }
  char text[kDateTimeText];
  if (kind == vkDate) return {text, WriteDate(text, moment->Date())};
  char* end = kind == vkTime ? WriteTime(text, moment->Time()) : WriteTimeStamp(text, *moment);
  const bool countsMSecs = field.DataType == dtTime || field.DataType == dtDateTime;
  int least = countsMSecs && moment->Fractions ? 3 : 0;
  // A scale of 0 may only say that nobody has set one.
  if (kind == vkTimeStamp && !countsMSecs) least = DigitsOfFraction(moment->Fractions);
  // With a least of 2, from .12 seconds, a scale of 0 writes two digits and a scale of 6 writes
  // .120000. With 0 digits nothing is appended.
  if (const int digits = std::clamp<int>(field.Scale, least, 9)) end = WriteFraction(end, moment->Fractions, digits);
  if (field.DataType != dtSQLTimeStampOffset) return {text, end};
  return std::string(text, end) + OffsetText(zoned ? zoned->OffsetMinutes() : kelvorn::LocalUtcOffsetMinutes());
}

}  // namespace

Variant GetFieldAsVariant(const TFieldDesc& field, const TWireValue& value) {
  if (value.IsNull()) return TNull{};
  const TTypedValue typed = TTypedValue::Of(field.DataType, value.Text());
  Variant read = Read(typed.Type, typed.Text);
  return read.IsEmpty() ? Variant(typed.Text) : read;
}

std::optional<std::string> PutFieldAsVariant(const TFieldDesc& field, const Variant& value, bool isDatabaseValue) {
  const auto* blob = value.Get<std::shared_ptr<TBlob>>();
  // A blob that is missing or NULL itself counts as NULL, so the writers below do not see one.
  if (value.IsNull() || value.IsEmpty() || (blob && (!*blob || (*blob)->IsNull()))) return std::nullopt;
  switch (KindOf(field.DataType)) {
    case vkNone:
      RefuseType();
    case vkText:
    case vkGuid:
      return field.DataType == dtODBCGuid ? WriteBytes(field, value) : FitToField(field, WriteText(value), true);
    case vkBytes:
      return field.DataType == dtBlob ? WriteText(value) : WriteBytes(field, value);
    case vkVariant: {
      const auto [type, text] = AsTypedValue(value);
      return TTypedValue{type, text}.Stored();
    }
    case vkBool:
    case vkWhole:
      return field.DataType == dtBool ? WriteBool(value) : WriteWhole(field.DataType, value);
    case vkFloat:
      return WriteFloat(field, value, isDatabaseValue);
    case vkDecimal:
      return WriteDecimal(field, value);
    default:
      return WriteMoment(field, value);
  }
}

std::string FitToField(const TFieldDesc& field, std::string_view value, bool isDatabaseValue) {
  const TDataType type = field.DataType;
  if (type == dtFloat && !isDatabaseValue && field.Scale > 0) return WriteFloat(field, value, false);
  if (field.Length > 0 && (IsTextDataType(type) || type == dtGuid))
    value = value.substr(0, kelvorn::BytesOfCharacters(value, field.Length));
  if (field.Length > 0 && (type == dtBytes || type == dtVarBytes || type == dtExtVarBytes))
    value = value.substr(0, field.Length);
  return std::string(value);
}

std::string ConvertEOL(const TFieldDesc& field, std::string_view value) {
  if (!IsTextDataType(field.DataType)) return std::string(value);
  std::string text;
  for (const char c : value.substr(0, value.find('\0'))) {
    // A CR that is there already is not doubled: a LF alone and a CR LF both end up as CR LF. The
    // cut comes last, so added CRs count towards the length.
    if (c == '\n' && !text.ends_with('\r')) text += '\r';
    text += c;
  }
  return FitToField(field, text, true);
}

// Bools, bytes and blobs are handled before the table is used. Its entries must follow the
// alternatives of Variant::TValue, because the index picks the type; an alternative inserted there
// without an entry here would shift the types behind it.
std::pair<TDataType, std::string> AsTypedValue(const Variant& value) {
  // In the order of Variant::TValue, up to the texts.
  constexpr TDataType kTypes[] = {dtAStr,
                                  dtAStr,
                                  dtBool,
                                  dtInt64,
                                  dtUInt64,
                                  dtFloat,
                                  dtBCD,
                                  dtFMTBCD,
                                  dtDateTime,
                                  dtODBCDate,
                                  dtODBCTime,
                                  dtSQLTimeStamp,
                                  dtSQLTimeStampOffset,
                                  dtAStr,
                                  dtWStr};
  if (const auto* truth = value.Get<bool>()) return {dtBool, *truth ? "1" : "0"};
  if (const auto* bytes = value.Get<TBytes>()) return {dtVarBytes, std::string(kelvorn::AsText(*bytes))};
  if (const auto* blob = value.Get<std::shared_ptr<TBlob>>(); blob && *blob)
    return {(*blob)->IsUnicode() ? dtWideMemo : dtBlob, (*blob)->AsString()};
  auto text = value.ToText();
  if (!text) RefuseType();
  // ToText leaves the offset out, and without it reading the text back would give a plain moment.
  if (const auto* zoned = value.Get<TSQLTimeStampOffset>()) *text += OffsetText(zoned->OffsetMinutes());
  return {kTypes[value.Value().index()], std::move(*text)};
}

}  // namespace rynx
