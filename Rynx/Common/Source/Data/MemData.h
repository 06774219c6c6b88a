// The rows of a result that can be read in any direction, changed, sorted and filtered.
#pragma once

#include "Data/Expression/Condition.h"
#include "Data/RecordBuffer.h"
#include "Data/Rows/DataEvents.h"
#include "Data/Rows/SortColumns.h"

namespace rynx {

class TRowStore;
struct TDataView;

// Finds its row while the data stay open, and after that the row with its number.
struct TRecBookmark {
  uint64_t RefreshIteration = 0;
  TItem Item = 0;
  std::optional<size_t> Order;
};

// A step to any row or item takes constant time while the rows stand as they came, and logarithmic time once one was
// moved, hidden or deleted; so does every change of a row. Belongs to one thread at a time, with its clones.
class TMemData {
 public:
  using TFetch = decltype(TRowSource::Fetch);
  using TFilterFunc = std::function<bool(const TRecordBuffer&)>;  // whether the row is kept

  // Open at once. Rows are fetched when the position comes to them.
  explicit TMemData(TFieldDescs fields, TFetch fetch = {});
  // Closed.
  explicit TMemData(TRowSource source = {});
  TMemData(TMemData&&) noexcept;
  TMemData& operator=(TMemData&&) noexcept;
  // Closes its clones; the source of the rows is not told.
  ~TMemData();

  const TFieldDescs& Fields() const;
  // Rows that are here are sorted and filtered by them only when that is next done.
  TDataOptions& Options();
  TDataEvents& Events();
  // For the owner to give to CheckConstraints.
  TConstraints& Constraints();
  TConstraints& FieldConstraints();

  // ---- Opening and closing. The texts of filter and sort columns last through it all.

  bool Prepared() const;
  void Prepare();
  void UnPrepare();
  bool Active() const;
  // After an error the data are closed.
  void Open();
  // Closes the clones first. Fields that came from the source go too, unless it is prepared.
  void Close();
  void Reopen();
  // Asks the source for them; before opening.
  void InitFields();

  // Closes, and becomes a clone: another position on the source's rows, with its fields, order, filters and cache.
  // Closing a clone ends that: it has its own source again.
  void BindData(TMemData& source);
  bool Cloned() const;
  // Closes the other and hands all to it but the events; this is then closed and has nothing.
  void MoveData(TMemData& dest);
  // Takes over what the owner of another has set there, except for its fields, its source and its order.
  void TakeSettings(TMemData& from);

  // ---- Moving

  // Rows that are here and visible; more may follow.
  size_t RecordCount() const;
  void FetchAll();

  // The position: the place of the current row, counted from 1. 0 before the first row, one more than there are rows
  // behind the last. A row that became hidden stays current, with the number of the row before it.
  size_t RecordNo() const;
  // Both are true where there are no rows.
  bool Bof() const;
  bool Eof() const;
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
  // These two neither move nor fetch, and answer 0 where no row is visible.
  TItem ItemAt(size_t recordNo) const;
  size_t RecordNoOf(TItem item) const;

  TRecBookmark GetBookmark() const;
  void SetToBookmark(const TRecBookmark& bookmark);
  bool BookmarkValid(const TRecBookmark& bookmark) const;
  // A missing one comes last.
  std::strong_ordering CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) const;

  // ---- Rows by their items
  // Changes leave the position where it is: on its row, before the first or behind the last. When the current row is
  // deleted it is the row before, so that GetNextRecord comes to the one that followed.

  // The values as they were stored; null for a row that was deleted, or never was. Good until the row changes.
  const TRecord* GetRecord(TItem item) const;
  // Likewise, as they were before a change that is cached.
  const TRecord* GetOldRecord(TItem item) const;
  // A value of a row that is there, trimmed as the options say.
  TWireValue GetField(TItem item, size_t field) const;

  // Behind the last row, which is fetched first; in sorted data at its place.
  TItem AppendRecord(TRecord record);
  // The cheap way for the many rows of a result. Their memory comes free only when the data are closed.
  TItem AppendRecord(std::span<const TWireValue> values);
  // False when the row is not there.
  bool UpdateRecord(TItem item, TRecord record);
  bool DeleteRecord(TItem item);

  // Unless changes are cached, a mark for the owner's use: a row that it calls deleted keeps its place.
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
  // As in TRowSource, for data that were open at once.
  void SetCheckFetched(decltype(TRowSource::CheckFetched) handler);

  // ---- The current row, through a buffer. What needs one and finds none raises an error.

