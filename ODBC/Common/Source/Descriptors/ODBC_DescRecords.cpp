/*
 * Stores the type of a bound value with the attributes that depend on it, and describes records,
 * result columns and the bookmark in the common form of TIRDesc. Setting a different type resets
 * the attributes to its defaults, so callers set the type first, then the datetime code, then
 * lengths, precision and scale. The getters work out what was not stored and give 0 for attributes
 * that the type lacks. The Describe functions build their answers from these getters or from the
 * column's metadata.
 */
#include "Descriptors/ODBC_DescRecords.h"

#include <algorithm>
#include <limits>

#include "Convert/Source.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_TypeInfo.h"

namespace odbc {
namespace {

using namespace rynx;

constexpr SQLSMALLINT kDefaultPrecision = 38;
// The setters take larger or negative numbers too; these limits count only in IsConsistent.
constexpr SQLSMALLINT kMaxPrecision = 64;
constexpr SQLSMALLINT kMaxScale = 32;

// Bytes of a character; 0 for types that are no text, whose length has no terminator.
SQLLEN CharacterSize(SQLSMALLINT type) {
  switch (type) {
    case SQL_CHAR:
    case SQL_VARCHAR:
    case SQL_LONGVARCHAR:
      return 1;
    case SQL_WCHAR:
    case SQL_WVARCHAR:
    case SQL_WLONGVARCHAR:
      return sizeof(SQLWCHAR);
    default:
      return 0;
  }
}

// SQL_C_DEFAULT leaves the real type open, so a precision given for it is kept.
bool HasPrecision(SQLSMALLINT conciseType) {
  return conciseType == SQL_C_DEFAULT || IsNumber(conciseType) || HasSeconds(conciseType);
}

}  // namespace

// Adds the code to the base of its family: SQL_CODE_TIMESTAMP is 3 and SQL_TYPE_DATE -
// SQL_CODE_DATE is 90, which gives 93, SQL_TYPE_TIMESTAMP.
SQLSMALLINT TODBCDescriptor::ConciseType() const {
  constexpr SQLSMALLINT kDatetimes = SQL_TYPE_DATE - SQL_CODE_DATE;
  constexpr SQLSMALLINT kIntervals = SQL_INTERVAL_YEAR - SQL_CODE_YEAR;
  return static_cast<SQLSMALLINT>(type_ == SQL_DATETIME   ? kDatetimes + subCode_
                                  : type_ == SQL_INTERVAL ? kIntervals + subCode_
                                                          : type_);
}

SQLLEN TODBCDescriptor::Length() const {
  if (length_ != kDerived) return length_;
  const SQLLEN size = CharacterSize(type_);
  // The octets of a text include its terminator: 20 bytes of 2-byte characters make a length of 9.
  // The lower bound turns 0 bytes, which would give -1, into 0.
  return std::max<SQLLEN>(0, size ? octetLength_ / size - 1 : octetLength_);
}

SQLLEN TODBCDescriptor::OctetLength() const {
  if (octetLength_ != kDerived) return std::max<SQLLEN>(0, octetLength_);
  const SQLLEN size = CharacterSize(type_);
  if (size == 0) return std::max<SQLLEN>(0, length_);
  // Applications may give any number as the length.
  const SQLLEN longest = std::numeric_limits<SQLLEN>::max() / size - 1;
  // The reverse of Length(): 9 characters of 2 bytes need (9 + 1) * 2 = 20 bytes. Capping at the
  // longest length keeps the product from overflowing, and a length of -1 comes out as 0.
  return std::max<SQLLEN>(0, (std::min(length_, longest) + 1) * size);
}

SQLSMALLINT TODBCDescriptor::Precision() const {
  // A stored precision can outlast its use: when the code changes from one with seconds to one
  // without, the old number stays stored but reads as 0.
  return HasPrecision(ConciseType()) ? precision_ : 0;
}

SQLSMALLINT TODBCDescriptor::Scale() const {
  return HasScale(ConciseType()) || type_ == SQL_C_DEFAULT ? scale_ : 0;
}

void TODBCDescriptor::SetType(SQLSMALLINT type) {
  // Setting the same type again keeps the attributes, except for SQL_C_DEFAULT, which resets them
  // each time.
  if (type == type_ && type != SQL_C_DEFAULT) return;
  type_ = type;
  // A code left over from a date would still show in DatetimeIntervalCode() and in comparisons.
  if (type != SQL_DATETIME && type != SQL_INTERVAL) subCode_ = 0;
  SetDefaults();
}

void TODBCDescriptor::SetConciseType(SQLSMALLINT conciseType) {
  const auto [type, subCode] = ConvertConciseTypeToSqlType(conciseType);
  if (type == type_ && subCode == subCode_ && type != SQL_C_DEFAULT) return;
  type_ = type;
  subCode_ = subCode;
  // The defaults depend on the concise type, so type and code must both be set before this.
  SetDefaults();
}

void TODBCDescriptor::SetDefaults() {
  const bool hasLength = type_ == SQL_CHAR || type_ == SQL_VARCHAR || type_ == SQL_WCHAR || type_ == SQL_WVARCHAR;
  // One character, from which the octets follow: SQL_VARCHAR starts with (1 + 1) * 1 = 2 bytes.
  // Other types start with neither length and read as 0.
  length_ = hasLength ? 1 : kDerived;
  octetLength_ = kDerived;
  precision_ = HasScale(type_) ? kDefaultPrecision : 0;
  scale_ = 0;
  intervalPrecision_ = 2;
  // Comes after precision_ is set, since it replaces that value for types with seconds.
  SetDefaultFraction();
}

void TODBCDescriptor::SetDefaultFraction() {
  if (HasSeconds(ConciseType())) precision_ = 6;
}

void TODBCDescriptor::SetDatetimeIntervalCode(SQLSMALLINT code) {
  // The same code again must not put the default back over a precision that was set.
  if (code == subCode_) return;
  subCode_ = code;
  SetDefaultFraction();
}

void TODBCDescriptor::SetDatetimeIntervalPrecision(SQLINTEGER precision) {
  if (type_ == SQL_INTERVAL) intervalPrecision_ = precision;
}

void TODBCDescriptor::SetLength(SQLLEN length) {
  SetLengths(length, kDerived);
}

void TODBCDescriptor::SetOctetLength(SQLLEN octetLength) {
  SetLengths(kDerived, octetLength);
}

// Negative numbers become kDerived. If both lengths are given, each is returned as it is and
// neither is worked out from the other.
void TODBCDescriptor::SetLengths(SQLLEN length, SQLLEN octetLength) {
  length_ = std::max(length, kDerived);
  octetLength_ = std::max(octetLength, kDerived);
}

void TODBCDescriptor::SetPrecision(SQLSMALLINT precision) {
  if (HasPrecision(ConciseType())) precision_ = precision;
}

void TODBCDescriptor::SetScale(SQLSMALLINT scale) {
  if (HasScale(ConciseType()) || type_ == SQL_C_DEFAULT) scale_ = scale;
}

bool TODBCDescriptor::IsConsistent() const {
  // Looks at the stored numbers, not at what Precision() and Scale() let through.
  return IsVerboseType(type_) && precision_ >= 0 && precision_ <= kMaxPrecision && scale_ >= 0 && scale_ <= kMaxScale;
}

TDataType TAppDesc::InternalType() const {
  return ConvertCTypeToInternalType(ConciseType()).value_or(dtUnknown);
}

SQLLEN TAppDesc::OctetLength() const {
  const SQLLEN size = GetDefBufferSize(ConciseType());
  return size ? size : TODBCDescriptor::OctetLength();
}

void TAppDesc::SetOctetLength(SQLLEN octetLength) {
  const SQLLEN size = GetDefBufferSize(ConciseType());
  // The fixed size is stored because Length() derives from it: if a type takes 4 bytes and the
  // application says 100, both lengths read 4.
  TODBCDescriptor::SetOctetLength(size ? size : octetLength);
}

TDataType TIPDesc::InternalType() const {
  return ConvertConciseTypeToInternalType(ConciseType()).value_or(dtUnknown);
}

namespace {

// A template because OctetLength is not virtual: through a reference to the base, the fixed buffer
// sizes of TAppDesc would be lost.
template <class TRecord>
TIRDesc DescribeStored(const TRecord& record) {
  TIRDesc answer;
  answer.ConciseType = record.ConciseType();
  answer.Type = record.Type();
  answer.DatetimeIntervalCode = record.DatetimeIntervalCode();
  answer.DatetimeIntervalPrecision = record.DatetimeIntervalPrecision();
  answer.Length = record.Length();
  answer.OctetLength = record.OctetLength();
  answer.ColumnSize = GetColumnSize(record.ConciseType(), record.Length(), record.Scale());
  answer.Precision = record.Precision();
  answer.Scale = record.Scale();
  answer.NumPrecRadix = HasScale(record.ConciseType()) ? 10 : 0;
  return answer;
}

// The digits of integers are those of the type, whatever display width the column was declared with.
uint32_t LengthOf(const TMySQLFieldDesc& field, const TODBCConnection& connection) {
  const bool isChoice = field.DBType == dbEnum || field.DBType == dbSet;
  if (isChoice && connection.IsClient(caMicrosoftSMS) && connection.Engine.Version().Major < 5) return 0;
  // Signed and unsigned differ only where the largest values do: 8388607 has 7 digits and 16777215
  // has 8; for dbBigint it is 19 against 20.
  switch (field.DBType) {
    case dbSmallint:
    case dbSmallintUnsigned:
      return 5;
    case dbMediumint:
      return 7;
    case dbMediumintUnsigned:
      return 8;
    case dbInteger:
    case dbIntegerUnsigned:
      return 10;
    case dbBigint:
      return 19;
    case dbBigintUnsigned:
      return 20;
    default:
      // Keeps the length within a signed 32-bit number: 4294967295 becomes 2147483647.
      return std::min<uint32_t>(field.Length, std::numeric_limits<int32_t>::max());
  }
}

SQLSMALLINT ConciseTypeOf(const TMySQLFieldDesc& field, const TODBCConnection& connection) {
  const bool isStudio = connection.IsClient(caMicrosoftSMS);
  // Decimals with more digits than a number can hold travel as texts. Only Management Studio, which has no such
  // decimals, is told so.
  if (field.DBType == dbDecimal && !isStudio && !connection.IsClient(caMicrosoftSMS_0)) return SQL_DECIMAL;
  if (field.DBType == dbVarchar && isStudio && field.Length > kLongestStudioVarchar) return SQL_LONGVARCHAR;
  return ConvertInternalTypeToConciseType(field.DataType, field.SubDataType);
}

// Whether a rule puts an unsigned column into a wider type, which has a sign.
bool IsHeldSigned(const TMySQLFieldDesc& field) {
  return IsInteger(field.DataType) && field.DataType != FindTypeInfo(field.DBType)->DataType;
}

}  // namespace

TIRDesc Describe(const TAppDesc& record) {
  return DescribeStored(record);
}

TIRDesc Describe(const TIPDesc& record) {
  TIRDesc answer = DescribeStored(record);
  const TODBCTypeInfo& info = FindTypeInfo(record.ConciseType(), stNone, answer.ColumnSize);
  // Types that are no numbers count as unsigned; numeric parameters are described as signed.
  answer.Unsigned = !IsNumber(record.ConciseType());
  answer.FixedPrecScale = HasScale(record.ConciseType());
  answer.Nullable = SQL_NULLABLE;
  answer.ParameterType = record.ParameterType;
  answer.Unnamed = record.Name.empty() ? SQL_UNNAMED : SQL_NAMED;
  // A view into the record, so the answer must not be used after the record changes or goes.
  answer.Name = record.Name;
  answer.TypeName = info.TypeName;
  answer.LocalTypeName = info.LocalTypeName();
  return answer;
}

TIRDesc Describe(const TMySQLFieldDesc& field, const TODBCConnection& connection) {
  const SQLSMALLINT conciseType = ConciseTypeOf(field, connection);
  const auto [type, subCode] = ConvertConciseTypeToSqlType(conciseType);
  const SQLLEN length = LengthOf(field, connection);
  // Only the longest blobs and texts have no subtype; how many characters those hold depends on the character set.
  const TODBCTypeInfo& info = FindTypeInfo(conciseType, field.SubDataType, GetMaxColumnSize(conciseType));
  // A column held in a wider signed type is reported as signed, which also goes into its display
  // size.
  const bool isUnsigned = field.IsUnsigned && !IsHeldSigned(field);

  TIRDesc answer;
  // Only the answer gets the type of the application's ODBC version. The sizes and checks below go
  // on with conciseType.
  answer.ConciseType = GetConciseTypeByVer(conciseType, connection.Behavior());
  answer.Type = type;
  answer.DatetimeIntervalCode = subCode;
  answer.Length = length;
  answer.OctetLength = GetOctetLength(conciseType, length);
  answer.ColumnSize = GetColumnSize(conciseType, length, field.Scale);
  answer.DisplaySize = GetDisplaySize(conciseType, length, field.Scale, isUnsigned);
  // Leaves room for the mark of the half of the day that the connection's format may add to a
  // time.
  if (HasSeconds(conciseType)) answer.DisplaySize += static_cast<SQLLEN>(connection.Formats().HalfOfDaySize());
  answer.Scale = GetDecimalDigits(conciseType, field.Scale).value_or(0);
  // Needs ColumnSize and Scale from above: digits for numbers, digits of the fraction for times.
  answer.Precision = IsNumber(conciseType) ? answer.ColumnSize : HasSeconds(conciseType) ? answer.Scale : 0;
  answer.NumPrecRadix = GetNumPrecRadix(conciseType);
  answer.Unsigned = isUnsigned || !IsNumber(conciseType);
  answer.AutoUniqueValue = field.IsAutoIncrement;
  answer.Searchable = info.Searchable();
  answer.Updatable = field.ReadOnly ? SQL_ATTR_READONLY : SQL_ATTR_WRITE;
  answer.Nullable = field.Nullable ? SQL_NULLABLE : SQL_NO_NULLS;
  answer.Unnamed = field.Name.empty() ? SQL_UNNAMED : SQL_NAMED;
  answer.Name = field.Name;
  answer.BaseColumnName = field.ActualName;
  // Falls back to the table name used in the query where the column has no actual table.
  answer.TableName = field.ActualTable.empty() ? field.Table : field.ActualTable;
  // The database is reported as the catalog; SchemaName stays empty.
  answer.CatalogName = field.Database;
  answer.TypeName = info.TypeName;
  answer.LocalTypeName = info.LocalTypeName();
  answer.LiteralPrefix = info.LiteralPrefix();
  answer.LiteralSuffix = info.LiteralSuffix();
  return answer;
}

TIRDesc DescribeBookmark() {
  constexpr SQLLEN kSize = sizeof(uint64_t);
  TIRDesc answer;
  answer.ConciseType = answer.Type = SQL_BINARY;
  // Binary data has no terminator, so all four sizes are the same 8 bytes.
  answer.Length = answer.OctetLength = answer.ColumnSize = answer.DisplaySize = kSize;
  return answer;
}

}  // namespace odbc
