// The rows of a result. Only the record set knows whether they stream past or are stored.
#pragma once

#include <functional>
#include <unordered_map>

#include "Columns/MyFieldMapping.h"
#include "RecordSet/MyRecordSetOptions.h"
#include "RecordSet/MyRecordSetUpdater.h"
#include "SQL/PropertyCodes.h"

namespace rynx {

enum class TFetchMode : uint8_t {
  fmUniDirectional,  // rows stream past, in constant memory
  fmOnDemand,        // rows are stored as the position comes to them
  fmFetchAll,        // rows are stored at the open
};
using enum TFetchMode;

// In every mode a row is named by its TItem, which no other row of the result ever gets. Values that are handed out
// stay in place until the next call that is not const; there are none for a row that is gone. Belongs to one thread,
// apart from BreakFetch.
class TMySQLRecordSet {
 public:
  TMySQLRecordSet(TMySQLConnection& connection, TMySQLCommand& command)
      : connection_(connection), command_(command), sideCommand_(connection) {}
  TMySQLRecordSet(const TMySQLRecordSet&) = delete;

  // ---- Settings

  TRecordSetOptions Options;
  TMyMapRules DataTypeMap;  // goes before the rules of the context
  size_t MaxRows = 0;       // 0: all
  size_t FetchRows = 25;    // that are stored at a time; with smart fetch, read at least
  // Around each such block. The first answers false to end the result here.
  std::function<bool()> OnBeforeFetch;
  std::function<void()> OnAfterFetch;
  // Whether the rows have come that an open stores at once, or a run of smart fetch. Not for rows that stream past.
  std::function<void(bool succeeded)> AfterExecFetch;
  // In Reopen, when the old rows are gone and before the query runs. Not with smart fetch, which opens anew.
  std::function<void()> OnReopen;
  // Around each run of smart fetch, also one that fails: for an owner that is connected only while it has to be.
  std::function<void()> OnConnectRequest;
  std::function<void()> OnDisconnectRequest;
  // The stored row with this number has left the result.
  std::function<void(size_t recordNo)> OnDataChanged;

  // For Options.EncryptedFields, from the next open. It must stay in place; null for none.
  void SetEncryptor(TZnEncryptor* encryptor) { encryptor_ = encryptor; }
  void SetProp(TPropertyCode code, const Variant& value);
  Variant GetProp(TPropertyCode code);

  // ---- Opening and closing

  // Takes the columns of a result that is not open.
  void InitFields(const TMySqlFieldInfos& infos, const TFieldContext& context);
  const TMySQLFieldDescs& Fields() const { return fields_; }

  // Opens the result that the command stands at, and stands before its first row. `sql` is the query that has given
  // it, where there is a single one, and must stay in place. Rows with encrypted or mapped fields are always stored.
  void Open(std::string_view sql, const TFieldContext& context, TFetchMode mode);
  // Runs the text first, as the options say.
  void OpenQuery(std::string sql, const TFieldContext& context);
  // Likewise the text that was left with the command, with the values of its parameters.
  void OpenCommand(const TFieldContext& context);
  // Runs a query that has its values written in, and keeps the keys of its rows. Throws ESmartFetchError for one that
  // cannot be read that way.
  void OpenSmartFetch(std::string sql, const TFieldContext& context, TSmartFetchOptions options);
  void OpenSmartFetch(std::string sql, const TFieldContext& context) {
    BeginCommands();
    OpenSmartFetch(std::move(sql), context, Options.SmartFetch);
  }
  bool IsSmartFetch() const { return smartFetch_ != nullptr; }
  // Rows that the driver has made itself.
  void Open(TMySQLFieldDescs fields, TMemData rows);
  // Runs the query again. It may have parameters only after OpenCommand, and takes the values that they have now. The
  // settings of Data() last.
  void Reopen();
  // The results that follow stay with the command.
  void Close();
  // Closes, and answers whether another result follows for OpenNext.
  bool CheckNextResult();
  // Gives up the rows and results that are still to come. Stored rows stay.
  void SkipResults();
  // Likewise, and has the server forget what the command has prepared: before the connection is closed.
  void Disconnect();
  // Whether nothing more is needed of the server to read the rows.
  bool CanDisconnect() const;

  // ---- Rows

