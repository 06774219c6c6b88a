#include "Values/ODBC_ParameterReader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "Base/Bytes.h"
#include "Base/Text.h"
#include "Convert/Dates.h"
#include "Convert/Numbers.h"
#include "Data/Bcd.h"
#include "Data/DateTimeText.h"
#include "Data/LongDecimal.h"
#include "Values/ODBC_ColumnReader.h"
#include "Values/ODBC_Converters.h"
#include "Values/ODBC_ConvertInterval.h"

namespace odbc {

using kelvorn::Load;
using namespace rynx;

namespace {

// All texts travel alike, and so do all bytes.
TDataType TypeOnTheWay(TDataType type) {
  switch (type) {
    case dtWStr:
    case dtMemo:
    case dtWideMemo:
      return dtAStr;
    case dtVarBytes:
    case dtBlob:
      return dtBytes;
    default:
      return type;
  }
}

// Pairs whose values are taken as they are. The server makes texts of bytes, bits and dates without losing anything.
bool IsSame(TDataType from, TDataType to) {
  constexpr std::pair<TDataType, TDataType> kPairs[] = {
      {dtWStr, dtAStr},         {dtBytes, dtAStr},   {dtODBCDate, dtAStr}, {dtODBCTime, dtAStr},
      {dtSQLTimeStamp, dtAStr}, {dtBit, dtAStr},     {dtBit, dtBool},      {dtSingle, dtFloat},
      {dtUInt8, dtInt8},        {dtUInt16, dtInt16}, {dtUInt32, dtInt32},  {dtUInt64, dtInt64},
  };
  return from == to || std::find(std::begin(kPairs), std::end(kPairs), std::pair(from, to)) != std::end(kPairs);
}

// Signed and unsigned integers run side by side.
constexpr int kToUnsigned = static_cast<int>(dtUInt8) - static_cast<int>(dtInt8);

// The shortest text that reads as the same number again.
template <class T>
TConvertStatus WholeText(TConvertInfo& info) {
  char* const to = static_cast<char*>(info.Dest);
  info.DestLen = std::to_chars(to, to + 32, Load<T>(info.Source)).ptr - to;
  return csSuccess;
}

// A date that is sent has its time cut off; one that is read would be refused.
TConvertStatus DateOf(TConvertInfo& info) {
  const auto moment = Load<TSQLTimeStamp>(info.Source);
  kelvorn::Store<TODBCDate>(info.Dest, moment.Date());
  return moment.Time() == TODBCTime{} ? csSuccess : csDataTruncated;
}

// Whether the server would write a time like that. It may be negative and have a fraction, which ODBC's structure has
// no room for.
bool ReadsAsServerTime(std::string_view text) {
  const char* at = text.data() + text.starts_with('-');
  const char* const end = text.data() + text.size();
  for (const auto& [most, next] : {std::pair(838u, ':'), {59u, ':'}, {59u, '.'}}) {
    unsigned number;
    const auto [behind, error] = std::from_chars(at, end, number);
    if (error != std::errc() || number > most) return false;
    if (behind == end) return next == '.';
    if (*behind != next) return false;
    at = behind + 1;
  }
  return std::all_of(at, end, kelvorn::IsDigit);
}

size_t TextSize(const void* text, TDataType type) {
  if (type != dtWStr) return std::strlen(static_cast<const char*>(text));
  const auto* unit = static_cast<const char*>(text);
  while (Load<char16_t>(unit) != 0) unit += sizeof(char16_t);
  return unit - static_cast<const char*>(text);
}

// The characters, bytes or digits that a parameter has room for.
SQLLEN LimitOf(const TIPDesc& parameter) {
  if (HasScale(parameter.ConciseType())) return parameter.Precision();
  const SQLLEN length = IsTextOrBinary(parameter.ConciseType()) ? parameter.Length() : 0;
  const bool isColumn = parameter.ParameterType == SQL_RESULT_COL;
  const bool isKnown = length > 0 && (length != kUnknownTextSize || isColumn);  // many programs give none
  return isKnown ? length : std::numeric_limits<SQLLEN>::max();
}

// In binary form the server would take numbers that are none, and moments that are none, for others.
struct TRangeCheck {
  TSQLState operator()(double number) const { return std::isfinite(number) ? ssSuccess : ss22003; }
  TSQLState operator()(const TODBCDate& date) const {
    return date.Year >= 0 && date.Year <= 9999 && date.Month <= 12 && date.Day <= 31 ? ssSuccess : ss22008;
  }
  TSQLState operator()(const TODBCTime& time) const { return IsServerTime(time) ? ssSuccess : ss22008; }
  TSQLState operator()(const TSQLTimeStamp& moment) const {
    const bool isTime = IsValidTime(moment.Time()) && moment.Fractions < 1'000'000'000;
    return isTime ? (*this)(moment.Date()) : ss22008;
  }
  template <class T>
  TSQLState operator()(const T&) const {
    return ssSuccess;
  }
};

}  // namespace

SQLSMALLINT CTypeOf(const TAppDesc& buffer, const TIPDesc& parameter) {
  // A record that was filled field by field, and has no data pointer, has not been checked yet.
  if (!IsCType(buffer.ConciseType())) throw EODBCError(ssHY021);
  if (buffer.ConciseType() != SQL_C_DEFAULT) return buffer.ConciseType();
  if (parameter.ConciseType() == SQL_UNKNOWN_TYPE) throw EODBCError(ssHY021);
  return ConvertInternalTypeToCType(parameter.InternalType());
}

TParameterReader::TParameterReader(const TAppDesc& buffer, const TIPDesc& parameter, const TFormatSettings& formats)
    : from_(ConvertCTypeToInternalType(CTypeOf(buffer, parameter)).value()),
      to_(TypeOnTheWay(parameter.InternalType())),
      capacity_(buffer.OctetLength()),
      limit_(LimitOf(parameter)),
      scale_(parameter.Scale()),
      formats_(IsTextDataType(from_) ? &formats : &InvariantFormatSettings) {
  // The server takes a number for an index into an ENUM.
  const bool isBitOfText = from_ == dtBit && to_ == dtAStr && parameter.ParameterType == SQL_RESULT_COL;
  if (to_ == dtUnknown || (IsSame(from_, to_) && !isBitOfText)) return;
  if (to_ == dtAStr && from_ == dtODBCGuid) to_ = dtGuid;  // which goes without braces
  if (to_ == dtAStr && from_ == dtFloat) convert_ = &WholeText<double>;
  if (to_ == dtAStr && from_ == dtSingle) convert_ = &WholeText<float>;
  if (to_ == dtODBCDate && from_ == dtSQLTimeStamp) convert_ = &DateOf;
  if (convert_) return;
  const TOnDemandConverter* converter = Converters().DetectOnDemandConverter(to_, from_);
  if (!converter) throw EODBCError(ss07006);
  convert_ = converter->PutDataConverter;
}

size_t TParameterReader::SizeOf(const void* data, SQLLEN length) const {
  if (!data && (length != 0 || !IsVariable())) throw EODBCError(ssHY009);
  if (!IsVariable()) return FixedSize();
  if (length == SQL_NTS) return from_ == dtBytes ? static_cast<size_t>(capacity_) : TextSize(data, from_);
  if (length < 0) throw EODBCError(ssHY090);
  return static_cast<size_t>(length);
}

size_t TParameterReader::SizeOfPiece(const void* data, SQLLEN length) const {
  return data && length == SQL_NTS && from_ == dtBytes ? TextSize(data, from_) : SizeOf(data, length);
}

bool TParameterReader::IsCut(const void* data, SQLLEN length) const {
  if (!IsVariable() || length <= 0) return false;
  if (length > capacity_) return true;
  // A text may fill its buffer to the brim. One that was fetched has given up its end for the terminator.
  const SQLLEN unit = from_ == dtWStr ? sizeof(char16_t) : 1;
  if (from_ == dtBytes || length + unit <= capacity_) return false;
  for (SQLLEN at = 0; at + unit <= length; at += unit)
    if (std::memcmp(static_cast<const char*>(data) + at, u"", unit) == 0) return true;
  return false;
}

TSQLState TParameterReader::Read(const void* data, size_t size, TParamValue& value) {
  if (from_ == dtWStr && size % sizeof(char16_t) != 0) return ssHY090;
  if (to_ == dtODBCTime && (from_ == dtAStr || from_ == dtWStr)) {
    value = ValueOf(from_, data, size);
    const std::string_view text = std::get<TTextValue>(value).Text;
    if (ReadsAsServerTime(text)) return ssSuccess;
    TSQLTimeStamp moment;
    if (ConvertDate(text, moment, *formats_) == csSuccess) return ReadTime(moment, value);
  }
  if (IsInterval(to_) && IsTextDataType(from_)) {
    const auto fields = LiteralToFields(std::get<TTextValue>(ValueOf(from_, data, size)).Text, to_);
    value = TTextValue{scratch_ = fields.value_or("")};
    return fields ? ssSuccess : ss22018;
  }
  if (to_ == dtODBCTime && from_ == dtSQLTimeStamp) return ReadTime(Load<TSQLTimeStamp>(data), value);
  if (to_ == dtFMTBCD && (from_ == dtAStr || from_ == dtWStr) && size > TBcd::kMaxDigits) {
    if (const auto state = ReadLongDecimal(std::get<TTextValue>(ValueOf(from_, data, size)).Text, value))
      return *state;
  }
  if (convert_) {
    const TSQLState state = Convert(data, size, value);
    return IsError(state) ? state : std::max(state, std::visit(TRangeCheck(), value));
  }
  value = ValueOf(from_, data, size);
  return IsTooLong(value) ? ss22001 : std::visit(TRangeCheck(), value);
}

// The server's decimals have one digit more than a TBcd, which would drop it. Answers nothing for what is no number.
std::optional<TSQLState> TParameterReader::ReadLongDecimal(std::string_view text, TParamValue& value) {
  constexpr int64_t kMostDigits = 65;
  auto number = TLongDecimal::Read(TrimNumber(text));
  if (!number) return std::nullopt;
  const bool isLimited = limit_ > 0;
  if (number->WholeDigits() > kMostDigits || (isLimited && number->DigitSpan() > limit_)) return ss22003;
  if ((isLimited || scale_ > 0) && scale_ >= 0 && number->FractionDigits() > scale_) return ss22003;

  const bool isCut = number->CutFraction(kMostDigits - number->WholeDigits());
  value = TDecimalValue{scratch_ = number->Text()};
  return StateOf(isCut ? csFractionTruncated : csSuccess);
}

// The structure of a time has no fraction, so one that has goes as a text.
TSQLState TParameterReader::ReadTime(const TSQLTimeStamp& moment, TParamValue& value) {
  constexpr uint32_t kMicrosecond = 1000;
  TODBCTime time;
  const TSQLState state = StateOf(ConvertDate(moment, time));
  value = time;
  if (moment.Fractions >= kMicrosecond) {
    char text[kDateTimeText];
    value = TTextValue{scratch_.assign(text, WriteFraction(WriteTime(text, time), moment.Fractions, 6))};
  }
  return moment.Fractions < 1'000'000'000 ? std::max(state, TRangeCheck()(time)) : ss22008;
}

TSQLState TParameterReader::Convert(const void* data, size_t size, TParamValue& value) {
  constexpr size_t kLongestNumber = 128;  // or date, as text
  if (scratch_.size() < size + kLongestNumber) scratch_.resize(size + kLongestNumber);
  const bool isFixed = rynx::FixedSize(to_) != 0;

  TConvertInfo info;
  info.Source = data;
  info.SourceLen = static_cast<int64_t>(from_ == dtWStr ? size / sizeof(char16_t) : size);
  info.Dest = scratch_.data();
  info.DestLen = isFixed ? limit_ : std::min<int64_t>(limit_, static_cast<int64_t>(scratch_.size()) - 1);
  info.DestScale = scale_;
  info.IgnoreConvertErrors = true;  // a value that lost something is sent, with a warning
  info.FormatSettingsPtr = formats_;
  TDataType type = to_;
  TConvertStatus status = convert_(info);
  if (StateOf(status) == ss22003 && to_ >= dtInt8 && to_ <= dtInt64) {
    // The column may be unsigned, which no SQL type says.
    type = static_cast<TDataType>(static_cast<int>(to_) + kToUnsigned);
    status = Converters().DetectOnDemandConverter(type, from_)->PutDataConverter(info);
  }
  const bool isCut = status == csStringTruncated || status == csBinaryTruncated ||
                     (status == csFractionTruncated && !isFixed);  // an interval's
  const TSQLState state = isCut ? ss22001 : StateOf(status);
  if (!IsError(state)) value = ValueOf(type, scratch_.data(), static_cast<size_t>(info.DestLen));
  return to_ == dtGuid && !IsError(state) && IsTooLong(value) ? ss22001 : state;  // its converters know no limit
}

TParamValue TParameterReader::ValueOf(TDataType type, const void* data, size_t size) {
  const std::string_view bytes(static_cast<const char*>(data), size);
  switch (type) {
    case dtInt8:
      return int64_t{Load<int8_t>(data)};
    case dtInt16:
      return int64_t{Load<int16_t>(data)};
    case dtInt32:
      return int64_t{Load<int32_t>(data)};
    case dtInt64:
      return Load<int64_t>(data);
    case dtUInt8:
      return uint64_t{Load<uint8_t>(data)};
    case dtUInt16:
      return uint64_t{Load<uint16_t>(data)};
    case dtUInt32:
      return uint64_t{Load<uint32_t>(data)};
    case dtUInt64:
      return Load<uint64_t>(data);
    case dtBit:
      return int64_t{Load<uint8_t>(data) != 0};
    case dtBool:
      return int64_t{Load<int16_t>(data) != 0};
    case dtSingle:
      return double{Load<float>(data)};
    case dtFloat:
      return Load<double>(data);
    case dtFMTBCD:
      return TDecimalValue{scratch_ = BcdToText(Load<TBcd>(data))};
    case dtODBCDate: {
      const auto date = Load<TODBCDate>(data);
      return date == kZeroDateMarker ? TODBCDate{} : date;
    }
    case dtODBCTime:
      return Load<TODBCTime>(data);
    case dtSQLTimeStamp: {
      const auto timeStamp = Load<TSQLTimeStamp>(data);
      return timeStamp.Date() == kZeroDateMarker && timeStamp.Time() == TODBCTime{} ? TSQLTimeStamp{} : timeStamp;
    }
    case dtWStr:
      return TTextValue{Narrow({static_cast<const char16_t*>(data), size / sizeof(char16_t)})};
    case dtGuid:  // which stands in braces
      return TTextValue{bytes.substr(1, bytes.size() - 2)};
    case dtBytes:
      return TBytesValue{bytes};
    default:
      // The server has no type for intervals: it takes them as in INTERVAL '30:05' HOUR_MINUTE.
      if (IsInterval(type)) return TTextValue{scratch_ = IntervalToFields(LoadInterval(data, type))};
      return TTextValue{bytes};
  }
}

std::string_view TParameterReader::Narrow(std::u16string_view text) {
  constexpr size_t kMostBytesOfUnit = 3;
  if (scratch_.size() < text.size() * kMostBytesOfUnit) scratch_.resize(text.size() * kMostBytesOfUnit);
  return {scratch_.data(), kelvorn::Utf16ToUtf8(text, scratch_.data(), scratch_.size()).Written};
}

bool TParameterReader::IsTooLong(const TParamValue& value) const {
  std::string_view held;
  if (const auto* text = std::get_if<TTextValue>(&value)) held = text->Text;
  if (const auto* bytes = std::get_if<TBytesValue>(&value)) held = bytes->Bytes;
  const auto limit = static_cast<size_t>(limit_);
  return held.size() > limit && (to_ == dtBytes || kelvorn::CountCharacters(held) > limit);
}

}  // namespace odbc
