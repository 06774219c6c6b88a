// SQLBindCol, SQLBindParameter
// Binding only fills descriptor records. The application's pointers may still be meaningless here.
#include <algorithm>

#include "Api/ODBC_Call.h"
#include "Handles/ODBC_Connection.h"

using namespace odbc;

namespace {

// Shared by columns and parameters, which differ in the descriptors they pass: ARD for columns,
// APD for parameters.
void Bind(TAppDescriptors& descriptors, SQLUSMALLINT number, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
          SQLLEN* length) {
  TAppDesc& record = descriptors.Change(number);
  record.SetConciseType(cType);
  record.SetOctetLength(capacity);
  descriptors.SetDataPtr(number, data);
  // ODBC's bind functions have one pointer for both the null indicator and the length, so the two
  // fields get the same address.
  record.IndicatorPtr = length;
  record.OctetLengthPtr = length;
}

bool IsParameterType(SQLSMALLINT parameterType) {
  return parameterType == SQL_PARAM_INPUT || parameterType == SQL_PARAM_INPUT_OUTPUT ||
         parameterType == SQL_PARAM_OUTPUT || IsStream(parameterType);
}

void SetSizes(TIPDesc& record, SQLULEN columnSize, SQLSMALLINT decimalDigits, SQLLEN capacity) {
  constexpr SQLSMALLINT kScaleBits = 0x3F;
  // The sizes are read according to the SQL type, so the caller must have set it on the record
  // first.
  const SQLSMALLINT type = record.ConciseType();
  const auto length = static_cast<SQLLEN>(columnSize);
  if (IsNumber(type)) {
    // Only decimals have a size of their own. For other numbers applications give whatever is at hand.
    const bool isDecimal = type == SQL_DECIMAL || type == SQL_NUMERIC;
    // Without this limit a column size of 4294967295 for an integer would become a precision of -1
    // in the cast; now it becomes 64.
    constexpr SQLULEN kMostDigits = 64;
    record.SetPrecision(static_cast<SQLSMALLINT>(isDecimal ? columnSize : std::min(columnSize, kMostDigits)));
    // The mask keeps the scale within 0 to 63: 66 would become 2.
    record.SetScale(decimalDigits < 0 ? 0 : decimalDigits & kScaleBits);  // some give -1 for "does not apply"
  } else if (type == SQL_CHAR || type == SQL_VARCHAR) {
    record.SetLengths(length, capacity);
  } else {
    // For types with seconds, the decimal digits are the digits of the fraction.
    record.SetLength(length);
    if (HasSeconds(type)) record.SetPrecision(decimalDigits);
  }
}

}  // namespace

SQLRETURN SQL_API SQLBindCol(SQLHSTMT handle, SQLUSMALLINT number, SQLSMALLINT cType, SQLPOINTER data,
                             SQLLEN capacity, SQLLEN* length) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    if (!IsCType(cType)) throw EODBCError(ssHY003);
    if (capacity < 0) throw EODBCError(ssHY090);
    // Column 0 is the bookmark column and exists only while bookmarks are on.
    if (number == 0 && statement.UseBookmarks == ubOff) throw EODBCError(ss07006);
    // A null pointer releases the column. SQLBindParameter makes no such distinction and binds a
    // null pointer like any other.
    if (data)
      Bind(statement.ARD(), number, cType, data, capacity, length);
    else
      statement.ARD().Unbind(number);
  });
}

SQLRETURN SQL_API SQLBindParameter(SQLHSTMT handle, SQLUSMALLINT number, SQLSMALLINT parameterType, SQLSMALLINT cType,
                                   SQLSMALLINT sqlType, SQLULEN columnSize, SQLSMALLINT decimalDigits,
                                   SQLPOINTER data, SQLLEN capacity, SQLLEN* length) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    // All arguments are checked before the first descriptor is touched, so a refused call leaves
    // an earlier binding of this parameter as it was.
    if (number == 0) throw EODBCError(ss07009);
    if (!IsParameterType(parameterType)) throw EODBCError(ssHY105);
    if (!IsCType(cType)) throw EODBCError(ssHY003);
    if (!IsSqlType(sqlType)) throw EODBCError(ssHY004);
    if (capacity < 0) throw EODBCError(ssHY090);
    if (IsStream(parameterType) && !IsTextOrBinary(sqlType)) throw EODBCError(ssHY105);

    TIPDesc& parameter = statement.IPD().Change(number);
    parameter.ParameterType = parameterType;
    // Goes before SetSizes, which reads the type back from the record.
    parameter.SetConciseType(sqlType);
    SetSizes(parameter, columnSize, decimalDigits, capacity);
    Bind(statement.APD(), number, cType, data, capacity, length);
  });
}