  // The rows where they are stored, to be filtered, cloned or given cached updates; null where they stream past. With
  // smart fetch they may have no more than their keys.
  TMemData* Data() {
    isDataShared_ = true;
    return data_ ? &*data_ : nullptr;
  }
  // Rows that have come so far.
  size_t RecordCount() const { return data_ ? data_->RecordCount() : rowsRead_; }
  // Stores all that are still to come.
  void FetchAll() {
    if (data_) data_->FetchAll();
  }
  // As in TMySQLCommand, for the statements that read rows by their keys or change them.
  void Begin(int timeout) { sideCommand_.Begin(timeout); }
  // For another thread: what is being read or sent, or is next, fails.
  void BreakFetch();

  // Begins a rowset at the next row. Of rows that stream past, so many from here on stay at hand for GetRecord until
  // the next rowset; the last one read always is, and costs no copy.
  void BeginRowset(size_t keptRows) {
    kept_.clear();
    firstKept_ = rowsRead_ + 1;
    toKeep_ = keptRows;
  }
  // Asks for what the stored rows of a rowset lack. With smart fetch that may be the rows, which then stay until the
  // next rowset. False when rows have dropped out of the result meanwhile, and others have these numbers.
  bool LoadRowset(size_t recordNo, size_t rows);
  // Names rows that will be asked for one by one. What they lack then comes for all at once.
  void SetRowset(std::vector<TItem> items) {
    if (smartFetch_) smartFetch_->SetRowset(std::move(items));
  }
  bool GetNextRecord() { return data_ ? data_->GetNextRecord() : NextStreamed(); }
  // Rows that have streamed past don't come back.
  bool GetPriorRecord() { return data_ && data_->GetPriorRecord(); }
  // For stored rows, as in TMemData.
  bool SetRecordNo(size_t recordNo) { return data_ && data_->SetRecordNo(recordNo); }
  void SetToEnd() { SetRecordNo(SIZE_MAX); }
  // Also for the results that are opened later. Texts go by the connection's DefaultSortType unless they name one.
  void SetIndexFieldNames(const std::string& names);

  // Of the row that a move has come to.
  TItem CurrentItem() const { return data_ ? data_->CurrentItem() : rowsRead_; }
  TRowValues Row() { return data_ ? GetRecord(CurrentItem()) : command_.Row(); }

  // Neither moves the position. The number in the result counts from 1, and is 0 for a row that is gone.
  TRowValues GetRecord(TItem item) { return IsAtCommand(item) ? command_.Row() : FindRecord(item); }
  size_t RecordNoOf(TItem item);
  // One value of a row that is there.
  TWireValue GetField(TItem item, size_t field);
  // A copy of it; nothing for NULL. Texts have CR LF for their line ends where the connection's ConvertEOL says so.
  std::optional<std::string> GetFieldData(TItem item, size_t field);

  // As ReadFieldValue gives it, and then in the type that its mapping rule wants.
  Variant GetFieldAsVariant(TItem item, size_t field, bool needConvert = true);
  // Null for a field that is not converted on demand.
  const TFieldMapping* GetMapping(size_t field) const;
  // Whether the server holds the value encrypted.
  bool GetEncrypted(TItem item, size_t field);

  // ---- Changes

  // Asks the server once for each result.
  const TKeyAndDataFields& GetKeyAndDataFields();
  std::optional<size_t> GetTimestampField();
  // As in TKeySettings, but also for the result that is open.
  const std::string& KeyFields() const { return Options.Keys.KeyFields; }
  void SetKeyFields(const std::string& names);
  void SetUpdatingTable(const std::string& name);
  // Marks the fields as Options.SetFieldsReadOnly says.
  void SetFieldsReadOnly();

  // Inserts, updates or deletes a row in the updating table, and then here. `item` receives the row that an insert
  // has stored, if rows are. Answers how many rows of the table were hit; nothing when there is no statement for it,
  // or none that is sure to find this row.
  std::optional<int64_t> Apply(_TStatementType kind, TItem& item, TNewValues values);
  // The same with values as GetFieldAsVariant gives them. An empty variant is one that was not changed. A handler
  // that applies cached updates calls it with the current item.
  std::optional<int64_t> PostRecord(_TStatementType kind, TItem& item, std::span<const Variant> values);
  // Asks for the values that the server has put into a row that was changed here, defaults for one. False when the
  // row is not found again for sure. LoadRowset and Apply do this themselves.
  bool CompleteRecord(TItem item);
  // The statements that lock a row or read it again, and with item 0 those for the whole result. A quick refresh asks
  // for what is as new as the latest stored row; where rows stream past or are read by their keys, for all.
  TGeneratedSQL GenerateSQL(_TStatementType kind, TItem item = 0);

