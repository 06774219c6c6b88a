// The types of the values that pass between the server, the records and the application, and how conversions
// between them end.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>

namespace rynx {

enum class TDataType : uint16_t {
  dtUnknown = 0,
  dtAStr = 1,     // text in place: UTF-8
  dtExtAStr = 2,  // text in the record's heap
  dtWStr = 3,     // the same in UTF-16
  dtExtWStr = 4,
  dtOtherAStr = 5,  // texts that only the source of the rows can read
  dtOtherWStr = 6,
  dtInt8 = 7,
  dtInt16 = 8,
  dtInt32 = 9,
  dtInt64 = 10,
  dtUInt8 = 11,
  dtUInt16 = 12,
  dtUInt32 = 13,
  dtUInt64 = 14,
  dtSingle = 15,
  dtFloat = 16,
  dtExtended = 17,      // a double
  dtCurrency = 18,      // a double
  dtBCD = 19,           // 64-bit integer, the value times 10000
  dtFMTBCD = 20,        // TBcd
  dtDate = 21,          // 32-bit day number
  dtTime = 22,          // 32-bit count of milliseconds since midnight
  dtDateTime = 23,      // a double: day number times kMSecsPerDay plus the milliseconds of the day
  dtSQLTimeStamp = 24,  // TSQLTimeStamp
  dtSQLTimeStampOffset = 25,
  dtBool = 26,  // 16 bits: -1 or 0; every other value reads as true
  dtBytes = 27,
  dtVarBytes = 28,
  dtExtBytes = 29,  // bytes in the record's heap
  dtExtVarBytes = 30,
  dtBlob = 31,  // large objects: bytes, text, UTF-16 text
  dtMemo = 32,
  dtWideMemo = 33,
  dtVariant = 34,
  dtObject = 35,  // values with attributes, which a TObjectType describes
  dtReference = 36,
  dtArray = 37,
  dtTable = 38,
  dtGuid = 39,  // a GUID as 38 characters, braces included

  // The C types of ODBC that have no counterpart above.
  dtODBCDate = 151,      // TODBCDate
  dtODBCTime = 152,      // TODBCTime
  dtNumeric = 153,       // TNumeric
  dtDecimal = 154,       // TNumeric
  dtODBCGuid = 155,      // 16 bytes
  dtBit = 156,           // one byte, 0 or 1
  dtIntervalYear = 160,  // the interval structure of ODBC; the codes are 59 above ODBC's interval types
  dtIntervalMonth,
  dtIntervalDay,
  dtIntervalHour,
  dtIntervalMinute,
  dtIntervalSecond,
  dtIntervalYearToMonth,
  dtIntervalDayToHour,
  dtIntervalDayToMinute,
  dtIntervalDayToSecond,
  dtIntervalHourToMinute,
  dtIntervalHourToSecond,
  dtIntervalMinuteToSecond = 172,
};
using enum TDataType;

constexpr bool IsInterval(TDataType type) {
  return type >= dtIntervalYear && type <= dtIntervalMinuteToSecond;
}

constexpr bool IsTextDataType(TDataType type) {
  return type >= dtAStr && type <= dtExtWStr;
}
constexpr bool IsBlobDataType(TDataType type) {
  return type >= dtBlob && type <= dtWideMemo;
}
constexpr bool IsObjectDataType(TDataType type) {
  return type >= dtObject && type <= dtTable;
}

inline constexpr auto kFixedSizes = [] {
  constexpr std::pair<TDataType, uint8_t> sizes[] = {
      {dtInt8, 1},     {dtInt16, 2},    {dtInt32, 4},    {dtInt64, 8},         {dtUInt8, 1},
      {dtUInt16, 2},   {dtUInt32, 4},   {dtUInt64, 8},   {dtSingle, 4},        {dtFloat, 8},
      {dtExtended, 8}, {dtCurrency, 8}, {dtBCD, 8},      {dtFMTBCD, 34},       {dtDate, 4},
      {dtTime, 4},     {dtDateTime, 8}, {dtBool, 2},     {dtSQLTimeStamp, 16}, {dtSQLTimeStampOffset, 20},
      {dtODBCDate, 6}, {dtODBCTime, 6}, {dtNumeric, 19}, {dtDecimal, 19},      {dtODBCGuid, 16},
      {dtBit, 1},
  };
  std::array<uint8_t, 173> table{};
  for (const auto& [type, size] : sizes) table[static_cast<size_t>(type)] = size;
  for (auto i = static_cast<size_t>(dtIntervalYear); i < table.size(); ++i) table[i] = 28;
  return table;
}();

// Bytes of a value whose type alone decides its size; 0 for texts, byte strings, large objects and variants.
constexpr size_t FixedSize(TDataType type) {
  const auto code = static_cast<size_t>(type);
  return code < kFixedSizes.size() ? kFixedSizes[code] : 0;
}

// How a conversion ended. Where two outcomes meet, the later one in this order often wins.
enum class TConvertStatus : uint8_t {
  csSuccess,
  csBinaryTruncated,
  csStringTruncated,
  csDataTruncated,      // a date-time lost its time, or a time its date
  csFractionTruncated,  // only digits after the point were lost
  csInvalidBinaryValue,
  csInvalidBlobValue,
  csInvalidDataMapping,  // nothing leads from one type to the other
  csInvalidValueScale,   // more digits after the point than the destination takes
  csValueOverflow,       // the text of a number or date does not fit
  csValueOutOfRange,
  csInvalidBooleanValue,
  csInvalidGUIDValue,
  csInvalidIntervalValue,
  csInvalidDateTimeValue,
  csInvalidSQLTimeStampValue,
  csInvalidIntegerValue,
  csInvalidNumericValue,
};
using enum TConvertStatus;

// One message for each status, in their order; %s is the value.
inline constexpr const char* ConvertStatusMessages[] = {
    "",
    "Binary value is too long: %s",
    "String value is too long: %s",
    "Date or time value was truncated: %s",
    "Fractional part was truncated: %s",
    "Invalid binary value: %s",
    "Invalid blob value: %s",
    "Value can't be converted: %s",
    "%s has invalid scale",
    "Value is too long: %s",
    "Value is out of range: %s",
    "%s is an invalid boolean value",
    "%s is an invalid GUID value",
    "%s is an invalid Interval value",
    "%s is an invalid date or time value",
    "%s is an invalid SQLTimeStamp value",
    "%s is an invalid integer value",
    "%s is an invalid numeric value",
};
static_assert(std::size(ConvertStatusMessages) == static_cast<size_t>(csInvalidNumericValue) + 1);

}  // namespace rynx
