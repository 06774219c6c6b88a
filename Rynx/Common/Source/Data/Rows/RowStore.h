// The inside of TMemData: what it shares with its clones.
#pragma once

#include <deque>
#include <map>
#include <unordered_map>

#include "Data/MemData.h"
#include "Data/Rows/RowOrder.h"
#include "Data/StringHeap.h"

namespace rynx {

// What few rows have.
struct TRowState {
  TItemStatus Status = isUnmodified;
  TUpdateRecAction UpdateResult = urNone;
  bool IsNew = false;       // it was appended, whatever has happened to it since
  uint64_t CacheEntry = 0;  // 0: its change is not cached
  TStoredRow Rollback;      // what the server has, as far as is known; no record when that is the row itself
  TStoredRow Restore;       // what it had before the changes were applied
};

struct TRowFilters {
  std::shared_ptr<TFilter> Condition;
  TMemData::TFilterFunc Func, MDFunc, RangeFunc;
  TItemTypes ItemTypes = {isUnmodified, isUpdated, isAppended};

  bool ReadValues() const { return Func || MDFunc || RangeFunc || (Condition && Condition->Expression()); }
  bool Keep(const TRecordBuffer& row) const;
};

// Keeps the rows in their order and knows which are visible. A plain row costs its record and a pointer; all else is
// kept aside, for the rows that need it.
class TRowStore {
 public:
  // What lasts when the rows go.
  TRowSource Source;
  std::shared_ptr<TRecordLayout> Layout = std::make_shared<TRecordLayout>();  // another one for other fields
  std::function<void(TRecordBuffer&)> OnGetCachedBuffer;
  std::string IndexFieldNames;
  TRowFilters Filters;
  TConstraints Constraints, FieldConstraints;
  std::vector<TDataView*> Views;  // all that stand on these rows
  bool Prepared = false;
  bool CachedUpdates = false;
  bool LocalUpdate = false;

  bool HasMore = false;  // to fetch
  bool IsFetching = false;
  bool RecordSearch = false;
  bool InCacheProcessing = false;
  uint64_t RefreshIteration = 0;  // another one, in all the process, whenever the rows go
  TStringHeap Heap;               // for the records of rows as they first came
  std::unordered_map<TItem, TRowState> States;
  std::map<uint64_t, TItem> Cache;  // the changed rows by their entries, which count up

  void Clear();

  const TRowOrder& Order() const { return order_; }
  const TRecord* Find(TItem item) const {
    return item - 1 < records_.size() && records_[item - 1] ? &records_[item - 1] : nullptr;
  }
  TRowObjects ObjectsOf(TItem item) const;
  // With its calculated fields.
  void Read(TItem item, TRecordBuffer& buffer) const;
  bool HasUnstoredCalculatedFields() const;
  bool IsLoaded(TItem item) const { return item > isKeyOnly_.size() || !isKeyOnly_[item - 1]; }
  void SetLoaded(TItem item, bool isLoaded);

  // Before another row or, with 0, behind the last.
  TItem Add(TStoredRow row, TItem before);
  // Answers what the row was.
  TStoredRow Exchange(TItem item, TStoredRow row);
  // Follows each of those two, and a change of status: moves the row to its sorted place, and shows or hides it. It
  // comes last because the owner's functions that it calls may fail.
  void Place(TItem item);
  // Views that stood on it go to the row before.
  void Remove(TItem item);

  TItemStatus StatusOf(TItem item) const;
  bool GathersChanges() const { return CachedUpdates && !LocalUpdate; }
  // The state of a row that has changed again, or for the first time.
  TRowState& AddCacheItem(TItem item);
  void RemoveCacheItem(TItem item);

  bool OmitRecord(TItem item) const;
  // All rows or, after an error, none. Those of which only the keys are there are loaded to be judged.
  void Refilter(const std::function<void(TItem)>& load);

  const std::vector<TSortColumn>& SortColumns() const { return sortColumns_; }
  void Sort(std::vector<TSortColumn> columns);

 private:
  using TRow = TRowOrder::TRow;

  void MoveToSortedPlace(TRow row);
  bool IsBefore(TRow a, TRow b) const;
  TRow SavedOrderOf(TRow row) const { return row < savedOrder_.size() ? savedOrder_[row] : row; }
  void SortBy(const TSortColumn& column, std::vector<TRow>& rows) const;
  // A value that is not stored is worked out, and kept in `room`.
  TWireValue SortValue(TRow row, size_t field, TRecord& room) const;

  std::deque<TRecord> records_;  // by item; those of removed rows are empty
  std::unordered_map<TItem, TRowObjects> objects_;
  std::vector<bool> isKeyOnly_;  // by item, up to the last that ever was
  uint64_t lastCacheEntry_ = 0;
  bool isRefiltering_ = false;  // what is loaded meanwhile is shown or hidden with the others
  TRowOrder order_;
  std::vector<TSortColumn> sortColumns_;
  std::vector<TRow> savedOrder_;  // by item: its place before the rows were sorted
};

// A position on rows. It is apart from its TMemData so that the rows can point to it while that is moved.
struct TDataView {
  TDataView() { Bind(std::make_shared<TRowStore>()); }
  TDataView(const TDataView&) = delete;
  ~TDataView();

  // Closed, and before the first row.
  void Bind(std::shared_ptr<TRowStore> rows);
  void CloseClonedData();

  std::shared_ptr<TRowStore> Rows;
  std::shared_ptr<TRowStore> OwnRows;  // of a clone: what it goes back to
  TItem Current = 0;
  bool IsAtEnd = false;  // without a current row: behind the last, not before the first
  bool Active = false;
  const TDataView* Source = nullptr;  // of a clone, while that stands on these rows
  bool IsTold = false;                // that its source has closed
  TDataEvents Events;

 private:
  void Leave();
};

inline TRowStore& TMemData::Rows() const {
  return *view_->Rows;
}

}  // namespace rynx
