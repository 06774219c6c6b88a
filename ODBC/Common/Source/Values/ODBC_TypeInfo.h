// The data types that the server offers, and the sizes that ODBC gives to values of each type.
#pragma once

#include <optional>
#include <string_view>

#include "Handles/ODBC_Platform.h"
#include "Schema/MyCatalogQuery.h"

namespace odbc {

enum class TLiteralForm : uint8_t { lfPlain, lfQuoted, lfHex };
using enum TLiteralForm;

struct TODBCTypeInfo {
  std::string_view TypeName;
  SQLSMALLINT ConciseType;
  SQLINTEGER ColumnSize;
  rynx::TSubDataType SubType = rynx::stNone;  // of the columns that the row is for, where the SQL type does not tell
  TLiteralForm LiteralForm = lfPlain;
  std::string_view CreateParams = {};

  std::string_view LiteralPrefix() const { return LiteralForm == lfQuoted ? "'" : LiteralForm == lfHex ? "0x" : ""; }
  std::string_view LiteralSuffix() const { return LiteralForm == lfQuoted ? "'" : ""; }
  std::string_view LocalTypeName() const { return ConciseType == SQL_BIT ? "bit(1)" : TypeName; }
  SQLSMALLINT Searchable() const { return ConciseType == SQL_UNKNOWN_TYPE ? SQL_PRED_NONE : SQL_SEARCHABLE; }
};

// The row that describes a column best: one for its subtype, or without one for its size, else the first of its SQL
// type, else "UNKNOWN".
const TODBCTypeInfo& FindTypeInfo(SQLSMALLINT conciseType, rynx::TSubDataType subType, SQLLEN size);

// The result of SQLGetTypeInfo: the rows of one SQL type, in the form of that ODBC version, or of all of them.
rynx::TCatalogRows TypeInfoRows(SQLSMALLINT dataType, int odbcVersion);

// The sizes of a value. The length is the declared one, in characters, bytes or digits; types that need one take
// their largest when it is 0.
SQLLEN GetColumnSize(SQLSMALLINT conciseType, SQLLEN length, SQLLEN scale);
SQLLEN GetMaxColumnSize(SQLSMALLINT conciseType);
SQLLEN GetDisplaySize(SQLSMALLINT conciseType, SQLLEN length, SQLLEN scale, bool isUnsigned);
// 0 for an unknown type.
SQLLEN GetOctetLength(SQLSMALLINT conciseType, SQLLEN length);
// The digits after the point, or of a second's fraction; nothing for types that have no fixed number of them.
std::optional<SQLSMALLINT> GetDecimalDigits(SQLSMALLINT conciseType, SQLSMALLINT scale);
// 0 for types that are no numbers.
SQLSMALLINT GetNumPrecRadix(SQLSMALLINT conciseType);

}  // namespace odbc
