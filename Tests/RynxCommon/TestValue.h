// Values of all data types, written and shown as text, and conversions between them: what a table of cases needs.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "Base/Encoding.h"
#include "Convert/ConverterManager.h"
#include "Convert/Source.h"
#include "Convert/Store.h"

namespace rynx {

inline void PrintTo(TConvertStatus status, std::ostream* out) {
  *out << static_cast<int>(status) << " \"" << ConvertStatusMessages[static_cast<size_t>(status)] << '"';
}

template <class TFunction>
void WithFixedType(TDataType type, const TFunction& f) {
  constexpr TTypes<dtInt8, dtUInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64, dtUInt64, dtSingle, dtFloat,
                   dtExtended, dtCurrency, dtBCD, dtFMTBCD, dtBool, dtDate, dtTime, dtDateTime, dtSQLTimeStamp,
                   dtSQLTimeStampOffset>
      kFixed;
  ForEachPair(kFixed, TTypes<dtUnknown>(), [&]<TDataType Type, TDataType>() {
    if (type == Type) f.template operator()<Type>();
  });
}

// Like 2024-01-31 07:05:09.5 -05:30, all behind the date optional. The moment need not exist.
inline TSQLTimeStampOffset ParseTimeStamp(const std::string& text) {
  TSQLTimeStampOffset value{};
  int end = 0;
  std::sscanf(text.c_str(), "%hd-%hu-%hu %hu:%hu:%hu%n", &value.Year, &value.Month, &value.Day, &value.Hour,
              &value.Minute, &value.Second, &end);
  double fraction = 0;
  if (text[end] == '.') std::sscanf(text.c_str() + end, "%lf%n", &fraction, &end);
  value.Fractions = static_cast<uint32_t>(std::llround(fraction * 1e9));
  if (const size_t zone = text.find(' ', 11); zone != text.npos)
    std::sscanf(text.c_str() + zone, "%hd:%hd", &value.TimeZoneHour, &value.TimeZoneMinute);
  return value;
}

// Numbers as one writes them; dates and times like 2024-01-31 07:05:09.5, or as the number that holds them.
template <TDataType Type>
TValueOf<Type> ParseFixed(const Variant& text) {
  using T = TValueOf<Type>;
  if constexpr (std::is_base_of_v<TSQLTimeStamp, T>) return ParseTimeStamp(text.ToText().value());
  if constexpr (std::is_same_v<T, TBcd>) return text.ToBcd().value();
  if constexpr (std::is_same_v<T, TCurrency>) return {std::llround(text.ToDouble().value() * 10000)};
  if constexpr (std::is_same_v<T, uint64_t>) return text.ToUInt64().value();
  if constexpr (std::is_arithmetic_v<T>) {
    const auto moment = IsDateTime(Type) ? text.ToSQLTimeStamp() : std::nullopt;
    if (!moment) return static_cast<T>(std::is_integral_v<T> ? text.ToInt64().value() : text.ToDouble().value());
    const int64_t msecs = MSecsOfTimeStamp(*moment);
    return static_cast<T>(Type == dtDate ? msecs / kMSecsPerDay : Type == dtTime ? msecs % kMSecsPerDay : msecs);
  }
}

template <TDataType Type>
std::string ShowFixed(const void* at) {
  const auto value = kelvorn::Load<TValueOf<Type>>(at);
  Variant shown = value;
  if constexpr (Type == dtDate) {
    if (value > 0) shown = DateOfDay(value);
  } else if constexpr (Type == dtDateTime) {
    if (value >= kMSecsPerDay) shown = TimeStampOfMSecs(static_cast<int64_t>(value));
  } else if constexpr (Type == dtSQLTimeStampOffset) {
    return *shown.ToText() + ' ' + std::to_string(value.OffsetMinutes());
  }
  return shown.ToText().value_or("none");
}

// A value where records and applications may have it: at an odd address, between bytes that belong to others.
class TTestValue {
 public:
  // Something old, with room for so many characters or bytes.
  TTestValue(TDataType type, int64_t room) : type_(type), heap_("old\0\0", 5), variant_("old") {
    blob_.Write(0, kelvorn::AsBytes("old"));
    const bool isPointer = IsInHeap(type) || IsBlobDataType(type) || type == dtVariant;
    if (type == dtGuid) room = std::max<int64_t>(room, 38);
    const auto units = static_cast<size_t>(std::max<int64_t>(room + !IsBytes(type), 0));
    const size_t size = isPointer         ? sizeof(void*)
                        : FixedSize(type) ? FixedSize(type)
                                          : units * Unit() + 2 * HasCount(type);
    place_.assign(kGuard + size + kGuard, '#');
    if (isPointer) {
      const void* to = IsInHeap(type) ? heap_.data() : type == dtVariant ? static_cast<void*>(&variant_) : &blob_;
      kelvorn::Store<const void*>(Address(), to);
    }
  }

