// Reading single values of the current row, long ones piece by piece.
#include "ODBC_Connection.h"

namespace odbc {

SQLRETURN TODBCStatement::GetData(SQLUSMALLINT number, SQLSMALLINT cType, SQLPOINTER buffer, SQLLEN capacity,
                                  SQLLEN* length) {
  if (number == 0 || number > ird_.Count()) throw EODBCError(ss07009);
  if (!buffer) throw EODBCError(ssHY009);
  if (capacity < 0) throw EODBCError(ssHY090);
  if (rowsFetched_ == 0) throw EODBCError(ss24000);

  SQLSMALLINT precision = 0;
  SQLSMALLINT scale = 0;
  if (const TAppDesc* bound = ard_->Record(number)) {
    if (cType == SQL_ARD_TYPE) cType = bound->ConciseType();
    precision = bound->Precision();
    scale = bound->Scale();
  } else if (cType == SQL_ARD_TYPE) {
    throw EODBCError(ss07009);
  }

  // The same column goes on where the last call stopped, and ends with its value. Another type begins again.
  if (getData_.Column == number && getData_.IsReturned) return SQL_NO_DATA;
  if (getData_.Column != number || getData_.CType != cType)
    getData_ = {number,
                cType,
                false,
                {},
                TColumnReader(fields_[number - 1u], cType, precision, scale, Connection().Formats())};

  const rynx::TWireValue& value = currentRow_[number - 1u];
  TSQLState state = ssSuccess;
  SQLLEN whole = SQL_NULL_DATA;
  if (!value.IsNull())
    state = StateOf(getData_.Reader.ReadPiece(value, buffer, capacity, getData_.Pieces, whole));
  else if (length)
    getData_.Reader.Terminate(buffer, capacity);
  else
    state = ss22002;
  if (length) *length = whole;
  if (state != ssSuccess) Diagnostics().Add(state, {}, 1, number);
  // After an error the application may ask again, for another type or with an indicator.
  getData_.IsReturned = !IsError(state) && state != ss01004;
  return Diagnostics().ReturnCode();
}

}  // namespace odbc