 private:
  bool ReadRow() {
    if (isFetched_ || (MaxRows && rowsRead_ >= MaxRows)) return false;
    isFetched_ = !command_.Fetch();
    rowsRead_ += !isFetched_;
    return !isFetched_;
  }
  bool NextStreamed() {
    if (!ReadRow()) return false;
    if (kept_.size() < toKeep_) kept_.emplace_back(command_.Row());
    return true;
  }
  // Whether it is the row that has streamed in last, and no copy of it counts.
  bool IsAtCommand(TItem item) const {
    return !data_ && item == rowsRead_ && !isFetched_ && item >= firstKept_ + kept_.size();
  }
  void BeginCommands();
  void ExecQuery(const TFieldContext& context, TFetchMode mode);
  void OpenOwnSQL(const TFieldContext& context, TFetchMode mode);
  void ExecCommand(const TFieldContext& context, TFetchMode mode);
  void ExecFetch(const std::function<void()>& fetch);
  void FetchDataByKey(TItem item, size_t rows);
  TRowValues FindRecord(TItem item);
  bool FetchBlock(TMemData& data);
  TRowValues ValuesOf(TItem item, const TRecord* record);
  void CheckFetched(TItem item, size_t rows);
  void SortItems(std::string_view names);
  void InitMappings();
  void CheckActive() const;
  TSQLParser Query() const;
  TKeyAndDataFields DetectKeyAndDataFields(TMySQLCommand& command, TKeySettings settings);
  void TakeKeys(TKeyAndDataFields keys);
  void NoteTimestamps(TRowValues row);
  void PutRecord(TItem item, TRecord record);
  TMyUpdater& Updater();
  void NoteWritten(TItem item, bool hasNewKey);
  bool FollowRollback(TItem item);
  void RemoveRecord(TItem item);

  TMySQLConnection& connection_;
  TMySQLCommand& command_;
  TMySQLCommand sideCommand_;  // leaves the results that follow with the other
  std::string_view sql_;
  std::string ownSQL_;  // where the caller does not keep it
  std::optional<TFieldContext> context_;
  TFetchMode mode_ = fmUniDirectional;
  TMySQLFieldDescs fields_;
  size_t rowsRead_ = 0;    // from the command
  bool isFetched_ = true;  // it has no more
  bool isActive_ = false;
  void (TMySQLRecordSet::*exec_)(const TFieldContext&, TFetchMode) = nullptr;  // gave the result, where we ran it
  bool isAtNextResult_ = false;  // the command has left the result that was opened last

  std::optional<TMemData> data_;  // none: the rows stream past
  std::string indexFieldNames_;
  std::vector<TRecord> kept_;
  TItem firstKept_ = 1;
  size_t toKeep_ = 0;

  std::vector<std::optional<TFieldMapping>> mappings_;  // by field; empty when none has one
  TZnEncryptor* encryptor_ = nullptr;
  std::vector<std::string> encryptedFields_;
  std::unique_ptr<TFieldEncryption> encryption_;

  TDatabaseMark database_;  // in which the query ran
  std::optional<TKeyAndDataFields> keys_;
  std::unique_ptr<TMyUpdater> updater_;
  // The rows that were written in transactions which the server may still roll back, or has.
  struct TWritten {
    std::shared_ptr<const TMySqlOutcome> Transaction;
    bool HasNewKey;
  };
  std::unordered_map<TItem, TWritten> written_;
  // The last of those transactions.
  std::shared_ptr<const TMySqlOutcome> writing_;
  std::optional<TKeyAndDataFields> fetchKeys_;  // of smart fetch, whatever settings change meanwhile
  std::unique_ptr<TSmartFetchInfo> smartFetch_;

  // The record that was taken apart last: SQLGetData asks for it with each column.
  TItem valuesItem_ = 0;
  bool isDataShared_ = false;  // others may change it meanwhile
  std::vector<TWireValue> values_;
};

using TZnRecordSet = TMySQLRecordSet;

// All rows of a statement of the driver's own, under the connection time-out; null when there are none.
std::shared_ptr<TMySQLRecordSet> OpenRecordSet(TMySQLConnection& connection, std::string sql);

}  // namespace rynx
