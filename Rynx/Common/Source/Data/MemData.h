// The rows of a result that can be read in any direction, changed and sorted.
#pragma once

#include <functional>

#include "Data/FieldValue.h"
#include "Data/Rows/RecordLayout.h"
#include "Data/Rows/SortColumns.h"

namespace rynx {

class TRowStore;
struct TDataView;

// Names a row for as long as the data are open, wherever it moves. Rows are counted from 1 as they come; a number is
// never given again. 0 is no row.
using TItem = uint64_t;

enum class TItemStatus : uint8_t { isUnmodified, isUpdated, isAppended, isDeleted };
using enum TItemStatus;

// A step to any row or item takes constant time while the rows stand as they came, and logarithmic time once one was
// moved, hidden or deleted; so does every change of a row. Belongs to one thread at a time.
class TMemData {
 public:
  // Appends the next rows; false when there are no more.
  using TFetch = std::function<bool(TMemData&)>;

  // Rows are fetched when the position comes to them.
  explicit TMemData(TFieldDescs fields, TFetch fetch = {});
  TMemData(TMemData&&) noexcept;
  TMemData& operator=(TMemData&&) noexcept;
  ~TMemData();

  const TFieldDescs& Fields() const;
  TDataOptions& Options();

  // ---- Moving

  // Rows that are here; more may follow.
  size_t RecordCount() const;
  void FetchAll();

  // The position: the place of the current row, counted from 1. 0 before the first row, one more than there are rows
  // behind the last.
  size_t RecordNo() const;
  // Moves as far as there are rows, and answers whether a row is there.
  bool SetRecordNo(size_t recordNo);
  void SetToBegin() { SetRecordNo(0); }
  void SetToEnd() { SetRecordNo(SIZE_MAX); }
  bool GetNextRecord();
  bool GetPriorRecord();

  // 0 when there is no row at the position.
  TItem CurrentItem() const;
  // False for a row that was deleted, or never was; the position stays then.
  bool SetToItem(TItem item);
  // These two neither move nor fetch, and answer 0 where there is no row.
  TItem ItemAt(size_t recordNo) const;
  size_t RecordNoOf(TItem item) const;

  // ---- Rows by their items
  // Changes leave the position where it is: on its row, before the first or behind the last. When the current row is
  // deleted it is the row before, so that GetNextRecord comes to the one that followed.

  // The values as they were stored; null for a row that was deleted, or never was. Good until the row changes.
  const TRecord* GetRecord(TItem item) const;
  // A value of a row that is there, trimmed as the options say.
  TWireValue GetField(TItem item, size_t field) const;

  // Behind the last row, which is fetched first; in sorted data at its place.
  TItem AppendRecord(TRecord record);
  // The cheap way for the many rows of a result. Their memory comes free only when the data are closed.
  TItem AppendRecord(std::span<const TWireValue> values);
  // False when the row is not there.
  bool UpdateRecord(TItem item, TRecord record);
  bool DeleteRecord(TItem item);

  // A mark for the owner's use: a row that it calls deleted keeps its place.
  TItemStatus GetUpdateStatus(TItem item) const;
  void SetUpdateStatus(TItem item, TItemStatus status);

  // ---- Rows of which only the keys are known until they are needed

  // A value for each field; those that are no keys are NULL.
  TItem AppendKeys(std::span<const TWireValue> values);
  bool IsLoaded(TItem item) const;
  // Gives the row all its values. That is no change: its status stays.
  void LoadRecord(TItem item, TRecord record);
  // Frees the values of the fields that are not IsKey.
  void ReleaseRecord(TItem item);

  // ---- Sorting

  // Sorts the rows, as ParseIndexFieldNames reads it. Equal ones stay in the order that they had unsorted, and with
  // an empty text so do all.
  void SetIndexFieldNames(std::string_view text);
  const std::vector<TSortColumn>& IndexFields() const;

 private:
  TRowStore& Rows() const;
  bool Fetch();

  std::unique_ptr<TDataView> view_;
};

}  // namespace rynx
