// The rows of a result. Only the record set knows whether they stream past or are stored.
#pragma once

#include <functional>

#include "Data/MemData.h"
#include "Engine/MyCommand.h"

namespace rynx {

// A value for each field. Empty: there is no such row.
using TRowValues = std::span<const TWireValue>;

enum class TFetchMode : uint8_t {
  fmUniDirectional,  // rows stream past, in constant memory
  fmOnDemand,        // rows are stored as the position comes to them
  fmFetchAll,        // rows are stored at the open
};
using enum TFetchMode;

// In every mode a row is named by its TItem, which no other row of the result ever gets. Values that are handed out
// stay in place until the next call that is not const. Belongs to one thread, apart from BreakFetch.
class TMySQLRecordSet {
 public:
  explicit TMySQLRecordSet(TMySQLCommand& command) : command_(command) {}
  TMySQLRecordSet(const TMySQLRecordSet&) = delete;

  // Takes the columns of a result, open or not.
  void InitFields(const TMySqlFieldInfos& infos, const TFieldContext& context);
  const TMySQLFieldDescs& Fields() const { return fields_; }

  // Opens the result that the command stands at, and stands before its first row. `sql` is the query that has given
  // it, where there is a single one, and must stay in place.
  void Open(std::string_view sql, const TFieldContext& context, TFetchMode mode);
  // Rows that the driver has made itself.
  void Open(TMySQLFieldDescs fields, TMemData rows);
  // Runs the query again, which must have no parameters.
  void Reopen();
  // The results that follow stay with the command.
  void Close();

  // Rows that have come so far.
  size_t RecordCount() const { return data_ ? data_->RecordCount() : rowsRead_; }
  // Stores all that are still to come.
  void FetchAll() {
    if (data_) data_->FetchAll();
  }
  // For another thread: what is being read, or is read next, fails.
  void BreakFetch() { command_.BreakExec(); }

  // Begins a rowset at the next row. Of rows that stream past, so many from here on stay at hand for GetRecord until
  // the next rowset; the last one read always is, and costs no copy.
  void BeginRowset(size_t keptRows) {
    kept_.clear();
    firstKept_ = rowsRead_ + 1;
    toKeep_ = keptRows;
  }
  bool GetNextRecord() { return data_ ? data_->GetNextRecord() : NextStreamed(); }
  // Rows that have streamed past don't come back.
  bool GetPriorRecord() { return data_ && data_->GetPriorRecord(); }
  // For stored rows, as in TMemData.
  bool SetRecordNo(size_t recordNo) { return data_ && data_->SetRecordNo(recordNo); }
  void SetIndexFieldNames(std::string_view names);

  // Of the row that a move has come to.
  TItem CurrentItem() const { return data_ ? data_->CurrentItem() : rowsRead_; }
  TRowValues Row() { return data_ ? GetRecord(CurrentItem()) : command_.Row(); }

  // Neither moves the position. The number in the result counts from 1, and is 0 for a row that is gone.
  TRowValues GetRecord(TItem item);
  size_t RecordNoOf(TItem item);

  size_t MaxRows = 0;     // 0: all
  size_t FetchRows = 25;  // that are stored at a time
  // Around each such block. The first answers false to end the result here.
  std::function<bool()> OnBeforeFetch;
  std::function<void()> OnAfterFetch;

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
  bool FetchBlock(TMemData& data);
  TRowValues ValuesOf(TItem item, const TRecord* record);

  TMySQLCommand& command_;
  std::string_view sql_;
  std::optional<TFieldContext> context_;
  TFetchMode mode_ = fmUniDirectional;
  TMySQLFieldDescs fields_;
  size_t rowsRead_ = 0;    // from the command
  bool isFetched_ = true;  // it has no more

  std::optional<TMemData> data_;  // none: the rows stream past
  std::vector<TRecord> kept_;
  TItem firstKept_ = 1;
  size_t toKeep_ = 0;

  // The record that was taken apart last: SQLGetData asks for it with each column.
  TItem valuesItem_ = 0;
  std::vector<TWireValue> values_;
};

}  // namespace rynx
