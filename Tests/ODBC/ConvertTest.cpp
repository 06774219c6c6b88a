// Conversions from and to the types that ODBC adds.
#include "Convert/Guids.h"
#include "Data/Numeric.h"
#include "RynxCommon/TestValue.h"
#include "Values/ODBC_Converters.h"
#include "Values/ODBC_ConvertInterval.h"

using namespace rynx;
using namespace std::string_literals;
using odbc::TInterval;

namespace {

// Gives the raw bytes of a value as a string, the form in which the tables below hold types that
// have no text of their own. Values are thus compared byte for byte, including fields that don't
// change the number.
template <class T>
std::string Of(const T& value) {
  return std::string(kelvorn::AsText(ValueBytes(value)));
}
// The value is the magnitude divided by ten to the power of the scale: Number(150, 2) is 1.50 and
// Number(3500000, -32) is 3.5e38. The sign field is true for positive numbers, hence the negation.
// The precision has to match that of the expected result, although it doesn't alter the number.
std::string Number(TMagnitude magnitude, int scale = 0, bool isNegative = false, int precision = 38) {
  TNumeric value{static_cast<uint8_t>(precision), static_cast<int8_t>(scale), !isNegative};
  value.SetMagnitude(magnitude);
  return Of(value);
}

// Taking the array by reference lets the compiler count the rows of a braced list.
template <size_t N>
void CheckAll(const TConversion (&cases)[N]) {
  for (const auto& c : cases) Check(c, InvariantFormatSettings, odbc::Converters());
}

// The first value too large for dtInt64. The shift is done in the wide type, and the tables go on
// to multiply it by 10, which 64 bits could not hold.
constexpr TMagnitude k2To63 = TMagnitude{1} << 63;

}  // namespace

TEST(ODBCConverters, KnowWhichTypesConvertToWhich) {
  const TConverterManager& all = odbc::Converters();
  int pairs = 0;
  for (int source = 0; source <= static_cast<int>(dtIntervalMinuteToSecond); ++source)
    for (int dest = 0; dest <= static_cast<int>(dtIntervalMinuteToSecond); ++dest)
      pairs += all.DetectOnDemandConverter(TDataType(source), TDataType(dest)) != nullptr;
  // The total catches a pair that is added or lost without being named in the list below. Whoever
  // adds or removes a converter has to adjust it.
  EXPECT_EQ(pairs, 752 + 830);

  // Knowing one direction says nothing about the other: dtUInt64 converts to dtBit but not back.
  // Nor is a type sure to convert to itself, as dtNumeric does and dtIntervalDay does not.
  const struct {
    TDataType source, dest;
    bool known;
  } cases[] = {{dtIntervalDayToHour, dtInt32, false},
               {dtIntervalDayToHour, dtAStr, true},
               {dtIntervalDay, dtIntervalDay, false},
               {dtIntervalDayToHour, dtIntervalHour, true},
               {dtNumeric, dtNumeric, true},
               {dtUInt64, dtBit, true},
               {dtBit, dtUInt64, false},
               {dtBlob, dtBit, true},
               {dtBit, dtBlob, false},
               {dtODBCTime, dtODBCDate, false},
               {dtCurrency, dtIntervalDay, false},
               {dtVariant, dtNumeric, false}};
  for (const auto& c : cases)
    EXPECT_EQ(all.DetectOnDemandConverter(c.source, c.dest) != nullptr, c.known)
        << int(c.source) << " " << int(c.dest);
}

