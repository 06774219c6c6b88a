/*
 * Works out what ODBC wants to know of a column from its declared type and the sizes the server
 * gives. ParseMySQLTypeName finds the type by its first word; ConvertColumnRow combines it with
 * the numbers in the row, asks ConciseTypeOf for the ODBC type and writes the results over the
 * values it has read. TypeColumnsSQL and TTypeColumn share one order of columns, and
 * ConvertColumnRows finds where it begins in a layout.
 */
#include "Catalog/ODBC_ColumnTypes.h"

#include <algorithm>

#include "Data/NumberText.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_TypeInfo.h"

namespace odbc {
namespace {

using namespace rynx;

constexpr int64_t kLongest = INT32_MAX;

// The first word that a text begins with decides.
constexpr struct TTypeWord {
  // The first row that matches wins, so a word that begins another must stand below it: datetime
  // before date, timestamp before time.
  std::string_view Word;
  TDBType DBType;
  // dbUnknown where the type has no unsigned twin.
  TDBType Unsigned = dbUnknown;
  int64_t Length = 0;
} kTypeWords[] = {
    {"bigint", dbBigint, dbBigintUnsigned},
    {"int", dbInteger, dbIntegerUnsigned},
    {"mediumint", dbMediumint, dbMediumintUnsigned},
    {"smallint", dbSmallint, dbSmallintUnsigned},
    {"tinyint", dbTinyint, dbTinyintUnsigned},
    {"bit", dbBit},
    {"decimal", dbDecimal},
    {"double", dbDouble},
    {"float", dbFloat},
    {"datetime", dbDatetime},
    {"date", dbDate},
    {"timestamp", dbTimestamp},
    {"time", dbTime},
    {"binary", dbBinary},
    {"char", dbChar},
    {"varbinary", dbVarbinary},
    {"varchar", dbVarchar},
    {"blob", dbBlob, {}, 65535},
    {"longblob", dbLongBlob, {}, -1},
    {"mediumblob", dbMediumBlob, {}, 16777215},
    {"tinyblob", dbTinyBlob, {}, 255},
    {"text", dbText, {}, 65535},
    {"longtext", dbLongText, {}, -1},
    {"mediumtext", dbMediumText, {}, 16777215},
    {"tinytext", dbTinyText, {}, 255},
    {"json", dbLongText, {}, -1},
    {"year", dbYear, {}, 4},
    {"enum", dbEnum},
    {"set", dbSet},
    // MariaDB's, as its results describe them.
    {"uuid", dbChar, {}, 36},
    {"inet4", dbChar, {}, 15},
    {"inet6", dbChar, {}, 39},
};

// Whatever the server says.
constexpr std::pair<TDBType, int64_t> kColumnSizes[] = {
    {dbMediumint, 7}, {dbMediumintUnsigned, 8}, {dbBigint, 19}, {dbFloat, 7}, {dbDouble, 15}};

void ParseTypeLengthAndScale(std::string_view text, TMySQLTypeName& type) {
  const size_t open = text.find('('), close = text.find(')', open);
  // Without "(", the search for ")" starts at npos and finds nothing either, so one test covers
  // both.
  if (close == text.npos) return;
  const std::string_view inner = text.substr(open + 1, close - open - 1);
  const size_t comma = inner.find(',');
  // decimal(10,2) gives the Length 10 and the Scale 2. A part that is no number leaves what the
  // table has set.
  type.Length = TextToInt64(inner.substr(0, comma)).value_or(type.Length);
  if (comma != inner.npos) type.Scale = TextToInt64(inner.substr(comma + 1)).value_or(type.Scale);
}

bool IsUnsigned(TDBType type) {
  // dbUnknown would be found too, in the rows without a twin. ParseMySQLTypeName never gives it:
  // its default is dbBlob.
  return std::ranges::find(kTypeWords, type, &TTypeWord::Unsigned) != std::end(kTypeWords);
}

// What the server has said of a column.
struct TDeclaration : TMySQLTypeName {
  // The length in characters or the precision in digits, from the query and not from the text of
  // the type.
  int64_t Size;
  int64_t Digits;
};

// The type that a result would give the column.
SQLSMALLINT ConciseTypeOf(const TDeclaration& type, const TODBCConnection& connection) {
  // The text of an enum or a set lists its members and tells no length; the server's size does. A
  // Length of -1 becomes 4294967295 by the cast, the longest there is.
  const bool isChoice = type.DBType == dbEnum || type.DBType == dbSet;
  const auto length = static_cast<uint32_t>(isChoice ? type.Size : type.Length);
  if (connection.IsClient(caMicrosoftSMS)) {
    constexpr int kMostStudioDigits = 38;
    if (type.DBType == dbVarchar && length > kLongestStudioVarchar) return SQL_LONGVARCHAR;
    if (type.DBType == dbDecimal && type.Size > kMostStudioDigits) return SQL_WVARCHAR;
  }
  const TFieldContext context = connection.FieldContext();
  // The rules of the connection come first, and the general mapping steps in where they name no
  // type. A scale the text does not tell, -1, counts as 0.
  TDataType dataType = context.Rules.Detect({}, type.DBType, length, std::max<int64_t>(type.Scale, 0));
  if (dataType == dtUnknown) dataType = MySQLTypeToDataType(type.DBType, length, context.UseUnicode);
  return ConvertInternalTypeToConciseType(dataType, GetSubDataType(type.DBType, length));
}

// For a connection that was open before another one recognised Management Studio, whose rules do not know of it yet;
// and a timestamp that is a text needs a length.
SQLSMALLINT AdaptToStudio(SQLSMALLINT conciseType, TDeclaration& type, const TODBCConnection& connection) {
  // Each unsigned type moves to the next wider signed one, which holds all its values: 255 fits
  // SMALLINT, 65535 fits INTEGER.
  if (type.DBType == dbTinyintUnsigned) return SQL_SMALLINT;
  if (type.DBType == dbSmallintUnsigned) return SQL_INTEGER;
  if (type.DBType == dbIntegerUnsigned) return SQL_BIGINT;
  if (type.DBType != dbTimestamp || !connection.Settings().MappingTimeStampAsVarChar) return conciseType;
  // Changes the declaration itself, so that ColumnSizeOf, called later, finds this length.
  if (type.Length == 0) type.Length = GetColumnSize(SQL_TYPE_TIMESTAMP, 0, type.Digits);
  return SQL_VARCHAR;
}

int64_t ColumnSizeOf(SQLSMALLINT conciseType, const TDeclaration& type, const TODBCConnection& connection) {
  // The sources go from the strongest to the weakest: the fixed sizes, the mark for the longest,
  // the length in the text, the server's size and at last the default of the ODBC type.
  for (const auto& [dbType, size] : kColumnSizes)
    if (dbType == type.DBType) return size;
  if (type.Length < 0) {
    const int characterBytes = type.DBType == dbLongText ? connection.Engine.MaxCharacterBytes() : 1;
    // Characters, not bytes: a longtext with 4 bytes for each has 4294967295 / 4 = 1073741823.
    // With 1 byte the result is cut to 2147483647. The inner max keeps a count of 0 from becoming
    // a division by zero.
    return std::min<int64_t>(kLongest, UINT32_MAX / std::max(characterBytes, 1));
  }
  if (type.Length) return type.Length;
  return type.Size ? type.Size : GetColumnSize(conciseType, 0, type.Digits);
}

std::optional<std::string> UnlessZero(int64_t number) {
  if (number == 0) return std::nullopt;
  return std::to_string(number);
}

// The columns about the type, counted from DATA_TYPE. SQLSpecialColumns has the first five only.
enum TTypeColumn {
  tcDataType,
  tcTypeName,
  tcColumnSize,
  tcBufferLength,
  tcDecimalDigits,
  tcNumPrecRadix,
  // The three columns skipped are NULLABLE, REMARKS and COLUMN_DEF, which stay as the query gave
  // them.
  tcSqlDataType = 9,
  tcSqlDatetimeSub,
  tcCharOctetLength,
};

void ConvertColumnRow(TCatalogRow& row, size_t first, const TODBCConnection& connection, int serverMajorVersion) {
  const auto column = [&](TTypeColumn index) -> std::optional<std::string>& { return row.at(first + index); };
  // Everything is read before the first write, because the same columns are input and output.
  // TypeName points into kTypeWords and so outlives the text that is overwritten.
  TDeclaration type{ParseMySQLTypeName(row.Text(first), serverMajorVersion), row.Number(first + tcColumnSize),
                    row.Number(first + tcDecimalDigits)};
  SQLSMALLINT conciseType = ConciseTypeOf(type, connection);
  if (serverMajorVersion < 5) {
    column(tcTypeName) = type.TypeName;
    // Digits is set along with the column, since the size of a time type is worked out from it
    // below.
    column(tcDecimalDigits) = std::to_string(type.Digits = std::max<int64_t>(type.Scale, 0));
  }
  if (IsUnsigned(type.DBType)) column(tcTypeName) = row.Text(first + tcTypeName) + " unsigned";

  const auto [sqlType, subCode] = ConvertConciseTypeToSqlType(conciseType);
  // The SQL type, its subcode and the octet length belong to the type before it is adapted.
  // DATA_TYPE, the column size and the radix follow the adapted one, so this order matters.
  const SQLLEN octetLength = GetOctetLength(conciseType, type.Size ? type.Size : type.Length);
  if (connection.IsClient(caMicrosoftSMS)) conciseType = AdaptToStudio(conciseType, type, connection);

  // Only the written number depends on the behavior of the connection. The lookups below go on
  // with the unconverted type.
  column(tcDataType) = std::to_string(GetConciseTypeByVer(conciseType, connection.Behavior()));
  column(tcColumnSize) = std::to_string(ColumnSizeOf(conciseType, type, connection));
  column(tcBufferLength) = std::to_string(octetLength < kLongest ? octetLength : 0);
  // A row of SQLSpecialColumns has 8 values with DATA_TYPE at 2, and 8 <= 2 + 11 ends it here. One
  // of SQLColumns has 18, more than 4 + 11, and goes on.
  if (row.size() <= first + tcCharOctetLength) return;
  column(tcNumPrecRadix) = UnlessZero(GetNumPrecRadix(conciseType));
  column(tcSqlDataType) = std::to_string(sqlType);
  column(tcSqlDatetimeSub) = UnlessZero(subCode);
  column(tcCharOctetLength) = UnlessZero(octetLength);
}

}  // namespace

TMySQLTypeName ParseMySQLTypeName(std::string_view text, int serverMajorVersion) {
  TMySQLTypeName type;
  const auto found =
      std::ranges::find_if(kTypeWords, [text](const TTypeWord& row) { return text.starts_with(row.Word); });
  if (found != std::end(kTypeWords)) {
    // "int(10) unsigned" becomes dbIntegerUnsigned, while an unsigned decimal stays dbDecimal.
    const bool isUnsigned = found->Unsigned != dbUnknown && text.find("unsigned") != text.npos;
    type = {isUnsigned ? found->Unsigned : found->DBType, found->Word, found->Length};
  }
  // A uuid counts as dbChar and gets here too, but has no parentheses and keeps its 36.
  if (serverMajorVersion < 5 || type.DBType == dbChar || type.DBType == dbVarchar || type.DBType == dbYear)
    ParseTypeLengthAndScale(text, type);
  return type;
}

std::string TypeColumnsSQL(std::string_view wholeType, const TMySQLVersion& version) {
  // The mask brings the 4294967295 of a longtext down to 2147483647, which fits a signed column of
  // 32 bits, and leaves smaller sizes as they are. The NULL keeps the place of BUFFER_LENGTH.
  // DATETIME_PRECISION is asked for from 5.6.4 on only.
  return std::string(wholeType) +
         ", DATA_TYPE, IFNULL(CHARACTER_MAXIMUM_LENGTH, NUMERIC_PRECISION) & 2147483647, NULL, " +
         (version.IsAtLeast(5, 6, 4) ? "IFNULL(NUMERIC_SCALE, DATETIME_PRECISION)" : "NUMERIC_SCALE");
}

void ConvertColumnRows(TCatalogRows& rows, TMetaDataKind kind, const TODBCConnection& connection,
                       int serverMajorVersion) {
  const auto layout = LayoutOf(kind);
  // 4 for mkColumns, 2 for mkSpecialColumns and 5 for mkProcedureColumns. The kind must be one
  // whose layout has the type columns in this order.
  const size_t first = std::ranges::find(layout, "DATA_TYPE", &TCatalogColumn::Name) - layout.begin();
  for (TCatalogRow& row : rows) {
    // Adds empty values for the columns at the end that the query did not ask for, before any is
    // reached by its index.
    row.resize(layout.size());
    ConvertColumnRow(row, first, connection, serverMajorVersion);
  }
}

}  // namespace odbc
