/*
 * Converts single values between the types that ODBC adds and the built-in ones, and among the
 * added types themselves. FindConverter picks a template instance for a pair: ConvertToODBC if the
 * target is an added type, ConvertFromODBC otherwise. Both load the source with ReadValue, bring
 * it to a form that the shared rules for numbers, texts or dates take, and hand the result on
 * together with a status. AddSQLODBCConvertersTo enters the pairs in a manager, and Converters
 * keeps one filled manager for the whole program.
 */
#include "Values/ODBC_Converters.h"

#include <algorithm>
#include <charconv>

#include "Convert/DataConverters.h"
#include "Data/DateTimeText.h"
#include "Data/Numeric.h"
#include "Values/ODBC_ConvertInterval.h"

namespace odbc {

using namespace rynx;

namespace {

// Of a numeric that was an integer, whatever precision is asked for.
constexpr int kWholeNumberPrecision = 38;

// Rests on the order of TDataType: the added types must stand from dtODBCDate on, with no built-in
// one behind it.
constexpr bool IsODBC(TDataType type) {
  return type >= dtODBCDate;
}

// Values of the types that ODBC adds. The bytes of a GUID are those of its structure.
template <TDataType Type>
constexpr auto NewValue() {
  if constexpr (Type == dtODBCDate) return TODBCDate{};
  if constexpr (Type == dtODBCTime) return TODBCTime{};
  if constexpr (Type == dtNumeric || Type == dtDecimal) return TNumeric{};
  if constexpr (Type == dtODBCGuid) return TGuid{};
  if constexpr (Type == dtBit) return uint8_t{};
  // An interval has to carry its type before it is filled, because ConvertInterval is told the
  // wanted fields by its target alone.
  if constexpr (IsInterval(Type)) return TInterval{IntervalTypeOf(Type)};
}

// Texts come in UTF-8.
template <TDataType Type>
decltype(auto) ReadValue(const TConvertInfo& info) {
  if constexpr (IsTextDataType(Type) || Type == dtGuid) {
    return TUtf8Text(ReadSource<Type>(info));
  } else if constexpr (Type == dtBool) {
    // Whatever is not 0 counts as 1, so a true that is stored as -1 does not become the number -1.
    return int{ReadSource<Type>(info) != 0};
  } else if constexpr (!IsODBC(Type)) {
    return ReadSource<Type>(info);
  } else if constexpr (IsInterval(Type)) {
    return LoadInterval(info.Source, Type);
  } else {
    return kelvorn::Load<decltype(NewValue<Type>())>(info.Source);
  }
}

// As the rules for numbers take it.
template <class T>
const T& NumberOf(const T& number) {
  return number;
}
std::string_view NumberOf(const TUtf8Text& text) {
  return text;
}
TBcd NumberOf(const TInterval& value) {
  return IntervalToBcd(value);
}
TBcd NumberOf(const TNumeric& value) {
  return NumericToBcd(value);
}

std::string_view TextOf(std::string_view number) {
  return TrimNumber(number);
}
template <TArithmetic T>
std::string TextOf(T number) {
  TNumberBuffer buffer;
  return std::string(WriteNumber(number, buffer));
}
std::string TextOf(TCurrency number) {
  return CurrencyToText(number);
}
std::string TextOf(const TBcd& number) {
  return BcdToText(number);
}

// The moment that a value names, as the rules for dates take it.
TConvertStatus CheckMoment(TSQLTimeStamp& moment) {
  // Converting the moment to itself serves as the test. Any failure comes out as
  // csInvalidDateTimeValue.
  return ConvertDate(moment, moment) == csSuccess ? csSuccess : csInvalidDateTimeValue;
}
template <class T>
TConvertStatus MomentOf(const T& value, TSQLTimeStamp& to) {
  ConvertDate(value, to);
  return CheckMoment(to);
}
// The hours, minutes and seconds make a time of day.
TConvertStatus MomentOf(TInterval value, TSQLTimeStamp& to) {
  // Days in front of hours are dropped: 2 days 03:04:05 gives 03:04:05. Intervals of one field and
  // those of years and months have smaller type codes and keep their first field.
  if (value.Type >= SQL_IS_DAY_TO_HOUR) value.Fields[0] = 0;
  TInterval time{SQL_IS_HOUR_TO_SECOND};
  const TConvertStatus status = ConvertInterval(value, time);
  // The fields have 32 bits, the parts of a time 16. Unbounded, 65537 hours would wrap to 1 and
  // look valid, while 1000 fits and is still no hour, minute or second. The last field counts
  // milliseconds: 250 becomes 250,000,000 nanoseconds.
  const auto part = [&time](int field) { return static_cast<uint16_t>(std::min(time.Fields[field], 1000u)); };
  to = {0, 0, 0, part(1), part(2), part(3), part(4) * 1'000'000u};
  return std::max(status, CheckMoment(to));
}

TConvertStatus PutValueText(TDataType dest, TConvertInfo& info, const TNumeric& value) {
  // What is cut off behind the point can still be read.
  return PutNumberText(dest, info, NumericToString(value), csStringTruncated);
}
TConvertStatus PutValueText(TDataType dest, TConvertInfo& info, const TInterval& value) {
  const std::string text = IntervalToText(value);
  const size_t point = text.find('.');
  // With the point at index 8, room that ends at 8 or later keeps all whole fields and costs only
  // digits of the fraction. If it ends sooner, or there is no point, a cut would change the value,
  // so that is an overflow.
  const bool keepsWhole = point != text.npos && std::cmp_less_equal(point, EndOfRoom(info));
  return PutText(dest, info, text, keepsWhole ? csFractionTruncated : csValueOverflow);
}
TConvertStatus PutValueText(TDataType dest, TConvertInfo& info, const TGuid& value) {
  TGuidText text;
  // The structure holds its fields in another byte order than ConvertGuid works with. They are
  // swapped before the call here, and after it in ConvertToODBC; both places must change together.
  ConvertGuid(kelvorn::TByteView(SwapGuidFields(value)), text);
  if (dest == dtGuid) return PutGuid(info, text, csSuccess);
  return PutText(dest, info, std::string_view(text.data(), text.size()));
}
template <class T>
TConvertStatus PutValueText(TDataType dest, TConvertInfo& info, const T& date) {
  TSQLTimeStamp moment;
  const TConvertStatus status = MomentOf(date, moment);
  // When errors are to be ignored, the text is written all the same and the bad status still comes
  // back through the max below.
  if (status != csSuccess && !info.IgnoreConvertErrors) return status;
  const std::string_view format = std::is_same_v<T, TODBCDate> ? "ddddd" : "tt";
  return std::max(status, PutText(dest, info, FormatSQLTimeStamp(format, moment, *info.FormatSettingsPtr)));
}

template <TDataType Source, TDataType Dest>
TConvertStatus ConvertFromODBC(TConvertInfo& info) {
  const auto value = ReadValue<Source>(info);
  if constexpr (Source == dtBit) {
    // A bit is one byte, so the built-in converters for dtUInt8 can read the same source.
    return Convert<dtUInt8, Dest>(info);
  } else if constexpr (IsBytes(Dest)) {
    return PutRaw(Dest, info, ValueBytes(value));
  } else if constexpr (IsTextDataType(Dest) || Dest == dtGuid) {
    return PutValueText(Dest, info, value);
  } else if constexpr (IsNumber(Dest)) {
    // A numeric of -0.5 has the magnitude 5 and is refused with a 0 in its place, though its whole
    // part would fit. A negative zero has the magnitude 0 and goes on as a plain number.
    if constexpr (Dest == dtUInt64 && !IsInterval(Source))  // also for a fraction of one
      if (value.IsNegative() && value.Magnitude() != 0) return PutValue(info, uint64_t{0}, csValueOutOfRange);
    return PutNumber<Dest>(info, NumberOf(value));
  } else {
    TSQLTimeStamp moment;
    if constexpr (Dest == dtSQLTimeStamp) return PutValue(info, moment, ConvertDate(value, moment));
    const TConvertStatus status = MomentOf(value, moment);
    return PutMoment<Dest>(info, moment, status);
  }
}

TConvertStatus ToBit(std::string_view text, uint8_t& bit) {
  int32_t number;
  // Text must convert to a 32-bit integer without any loss: "2" gives 1, while a text that fails
  // gives 0 and csInvalidBooleanValue. The number is looked at only after success.
  const bool isWhole = ConvertNumber(text, number) == csSuccess;
  bit = isWhole && number != 0;
  return isWhole ? csSuccess : csInvalidBooleanValue;
}
TConvertStatus ToBit(const Variant& value, uint8_t& bit) {
  const auto number = value.ToInt64();
  bit = number.value_or(0) != 0;
  return number ? csSuccess : csInvalidBooleanValue;
}
template <class T>
TConvertStatus ToBit(const T& number, uint8_t& bit) {
  bool isTrue;
  const TConvertStatus status = ConvertNumber(number, isTrue);
  bit = isTrue;
  return status;
}

// Also what the server's times can be and those of the calendar can't: longer than a day.
TConvertStatus ToTime(std::string_view text, TODBCTime& to, const TFormatSettings& settings) {
  constexpr uint16_t kLongest = 838;
  const TConvertStatus status = ConvertDate(text, to, settings);
  text = TrimNumber(text);
  uint16_t hours = 0;
  const char* const end = text.data() + text.size();
  // Hours stay 0 if the text starts with a sign or no digit, or if the number exceeds 16 bits.
  // Such a text keeps the status of the first attempt.
  const char* const minutes = std::from_chars(text.data(), end, hours).ptr;
  if (status == csSuccess || hours < 24 || hours > kLongest) return status;
  TODBCTime rest;
  // The hours are replaced by a 0 so that the ordinary rules can check the rest: "100:30:15" is
  // read as "0:30:15", and its minutes and seconds then join the 100.
  if (ConvertDate("0" + std::string(minutes, end), rest, settings) != csSuccess) return status;
  to = {hours, rest.Minute, rest.Second};
  return csSuccess;
}

template <class T>
TConvertStatus NumberToInterval(const T& number, TInterval& to) {
  int64_t whole;
  // The number goes through a whole one, and the max keeps what was reported about a lost fraction
  // even if the interval takes the rest.
  const TConvertStatus status = ConvertNumber(number, whole);
  return std::max(status, ConvertInterval(whole, to));
}

// Of the time of day.
TConvertStatus ConvertDate(const TSQLTimeStamp& moment, TInterval& to) {
  TODBCTime time;
  const TConvertStatus status = ConvertDate(moment, time);
  const uint32_t msecs = moment.Fractions / 1'000'000;
  const TInterval value{.Type = SQL_IS_HOUR_TO_SECOND, .Fields = {0, time.Hour, time.Minute, time.Second, msecs}};
  return std::max(status, ConvertInterval(value, to));
}

template <TDataType Source, TDataType Dest>
TConvertStatus ConvertToODBC(TConvertInfo& info) {
  const auto& source = ReadValue<Source>(info);
  auto value = NewValue<Dest>();
  TConvertStatus status;
  if constexpr (IsBytes(Source) || Source == dtBlob) {
    // Never copies more than the value holds. Bytes that a short source lacks stay as NewValue
    // made them, and the status tells of the wrong size. An empty blob is accepted and leaves the
    // value zero.
    std::memcpy(static_cast<void*>(&value), source.data(), std::min(source.size(), sizeof value));
    if constexpr (Dest == dtBit) value = value != 0;
    const bool fits = source.size() == sizeof value || (Source == dtBlob && source.empty());
    status = fits ? csSuccess : Source == dtBlob ? csInvalidBlobValue : csInvalidBinaryValue;
  } else if constexpr (Source == dtSQLTimeStamp) {
    status = ConvertDate(source, value);
  } else if constexpr (IsDateTime(Source)) {
    TSQLTimeStamp moment;
    status = MomentOf<Source>(source, moment);
    const TConvertStatus cut = ConvertDate(moment, value);
    // A date that loses its time of day reports csDataTruncated, whatever ConvertDate called it.
    // Other targets keep its own status.
    status = std::max(status, Dest == dtODBCDate && cut != csSuccess ? csDataTruncated : cut);
  } else if constexpr (Dest == dtODBCGuid) {
    status = ConvertGuid(source, value);
    value = SwapGuidFields(value);
  } else if constexpr (Dest == dtODBCDate) {
    status = ConvertDate(source, value, *info.FormatSettingsPtr);
  } else if constexpr (Dest == dtODBCTime) {
    status = ToTime(source, value, *info.FormatSettingsPtr);
  } else if constexpr (Dest == dtBit) {
    status = ToBit(NumberOf(source), value);
  } else if constexpr (!IsInterval(Dest)) {
    constexpr bool isWhole = IsInteger(Source) || Source == dtBool || Source == dtBit;
    const int precision = isWhole ? kWholeNumberPrecision : static_cast<int>(info.DestLen);
    // Numbers of all kinds meet as text here, so one parser applies precision and scale. For
    // sources that aren't whole, DestLen is the precision, not a size in bytes.
    status = NumericParseText(TextOf(NumberOf(source)), precision, info.DestScale, value);
  } else if constexpr (IsTextDataType(Source) || IsInterval(Source)) {
    status = ConvertInterval(source, value);
  } else {
    status = NumberToInterval(NumberOf(source), value);
  }
  return PutValue(info, value, status);
}

// Which types convert to which.
constexpr TTypes<dtIntervalYear, dtIntervalMonth, dtIntervalDay, dtIntervalHour, dtIntervalMinute, dtIntervalSecond>
    kIntervalsOfOneField;
constexpr auto kIntervals =
    Join(kIntervalsOfOneField,
         TTypes<dtIntervalYearToMonth, dtIntervalDayToHour, dtIntervalDayToMinute, dtIntervalDayToSecond,
                dtIntervalHourToMinute, dtIntervalHourToSecond, dtIntervalMinuteToSecond>());
constexpr TTypes<dtNumeric, dtDecimal> kNumerics;
constexpr TTypes<dtBit> kBit;
constexpr TTypes<dtODBCDate> kDate;
constexpr TTypes<dtODBCTime> kTime;
constexpr TTypes<dtODBCGuid> kGuid;

constexpr TTypes<dtBool, dtInt8, dtUInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64, dtSingle, dtFloat,
                 dtExtended, dtBCD, dtFMTBCD>
    kNumbers;
constexpr TTypes<dtUInt64> kUInt64;
constexpr TTypes<dtCurrency> kCurrency;
constexpr TTypes<dtAStr, dtExtAStr, dtWStr, dtExtWStr, dtBytes, dtVarBytes, dtExtBytes, dtExtVarBytes> kTextsAndBytes;

template <TDataType Source, TDataType Dest>
constexpr TConvertProcedure FindConverter() {
  // The target decides, so a pair of two added types goes to ConvertToODBC.
  if constexpr (IsODBC(Dest))
    return &ConvertToODBC<Source, Dest>;
  else
    return &ConvertFromODBC<Source, Dest>;
}

// Apart from the templates, which would each carry a copy.
[[gnu::noinline]] void Add(TConverterManager& manager, TDataType source, TDataType dest, TConvertProcedure get,
                           TConvertProcedure put) {
  const auto isDecimal = [](TDataType type) { return type == dtBCD || type == dtFMTBCD; };
  const bool hasDigits = isDecimal(dest) || (isDecimal(source) && dest != dtBit);
  const TCalcSizeFunc size = hasDigits ? TSizeConverters::Size0 : nullptr;
  manager.AddOnDemandConverter(source, dest, {get, put, size, size});
}

}  // namespace

void AddSQLODBCConvertersTo(TConverterManager& manager) {
  const auto add = [&manager]<TDataType Source, TDataType Dest>() {
    // One entry holds both directions: the first procedure makes Dest from Source, the second
    // Source from Dest.
    Add(manager, Source, Dest, FindConverter<Source, Dest>(), FindConverter<Dest, Source>());
  };
  const auto addBoth = [&add]<TDataType Source, TDataType Dest>() {
    add.template operator()<Source, Dest>();
    add.template operator()<Dest, Source>();
  };
  const auto addOthers = [&add]<TDataType Source, TDataType Dest>() {
    if constexpr (Source != Dest) add.template operator()<Source, Dest>();
  };
  // A pair may be entered once only, or the manager raises an error. So the pairs of bits with
  // intervals and numerics stand here and below, and are left out of the line for kBit.
  ForEachPair(kIntervalsOfOneField, Join(kNumbers, kUInt64, kBit, kNumerics), addBoth);
  ForEachPair(kIntervals, Join(TTypes<dtTime, dtDateTime>(), kTextsAndBytes), addBoth);
  ForEachPair(kIntervals, kIntervals, addOthers);
  ForEachPair(kNumerics, Join(kNumbers, kUInt64, kCurrency, kBit, kTextsAndBytes), addBoth);
  // A numeric also converts to its own type, since precision and scale may differ.
  ForEachPair(kNumerics, kNumerics, add);
  ForEachPair(kBit, Join(kNumbers, kCurrency, kTextsAndBytes, TTypes<dtVariant>()), addBoth);
  ForEachPair(TTypes<dtUInt64, dtBlob>(), kBit, add);
  ForEachPair(kDate, Join(TTypes<dtDate, dtDateTime, dtSQLTimeStamp>(), kTextsAndBytes), addBoth);
  ForEachPair(kTime, Join(TTypes<dtTime, dtDateTime, dtSQLTimeStamp>(), kTextsAndBytes), addBoth);
  ForEachPair(kGuid, Join(TTypes<dtGuid>(), kTextsAndBytes), addBoth);
}

const TConverterManager& Converters() {
  // Initialized once even if several threads come first together. The manager is never deleted, so
  // references to it stay good until the program ends.
  static const TConverterManager* const converters = [] {
    auto* const manager = new TConverterManager;
    AddSQLODBCConvertersTo(*manager);
    return manager;
  }();
  return *converters;
}

}  // namespace odbc