TEST(ODBCConverters, LeaveTheDigitsOfDecimalsOpen) {
  // Open means that the converter has functions for length and scale and that both answer 0
  // whatever size is passed, here 12. The others have no such functions at all, which the optional
  // keeps apart from an answer of 0.
  const struct {
    TDataType source, dest;
    bool open;
  } cases[] = {{dtNumeric, dtBCD, true}, {dtFMTBCD, dtDecimal, true}, {dtIntervalDay, dtFMTBCD, true},
               {dtBit, dtBCD, true},     {dtBCD, dtBit, false},       {dtNumeric, dtAStr, false}};
  for (const auto& c : cases) {
    const TOnDemandConverter& converter = *odbc::Converters().DetectOnDemandConverter(c.source, c.dest);
    for (const TCalcSizeFunc calculate : {converter.CalcLength, converter.CalcScale})
      EXPECT_EQ(calculate ? std::optional(calculate(12)) : std::nullopt, c.open ? std::optional(0) : std::nullopt)
          << int(c.source) << " " << int(c.dest);
  }
}

// A row holds the source type and value, the wanted type, the expected status and the expected
// result, then the precision or length and the scale of the destination where they matter. A
// failing row has a result too, and it isn't uniform: 300 as dtInt8 ends at the bound 127, while 2
// to the 63rd as dtInt64 gives 0. Too few bytes are copied as far as they go and the rest is zero.
TEST(ODBCConverters, Numerics) {
  // Losing digits after the point is milder than losing whole ones: with room for 3 characters,
  // 1.50 becomes "1.5" and is truncated, but 12345.67 becomes "123" and overflows. The sign counts
  // before the fraction is dropped, so -0.4 is out of range for dtUInt64 instead of becoming 0.
  // The number 65536 has to be true even though its low 16 bits are zero. An integer of 5 digits
  // passes with precision 3, where the same digits as text are refused. As dtSingle, 0.1 is
  // slightly more than 0.1 and reports a lost fraction.
  CheckAll({
      // To numbers.
      {dtNumeric, Number(k2To63 - 1), dtInt64, csSuccess, "9223372036854775807"},
      {dtNumeric, Number(k2To63), dtInt64, csValueOutOfRange, "0"},
      {dtNumeric, Number(k2To63), dtUInt64, csSuccess, "9223372036854775808"},
      {dtNumeric, Number(k2To63 * 10, 1), dtUInt64, csSuccess, "9223372036854775808"},
      {dtNumeric, Number(125, 1), dtInt8, csFractionTruncated, "12"},
      {dtNumeric, Number(300), dtInt8, csValueOutOfRange, "127"},
      {dtNumeric, Number(1, 0, true), dtUInt32, csValueOutOfRange, "0"},
      {dtNumeric, Number(4, 1, true), dtUInt64, csValueOutOfRange, "0"},
      {dtNumeric, Number(65536), dtBool, csSuccess, "-1"},
      {dtNumeric, Number(4, 1), dtBool, csFractionTruncated, "0"},
      {dtNumeric, Number(5, 1, true), dtFloat, csSuccess, "-0.5"},
      {dtNumeric, Number(3500000, -32), dtSingle, csValueOutOfRange, "3.3999999521443642e+38"},
      {dtDecimal, Number(12345, 3), dtFMTBCD, csInvalidValueScale, "12.34", 10, 2},

      // From numbers.
      {dtBool, "-1", dtNumeric, csSuccess, Number(100, 2), 38, 2},
      {dtInt32, "12345", dtNumeric, csSuccess, Number(12345), 0},
      {dtInt32, "12345", dtNumeric, csSuccess, Number(12345), 3},
      {dtInt64, "-9223372036854775808", dtNumeric, csSuccess, Number(k2To63, 0, true), 38},
      {dtUInt64, "18446744073709551615", dtNumeric, csSuccess, Number(k2To63 * 2 - 1), 38},
      {dtFloat, "0.1", dtNumeric, csSuccess, Number(10, 2), 38, 2},
      {dtSingle, "0.1", dtNumeric, csFractionTruncated, Number(10, 2), 38, 2},
      {dtFloat, "1e20", dtNumeric, csInvalidNumericValue, Of(TNumeric()), 38},
      {dtBCD, "-0.5", dtNumeric, csSuccess, Number(50, 2, true, 10), 10, 2},
      {dtFMTBCD, "123.456", dtNumeric, csFractionTruncated, Number(12345, 2, false, 5), 5, 2},
      {dtNumeric, Number(15, 1), dtDecimal, csFractionTruncated, Number(1), 38},

      // Texts.
      {dtAStr, "1.234", dtNumeric, csFractionTruncated, Number(123, 2), 38, 2},
      {dtAStr, "12345", dtNumeric, csValueOutOfRange, Of(TNumeric()), 3},
      {dtWStr, "  -007.50 ", dtNumeric, csSuccess, Number(7500, 3, true, 10), 10, 3},
      {dtAStr, "", dtNumeric, csSuccess, Number(0, 2, false, 10), 10, 2},
      {dtAStr, "1.2.3", dtNumeric, csInvalidNumericValue, Of(TNumeric()), 10, 2},
      {dtNumeric, Number(150, 2), dtAStr, csSuccess, "1.50"},
      {dtNumeric, Number(150, 2), dtAStr, csStringTruncated, "1.5", 3},
      {dtNumeric, Number(1234567, 2), dtAStr, csValueOverflow, "123", 3},
      {dtNumeric, Number(0, 2, true), dtExtWStr, csSuccess, "0.00"},

      // Bytes.
      {dtNumeric, Number(7), dtBytes, csSuccess, Number(7)},
      {dtExtVarBytes, Number(7), dtNumeric, csSuccess, Number(7)},
      {dtBytes, Number(7).substr(0, 18), dtNumeric, csInvalidBinaryValue, Number(7)},
  });
}

