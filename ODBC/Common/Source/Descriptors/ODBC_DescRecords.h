// The records of descriptors.
#pragma once

#include <string>
#include <string_view>

#include "Columns/MyFieldDesc.h"
#include "Values/ODBC_TypeMap.h"

namespace odbc {

class TODBCConnection;

// The type of a value, as a record stores it. The two lengths follow from each other: the one that was set last
// counts.
class TODBCDescriptor {
 public:
  explicit TODBCDescriptor(SQLSMALLINT type) : type_(type) {}
  bool operator==(const TODBCDescriptor&) const = default;

  SQLSMALLINT Type() const { return type_; }  // SQL_DATETIME, SQL_INTERVAL, or as the concise type
  SQLSMALLINT ConciseType() const;
  SQLSMALLINT DatetimeIntervalCode() const { return subCode_; }
  SQLINTEGER DatetimeIntervalPrecision() const { return type_ == SQL_INTERVAL ? intervalPrecision_ : 0; }
  SQLLEN Length() const;       // characters
  SQLLEN OctetLength() const;  // bytes
  // These two are 0 for types that they mean nothing for.
  SQLSMALLINT Precision() const;
  SQLSMALLINT Scale() const;

  // A new type brings its own defaults for everything below.
  void SetType(SQLSMALLINT type);
  void SetConciseType(SQLSMALLINT conciseType);
  void SetDatetimeIntervalCode(SQLSMALLINT code);
  void SetDatetimeIntervalPrecision(SQLINTEGER precision);
  void SetLength(SQLLEN length);
  void SetOctetLength(SQLLEN octetLength);
  void SetLengths(SQLLEN length, SQLLEN octetLength);
  // Ignored for types that have none.
  void SetPrecision(SQLSMALLINT precision);
  void SetScale(SQLSMALLINT scale);

 protected:
  bool IsConsistent() const;

 private:
  static constexpr SQLLEN kDerived = -1;

  void SetDefaults();
  void SetDefaultFraction();

  SQLSMALLINT type_;
  SQLSMALLINT subCode_ = 0;
  SQLSMALLINT precision_ = 0;
  SQLSMALLINT scale_ = 0;
  SQLINTEGER intervalPrecision_ = 0;
  SQLLEN length_ = kDerived;
  SQLLEN octetLength_ = 0;
};

// A record of an application descriptor: a buffer that is bound to a column or parameter. The type is a C type.
struct TAppDesc : TODBCDescriptor {
  TAppDesc() : TODBCDescriptor(SQL_C_DEFAULT) {}

  // dtUnknown for SQL_C_DEFAULT.
  rynx::TDataType InternalType() const;
  // Bytes of one value's buffer: the size of its type where that is fixed, else what the application gave.
  SQLLEN OctetLength() const;
  void SetOctetLength(SQLLEN octetLength);

  static bool IsValidType(SQLSMALLINT conciseType) { return IsCType(conciseType); }
  bool IsConsistent() const { return TODBCDescriptor::IsConsistent() && IsValidType(ConciseType()); }

  SQLPOINTER DataPtr = nullptr;  // null: not bound
  SQLLEN* IndicatorPtr = nullptr;
  SQLLEN* OctetLengthPtr = nullptr;
};

// Outputs that the application reads with SQLGetData, not into a buffer that is bound.
constexpr bool IsStream(SQLSMALLINT parameterType) {
  return parameterType == SQL_PARAM_INPUT_OUTPUT_STREAM || parameterType == SQL_PARAM_OUTPUT_STREAM;
}

// What SQLDescribeParam answers for a text of unknown size: programs make buffers of it. They also bind what they
// were told, so a parameter of this size takes longer texts.
constexpr SQLLEN kUnknownTextSize = 2000;

// A record of an implementation parameter descriptor. The type is an SQL type, SQL_UNKNOWN_TYPE until it is bound.
struct TIPDesc : TODBCDescriptor {
  TIPDesc() : TODBCDescriptor(SQL_UNKNOWN_TYPE) {}

  rynx::TDataType InternalType() const;

  static bool IsValidType(SQLSMALLINT conciseType) { return IsSqlType(conciseType); }
  // A parameter that is not bound yet contradicts nothing.
  bool IsConsistent() const {
    return Type() == SQL_UNKNOWN_TYPE || (TODBCDescriptor::IsConsistent() && IsValidType(ConciseType()));
  }

  std::string Name;
  SQLSMALLINT ParameterType = SQL_PARAM_INPUT;  // SQL_RESULT_COL for a column that is written
};

// The answers about a result column. Other records are read in the same form; what they don't have keeps its default.
// The texts live as long as what they describe.
struct TIRDesc {
  SQLLEN ConciseType = 0;
  SQLLEN Type = 0;
  SQLLEN DatetimeIntervalCode = 0;
  SQLLEN DatetimeIntervalPrecision = 0;
  SQLLEN Length = 0;
  SQLLEN OctetLength = 0;
  SQLLEN ColumnSize = 0;
  SQLLEN DisplaySize = 0;
  SQLLEN Precision = 0;
  SQLLEN Scale = 0;
  SQLLEN NumPrecRadix = 0;
  SQLLEN Unsigned = SQL_TRUE;
  SQLLEN FixedPrecScale = SQL_FALSE;
  SQLLEN AutoUniqueValue = SQL_FALSE;
  SQLLEN CaseSensitive = SQL_FALSE;
  SQLLEN Searchable = SQL_PRED_NONE;
  SQLLEN Updatable = SQL_ATTR_READONLY;
  SQLLEN Nullable = SQL_NO_NULLS;
  SQLLEN ParameterType = 0;
  SQLLEN Rowver = SQL_FALSE;
  SQLLEN Unnamed = SQL_UNNAMED;
  std::string_view Name;
  std::string_view BaseColumnName;
  std::string_view TableName;
  std::string_view SchemaName;
  std::string_view CatalogName;
  std::string_view TypeName;
  std::string_view LocalTypeName;
  std::string_view LiteralPrefix;
  std::string_view LiteralSuffix;
};

TIRDesc Describe(const TAppDesc& record);
TIRDesc Describe(const TIPDesc& record);
// Dates and times get the types of that ODBC version.
TIRDesc Describe(const rynx::TMySQLFieldDesc& field, const TODBCConnection& connection);
TIRDesc DescribeBookmark();

}  // namespace odbc
