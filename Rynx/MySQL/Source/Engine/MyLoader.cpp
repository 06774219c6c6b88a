/*
 * Turns values that are put one at a time into INSERT or REPLACE statements of many rows. Prepare
 * builds the statement for one row and hands it to batch_. PutColumnData fills row_, and beginning
 * the next row moves the finished one into the batch, which is sent once it is full. DoLoad sends
 * the remainder, and Reset ends the load and gives up the table lock. A row is being filled as
 * long as lastRow_ >= loadedRows_.
 */
#include "Engine/MyLoader.h"

#include <algorithm>

#include "Base/Text.h"
#include "Data/ValueKind.h"
#include "Engine/MyDialect.h"
#include "SQL/Properties.h"

namespace rynx {
namespace {

using kelvorn::Exception;

// IsStatementFull is asked after a row was added, so the text can pass this by part of its last
// row.
constexpr size_t kStatementBytes = 163840;

constexpr TProperty<TMySQLLoader> kProperties[] = {
    Property<&TMySQLLoader::QuoteNames>(propQuoteNames),
    Property<&TMySQLLoader::UseBlankValues>(propUseBlankValues),
    Property<&TMySQLLoader::Lock>(propLock),
    Property<&TMySQLLoader::Delayed>(propDelayed),
    Property<&TMySQLLoader::RowsPerQuery>(propRowsPerQuery),
    Property<&TMySQLLoader::DuplicateKeys>(propDuplicateKeys),
};

// A boolean column becomes dtInt32 first, so it gets Precision and Scale like other numbers. A
// text of Length 10 with 4 bytes per character gets Size 10 and DataSize 40. Large objects keep 0
// in both.
TZnLoaderColumn FillColumn(const TMySQLFieldDesc& field, int maxCharacterBytes) {
  const TDataType type = field.DataType == dtBool ? dtInt32 : field.DataType;
  TZnLoaderColumn column{field.Name, type, field.SubDataType, field.ActualFieldNo};
  if (IsNumber(KindOf(type))) {
    column.Precision = field.Length;
    column.Scale = field.Scale;
  } else if (!IsBlobDataType(type)) {
    column.Size = field.Length;
    column.DataSize =
        FixedSize(type) ? FixedSize(type) : field.Length * (IsTextDataType(type) ? maxCharacterBytes : 1);
  }
  return column;
}

}  // namespace

std::optional<size_t> TZnLoaderColumns::GetColumnIndexByName(std::string_view name) const {
  const auto found = std::ranges::find_if(
      *this, [name](const TZnLoaderColumn& column) { return kelvorn::CompareNoCase(column.Name, name) == 0; });
  return found == end() ? std::nullopt : std::optional<size_t>(found - begin());
}

// The pointer goes into the vector: adding or removing columns can invalidate it.
TZnLoaderColumn* TZnLoaderColumns::FindColumnByName(std::string_view name) {
  const auto index = GetColumnIndexByName(name);
  return index ? &(*this)[*index] : nullptr;
}

TZnLoaderColumn& TZnLoaderColumns::GetColumnByName(std::string_view name) {
  if (TZnLoaderColumn* const column = FindColumnByName(name)) return *column;
  throw Exception("Invalid column name");
}

TMySQLLoader::~TMySQLLoader() {
  // A lock taken in an earlier session does not count, since IsLocked compares session numbers.
  if (IsLocked()) connection_.UnlockTablesLater();
}

void TMySQLLoader::SetProp(TPropertyCode code, const Variant& value) {
  SetProperty(kProperties, *this, code, value);
}

Variant TMySQLLoader::GetProp(TPropertyCode code) {
  return GetProperty(kProperties, *this, code);
}

// Answers it as it can stand in a statement.
std::string TMySQLLoader::CheckTableName() const {
  if (kelvorn::Trim(TableName).empty()) throw Exception("TableName must be defined");
  return QuoteName(SplitObjectName(kelvorn::Trim(TableName)));
}

TMySQLFieldDescs TMySQLLoader::DescribeTable() {
  command_.Begin(connection_.Timeout());
  // The condition is never true, so the answer describes the columns without bringing any rows.
  command_.Execute("SELECT * FROM " + CheckTableName() + " WHERE 1=0", /*quotesNames=*/true);
  const TMyMapRules none;
  TFieldContext context{none, false, connection_.MaxCharacterBytes()};
  context.Types.EnableBoolean = true;
  TMySQLFieldDescs fields = DescribeFields(command_.Fields(), context);
  command_.Close();
  return fields;
}

void TMySQLLoader::CreateColumns() {
  // Asked before Columns is cleared: if the table can't be described, the old columns remain.
  const TMySQLFieldDescs fields = DescribeTable();
  Columns.clear();
  for (const TMySQLFieldDesc& field : fields)
    if (!(field.ReadOnly && SkipReadOnlyFieldDescs))
      Columns.push_back(FillColumn(field, connection_.MaxCharacterBytes()));
}

// Numbers that are already set stay. A name that the table lacks keeps -1, and InsertSQL then
// quotes it by QuoteNames or by need.
void TMySQLLoader::CheckColumnsInfo() {
  const TMySQLFieldDescs described = DescribeTable();
  const TFieldDescs fields(described.begin(), described.end());
  for (TZnLoaderColumn& column : Columns)
    if (const auto field = FindField(fields, column.Name); field && column.ActualFieldNo < 0)
      column.ActualFieldNo = fields[*field].ActualFieldNo;
}

// A column that was found in the table may be named like a keyword, or have quotes in its name.
std::string TMySQLLoader::InsertSQL() const {
  const auto name = [this](const TZnLoaderColumn& column) {
    if (column.ActualFieldNo >= 0) return QuoteName(column.Name);
    return QuoteNames ? Quote(column.Name) : QuoteIfNeed(column.Name);
  };
  // With Delayed and _dkIgnore the text begins "INSERT DELAYED IGNORE INTO"; two columns end it
  // with "VALUES (?,?)".
  std::string sql = DuplicateKeys == _dkReplace ? "REPLACE " : "INSERT ";
  if (Delayed) sql += "DELAYED ";
  if (DuplicateKeys == _dkIgnore) sql += "IGNORE ";
  return sql + "INTO " + CheckTableName() + " (" + kelvorn::Join(Columns, ", ", name) + ") VALUES (" +
         kelvorn::Join(Columns, ",", [](const TZnLoaderColumn&) { return std::string("?"); }) + ')';
}

void TMySQLLoader::Prepare() {
  // Built before Reset, so a missing TableName raises its error while an earlier load is still
  // intact. sql_ is set only after LockTable, so a refused lock leaves PutColumnData disallowed.
  std::string sql = InsertSQL();
  Reset();
  LockTable();
  sql_ = std::move(sql);
  const TSQLParser parser(sql_);
  batch_.SetSQL(parser, ScanStatement(parser), /*isRewritten=*/true);
  batch_.Start(1, false);
  rowStart_.clear();
  for (const TZnLoaderColumn& column : Columns) rowStart_.emplace_back(column.DataType);
  row_ = rowStart_;
}

void TMySQLLoader::PutColumnData(int64_t column, int64_t row, const Variant& value) {
  const size_t columns = IsPutColumnDataAllowed() ? row_.size() : Columns.size();
  if (column < 0 || std::cmp_greater_equal(column, columns)) throw Exception("Invalid column number");
  // Rows count from 1 but lastRow_ from 0. With lastRow_ 4 and loadedRows_ 4, row 5 is being
  // filled and row 6 may begin; row 4 is complete and refused.
  if (row <= loadedRows_ || row > lastRow_ + 2) throw Exception("Invalid row number");
  if (!IsPutColumnDataAllowed())
    throw Exception("The PutColumnData method must be called from the OnPutData event only");
  if (row > lastRow_ + 1 && IsFillingRow()) AppendRow();
  row_[column].SetValue(value);
  lastRow_ = row - 1;
}

void TMySQLLoader::DiscardRow() {
  if (!IsFillingRow()) return;
  --lastRow_;
  row_ = rowStart_;
}

void TMySQLLoader::AppendRow() {
  // The values may be views into row_, so row_ is changed only after the batch has taken them.
  values_.clear();
  for (const TParamDesc& param : row_) values_.push_back(param.GetValue());
  if (!batch_.HasRoomFor(values_)) FlushBuffer();
  batch_.Add(values_);
  // Counted before the sending below. Should that fail, this row is no longer being filled, and
  // repeating the PutColumnData call begins the next row without adding this one twice.
  ++loadedRows_;
  if (UseBlankValues)
    for (TParamDesc& param : row_) param.Clear();
  else
    rowStart_ = row_;
  if (!IsStatementFull()) return;
  const size_t rows = batch_.Count(), bytes = batch_.Size();
  FlushBuffer();
  // The statements that follow get as many rows as the first, so that the server reads their text only once; and more
  // once it turns out that a long row had filled that one.
  const bool takesMore = RowsPerQuery <= 0 && bytes < kStatementBytes / 4;
  if (statementRows_ > 0 && !takesMore) return;
  // If 2 rows took 20000 bytes, the next statements get 2 * 163840 / 20000 = 16 rows.
  statementRows_ = takesMore ? rows * kStatementBytes / bytes : rows;
  batch_.Start(statementRows_, true);
}

bool TMySQLLoader::IsStatementFull() const {
  if (RowsPerQuery > 0) return std::cmp_greater_equal(batch_.Count(), RowsPerQuery);
  return batch_.IsPrepared() ? batch_.Count() >= statementRows_ : batch_.Text().size() >= kStatementBytes;
}

void TMySQLLoader::DoLoad() {
  // This may already send the batch; FlushBuffer then finds it empty and does nothing.
  if (IsFillingRow()) AppendRow();
  FlushBuffer();
}

void TMySQLLoader::FlushBuffer() {
  if (batch_.Count() == 0) return;
  // Locks again if a failure gave up the lock or the session has changed since Prepare.
  LockTable();
  try {
    connection_.StartTransaction();
    command_.Begin(connection_.Timeout());
    batch_.Send();
  } catch (const EFailOver& failOver) {
    throw failOver.Error;  // a repetition would lack the rows that were dropped
  } catch (...) {
    UnlockAfterFailure();
    throw;
  }
}

// Unlocking comes last because it talks to the server and may throw; by then the load is already
// forgotten.
void TMySQLLoader::Reset() {
  batch_.Drop();
  batch_.Unprepare();
  statementRows_ = 0;
  sql_.clear();
  lastRow_ = -1;
  loadedRows_ = 0;
  UnlockTable();
}

void TMySQLLoader::LockTable() {
  if (!Lock || IsLocked()) return;
  if (!connection_.AutoCommit() || connection_.IsServerInTransaction())
    throw Exception("Can't perform operation on active transaction");
  connection_.ExecuteSQL("LOCK TABLES " + CheckTableName() + " WRITE");
  // Noted only after the server has granted the lock.
  lockedIn_ = connection_.SessionNumber();
}

void TMySQLLoader::UnlockTable() {
  const bool isLocked = IsLocked() && connection_.IsConnected();
  // Cleared before the statement is sent, so an unlock that fails is not tried again.
  lockedIn_ = 0;
  if (isLocked) connection_.ExecuteSQL("UNLOCK TABLES");
}

// Swallows its own errors, so that FlushBuffer rethrows the one that made the statement fail.
void TMySQLLoader::UnlockAfterFailure() {
  try {
    UnlockTable();
  } catch (const std::exception&) {
    // Then the session is gone, and the lock with it.
  }
}

}  // namespace rynx