// Texts are read as numbers, so "-3" and "$10" give one, but "TRUE" and the empty text are
// refused. Values whose low bytes are zero, such as 4294967296 or 256, must still give one. The
// fraction depends on the source: a dtFloat of 0.25 gives one, a dtBCD of 0.5 is cut to zero.
// Bytes have to be exactly one, while an empty dtBlob passes as zero. Going the other way the byte
// isn't normalised: 2 stays 2 as dtInt32.
TEST(ODBCConverters, Bits) {
  // Built with a count, because a plain "\0" literal would become an empty string.
  const std::string zero(1, '\0'), one = "\1";
  CheckAll({
      {dtAStr, " 1 ", dtBit, csSuccess, one},
      {dtWStr, "-3", dtBit, csSuccess, one},
      {dtAStr, "$10", dtBit, csSuccess, one},
      {dtAStr, "0", dtBit, csSuccess, zero},
      {dtAStr, "TRUE", dtBit, csInvalidBooleanValue, zero},
      {dtAStr, "", dtBit, csInvalidBooleanValue, zero},
      {dtInt64, "4294967296", dtBit, csSuccess, one},
      {dtFloat, "0.25", dtBit, csSuccess, one},
      {dtBCD, "0.5", dtBit, csFractionTruncated, zero},
      {dtVariant, "256", dtBit, csSuccess, one},
      {dtVariant, "abc", dtBit, csInvalidBooleanValue, zero},
      {dtBytes, "\2", dtBit, csSuccess, one},
      {dtBytes, zero + one, dtBit, csInvalidBinaryValue, zero},
      {dtVarBytes, "", dtBit, csInvalidBinaryValue, zero},
      {dtBlob, "", dtBit, csSuccess, zero},
      {dtBlob, one + "xy", dtBit, csInvalidBlobValue, one},

      {dtBit, "\2", dtInt32, csSuccess, "2"},
      {dtBit, "\2", dtBool, csSuccess, "-1"},
      {dtBit, one, dtAStr, csSuccess, "1", 1},
      {dtBit, one, dtAStr, csValueOverflow, "", 0},
      {dtBit, one, dtNumeric, csSuccess, Number(10, 1), 38, 1},
      {dtBit, one, dtIntervalDay, csSuccess, Of(TInterval{.Type = SQL_IS_DAY, .Fields = {1}})},
  });
}