  // Texts are given in UTF-8; bytes, and the values of types that ODBC adds, as they are in memory.
  TTestValue(TDataType type, std::string_view text) : TTestValue(type, static_cast<int64_t>(text.size())) {
    WithFixedType(type, [&]<TDataType Type>() { kelvorn::Store<TValueOf<Type>>(Address(), ParseFixed<Type>(text)); });
    variant_ = text;
    std::string value(text);
    if (IsWide(type)) value = kelvorn::AsText(WideBytes(kelvorn::Utf8ToUtf16(text)));
    length_ = static_cast<int64_t>(value.size() / Unit());
    blob_.Clear(type == dtWideMemo);
    blob_.Write(0, kelvorn::AsBytes(value));
    if (HasCount(type)) value.insert(0, {static_cast<char>(length_), static_cast<char>(length_ >> 8)});
    if (!IsBytes(type)) value.append(Unit(), '\0');
    if (IsInHeap(type)) {
      heap_ = value;
      kelvorn::Store<const void*>(Address(), heap_.data());
    } else if (IsTextDataType(type) || IsBytes(type) || type >= dtGuid) {
      value.copy(Address(), value.size());
    }
  }
  TTestValue(const TTestValue&) = delete;

  char* Address() { return place_.data() + kGuard; }

  // What a converter is given to turn this value into another, which has so much room.
  TConvertInfo To(TTestValue& dest, int64_t room) {
    TConvertInfo info;
    info.StringHeap = &dest.memory_;
    info.Source = Address();
    info.SourceLen = length_;
    info.Dest = dest.Address();
    info.DestLen = room;
    return info;
  }

  // The value as it is given; of texts and bytes so many units.
  std::string Text(int64_t length) {
    if (type_ > dtGuid) return {Address(), FixedSize(type_)};
    std::string shown;
    WithFixedType(type_, [&]<TDataType Type>() { shown = ShowFixed<Type>(Address()); });
    if (FixedSize(type_)) return shown;
    if (type_ == dtVariant) return variant_.ToText().value_or("none");
    const std::string bytes = IsBlobDataType(type_) ? std::string(kelvorn::AsText(blob_.Bytes())) : Units(length);
    return IsWide(type_) ? kelvorn::Encoding::Unicode.GetString(kelvorn::AsBytes(bytes)) : bytes;
  }

  // The memory of a text or of bytes. A text must end behind it.
  std::string Units(int64_t length) {
    const char* at = IsInHeap(type_) ? kelvorn::Load<const char*>(Address()) : Address();
    if (HasCount(type_)) {
      EXPECT_EQ(kelvorn::Load<uint16_t>(at), length);
      at += 2;
    }
    const size_t size = static_cast<size_t>(length) * Unit();
    const std::string end(IsBytes(type_) ? 0 : Unit(), '\0');
    EXPECT_EQ(std::string(at + size, end.size()), end);
    return {at, size};
  }

  // All that a conversion could have changed.
  std::string Everything() const {
    return place_ + std::string(kelvorn::AsText(blob_.Bytes())) + variant_.ToText().value_or("none");
  }
  bool NeighboursAreIntact() const {
    const std::string guard(kGuard, '#');
    return place_.starts_with(guard) && place_.ends_with(guard);
  }

 private:
  static constexpr size_t kGuard = 17;

  size_t Unit() const { return IsWide(type_) ? 2 : 1; }

  TDataType type_;
  std::string place_;
  int64_t length_ = 0;
  std::string heap_;  // what a pointer in a source leads to
  TStringHeap memory_;
  TBlob blob_;
  Variant variant_;
};

inline const TConverterManager& BuiltInConverters() {
  static const TConverterManager manager;
  return manager;
}

inline TConvertProcedure FindConverter(TDataType source, TDataType dest,
                                       const TConverterManager& manager = BuiltInConverters()) {
  if (const auto* found = manager.DetectOnDemandConverter(source, dest)) return found->GetDataConverter;
  if (const auto* found = manager.DetectOnDemandConverter(dest, source)) return found->PutDataConverter;
  return nullptr;
}

inline std::string Describe(TDataType source, std::string_view value, TDataType dest) {
  return "type " + std::to_string(static_cast<int>(source)) + " to " + std::to_string(static_cast<int>(dest)) + ": " +
         std::string(value);
}

struct TConversion {
  TDataType Source;
  std::string Value;
  TDataType Dest;
  TConvertStatus Status;
  std::string Result;    // when errors are ignored
  int64_t Room = -1;     // characters or bytes; the digits of a decimal. -1: enough
  int32_t Scale = 0;     // of a decimal that is written
  int32_t MinScale = 0;  // of a number or date that becomes text
};

// Converts with errors ignored, when the result counts, and with errors refused, when a loss must change nothing.
inline void Check(const TConversion& c, const TFormatSettings& settings = InvariantFormatSettings,
                  const TConverterManager& manager = BuiltInConverters()) {
  SCOPED_TRACE(Describe(c.Source, c.Value, c.Dest));
  const TConvertProcedure convert = FindConverter(c.Source, c.Dest, manager);
  ASSERT_TRUE(convert);
  for (const bool ignore : {true, false}) {
    TTestValue source(c.Source, c.Value);
    const bool isLimited = !FixedSize(c.Dest) && !IsBlobDataType(c.Dest);
    const int64_t room = c.Room >= 0 ? c.Room : isLimited ? 100 : 0;
    TTestValue dest(c.Dest, room);
    const std::string before = dest.Everything();

    TConvertInfo info = source.To(dest, room);
    info.SourceScale = c.MinScale;
    info.DestScale = c.Scale;
    info.IgnoreConvertErrors = ignore;
    info.FormatSettingsPtr = &settings;
    EXPECT_EQ(convert(info), c.Status);
    if (ignore || c.Status == csSuccess)
      EXPECT_EQ(dest.Text(info.DestLen), c.Result);
    else
      EXPECT_EQ(dest.Everything(), before);
    EXPECT_TRUE(dest.NeighboursAreIntact());
  }
}

}  // namespace rynx
