/*
 * Takes values off a binary row one at a time and yields their text. The column's type picks the
 * writer: numbers are read straight from the row, dates and times through a reader of their own
 * over the value's bytes, and all else is returned as it lies in the row. Texts made here sit in
 * the caller's buffer, so the next one written there replaces them.
 */
#include "Protocol/MySqlBinaryRow.h"

#include <algorithm>
#include <charconv>

#include "Base/Errors.h"
#include "Data/DateTimeText.h"

namespace rynx {
namespace {

template <class TSigned>
char* WriteInteger(TPacketReader& row, const TMySqlFieldInfo& field, TValueText& text) {
  // The flag changes only how the bits are read: the byte 0xFF is 255 as unsigned and -1 as
  // signed.
  if (field.Flags & ffUnsigned)
    return std::to_chars(text.begin(), text.end(), row.Read<std::make_unsigned_t<TSigned>>()).ptr;
  return std::to_chars(text.begin(), text.end(), row.Read<TSigned>()).ptr;
}

template <class T>
char* WriteFloat(TPacketReader& row, const TMySqlFieldInfo& field, TValueText& text) {
  constexpr int kMostDecimals = 30;  // a larger scale stands for none
  const T number = row.Read<T>();
  if (field.Scale <= kMostDecimals) {
    const auto fixed = std::to_chars(text.begin(), text.end(), number, std::chars_format::fixed, field.Scale);
    // A double of 1e300 has 301 digits before the point and does not fit; it falls through to the
    // shortest form.
    if (fixed.ec == std::errc()) return fixed.ptr;
  }
  return std::to_chars(text.begin(), text.end(), number).ptr;
}

// Dates and times leave out the parts at their end that are zero.
template <class T>
T ReadOrZero(TPacketReader& value) {
  return value.Left() > 0 ? value.Read<T>() : T();
}

char* WriteTimeOfDay(char* to, TPacketReader& value, uint32_t days, const TMySqlFieldInfo& field) {
  constexpr int kMicroseconds = 6;
  // Braces evaluate from left to right, which keeps hours, minutes and seconds in the order of the
  // bytes. Days join the hours: 1 day and 2 hours make 26.
  const TODBCTime time{static_cast<uint16_t>(days * 24 + ReadOrZero<uint8_t>(value)), ReadOrZero<uint8_t>(value),
                       ReadOrZero<uint8_t>(value)};
  const uint32_t microseconds = ReadOrZero<uint32_t>(value);
  // A scale above 6 leaves the number of digits open: six if there are microseconds, else none.
  const int digits = field.Scale <= kMicroseconds ? field.Scale : microseconds > 0 ? kMicroseconds : 0;
  to = WriteTime(to, time);
  return digits > 0 ? WriteFraction(to, microseconds * 1000, digits) : to;
}

void CheckLength(const TPacketReader& value, std::initializer_list<size_t> lengths, const char* type) {
  if (std::ranges::count(lengths, value.Left()) == 0)
    throw kelvorn::Exception(kelvorn::Format("Invalid FIELD_TYPE_%s Length = %d", type, value.Left()));
}

char* WriteDateTime(TPacketReader value, const TMySqlFieldInfo& field, char* to) {
  // A value may stop only after a whole group: 4 bytes of date, 3 of time, 4 of microseconds,
  // which makes 4, 7 or 11.
  CheckLength(value, {0, 4, 7, 11}, field.MyType == mtDate ? "DATE" : "DATETIME");
  to = WriteDate(to, {ReadOrZero<int16_t>(value), ReadOrZero<uint8_t>(value), ReadOrZero<uint8_t>(value)});
  if (field.MyType == mtDate) return to;
  *to++ = ' ';
  return WriteTimeOfDay(to, value, 0, field);
}

char* WriteDuration(TPacketReader value, const TMySqlFieldInfo& field, char* to) {
  CheckLength(value, {0, 8, 12}, "TIME");
  if (ReadOrZero<uint8_t>(value)) *to++ = '-';
  const auto days = ReadOrZero<uint32_t>(value);
  return WriteTimeOfDay(to, value, days, field);
}

}  // namespace

std::string_view ReadBinaryValue(TPacketReader& row, const TMySqlFieldInfo& field, TValueText& text) {
  switch (field.MyType) {
    case mtTiny:
      return {text.data(), WriteInteger<int8_t>(row, field, text)};
    case mtShort:
    case mtYear:
      return {text.data(), WriteInteger<int16_t>(row, field, text)};
    // A 24-bit column takes four bytes here too; a wrong width would shift the values after it.
    case mtInt24:
    case mtLong:
      return {text.data(), WriteInteger<int32_t>(row, field, text)};
    case mtLongLong:
      return {text.data(), WriteInteger<int64_t>(row, field, text)};
    case mtFloat:
      return {text.data(), WriteFloat<float>(row, field, text)};
    case mtDouble:
      return {text.data(), WriteFloat<double>(row, field, text)};
    case mtDate:
    case mtDateTime:
    case mtTimestamp:
      return {text.data(), WriteDateTime(TPacketReader(row.ReadText()), field, text.data())};
    case mtTime:
      return {text.data(), WriteDuration(TPacketReader(row.ReadText()), field, text.data())};
    default:
      return row.ReadText();
  }
}

}  // namespace rynx