// Sources are mostly built with type 0, as the converter goes by the data type of the source.
// Results carry the real type, which the converter has to write even when it refuses.
TEST(ODBCConverters, Intervals) {
  // Fields not listed stay zero. Years and months take the first two places. Days, hours, minutes,
  // seconds and the fraction take the places 0 to 4, so 10:30 as minutes and seconds is {0, 0, 10,
  // 30}.
  const auto interval = [](int type, std::initializer_list<uint32_t> fields, bool isNegative = false) {
    TInterval value{type, isNegative};
    std::copy(fields.begin(), fields.end(), value.Fields);
    return Of(value);
  };
  const std::string days5 = interval(SQL_IS_DAY, {5});
  // The fraction holds the digits after the point: 45.5 gives 5, and 12 with 5 gives 12.5. Leading
  // fields are not carried over into smaller ones: 2 days 5 hours as hours gives 5 and is out of
  // range, not 53. To dtTime the days vanish without an error, so 3 days 4 hours are 4 * 3600000 =
  // 14400000. Types without a common field can't be mapped. As text, 18 characters just reach the
  // end of the seconds and lose a mere fraction, while 17 cut the seconds off and overflow.
  CheckAll({
      // Literals.
      {dtAStr, "{INTERVAL '5' DAY}", dtIntervalDay, csSuccess, days5},
      {dtWStr, "interval '5' day(3)", dtIntervalDay, csSuccess, days5},
      {dtAStr, "'5'", dtIntervalDay, csSuccess, days5},
      {dtAStr, "5", dtIntervalDay, csSuccess, days5},
      {dtAStr, "{INTERVAL -'1 2:30:45.5' DAY TO SECOND}", dtIntervalDayToSecond, csSuccess,
       interval(SQL_IS_DAY_TO_SECOND, {1, 2, 30, 45, 5}, true)},
      {dtAStr, "'10:30' MINUTE TO SECOND", dtIntervalMinuteToSecond, csSuccess,
       interval(SQL_IS_MINUTE_TO_SECOND, {0, 0, 10, 30})},
      {dtAStr, "10:30", dtIntervalHourToMinute, csSuccess, interval(SQL_IS_HOUR_TO_MINUTE, {0, 10, 30})},
      {dtAStr, "'5.25' SECOND(2, 3)", dtIntervalSecond, csSuccess, interval(SQL_IS_SECOND, {0, 0, 0, 5, 25})},
      {dtAStr, "'1-2' YEAR TO MONTH EXTRA", dtIntervalYearToMonth, csSuccess, interval(SQL_IS_YEAR_TO_MONTH, {1, 2})},

      // From and to numbers.
      {dtInt64, "5000000000", dtIntervalDay, csValueOutOfRange, interval(SQL_IS_DAY, {4294967295})},
      {dtInt32, "-7", dtIntervalMonth, csSuccess, interval(SQL_IS_MONTH, {0, 7}, true)},
      {dtFloat, "2.5", dtIntervalDay, csFractionTruncated, interval(SQL_IS_DAY, {2})},
      {dtBCD, "5.0001", dtIntervalDay, csFractionTruncated, days5},
      {dtIntervalDay, interval(0, {300}, true), dtInt8, csValueOutOfRange, "-128"},
      {dtIntervalSecond, interval(0, {0, 0, 0, 12, 5}), dtInt32, csFractionTruncated, "12"},
      {dtIntervalSecond, interval(0, {0, 0, 0, 12, 5}), dtFloat, csSuccess, "12.5"},

      // From and to times of day.
      {dtTime, "10:30:00", dtIntervalHour, csValueOutOfRange, interval(SQL_IS_HOUR, {0, 10})},
      {dtTime, "10:30:00", dtIntervalHourToMinute, csSuccess, interval(SQL_IS_HOUR_TO_MINUTE, {0, 10, 30})},
      {dtTime, "10:30:00", dtIntervalDay, csInvalidDataMapping, interval(SQL_IS_DAY, {})},
      {dtIntervalDayToHour, interval(0, {3, 4}), dtTime, csSuccess, "14400000"},
      {dtIntervalHourToMinute, interval(0, {0, 25, 0}), dtTime, csInvalidDateTimeValue, "0"},

      // From one type to the other.
      {dtIntervalDayToHour, interval(0, {2, 5}), dtIntervalHour, csValueOutOfRange, interval(SQL_IS_HOUR, {0, 5})},
      {dtIntervalDayToSecond, interval(0, {1, 2, 3, 0, 7}), dtIntervalDayToMinute, csSuccess,
       interval(SQL_IS_DAY_TO_MINUTE, {1, 2, 3})},
      {dtIntervalYear, interval(0, {1}), dtIntervalDay, csInvalidDataMapping, interval(SQL_IS_DAY, {})},
      {dtIntervalDay, interval(0, {1}), dtIntervalHour, csInvalidDataMapping, interval(SQL_IS_HOUR, {})},

      {dtIntervalDayToSecond, interval(0, {1, 2, 3, 4}), dtAStr, csSuccess, "{INTERVAL '1 2:3:4' DAY TO SECOND}"},
      {dtIntervalDayToSecond, interval(0, {1, 2, 3, 4}), dtAStr, csValueOverflow, "{INTERVAL ", 10},
      {dtIntervalDayToSecond, interval(0, {1, 2, 3, 4, 5}), dtAStr, csFractionTruncated, "{INTERVAL '1 2:3:4", 18},
      {dtIntervalDayToSecond, interval(0, {1, 2, 3, 4, 5}), dtAStr, csValueOverflow, "{INTERVAL '1 2:3:", 17},
      {dtBool, "-1", dtIntervalDay, csSuccess, interval(SQL_IS_DAY, {1})},
      {dtIntervalYearToMonth, interval(0, {1, 2}, true), dtWStr, csSuccess, "{INTERVAL -'1-2' YEAR TO MONTH}"},
      {dtBytes, days5.substr(1), dtIntervalDay, csInvalidBinaryValue, days5.substr(1) + '\0'},
  });
  // Near misses of the literals above. A bare 5 is accepted, but with a unit the number needs
  // quotes, and the minus belongs before the quote, not inside. A text that is too large is
  // invalid and leaves zero, unlike the number 5000000000 above, which ends at the largest field
  // value.
  for (const char* text : {"", "'", "'55", "5 DAY", "'5' DAY(X)", "'-5' DAY", "'5' HOUR", "'5' DAY TO", "{'5' DAY",
                           "5.5", "'5:5'", "99999999999"})
    CheckAll({{dtAStr, text, dtIntervalDay, csInvalidIntervalValue, interval(SQL_IS_DAY, {})}});
}

