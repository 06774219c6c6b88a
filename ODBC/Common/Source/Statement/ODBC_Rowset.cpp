/*
 * Converts the values of a row into the application's bound buffers, and can tell later whether
 * the application has changed them. PlanColumns must run before ConvertRow: it works out a reader
 * and a place for each bound column and keeps them until the ARD's version changes. ConvertRow
 * goes through that plan and turns the worst condition into the row's status. IsUntouched uses the
 * same plan, so it compares with just what a fetch would write.
 */
#include "Statement/ODBC_Rowset.h"

#include "Handles/ODBC_Connection.h"

namespace odbc {

using kelvorn::Store;
using rynx::TWireValue;

bool TODBCRowset::PlanColumns() {
  const TAppDescriptors& buffers = statement_.ARD();
  // Read before the version is compared, so that a plan that is kept still works with the present
  // offset.
  offset_ = buffers.BindOffset();
  if (plannedVersion_ == buffers.Version()) return true;
  plan_.clear();
  // Bindings beyond the last column of the result are passed over.
  const SQLUSMALLINT bound = std::min(buffers.Count(), statement_.IRD().Count());
  for (int number = 1; number <= bound; ++number) {
    const TAppDesc& record = *buffers.Record(number);
    // The other pointers of an unbound column may lead nowhere any more.
    if (!record.DataPtr) continue;
    TBoundColumn column = PlanColumn(buffers, number, record.ConciseType());
    if (column.Reader.CanRead())
      plan_.push_back(std::move(column));
    else
      statement_.Diagnostics().Add(ss07006, {}, kNoRow, number);
  }
  // Every unfit column has been reported by now. The version is not noted, so the next call plans
  // anew.
  if (statement_.Diagnostics().HasError()) return false;
  plannedVersion_ = buffers.Version();
  return true;
}

TBoundColumn TODBCRowset::PlanColumn(const TAppDescriptors& buffers, SQLUSMALLINT number, SQLSMALLINT cType) const {
  const TAppDesc& record = *buffers.Record(number);
  const size_t index = number - 1u;
  TColumnReader reader(statement_.Fields()[index], cType, record.Precision(), record.Scale(),
                       statement_.Connection().Formats());
  // A type of fixed size ignores the length that the application gave for its buffer.
  const SQLLEN capacity = reader.FixedSize() ? reader.FixedSize() : record.OctetLength();
  return {index, std::move(reader), capacity, buffers.Locate(record, capacity)};
}

SQLUSMALLINT TODBCRowset::ConvertRow(std::span<const TWireValue> values, SQLULEN row) {
  TSQLState worst = ssSuccess;
  for (TBoundColumn& column : plan_) {
    const TSQLState state = column.Convert(values[column.Index], row, offset_);
    if (state == ssSuccess) continue;
    // Diagnostics count from 1: row 0 and index 2 are reported as row 1, column 3. The loop goes
    // on, so one bad column does not keep the others from being filled.
    statement_.Diagnostics().Add(state, {}, static_cast<int64_t>(row) + 1, static_cast<int32_t>(column.Index) + 1);
    worst = std::max(worst, state);
  }
  return RowStatusOf(worst);
}

bool TODBCRowset::IsUntouched(size_t column, const TWireValue& value, SQLULEN row) {
  // The column counts from 0 and must be in the plan, thus bound.
  return std::ranges::find(plan_, column, &TBoundColumn::Index)->IsUntouched(value, row, offset_);
}

void TODBCRowset::Close() {
  plan_.clear();
  plannedVersion_ = 0;
  getDataReaders_.clear();
  LeaveRow();
}

TSQLState TBoundColumn::Convert(const TWireValue& value, SQLULEN row, SQLLEN offset) {
  void* const data = Buffer.DataOf(row, offset);
  if (value.IsNull()) {
    void* const indicator = Buffer.IndicatorOf(row, offset);
    // A NULL can only be told through the indicator. Without one the buffer is left alone.
    if (!indicator) return ss22002;
    Reader.Terminate(data, Capacity);
    Store<SQLLEN>(indicator, SQL_NULL_DATA);
    return ssSuccess;
  }
  SQLLEN length = 0;
  const rynx::TConvertStatus status = Reader.Read(value, data, Capacity, length);
  // Mostly both pointers name the same variable, which keeps the length.
  if (Buffer.Indicator != Buffer.Length && Buffer.Indicator) Store<SQLLEN>(Buffer.IndicatorOf(row, offset), 0);
  // The length is stored whatever the status, so it is there for a value that was cut, too.
  if (void* const lengthTo = Buffer.LengthOf(row, offset)) Store<SQLLEN>(lengthTo, length);
  return status == rynx::csSuccess ? ssSuccess : StateOf(status);
}

bool TBoundColumn::IsUntouched(const TWireValue& value, SQLULEN row, SQLLEN offset) {
  const SQLLEN supplied = Buffer.SuppliedLength(row, offset, /*isColumn=*/true);
  if (supplied == SQL_COLUMN_IGNORE) return true;
  // Once either side is NULL, only NULL on both sides counts as untouched.
  if (value.IsNull() || supplied == SQL_NULL_DATA) return value.IsNull() && supplied == SQL_NULL_DATA;
  if (IsAtExecution(supplied)) return false;

  SQLLEN written = Reader.FixedSize();
  SQLLEN length = 0;
  std::string copy;
  if (written == 0) {
    // Some programs claim far more room than there is. No value becomes longer than this on its way.
    const SQLLEN longest = 4 * static_cast<SQLLEN>(value.Length) + 1024;
    copy.resize(std::min(Capacity, longest));
    Reader.Read(value, copy.data(), static_cast<SQLLEN>(copy.size()), length);
    written = length + Reader.TerminatorSize();
    const bool isCut = written > Capacity;
    // A fetch of hello into 4 bytes stores the length 5. If SQL_NTS stands there instead, the
    // application has put it there and means the cut text as its value. Without a length buffer,
    // SQL_NTS says nothing of the kind.
    if (supplied != length && (supplied != SQL_NTS || (isCut && Buffer.Length))) return false;
    if (isCut) written = Capacity;
  }
  // Another fetch into a copy changes nothing. So what a conversion never writes, as in intervals, does not count.
  const std::string_view held(static_cast<const char*>(Buffer.DataOf(row, offset)), written);
  copy = held;
  Reader.Read(value, copy.data(), written, length);
  return copy == held;
}

}  // namespace odbc
