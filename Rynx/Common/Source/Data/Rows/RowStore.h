// The inside of TMemData: what it shares with its clones.
#pragma once

#include <deque>
#include <unordered_map>

#include "Data/MemData.h"
#include "Data/Rows/RowOrder.h"
#include "Data/StringHeap.h"

namespace rynx {

// What few rows have.
struct TRowState {
  TItemStatus Status = isUnmodified;
};

// A plain row costs its record and a pointer; all else is kept aside, for the rows that need it.
class TRowStore {
 public:
  std::shared_ptr<TRecordLayout> Layout = std::make_shared<TRecordLayout>();
  TStringHeap Heap;        // for the records of rows as they first came
  TMemData::TFetch Fetch;  // empty once it has nothing more
  bool IsFetching = false;
  std::unordered_map<TItem, TRowState> States;
  std::vector<TDataView*> Views;  // all that stand on these rows

  const TRowOrder& Order() const { return order_; }
  const TRecord* Find(TItem item) const {
    return item - 1 < records_.size() && records_[item - 1] ? &records_[item - 1] : nullptr;
  }
  TItemStatus StatusOf(TItem item) const;
  bool IsLoaded(TItem item) const { return item > isKeyOnly_.size() || !isKeyOnly_[item - 1]; }
  void SetLoaded(TItem item, bool isLoaded);

  // Before another row or, with 0, behind the last; in sorted rows at its place.
  TItem Add(TRecord record, TItem before);
  // Moves the row to its place, and answers the record that it had.
  TRecord Put(TItem item, TRecord record);
  // Views that stood on it go to the row before.
  void Remove(TItem item);

  const std::vector<TSortColumn>& SortColumns() const { return sortColumns_; }
  void Sort(std::vector<TSortColumn> columns);

 private:
  using TRow = TRowOrder::TRow;

  TRow PlaceFor(TRow row);
  bool IsBefore(TRow a, TRow b) const;
  TRow SavedOrderOf(TRow row) const { return row < savedOrder_.size() ? savedOrder_[row] : row; }
  void SortBy(const TSortColumn& column, std::vector<TRow>& rows) const;

  std::deque<TRecord> records_;  // by item; those of removed rows are empty
  std::vector<bool> isKeyOnly_;  // by item, up to the last that ever was
  TRowOrder order_;
  std::vector<TSortColumn> sortColumns_;
  std::vector<TRow> savedOrder_;  // by item: its place before the rows were sorted
};

// A position on rows. It is apart from its TMemData so that the rows can point to it while that is moved.
struct TDataView {
  explicit TDataView(std::shared_ptr<TRowStore> rows);
  TDataView(const TDataView&) = delete;
  ~TDataView();

  std::shared_ptr<TRowStore> Rows;
  TItem Current = 0;
  bool IsAtEnd = false;  // without a current row: behind the last, not before the first
};

}  // namespace rynx
