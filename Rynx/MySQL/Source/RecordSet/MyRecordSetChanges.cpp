// How the rows of TMySQLRecordSet find their way back to their table.
#include "RecordSet/MyColumnsInfo.h"
#include "RecordSet/MyRecordSet.h"

namespace rynx {

TSQLParser TMySQLRecordSet::Query() const {
  return TSQLParser(sql_, !connection_.NoBackslashEscapes());
}

const TKeyAndDataFields& TMySQLRecordSet::GetKeyAndDataFields() {
  if (!keys_) TakeKeys(DetectKeyAndDataFields(sideCommand_, Options.Keys));
  return *keys_;
}

TKeyAndDataFields TMySQLRecordSet::DetectKeyAndDataFields(TMySQLCommand& command, TKeySettings settings) {
  RestoreActualNames(Query(), fields_);
  settings.Database = connection_.DatabaseAt(database_);
  return rynx::GetKeyAndDataFields(command, Query(), fields_, settings);
}

void TMySQLRecordSet::TakeKeys(TKeyAndDataFields keys) {
  updater_.reset();
  keys_ = std::move(keys);
  if (data_ && !smartFetch_)
    for (size_t recordNo = 1; recordNo <= data_->RecordCount() && GetTimestampField(); ++recordNo)
      NoteTimestamps(GetRecord(data_->ItemAt(recordNo)));
}

void TMySQLRecordSet::NoteTimestamps(TRowValues row) {
  for (TMyTableInfo& table : keys_->Tables.Items) table.NoteTimestamp(row);
}

std::optional<size_t> TMySQLRecordSet::GetTimestampField() {
  const TMyTableInfo* const table = GetKeyAndDataFields().GetUpdatingTableInfo();
  return table ? table->TimestampField : std::nullopt;
}

void TMySQLRecordSet::SetKeyFields(const std::string& names) {
  Options.Keys.KeyFields = names;
  updater_.reset();
  keys_.reset();
}

void TMySQLRecordSet::SetUpdatingTable(const std::string& name) {
  TKeySettings settings = Options.Keys;
  settings.UpdatingTable = name;
  if (isActive_) TakeKeys(DetectKeyAndDataFields(sideCommand_, settings));
  Options.Keys = std::move(settings);
}

void TMySQLRecordSet::SetFieldsReadOnly() {
  rynx::SetFieldsReadOnly(fields_, GetKeyAndDataFields(), Options.SetFieldsReadOnly);
}

TGeneratedSQL TMySQLRecordSet::GenerateSQL(_TStatementType kind, TItem item) {
  CheckActive();
  TKeyAndDataFields keys = GetKeyAndDataFields();
  if (kind == _stRefresh && Options.FullRefresh) {
    TKeySettings settings = Options.Keys;
    settings.ForceUseAllFields = true;
    keys = DetectKeyAndDataFields(sideCommand_, settings);
  }
  return rynx::GenerateSQL(kind, {fields_, keys, Query()}, item ? GetRecord(item) : TRowValues(), {},
                           {.FullRefresh = Options.FullRefresh || Options.ReadOnly});
}

TMyUpdater& TMySQLRecordSet::Updater() {
  if (!updater_)
    updater_ = std::make_unique<TMyUpdater>(sideCommand_, TGeneratorSource{fields_, GetKeyAndDataFields(), Query()});
  return *updater_;
}

std::optional<int64_t> TMySQLRecordSet::Apply(_TStatementType kind, TItem& item, TNewValues values) {
  TMyUpdater& updater = Updater();
  if (kind != _stInsert && (GetRecord(item).empty() || !CompleteRecord(item))) return std::nullopt;
  // A row whose change was cached is stored already, and leaves by itself.
  const bool isCached = data_ && data_->InCacheProcessing();
  const TRowValues old = kind == _stInsert ? TRowValues()
                         : data_           ? ValuesOf(item, data_->GetOldRecord(item))
                                           : GetRecord(item);
  connection_.StartTransaction();
  values = updater.Settle(old, values);
  const std::optional<int64_t> affected =
      updater.Send(kind, old, encryption_ ? encryption_->EncryptValues(values) : values);
  if (affected && kind == _stDelete && !isCached) RemoveRecord(item);
  // A row that was not found must not take a new key: that might be another's.
  if (affected.value_or(0) == 0 || kind == _stDelete || (kind == _stInsert && !data_)) return affected;
  TRecord changed = updater.ChangedRecord(old, values);
  bool hasNewKey = kind == _stInsert;
  if (kind == _stUpdate) {
    const bool hasKey = !keys_->Keys.empty();
    const auto isNew = [&](size_t i) {
      return (hasKey || CanBeCompared(fields_[i])) &&
             (old[i].IsNull() != changed[i].IsNull() || old[i].Text() != changed[i].Text());
    };
    hasNewKey = std::ranges::any_of(hasKey ? keys_->Keys : keys_->Data, isNew);
    PutRecord(item, std::move(changed));
    if (encryption_) encryption_->NoteEncrypted(item, values);
  } else if (isCached) {
    PutRecord(item, std::move(changed));
  } else {
    item = data_->AppendRecord(std::move(changed));
    if (smartFetch_) data_->SetUpdateStatus(item, isAppended);
  }
  updater.NoteServerValues(kind, item, values);
  NoteWritten(item, hasNewKey || updater.IsIncomplete(item));
  return affected;
}

void TMySQLRecordSet::NoteWritten(TItem item, bool hasNewKey) {
  if (!connection_.IsServerInTransaction()) return;
  const auto transaction = connection_.Transaction();
  // A long cursor may write all of its rows, a thousand in each transaction.
  if (std::exchange(writing_, transaction) != transaction)
    std::erase_if(written_, [](const auto& entry) { return entry.second.Transaction->IsCommitted.load(); });
  TWritten& written = written_[item];
  written = {transaction, hasNewKey || (written.Transaction == transaction && written.HasNewKey)};
}

// Has the row read again when its transaction has ended: what was written may have been taken back, or only a part of
// it, or nothing. A key that we had written may find none, or by now another's: false.
bool TMySQLRecordSet::FollowRollback(TItem item) {
  const auto found = written_.find(item);
  if (found == written_.end() || !found->second.Transaction->IsUndone()) return true;
  if (found->second.HasNewKey) return false;
  Updater().Doubt(item);
  written_.erase(found);
  NoteWritten(item, /*hasNewKey=*/false);  // what is still there may be taken back later
  return true;
}

bool TMySQLRecordSet::CompleteRecord(TItem item) {
  if (!FollowRollback(item)) return false;
  if (!updater_ || !updater_->IsIncomplete(item)) return true;
  const TRowValues row = GetRecord(item);
  if (row.empty()) return false;
  connection_.StartTransaction();
  const auto transaction = connection_.Transaction();
  try {
    if (TRecord whole = updater_->Complete(item, row, encryption_.get())) {
      PutRecord(item, std::move(whole));
      return true;
    }
  } catch (const EMySqlException& error) {
    if (!FailedAlone(error, *transaction)) throw;
  }
  updater_->GiveUp(item);
  return false;
}

void TMySQLRecordSet::PutRecord(TItem item, TRecord record) {
  valuesItem_ = 0;
  if (data_) {
    if (data_->CachedUpdates())
      data_->LoadRecord(item, std::move(record));  // the server has it, so that there is no change to be cached
    else
      data_->UpdateRecord(item, std::move(record));
    if (smartFetch_) data_->SetUpdateStatus(item, isUpdated);
    return;
  }
  // The last row read may be one that was not kept.
  kept_.resize(std::max<size_t>(kept_.size(), item - firstKept_ + 1));
  kept_[item - firstKept_] = std::move(record);
}

void TMySQLRecordSet::RemoveRecord(TItem item) {
  if (!data_) return PutRecord(item, {});
  const size_t recordNo = data_->RecordNoOf(item);
  if (smartFetch_) data_->SetUpdateStatus(item, isDeleted);  // there is nothing left to load
  data_->DeleteRecord(item);
  if (OnDataChanged) OnDataChanged(recordNo);
}

}  // namespace rynx
