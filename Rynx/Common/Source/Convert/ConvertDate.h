// Dates and times, as sources and as destinations. All of them meet in a TSQLTimeStamp.
#pragma once

#include "Base/TimeZone.h"
#include "Convert/Converter.h"
#include "Convert/Dates.h"

namespace rynx {

// What a value of a date type names; see ConvertDate.
template <TDataType Type>
TConvertStatus MomentOf(const TValueOf<Type>& value, TSQLTimeStamp& to) {
  if constexpr (Type == dtDate)
    return ConvertDate(static_cast<double>(value) * kMSecsPerDay, to);
  else if constexpr (Type == dtTime)
    return ConvertDate(value < 0 ? 0. : static_cast<double>(kDateTimeDay * kMSecsPerDay + value), to);
  else
    return ConvertDate(value, to);
}

// Writes a moment that was found with this status.
template <TDataType Dest>
TConvertStatus PutMoment(TConvertInfo& info, const TSQLTimeStamp& value, TConvertStatus status) {
  if constexpr (Dest == dtSQLTimeStamp) {
    return PutValue(info, value, status);
  } else if constexpr (Dest == dtSQLTimeStampOffset) {
    const int zone = kelvorn::LocalUtcOffsetMinutes();
    const auto hour = static_cast<int16_t>(zone / 60), minute = static_cast<int16_t>(std::abs(zone % 60));
    return PutValue(info, TSQLTimeStampOffset{value, hour, minute}, status);
  } else {
    const int64_t msecs = MSecsOfTimeStamp(WithDate(value));
    const auto day = static_cast<int32_t>(msecs / kMSecsPerDay), time = static_cast<int32_t>(msecs % kMSecsPerDay);
    const auto orCut = [status](bool isCut) { return status == csSuccess && isCut ? csDataTruncated : status; };
    if constexpr (Dest == dtDate) return PutValue(info, day, orCut(time != 0));
    if constexpr (Dest == dtTime) return PutValue(info, time, orCut(day != kDateTimeDay));
    if constexpr (Dest == dtDateTime) return PutValue(info, static_cast<double>(msecs), status);
  }
}

// Writes a value that was read from this type, with as many digits of its fraction as SourceScale says. The zone is
// that of a dtSQLTimeStampOffset only.
TConvertStatus PutDateText(TDataType source, TDataType dest, TConvertInfo& info, const TSQLTimeStampOffset& value);

template <TDataType Source, TDataType Dest>
requires(IsDateTime(Source)) TConvertStatus Convert(TConvertInfo& info) {
  const auto value = ReadSource<Source>(info);
  if constexpr (IsBytes(Dest) || Dest == dtBlob) return PutRaw(Dest, info, ValueBytes(value));

  TSQLTimeStamp moment;
  const TConvertStatus status = MomentOf<Source>(value, moment);
  if constexpr (IsDateTime(Dest)) {
    return PutMoment<Dest>(info, moment, status);
  } else if constexpr (Dest == dtVariant) {
    if (status == csSuccess || info.IgnoreConvertErrors) PutVariant(info, moment);
    return status;
  } else {
    // A timestamp is written as it is, valid or not.
    if constexpr (Source == dtSQLTimeStampOffset) return PutDateText(Source, Dest, info, value);
    if constexpr (Source == dtSQLTimeStamp) return PutDateText(Source, Dest, info, {value, 0, 0});
    if (status == csSuccess) return PutDateText(Source, Dest, info, {moment, 0, 0});
    if (info.IgnoreConvertErrors) PutText(Dest, info, "");
    return status;
  }
}

template <TDataType Source, TDataType Dest>
requires((IsTextDataType(Source) || IsMemo(Source)) && IsDateTime(Dest)) TConvertStatus Convert(TConvertInfo& info) {
  TSQLTimeStamp moment;
  const TConvertStatus status = ConvertDate(ReadUtf8<Source>(info), moment, *info.FormatSettingsPtr);
  if constexpr (Dest == dtSQLTimeStampOffset) {
    return PutValue(info, TSQLTimeStampOffset{moment, 0, 0}, status);
  } else if constexpr (Dest == dtTime) {  // of any day
    return PutValue(info, static_cast<int32_t>(MSecsOfTimeStamp(WithDate(moment)) % kMSecsPerDay), status);
  } else {
    const bool isLost = Dest != dtSQLTimeStamp && moment.Date() == TODBCDate();  // there is no day of zeros
    return PutMoment<Dest>(info, moment, isLost ? csInvalidDateTimeValue : status);
  }
}

template <TDataType Source, TDataType Dest>
requires(Source == dtVariant && IsDateTime(Dest)) TConvertStatus Convert(TConvertInfo& info) {
  TSQLTimeStamp moment = kNoMoment;
  const auto found = ReadSource<Source>(info).ToSQLTimeStamp();
  return PutMoment<Dest>(info, moment, found ? ConvertDate(*found, moment) : csInvalidDateTimeValue);
}

}  // namespace rynx
