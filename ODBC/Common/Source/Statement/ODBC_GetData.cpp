// Reading single values of the current row, long ones piece by piece.
#include "Handles/ODBC_Connection.h"

namespace odbc {

SQLRETURN TODBCRowset::GetData(std::span<const rynx::TWireValue> values, SQLUSMALLINT number, SQLSMALLINT cType,
                               SQLPOINTER buffer, SQLLEN capacity, SQLLEN* length) {
  if (values.empty()) throw EODBCError(ssHY109);

  TGetDataType type{cType};
  if (const TAppDesc* bound = statement_.ARD().Record(number))
    type = {cType == SQL_ARD_TYPE ? bound->ConciseType() : cType, bound->Precision(), bound->Scale()};
  else if (cType == SQL_ARD_TYPE)
    throw EODBCError(ss07009);

  // The same column goes on where the last call stopped, and ends with its value. Another type begins again.
  if (getData_.Column == number && getData_.IsReturned) return SQL_NO_DATA;
  if (getData_.Column != number || getData_.CType != type.CType) getData_ = {number, type.CType};
  if (getDataReaders_.empty()) getDataReaders_.resize(statement_.Fields().size());
  auto& [readType, reader] = getDataReaders_[number - 1u];
  if (readType != type) {
    if (!IsCType(type.CType)) throw EODBCError(ssHY003);
    const rynx::TMySQLFieldDesc& field = statement_.Fields()[number - 1u];
    reader = TColumnReader(field, WithSignOf(VisibleType(field), type.CType), type.Precision, type.Scale,
                           statement_.Connection().Formats());
    readType = type;
  }
  if (!reader.CanRead()) {
    statement_.Diagnostics().Add(ss07006, {}, 1, number);
    return SQL_ERROR;
  }

  const rynx::TWireValue& value = values[number - 1u];
  TSQLState state = ssSuccess;
  SQLLEN whole = SQL_NULL_DATA;
  if (!value.IsNull())
    state = StateOf(reader.ReadPiece(value, buffer, capacity, getData_.Pieces, whole));
  else if (length)
    reader.Terminate(buffer, capacity);
  else
    state = ss22002;
  if (length) *length = whole;
  if (state != ssSuccess) statement_.Diagnostics().Add(state, {}, 1, number);
  // After an error the application may ask again, for another type or with an indicator.
  getData_.IsReturned = !IsError(state) && state != ss01004;
  return statement_.Diagnostics().ReturnCode();
}

}  // namespace odbc
