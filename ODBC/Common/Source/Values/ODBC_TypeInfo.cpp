/*
 * Describes the column types of the server and computes how large their values are. Constant
 * tables hold the facts: one row per type name for the catalog, and two size tables, for types
 * whose values vary in length and for the rest. FindTypeInfo picks a single catalog row for a
 * column, while TypeInfoRows turns the matching rows into results through RowOf. The size
 * functions try the table of texts first and the table of other values second. The tables use ODBC
 * 3.x codes, so a type code is converted to that form before it is looked up.
 */
#include "Values/ODBC_TypeInfo.h"

#include <algorithm>

#include "Values/ODBC_TypeMap.h"

namespace odbc {
namespace {

using namespace rynx;

// The largest SQLINTEGER. It is the column size of types without a smaller limit, and the cap on
// computed display and octet sizes.
constexpr SQLINTEGER kLongest = 2147483647;

// The first row stands for columns that no other row describes.
constexpr TODBCTypeInfo kTypeInfos[] = {
    {"UNKNOWN", SQL_UNKNOWN_TYPE, kLongest},
    {"bit", SQL_BIT, 1},
    {"tinyint", SQL_TINYINT, 3},
    {"tinyint unsigned", SQL_TINYINT, 3, stTinyintUnsigned},
    {"tinyint auto_increment", SQL_TINYINT, 3},
    {"tinyint unsigned auto_increment", SQL_TINYINT, 3, stTinyintUnsigned},
    {"smallint", SQL_SMALLINT, 5},
    {"smallint unsigned", SQL_SMALLINT, 5, stSmallintUnsigned},
    {"smallint auto_increment", SQL_SMALLINT, 5},
    {"smallint unsigned auto_increment", SQL_SMALLINT, 5, stSmallintUnsigned},
    {"mediumint", SQL_INTEGER, 7, stMediumint},
    {"mediumint unsigned", SQL_INTEGER, 8, stMediumintUnsigned},
    {"mediumint auto_increment", SQL_INTEGER, 7, stMediumint},
    {"mediumint unsigned auto_increment", SQL_INTEGER, 8, stMediumintUnsigned},
    {"int", SQL_INTEGER, 10, stInteger},
    {"int unsigned", SQL_INTEGER, 10, stIntegerUnsigned},
    {"integer", SQL_INTEGER, 10, stInteger},
    {"integer unsigned", SQL_INTEGER, 10, stIntegerUnsigned},
    {"integer auto_increment", SQL_INTEGER, 10, stInteger},
    {"integer unsigned auto_increment", SQL_INTEGER, 10, stIntegerUnsigned},
    {"int auto_increment", SQL_INTEGER, 10, stInteger},
    {"int unsigned auto_increment", SQL_INTEGER, 10, stIntegerUnsigned},
    {"bigint", SQL_BIGINT, 19},
    {"bigint unsigned", SQL_BIGINT, 20, stBigintUnsigned},
    {"bigint auto_increment", SQL_BIGINT, 19},
    {"bigint unsigned auto_increment", SQL_BIGINT, 20, stBigintUnsigned},
    {"blob", SQL_LONGVARBINARY, 65535, stNormal, lfQuoted},
    {"mediumblob", SQL_LONGVARBINARY, 16777215, stMedium, lfQuoted},
    {"longblob", SQL_LONGVARBINARY, kLongest, stNone, lfQuoted},
    {"tinyblob", SQL_LONGVARBINARY, 255, stTiny, lfQuoted},
    {"long varbinary", SQL_LONGVARBINARY, 16777215, stMedium, lfHex},
    {"varbinary", SQL_VARBINARY, 65535, stNone, lfHex, "length"},
    {"binary", SQL_BINARY, 255, stNone, lfHex, "length"},
    {"text", SQL_LONGVARCHAR, 65535, stNormal, lfQuoted},
    {"mediumtext", SQL_LONGVARCHAR, 16777215, stMedium, lfQuoted},
    {"longtext", SQL_LONGVARCHAR, kLongest, stNone, lfQuoted},
    {"tinytext", SQL_LONGVARCHAR, 255, stTiny, lfQuoted},
    {"long varchar", SQL_LONGVARCHAR, 16777215, stMedium, lfQuoted},
    {"char", SQL_CHAR, 255, stNone, lfQuoted, "length"},
    {"numeric", SQL_NUMERIC, 19, stNone, lfPlain, "precision,scale"},
    {"decimal", SQL_DECIMAL, 19, stNone, lfPlain, "precision,scale"},
    {"year", SQL_SMALLINT, 4, stYear4},
    {"double", SQL_FLOAT, 15},
    {"double auto_increment", SQL_FLOAT, 15},
    {"float", SQL_REAL, 7},
    {"float auto_increment", SQL_REAL, 7},
    {"double", SQL_DOUBLE, 15},
    {"double auto_increment", SQL_DOUBLE, 15},
    {"date", SQL_TYPE_DATE, 10, stNone, lfQuoted},
    {"time", SQL_TYPE_TIME, 8, stNone, lfQuoted},
    {"datetime", SQL_TYPE_TIMESTAMP, 26, stDatetime, lfQuoted},
    {"timestamp", SQL_TYPE_TIMESTAMP, 26, stTimestamp, lfQuoted},
    {"varchar", SQL_VARCHAR, 65535, stNone, lfQuoted, "length"},
    {"enum", SQL_VARCHAR, 65535, stEnum, lfQuoted},
    {"set", SQL_VARCHAR, 65535, stSet, lfQuoted},
};

// Types outside the cases get 0, which RowOf shows for integers and bits; for dates and texts it
// leaves the cell empty instead.
SQLSMALLINT MaximumScale(SQLSMALLINT conciseType) {
  switch (conciseType) {
    case SQL_NUMERIC:
    case SQL_DECIMAL:
      return 19;
    case SQL_FLOAT:
    case SQL_DOUBLE:
      return 4;
    case SQL_REAL:
      return 2;
    default:
      return 0;
  }
}

// An empty optional marks a cell without a value, which differs from an empty text. The text is
// copied, so the view need not outlive the call.
std::optional<std::string> TextIf(bool applies, std::string_view text) {
  if (!applies) return std::nullopt;
  return std::string(text);
}

// The temporary string lives until TextIf has copied it.
std::optional<std::string> NumberIf(bool applies, int number) {
  return TextIf(applies, std::to_string(number));
}

// Builds one catalog row. The version changes only the type code in the second cell: a date is 9
// for ODBC 2.x and 91 for 3.x.
TCatalogRow RowOf(const TODBCTypeInfo& info, int odbcVersion) {
  // The verbose pair fills two later cells: SQL_TYPE_DATE gives SQL_DATETIME with subcode 1, while
  // SQL_INTEGER gives itself with 0, which leaves the subcode cell empty.
  const auto [type, subCode] = ConvertConciseTypeToSqlType(info.ConciseType);
  const int radix = GetNumPrecRadix(info.ConciseType);
  // A year is stored as SQL_SMALLINT and keeps its radix of 10, but sign, auto-increment and scale
  // are left empty for it.
  const bool isNumber = radix != 0 && info.SubType != stYear4;
  const bool isLiteral = info.LiteralForm != lfPlain;
  // Auto-increment and unsigned are read from the type name, so a new row must spell these words
  // as the others do.
  const bool isAutoIncrement = info.TypeName.ends_with("auto_increment");
  const bool isNullable = !isAutoIncrement && info.SubType != stTimestamp;

  // The cells follow the 19 result columns of SQLGetTypeInfo. A cell that does not apply is left
  // empty, never dropped, or the later ones would move.
  return {std::string(info.TypeName),
          std::to_string(GetConciseTypeByVer(info.ConciseType, odbcVersion)),
          std::to_string(info.ColumnSize),
          TextIf(isLiteral, info.LiteralPrefix()),
          TextIf(isLiteral, info.LiteralSuffix()),
          TextIf(!info.CreateParams.empty(), info.CreateParams),
          std::to_string(isNullable ? SQL_NULLABLE : SQL_NO_NULLS),
          std::to_string(SQL_FALSE),
          std::to_string(info.Searchable()),
          NumberIf(isNumber, info.TypeName.find("unsigned") != std::string_view::npos),
          std::to_string(SQL_FALSE),
          NumberIf(isNumber, isAutoIncrement),
          std::string(info.LocalTypeName()),
          NumberIf(isNumber, 0),
          NumberIf(isNumber, MaximumScale(info.ConciseType)),
          std::to_string(type),
          NumberIf(subCode != 0, subCode),
          NumberIf(radix != 0, radix),
          std::nullopt};
}

// Types whose values differ in length: the length that counts where none is declared, and what a unit of it takes.
// Many applications size their buffers by the display size, as if it counted bytes: a character may take four.
constexpr struct TTextSize {
  SQLSMALLINT Type;
  // Taken in place of a length that is 0 or negative.
  SQLLEN Longest;
  SQLLEN OctetsPerUnit;
  // Two for binary types, since each byte is shown as two hexadecimal digits.
  SQLLEN DisplayPerUnit;
  SQLLEN Extra = 0;  // for a sign and a point
} kTextSizes[] = {
    {SQL_UNKNOWN_TYPE, kLongest, 0, 1},     {SQL_CHAR, 2000, 4, 4},     {SQL_VARCHAR, 2000, 4, 4},
    {SQL_LONGVARCHAR, kLongest, 4, 1},      {SQL_WCHAR, 2000, 4, 4},    {SQL_WVARCHAR, 2000, 4, 4},
    {SQL_WLONGVARCHAR, kLongest / 2, 2, 1}, {SQL_BINARY, 2000, 1, 2},   {SQL_VARBINARY, 2000, 1, 2},
    {SQL_LONGVARBINARY, kLongest, 1, 2},    {SQL_NUMERIC, 19, 1, 1, 2}, {SQL_DECIMAL, 19, 1, 1, 2},
};

// The other types. A column size of 0 is the declared length; types with seconds grow by the digits of the fraction.
constexpr struct TValueSize {
  SQLSMALLINT Type;
  // Where this is 0, as for SQL_INTEGER, GetColumnSize answers the length it was given.
  SQLSMALLINT Column;
  SQLSMALLINT Display;
  SQLSMALLINT Octets;
} kValueSizes[] = {
    {SQL_BIT, 1, 1, 1},
    {SQL_TINYINT, 3, 4, 1},
    {SQL_SMALLINT, 0, 6, 2},
    {SQL_INTEGER, 0, 11, 4},
    {SQL_BIGINT, 0, 20, 20},
    {SQL_REAL, 7, 24, 4},  // its texts have the digits of a double
    {SQL_FLOAT, 15, 24, 8},
    {SQL_DOUBLE, 15, 24, 8},
    {SQL_GUID, 36, 36, 16},
    {SQL_TYPE_DATE, 10, 10, 6},
    {SQL_TYPE_TIME, 8, 10, 6},  // as text up to -838:59:59
    {SQL_TYPE_TIMESTAMP, 19, 19, 16},
    {SQL_INTERVAL_YEAR, 6, 6, 28},
    {SQL_INTERVAL_MONTH, 6, 6, 28},
    {SQL_INTERVAL_DAY, 6, 6, 28},
    {SQL_INTERVAL_HOUR, 6, 6, 28},
    {SQL_INTERVAL_MINUTE, 6, 6, 28},
    {SQL_INTERVAL_SECOND, 6, 6, 28},
    {SQL_INTERVAL_YEAR_TO_MONTH, 9, 9, 28},
    {SQL_INTERVAL_DAY_TO_HOUR, 9, 9, 28},
    {SQL_INTERVAL_DAY_TO_MINUTE, 12, 12, 28},
    {SQL_INTERVAL_DAY_TO_SECOND, 15, 15, 28},
    {SQL_INTERVAL_HOUR_TO_MINUTE, 9, 9, 28},
    {SQL_INTERVAL_HOUR_TO_SECOND, 12, 12, 28},
    {SQL_INTERVAL_MINUTE_TO_SECOND, 9, 9, 28},
};

// Finds the row of a type in either size table, or null, on which callers go on to the next table
// or to their default. SQL_DATE finds the row of SQL_TYPE_DATE.
template <class TSize, size_t N>
const TSize* FindSize(const TSize (&sizes)[N], SQLSMALLINT conciseType) {
  const auto found = std::ranges::find(sizes, GetConciseTypeByVer(conciseType, SQL_OV_ODBC3), &TSize::Type);
  return found == std::end(sizes) ? nullptr : found;
}

// The point and its digits: a scale of 6 adds 7. A scale of 0 adds nothing, not even the point.
SQLLEN FractionSize(SQLSMALLINT conciseType, SQLLEN scale) {
  return scale > 0 && HasSeconds(conciseType) ? 1 + scale : 0;
}

SQLLEN LengthOr(SQLLEN length, SQLLEN longest) {
  return length > 0 ? length : longest;
}

}  // namespace

// Walks the table once and remembers the first row of the same SQL type and the first of the same
// subtype in case no row fits fully. The reference points into a constant table and stays valid.
const TODBCTypeInfo& FindTypeInfo(SQLSMALLINT conciseType, TSubDataType subType, SQLLEN size) {
  const SQLSMALLINT type = GetConciseTypeByVer(conciseType, SQL_OV_ODBC3);
  // The table has a row for four-digit years only.
  if (subType == stYear2) subType = stYear4;
  const TODBCTypeInfo* sameType = nullptr;
  const TODBCTypeInfo* sameSubType = nullptr;
  for (const TODBCTypeInfo& info : kTypeInfos) {
    // Without a subtype the size must match too. SQL_VARCHAR of size 50 therefore matches no row
    // fully and ends at the first SQL_VARCHAR row, "varchar".
    const bool isSame = info.SubType == subType && (subType != stNone || info.ColumnSize == size);
    if (info.ConciseType == type && isSame) return info;
    if (info.ConciseType == type && !sameType) sameType = &info;
    if (info.SubType == subType && subType != stNone && !sameSubType) sameSubType = &info;
  }
  // The subtype outranks the SQL type: SQL_CHAR with stEnum answers "enum", not "char".
  return sameSubType ? *sameSubType : sameType ? *sameType : kTypeInfos[0];
}

TCatalogRows TypeInfoRows(SQLSMALLINT dataType, int odbcVersion) {
  // Programs ask for the types of either version.
  const SQLSMALLINT type = GetConciseTypeByVer(dataType, SQL_OV_ODBC3);
  TCatalogRows rows;
  // The first row is only a fallback for FindTypeInfo and is not offered as a type. A code that no
  // row has gives an empty result.
  for (const TODBCTypeInfo& info : std::span(kTypeInfos).subspan(1))
    if (dataType == SQL_ALL_TYPES || type == info.ConciseType) rows.push_back(RowOf(info, odbcVersion));
  return rows;
}

// A timestamp of scale 6 has 19 + 1 + 6 = 26 characters. A type in neither table keeps the length
// it came with.
SQLLEN GetColumnSize(SQLSMALLINT conciseType, SQLLEN length, SQLLEN scale) {
  if (const TTextSize* text = FindSize(kTextSizes, conciseType)) return LengthOr(length, text->Longest);
  const TValueSize* value = FindSize(kValueSizes, conciseType);
  return value && value->Column ? value->Column + FractionSize(conciseType, scale) : length;
}

// With length 0 a text type answers its Longest, so SQL_VARCHAR gives 2000.
SQLLEN GetMaxColumnSize(SQLSMALLINT conciseType) {
  return GetColumnSize(conciseType, 0, 0);
}

// SQL_VARCHAR of length 50 gives 50 * 4 = 200, and SQL_DECIMAL of 10 digits gives 10 + 2 = 12 with
// sign and point.
SQLLEN GetDisplaySize(SQLSMALLINT conciseType, SQLLEN length, SQLLEN scale, bool isUnsigned) {
  if (const TTextSize* text = FindSize(kTextSizes, conciseType))
    return std::min<SQLLEN>(kLongest, LengthOr(length, text->Longest) * text->DisplayPerUnit + text->Extra);
  const TValueSize* value = FindSize(kValueSizes, conciseType);
  if (!value) return length;
  // Unsigned integers need no place for a minus: SQL_INTEGER goes from 11 to 10, enough for
  // 4294967295. SQL_BIGINT stays at 20, because its largest unsigned value has 20 digits, as many
  // characters as its smallest signed value with the minus.
  const bool hasNoSign = isUnsigned && IsIntegerType(conciseType) && conciseType != SQL_BIGINT;
  return value->Display + FractionSize(conciseType, scale) - (hasNoSign ? 1 : 0);
}

// SQL_UNKNOWN_TYPE has a row with 0 octets per unit, so its product is 0 whatever the length.
SQLLEN GetOctetLength(SQLSMALLINT conciseType, SQLLEN length) {
  if (const TTextSize* text = FindSize(kTextSizes, conciseType))
    return std::min<SQLLEN>(kLongest, LengthOr(length, text->Longest) * text->OctetsPerUnit + text->Extra);
  // These sizes are fixed; neither the length nor a scale changes them.
  const TValueSize* value = FindSize(kValueSizes, conciseType);
  return value ? value->Octets : 0;
}

// The given scale is passed through unchecked for decimals and types with seconds. Integers answer
// 0, a real value, while floating types, bits, texts and plain dates answer nothing.
std::optional<SQLSMALLINT> GetDecimalDigits(SQLSMALLINT conciseType, SQLSMALLINT scale) {
  if (conciseType == SQL_NUMERIC || conciseType == SQL_DECIMAL || HasSeconds(conciseType)) return scale;
  if (IsIntegerType(conciseType)) return 0;
  return std::nullopt;
}

// SQL_BIT has to be tested first, since IsNumber does not count it. RowOf takes 0 as the sign that
// a type is no number.
SQLSMALLINT GetNumPrecRadix(SQLSMALLINT conciseType) {
  if (conciseType == SQL_BIT) return 2;
  return IsNumber(conciseType) ? 10 : 0;
}

}  // namespace odbc