TEST(ODBCConverters, DatesTimesAndGuids) {
  const std::string date = Of(TODBCDate{2024, 3, 7}), time = Of(TODBCTime{10, 20, 30});
  // Failed conversions to a date give day zero of TDateTime, 1899-12-30. Midnight is all zero
  // bytes and has the size of a date, so the rows below also use it as the date 0000-00-00.
  const std::string noDate = Of(TODBCDate{1899, 12, 30}), midnight = Of(TODBCTime{});
  const std::string guidText = "{00112233-4455-6677-8899-AABBCCDDEEFF}", zeros = Of(TGuid{});
  // The first three groups of a GUID are stored with their lowest byte first, so 00112233 becomes
  // 33 22 11 00. The remaining bytes keep the order of the text.
  const std::string guid = "\x33\x22\x11"s + '\0' + "\x55\x44\x77\x66\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF";
  // How a lost time of day is reported depends on the source: texts and dtDateTime give
  // csDataTruncated, dtSQLTimeStamp gives csValueOutOfRange, and a mere fraction of a second
  // passes. A month 13 is refused by dtDateTime but copied unchecked into dtSQLTimeStamp. Times
  // may exceed a day when read from text, up to 838:59:59, but a dtODBCTime of 24:00:00 can't be
  // written as text. As dtTime, 10:20:30 is 37230 seconds, thus 37230000. One byte too many for a
  // GUID is an error, though the first 16 are copied.
  CheckAll({
      {dtODBCDate, date, dtAStr, csSuccess, "2024-03-07"},
      {dtODBCDate, date, dtWStr, csStringTruncated, "2024", 4},
      {dtODBCDate, midnight, dtAStr, csSuccess, "0000-00-00"},
      {dtODBCDate, Of(TODBCDate{2023, 2, 29}), dtAStr, csInvalidDateTimeValue, "1899-12-30"},
      {dtODBCDate, date, dtDate, csSuccess, "2024-03-07"},
      {dtODBCDate, midnight, dtDate, csSuccess, "1899-12-30"},
      {dtODBCDate, Of(TODBCDate{2023, 13, 1}), dtDateTime, csInvalidDateTimeValue, "1899-12-30 00:00:00"},
      {dtODBCDate, Of(TODBCDate{2023, 13, 1}), dtSQLTimeStamp, csSuccess, "2023-13-01 00:00:00"},

      {dtAStr, "2024-03-07", dtODBCDate, csSuccess, date},
      {dtExtWStr, "2024-03-07 10:00:00", dtODBCDate, csDataTruncated, date},
      {dtAStr, "2024-03-07 10:00:00 +02:00", dtODBCDate, csInvalidDateTimeValue, noDate},
      {dtAStr, "0000-00-00", dtODBCDate, csSuccess, midnight},
      {dtAStr, "abc", dtODBCDate, csInvalidDateTimeValue, noDate},
      {dtDate, "2024-03-07", dtODBCDate, csSuccess, date},
      {dtDateTime, "2024-03-07 12:00:00", dtODBCDate, csDataTruncated, date},
      {dtSQLTimeStamp, "2024-03-07 10:00:00", dtODBCDate, csValueOutOfRange, date},
      {dtSQLTimeStamp, "2024-03-07 00:00:00.5", dtODBCDate, csSuccess, date},
      {dtBytes, date.substr(0, 5), dtODBCDate, csInvalidBinaryValue, date},

      {dtODBCTime, time, dtAStr, csSuccess, "10:20:30"},
      {dtODBCTime, Of(TODBCTime{24, 0, 0}), dtAStr, csInvalidDateTimeValue, "00:00:00"},
      {dtODBCTime, time, dtTime, csSuccess, "37230000"},
      {dtODBCTime, time, dtDateTime, csSuccess, "1899-12-30 10:20:30"},
      {dtODBCTime, time, dtVarBytes, csSuccess, time},
      {dtAStr, "10:20:30.5", dtODBCTime, csSuccess, time},
      {dtAStr, "2024-03-07 10:20:30", dtODBCTime, csDataTruncated, time},
      {dtAStr, "838:59:59", dtODBCTime, csSuccess, Of(TODBCTime{838, 59, 59})},
      {dtAStr, "838:60:00", dtODBCTime, csInvalidDateTimeValue, midnight},
      {dtAStr, "abc", dtODBCTime, csInvalidDateTimeValue, midnight},
      {dtTime, "10:20:30", dtODBCTime, csSuccess, time},
      {dtSQLTimeStamp, "1899-12-30 10:20:30", dtODBCTime, csSuccess, time},
      {dtSQLTimeStamp, "2024-03-07 10:20:30", dtODBCTime, csDataTruncated, time},

      {dtAStr, guidText, dtODBCGuid, csSuccess, guid},
      {dtWStr, " 00112233-4455-6677-8899-aabbccddeeff ", dtODBCGuid, csSuccess, guid},
      {dtAStr, "{}", dtODBCGuid, csInvalidGUIDValue, zeros},
      {dtGuid, guidText, dtODBCGuid, csSuccess, guid},
      {dtBytes, guid + 'x', dtODBCGuid, csInvalidBinaryValue, guid},
      {dtODBCGuid, guid, dtAStr, csStringTruncated, "{001122", 7},
      {dtODBCGuid, guid, dtGuid, csSuccess, guidText, 0},
      {dtODBCGuid, guid, dtExtBytes, csSuccess, guid},
  });
}