  // For the fields as they are now.
  TRecordBuffer AllocRecBuf() const;
  // From a hidden row it moves on to the next. False where there is none.
  bool GetRecord(TRecordBuffer& buffer);

  // The new row becomes the current one. It stands before that which was, or behind the last.
  void InsertRecord(TRecordBuffer& buffer);
  void AppendRecord(TRecordBuffer& buffer);
  void AppendBlankRecord();
  // An edit reads the row, and ends by storing the buffer or by reading the row again.
  void EditRecord(TRecordBuffer& buffer);
  void PostRecord(TRecordBuffer& buffer);
  void CancelRecord(TRecordBuffer& buffer);
  // The next row becomes the current one, or else the last. A row whose deletion is cached stays current.
  void DeleteRecord();

  // These are no changes for events and the cache; the last two make it forget the row's, and the last
  // reports that as undone.
  void PutRecord(const TRecordBuffer& buffer);
  void RefreshRecord(const TRecordBuffer& buffer);
  void RemoveRecord();

  // Fills the calculated fields, whenever a row is read into a buffer, filtered or sorted by them.
  void SetOnGetCachedBuffer(std::function<void(TRecordBuffer&)> handler);
  // Where no field is fdkCalculated: stores what the handler makes of these rows, or of all.
  void UpdateCachedBuffer(TItem first = 0, TItem last = 0);

  // ---- Sorting

  // Sorts the rows, as ParseIndexFieldNames reads it. Equal ones stay in the order that they had unsorted, and with
  // an empty text so do all.
  void SetIndexFieldNames(std::string_view text);
  const std::vector<TSortColumn>& IndexFields() const;
  // Again, after what the order depends on has changed.
  void SortItems();

  // ---- Filtering: a row is visible when all filters keep it. After an error they are as they were.

  std::string_view FilterText() const;
  // A clone cannot.
  void SetFilterText(std::string text);
  // The user's, that of a master row, and that of a range.
  void SetFilterFunc(TFilterFunc filter);
  void SetFilterMDFunc(TFilterFunc filter);
  void SetFilterRangeFunc(TFilterFunc filter);
  // Counts while changes are cached.
  void SetFilterItemTypes(TItemTypes types);
  // Again, after what the filters depend on has changed.
  void FilterUpdated();
  bool CanOmitRecords() const;
  bool OmitRecord(TItem item) const;
  // In between, steps forwards and backwards ask the filters anew, but counts and numbers stay: a search may set
  // filters of its own, if it takes them back.
  void StartSearch();
  void EndSearch();

  // ---- Cached updates: changes are gathered, with the old values, until they are applied and committed, or undone

  bool CachedUpdates() const;
  // Hides deleted rows; switching it off undoes the changes.
  void SetCachedUpdates(bool cachedUpdates);
  // While they would be cached, changes are then neither gathered nor reported.
  void SetLocalUpdate(bool localUpdate);
  bool InCacheProcessing() const;
  bool UpdatesPending() const;
  bool HasUpdatedOrDeletedRecords() const;
  TUpdateRecAction GetUpdateResult(TItem item) const;
  // As GetRecord, with the values before the change.
  bool GetOldRecord(TRecordBuffer& buffer);

  // In the order of each row's first change. After an error of the handler its row is the current one.
  void ApplyUpdates(TUpdateRecKinds kinds = {ukUpdate, ukInsert, ukDelete});
  // Applies what is pending, and forgets the changes that were applied.
  void CommitUpdates();
  // After a transaction has failed: the applied changes are pending again. A new row is to be inserted again as it
  // is now, or is gone if it was deleted since.
  void RestoreUpdates();
  void CancelUpdates();
  // Undoes the change of the current row.
  void RevertRecord();

 private:
  TRowStore& Rows() const;
  bool Fetch();
  TItem FetchTo(size_t recordNo);  // 0 when there are not so many
  bool Search(bool forwards);
  void ClearFields();
  void SetFields(TFieldDescs fields);
  TItem RequireCurrent() const;
  void CheckFetched(TItem item);
  void CheckLayout(const TRecordBuffer& buffer) const;
  TStoredRow ToStoredRow(const TRecordBuffer& buffer) const;
  TItem Insert(TStoredRow row, TItem before);
  void Update(TItem item, TStoredRow row);
  void StepOntoRow();
  template <class T>
  void ChangeFilter(T& filter, T value);
  void RevertItem(TItem item);
  void ApplyEach(TUpdateRecKinds kinds);
  TUpdateRecAction ApplyRecord(TItem item, TUpdateRecKind kind, bool lastItem);

  std::unique_ptr<TDataView> view_;
};

}  // namespace rynx
