// The rows of a result that can be read in any direction, changed and sorted.
#pragma once

#include <functional>

#include "Data/FieldValue.h"

namespace rynx {

struct TSortColumn {
  size_t Field = 0;
  bool DescendingOrder = false;
  TSortType SortType = stCaseSensitive;
};

// Reads "NAME DESC; [Order Date] CIS, id": names of fields, in brackets or quotes where they need it; behind each of
// them DESC or ASC, and CS, CIS or BIN for the order of texts. Raises an error for anything else.
std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text, const TFieldDescs& fields);

// Names a row for as long as the data live, wherever it moves. Rows are counted from 1 as they come; a number is
// never given again.
using TItem = uint32_t;

// Belongs to one thread at a time.
class TMemData {
 public:
  // Appends the next rows; false when there are no more.
  using TFetch = std::function<bool(TMemData&)>;

  // Rows are fetched when the position comes to them.
  explicit TMemData(TFieldDescs fields, TFetch fetch = {}) : fields_(std::move(fields)), fetch_(std::move(fetch)) {}

  const TFieldDescs& Fields() const { return fields_; }
  // Rows that are here; more may follow.
  size_t RecordCount() const { return order_.size(); }

  // The position: the place of the current row, counted from 1. 0 before the first row, one more than there are rows
  // behind the last.
  size_t RecordNo() const { return position_; }
  // Moves as far as there are rows, and answers whether a row is there.
  bool SetRecordNo(size_t recordNo);
  void SetToBegin() { SetRecordNo(0); }
  void SetToEnd() { SetRecordNo(SIZE_MAX); }
  bool GetNextRecord() { return SetRecordNo(position_ + 1); }
  bool GetPriorRecord() { return position_ > 0 && SetRecordNo(position_ - 1); }

  // 0 when there is no row at the position.
  TItem CurrentItem() const;
  // False for a row that was deleted; the position stays then.
  bool SetToItem(TItem item);
  // Null for a row that was deleted. Good until the row changes.
  const TRecord* GetRecord(TItem item) const;

  // Changes leave the position where it is: on its row, before the first or behind the last. When the current row is
  // deleted it is the row before, so that GetNextRecord comes to the one that followed.

  // Behind the last row; in sorted data at its place.
  TItem AppendRecord(TRecord record);
  // Of a row that has not been deleted.
  void UpdateRecord(TItem item, TRecord record);
  void DeleteRecord(TItem item);

  // Sorts the rows, as ParseIndexFieldNames reads it. Equal ones stay in the order in which they came, and with an
  // empty text so do all.
  void SetIndexFieldNames(std::string_view text);

 private:
  bool Fetch();
  bool IsBefore(TItem a, TItem b) const;
  // Where the row stands, or would stand, in the order of the rows.
  size_t PlaceOf(TItem item) const;
  void Insert(TItem item);
  void Remove(TItem item);

  TFieldDescs fields_;
  TFetch fetch_;               // empty once it has nothing more
  std::vector<TRecord> rows_;  // by their numbers
  std::vector<TItem> order_;
  std::vector<TSortColumn> sortColumns_;
  size_t position_ = 0;
};

}  // namespace rynx
