/*
 * Gives access to the rows of a result by item, whether they stream past, are stored in data_, or
 * are stored as keys whose values are read later (smart fetch). An open first closes what was
 * there, and from then on the presence of data_ and smartFetch_ decides the path of each call.
 * Reads end in ValuesOf, which keeps the record taken apart last; whatever replaces a record must
 * reset valuesItem_. Apply sends a change through the updater and then brings the held row in line
 * with it. Values and changes go over sideCommand_, apart from the command that reads the result.
 */
#include "Engine/MyRecordSet.h"

#include <algorithm>

#include "Engine/MyColumnsInfo.h"

namespace rynx {

using kelvorn::Exception;

// Tells whether the server refused just this statement. An interruption, a lock wait timeout or a
// deadlock says nothing about the statement itself, and a deadlock has rolled back the transaction
// as well.
bool FailedAlone(const EMySqlException& error) {
  constexpr int32_t kLockWaitTimeout = 1205;
  constexpr int32_t kDeadlock = 1213;
  const int32_t code = error.ErrorCode();
  return error.IsServerError() && code != kInterrupted && code != kLockWaitTimeout && code != kDeadlock;
}

void TMySQLRecordSet::InitFields(const TMySqlFieldInfos& infos, const TFieldContext& context) {
  fields_ = DescribeFields(infos, context);
}

void TMySQLRecordSet::Open(std::string_view sql, const TFieldContext& context, TFetchMode mode) {
  Close();
  if (!command_.HasResult()) throw Exception("SQL statement doesn't return rows");
  InitFields(command_.Fields(), context);
  sql_ = sql;
  database_ = connection_.MarkDatabase();
  context_.emplace(context);
  mode_ = mode;
  isFetched_ = false;
  // Without data_ the rows stream; the other methods test just that.
  if (mode == fmUniDirectional) return;
  // The callback holds `this`, and data_ calls it whenever it needs more rows.
  data_.emplace(TFieldDescs(fields_.begin(), fields_.end()), [this](TMemData& data) { return FetchBlock(data); });
  try {
    if (mode == fmFetchAll) FetchAll();
  } catch (...) {
    Close();
    throw;
  }
}

void TMySQLRecordSet::OpenSmartFetch(std::string sql, const TFieldContext& context, TSmartFetchOptions options) {
  Close();
  // smartSQL_ owns the text and sql_ is a view of it, so this also holds when the caller's string
  // is gone.
  sql_ = smartSQL_ = std::move(sql);
  database_ = connection_.MarkDatabase();
  context_.emplace(context);
  try {
    // The fields must be known before the keys are looked for, and Source() hands on both.
    InitFields(command_.Describe(sql_), context);
    DetectKeyAndDataFields(command_);
    smartFetch_ = std::make_unique<TSmartFetchInfo>(Source(), context, std::move(options));
    data_ = smartFetch_->FetchKeys(command_, MaxRows);
  } catch (const EMySqlException& error) {
    Close();
    // What it has refused is not the query, which may well run.
    if (FailedAlone(error)) throw ESmartFetchError(error.Message());
    throw;
  } catch (...) {
    Close();
    throw;
  }
}

void TMySQLRecordSet::Open(TMySQLFieldDescs fields, TMemData rows) {
  Close();
  fields_ = std::move(fields);
  data_.emplace(std::move(rows));
  // Deletes the same number again and again, as the rows behind move up: with MaxRows 3 and five
  // rows, number 4 goes twice.
  if (MaxRows)
    while (data_->RecordCount() > MaxRows) data_->DeleteRecord(data_->ItemAt(MaxRows + 1));
  data_->SetToBegin();
}

void TMySQLRecordSet::Reopen() {
  // Rows that the driver made have no query, so they stay as they are.
  if (sql_.empty()) return;
  const std::string_view sql = sql_;
  // A copy, because the open replaces context_ and would otherwise read from what it has just
  // destroyed. The options are likewise passed by value, before Close drops smartFetch_.
  const TFieldContext context = *context_;
  if (smartFetch_) return OpenSmartFetch(smartSQL_, context, smartFetch_->Options());
  Close();
  command_.Execute(sql);
  Open(sql, context, mode_);
}

// The fields stay, so they can still be described. With isFetched_ set, ReadRow finds nothing
// more.
void TMySQLRecordSet::Close() {
  updater_.reset();
  smartFetch_.reset();
  keys_.reset();
  sql_ = {};
  data_.reset();
  rowsRead_ = 0;
  isFetched_ = true;
  valuesItem_ = 0;
  // Must follow the reset of rowsRead_, from which it takes firstKept_: 0 + 1 = 1.
  BeginRowset(0);
}

void TMySQLRecordSet::BreakFetch() {
  command_.BreakExec();
  sideCommand_.BreakExec();
}

bool TMySQLRecordSet::FetchBlock(TMemData& data) {
  // A refusal is final: isFetched_ stays set, and later calls don't ask again.
  if (!isFetched_ && OnBeforeFetch && !OnBeforeFetch()) isFetched_ = true;
  if (isFetched_) return false;
  const size_t rows = std::max<size_t>(1, FetchRows);
  size_t obtained = 0;
  // The count is tested first, or a row would be read and lost at the end of a block. With
  // FetchRows 25, 30 rows come as 25 and 5, and the next call answers false.
  for (; obtained < rows && ReadRow(); ++obtained) data.AppendRecord(command_.Row());
  if (OnAfterFetch) OnAfterFetch();
  return obtained > 0;
}

void TMySQLRecordSet::SetIndexFieldNames(std::string_view names) {
  if (data_)
    data_->SetIndexFieldNames(names);
  else if (!names.empty())
    throw Exception("IndexFieldNames must be empty when UniDirectional is True");
}

// Answers false when the number of records has changed, as the record numbers may then have moved.
// The items are gathered before the loading for the same reason: they stay valid when rows are
// removed.
bool TMySQLRecordSet::LoadRowset(size_t recordNo, size_t rows) {
  if (!smartFetch_) return true;
  std::vector<TItem> items;
  while (items.size() < rows && data_->ItemAt(recordNo) != 0) items.push_back(data_->ItemAt(recordNo++));
  smartFetch_->SetRowset(items);
  const size_t count = RecordCount();
  for (const TItem item : items) CheckFetched(item, std::max(rows, FetchRows));
  return RecordCount() == count;
}

void TMySQLRecordSet::CheckFetched(TItem item, size_t rows) {
  if (!HoldsKeysOnly(*data_, item)) return;
  valuesItem_ = 0;
  connection_.StartTransaction();
  // These rows have gone since their keys were read. They are either removed, which shifts the
  // numbers behind them, or left in place and marked as deleted.
  for (const TItem vanished : smartFetch_->FetchItemData(sideCommand_, *data_, item, rows)) {
    if (smartFetch_->Options().LiveBlockOnSmartFetch)
      RemoveRecord(vanished);
    else
      data_->SetUpdateStatus(vanished, isDeleted);
  }
}

TWireValue TMySQLRecordSet::GetField(TItem item, size_t field) {
  // A prefetched field is answered from the keys, without a trip for the rest of the row.
  if (smartFetch_ && smartFetch_->IsFieldPrefetched(field) && HoldsKeysOnly(*data_, item))
    return data_->GetField(item, field);
  const TRowValues row = GetRecord(item);
  if (row.empty()) throw ESmartFetchError("Record is not found");
  return row[field];
}

TRowValues TMySQLRecordSet::FindRecord(TItem item) {
  if (smartFetch_) {
    CheckFetched(item, FetchRows);
    if (!data_->IsLoaded(item)) return {};
  }
  if (data_) return ValuesOf(item, data_->GetRecord(item));
  // An item before firstKept_ wraps to a huge index and fails the test. With firstKept_ 11 and
  // five kept rows, items 11 to 15 are found.
  return ValuesOf(item, item - firstKept_ < kept_.size() ? &kept_[item - firstKept_] : nullptr);
}

TRowValues TMySQLRecordSet::ValuesOf(TItem item, const TRecord* record) {
  if (!record || !*record) return {};
  if (item != valuesItem_) {
    values_.resize(fields_.size());
    for (size_t i = 0; i < values_.size(); ++i) values_[i] = (*record)[i];
    valuesItem_ = item;
  }
  return values_;
}

size_t TMySQLRecordSet::RecordNoOf(TItem item) {
  // Streamed rows are numbered as they are read, so the item is the record number.
  if (!data_) return GetRecord(item).empty() ? 0 : item;
  return data_->RecordNoOf(item);
}

TSQLParser TMySQLRecordSet::Query() const {
  return TSQLParser(sql_, !connection_.NoBackslashEscapes());
}

TGeneratorSource TMySQLRecordSet::Source() {
  return {fields_, GetKeyAndDataFields(), Query()};
}

const TKeyAndDataFields& TMySQLRecordSet::GetKeyAndDataFields() {
  // The main command may still have rows to deliver, so the side command is used.
  if (!keys_) DetectKeyAndDataFields(sideCommand_);
  return *keys_;
}

void TMySQLRecordSet::DetectKeyAndDataFields(TMySQLCommand& command) {
  RestoreActualNames(Query(), fields_);
  keys_ = rynx::GetKeyAndDataFields(command, Query(), fields_, {.Database = connection_.DatabaseAt(database_)});
}

// Answers nothing when the row is gone or the change needs no statement. After an insert into
// stored rows, `item` names the new row.
std::optional<int64_t> TMySQLRecordSet::Apply(_TStatementType kind, TItem& item, TNewValues values) {
  if (!updater_) updater_ = std::make_unique<TMyUpdater>(sideCommand_, Source());
  TRowValues old = kind == _stInsert ? TRowValues() : GetRecord(item);
  if (kind != _stInsert && old.empty()) return std::nullopt;
  connection_.StartTransaction();
  if (kind != _stInsert && updater_->IsIncomplete(item)) {
    TRecord whole = updater_->Complete(item, old);
    if (!whole) return std::nullopt;
    PutRecord(item, std::move(whole));
    // Read again, since the old values point into the record that has just been replaced.
    old = GetRecord(item);
  }
  values = updater_->Settle(old, values);
  const std::optional<int64_t> affected = updater_->Send(kind, old, values);
  // Also when no row was hit, as it is then gone from the table anyway.
  if (affected && kind == _stDelete) RemoveRecord(item);
  // A row that was not found must not take a new key: that might be another's.
  if (affected.value_or(0) == 0) return affected;
  if (kind == _stUpdate) PutRecord(item, updater_->ChangedRecord(old, values));
  if (kind == _stInsert && data_) {
    item = data_->AppendRecord(updater_->ChangedRecord({}, values));
    if (smartFetch_) data_->SetUpdateStatus(item, isAppended);
  }
  if (kind == _stUpdate || (kind == _stInsert && data_)) updater_->NoteServerValues(kind, item, values);
  return affected;
}

void TMySQLRecordSet::PutRecord(TItem item, TRecord record) {
  valuesItem_ = 0;
  if (data_) {
    data_->UpdateRecord(item, std::move(record));
    if (smartFetch_) data_->SetUpdateStatus(item, isUpdated);
    return;
  }
  // The last row read may be one that was not kept.
  kept_.resize(std::max<size_t>(kept_.size(), item - firstKept_ + 1));
  kept_[item - firstKept_] = std::move(record);
}

void TMySQLRecordSet::RemoveRecord(TItem item) {
  // An empty record marks a streamed row as gone.
  if (!data_) return PutRecord(item, {});
  // Asked before the deletion, after which the item has no number to report.
  const size_t recordNo = data_->RecordNoOf(item);
  data_->DeleteRecord(item);
  if (OnDataChanged) OnDataChanged(recordNo);
}

}  // namespace rynx
