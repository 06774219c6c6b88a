// Numbers and booleans as sources, and texts as sources of them.
#pragma once

#include "Convert/Converter.h"
#include "Convert/Numbers.h"

namespace rynx {

// Writes a number that became the destination's type with this status. A decimal must still fit the digits it may
// have.
template <class T>
TConvertStatus PutFitted(TConvertInfo& info, T value, TConvertStatus status) {
  if constexpr (std::is_same_v<T, TCurrency> || std::is_same_v<T, TBcd>) {
    const TConvertStatus fit = FitDecimal(value, info.DestLen, info.DestScale);
    const bool isMinor = std::is_same_v<T, TBcd> && status == csFractionTruncated && fit != csSuccess;
    if (status == csSuccess || isMinor) status = fit;
  }
  return PutValue(info, value, status);
}

// Writes what becomes of a number (or of the text of one) in the destination's type.
template <TDataType Dest, class T>
TConvertStatus PutNumber(TConvertInfo& info, const T& value) {
  if constexpr (std::is_same_v<T, TValueOf<Dest>> && Dest != dtBool) {
    return PutFitted(info, value, csSuccess);
  } else {
    std::conditional_t<Dest == dtBool, bool, TValueOf<Dest>> to;
    const TConvertStatus status = ConvertNumber(value, to);
    if constexpr (Dest == dtBool) return PutValue(info, static_cast<int16_t>(to ? -1 : 0), status);
    return PutFitted(info, to, status);
  }
}

// Write the text of a number, with the decimal separator of the settings for its ".". `cutFraction` is the answer
// when only digits behind the point have no room; a cut in front of it, or of an exponent, is an overflow.
TConvertStatus PutNumberText(TDataType dest, TConvertInfo& info, std::string_view text,
                             TConvertStatus cutFraction = csFractionTruncated);
// With at least as many digits behind the point as SourceScale says.
TConvertStatus PutDecimalText(TDataType dest, TConvertInfo& info, std::string text);

template <TDataType Source, TDataType Dest>
requires(IsNumber(Source)) TConvertStatus Convert(TConvertInfo& info) {
  auto value = ReadSource<Source>(info);
  if constexpr (Source == dtBool) value = value != 0;

  if constexpr (Source == dtCurrency && Dest == dtBCD) {
    // An amount of money that went through a double has lost nothing when it is off by some millionths.
    TCurrency amount;
    const TConvertStatus status = ConvertNumber(value, amount, 900);
    return PutFitted(info, amount, status);
  } else if constexpr (IsNumber(Dest)) {
    return PutNumber<Dest>(info, value);
  } else if constexpr (Dest == dtVariant) {
    if constexpr (Source == dtBool) return PutVariant(info, value != 0);
    return PutVariant(info, value);
  } else if constexpr (!IsTextDataType(Dest) && !IsMemo(Dest)) {
    return PutRaw(Dest, info, ValueBytes(value));
  } else if constexpr (Source == dtBCD) {
    return PutDecimalText(Dest, info, CurrencyToText(value));
  } else if constexpr (Source == dtFMTBCD) {
    return PutDecimalText(Dest, info, BcdToText(value));
  } else {
    TNumberBuffer buffer;
    const std::string_view text = WriteNumber(value, buffer);
    if constexpr (IsMemo(Dest) && std::is_integral_v<decltype(value)>) return PutText(Dest, info, text);
    return PutNumberText(Dest, info, text);
  }
}

template <TDataType Source, TDataType Dest>
requires((IsTextDataType(Source) || IsMemo(Source)) && IsNumber(Dest)) TConvertStatus Convert(TConvertInfo& info) {
  return PutNumber<Dest, std::string_view>(info, ReadUtf8<Source>(info));
}

}  // namespace rynx
