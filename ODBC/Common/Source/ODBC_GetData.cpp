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

  // The same column in the same type goes on where the last call stopped.
  if (getData_.Column != number || getData_.CType != cType)
    getData_ = {number,
                cType,
                false,
                {},
                TColumnReader(fields_[number - 1u], cType, precision, scale, Connection().Formats())};
  if (getData_.IsReturned) return SQL_NO_DATA;

  const auto report = [&](TSQLState state) { Diagnostics().Add(state, {}, 1, number); };
  const rynx::TWireValue& value = currentRow_[number - 1u];
  getData_.IsReturned = true;
  if (value.IsNull()) {
    if (length)
      *length = SQL_NULL_DATA;
    else
      report(ss22002);
    return Diagnostics().ReturnCode();
  }
  SQLLEN whole = 0;
  const rynx::TConvertStatus status = getData_.Reader.ReadPiece(value, buffer, capacity, getData_.Pieces, whole);
  if (length) *length = whole;
  if (const TSQLState state = StateOf(status); state != ssSuccess) {
    report(state);
    getData_.IsReturned = state != ss01004;
  }
  return Diagnostics().ReturnCode();
}

}  // namespace odbc
