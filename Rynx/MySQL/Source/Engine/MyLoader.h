// Fills a table: values are put one by one, and go to the server in statements of many rows.
#pragma once

#include "Engine/MyBatch.h"
#include "Engine/MyParamDesc.h"
#include "SQL/PropertyCodes.h"

namespace rynx {

struct TZnLoaderColumn {
  std::string Name;
  TDataType DataType = dtUnknown;
  TSubDataType SubDataType = stNone;
  int ActualFieldNo = -1;  // in the table; -1 until it is found
  uint32_t Precision = 0;  // these two of numbers
  uint16_t Scale = 0;
  uint32_t Size = 0;      // and these of all others: the length
  uint32_t DataSize = 0;  // and the bytes that a value takes at most; 0 for large objects
};

// Names are found in any letter case.
struct TZnLoaderColumns : std::vector<TZnLoaderColumn> {
  using vector::vector;

  std::optional<size_t> GetColumnIndexByName(std::string_view name) const;
  TZnLoaderColumn* FindColumnByName(std::string_view name);
  // Raises an error when there is none.
  TZnLoaderColumn& GetColumnByName(std::string_view name);
};

enum class _TMyDuplicateKeys : uint8_t { _dkNone, _dkIgnore, _dkReplace };
using enum _TMyDuplicateKeys;
constexpr _TMyDuplicateKeys LastOf(_TMyDuplicateKeys) {
  return _dkReplace;
}

// A load is: Prepare, PutColumnData for each value of each row, DoLoad, Finish. When the server refuses a statement
// its rows are dropped, and the load may go on with the call that failed. Belongs to one thread.
class TMySQLLoader {
 public:
  explicit TMySQLLoader(TMySQLConnection& connection) : connection_(connection), command_(connection) {}
  TMySQLLoader(const TMySQLLoader&) = delete;
  // Sends nothing. The table of a load that was not finished stays locked until the connection's next statement.
  ~TMySQLLoader();

  // All these are set before Prepare.
  std::string TableName;  // as a statement would have it, perhaps with its database
  TZnLoaderColumns Columns;
  bool SkipReadOnlyFieldDescs = true;
  bool QuoteNames = false;     // also those of columns that don't seem to need it
  bool UseBlankValues = true;  // a column that gets no value in a row is NULL; else it has that of the row before
  bool Lock = false;           // not within a transaction, nor with manual commit: locking and unlocking commit
  bool Delayed = false;
  int32_t RowsPerQuery = 0;  // at most; 0 or less for some 160 KB of them
  _TMyDuplicateKeys DuplicateKeys = _dkNone;

  void SetProp(TPropertyCode code, const Variant& value);
  Variant GetProp(TPropertyCode code);

  // Replaces the columns by those of the table.
  void CreateColumns();
  // Finds the numbers of the columns that were added by hand.
  void CheckColumnsInfo();

  void Prepare();
  // Columns count from 0, rows from 1. The row is the one that is being filled, or the next.
  void PutColumnData(int64_t column, int64_t row, const Variant& value);
  // Forgets the row that is being filled; its number is the next again.
  void DiscardRow();
  // Sends all that was put.
  void DoLoad();
  // These end the load. What was not sent is dropped.
  void Finish() { Reset(); }
  void Reset();

  bool IsPutColumnDataAllowed() const { return !sql_.empty(); }
  // The row that was begun last, counted from 0; -1 before the first.
  int64_t LastRow() const { return lastRow_; }
  // Those that are complete: sent, or about to be.
  int64_t LoadedRows() const { return loadedRows_; }

 private:
  std::string CheckTableName() const;
  TMySQLFieldDescs DescribeTable();
  std::string InsertSQL() const;
  bool IsFillingRow() const { return lastRow_ >= loadedRows_; }
  void AppendRow();
  bool IsStatementFull() const;
  void FlushBuffer();
  bool IsLocked() const { return lockedIn_ != 0 && lockedIn_ == connection_.SessionNumber(); }
  void LockTable();
  void UnlockTable();
  void UnlockAfterFailure();

  TMySQLConnection& connection_;
  TMySQLCommand command_;
  TMyBatch batch_{command_};
  std::string sql_;           // for one row; empty outside a load
  size_t statementRows_ = 0;  // 0 until one was full
  uint32_t lockedIn_ = 0;     // the number of the session that holds the lock; 0: none
  int64_t lastRow_ = -1;
  int64_t loadedRows_ = 0;
  std::vector<TParamDesc> row_;
  std::vector<TParamDesc> rowStart_;  // what a row has before anything is put
  std::vector<TParamValue> values_;
};

using TZnLoader = TMySQLLoader;

}  // namespace rynx
