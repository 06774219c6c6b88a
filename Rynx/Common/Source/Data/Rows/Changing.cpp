// TMemData: reading, adding, changing and deleting rows.
#include <utility>

#include "Base/Errors.h"
#include "Data/Rows/RowStore.h"

namespace rynx {

// ---- By item

const TRecord* TMemData::GetRecord(TItem item) const {
  return Rows().Find(item);
}

// The item must name an existing row, as the record is used without a test.
TWireValue TMemData::GetField(TItem item, size_t field) const {
  return Rows().Layout->GetField(*GetRecord(item), field);
}

// Fetching the rest first puts the new row behind the source's rows. When the source itself calls
// this from its Fetch, FetchAll returns at once because IsFetching is set.
TItem TMemData::AppendRecord(TRecord record) {
  FetchAll();
  return Insert({std::move(record)}, 0);
}

TItem TMemData::AppendRecord(std::span<const TWireValue> values) {
  return AppendRecord(TRecord(values, Rows().Heap));
}

// Fetched and added rows both come through here, and IsFetching tells them apart: a fetched row
// raises no OnAppend and leaves no entry in the cache. A before of 0 adds the row at the end.
TItem TMemData::Insert(TStoredRow row, TItem before) {
  TRowStore& rows = Rows();
  const bool isChange = !rows.IsFetching;
  // Fired before anything is stored, so an error leaves the rows as they were.
  if (isChange && !rows.CachedUpdates) Fire(view_->Events.OnAppend);
  const TItem item = rows.Add(std::move(row), before);
  if (isChange && rows.GathersChanges()) {
    TRowState& state = rows.AddCacheItem(item);
    state.Status = isAppended;
    state.IsNew = true;
  }
  // Comes after the status is set, since the filter by item types can depend on it.
  rows.Place(item);
  return item;
}

bool TMemData::UpdateRecord(TItem item, TRecord record) {
  if (!GetRecord(item)) return false;
  Update(item, {std::move(record), Rows().ObjectsOf(item)});
  return true;
}

// A row that was appended but not yet applied stays an insert with newer values and needs no old
// row. Otherwise the change becomes an update, even for an appended row once that was applied.
void TMemData::Update(TItem item, TStoredRow row) {
  TRowStore& rows = Rows();
  if (!rows.CachedUpdates) Fire(Events().OnUpdate);
  if (!GetRecord(item)) return;  // the handler found it gone
  TStoredRow old = rows.Exchange(item, std::move(row));
  rows.SetLoaded(item, true);
  if (rows.GathersChanges()) {
    TRowState& state = rows.AddCacheItem(item);
    if (state.Status != isAppended || state.UpdateResult == urApplied) {
      state.Status = isUpdated;
      // Only the first old row is kept: a value changed from 1 to 2 and then to 3 still goes back
      // to 1.
      if (!state.Rollback.Record) state.Rollback = std::move(old);
    }
    // Makes a change pending again that had already been applied or had failed.
    state.UpdateResult = urNone;
  }
  rows.Place(item);
}

// False means that there was no such row, or that its deletion is cached already.
bool TMemData::DeleteRecord(TItem item) {
  TRowStore& rows = Rows();
  if (!GetRecord(item) || (rows.GathersChanges() && rows.StatusOf(item) == isDeleted)) return false;
  if (!rows.CachedUpdates) {
    // Loads the row first, so that the handler of OnDelete can see all of its values.
    CheckFetched(item);
    Fire(Events().OnDelete);
  }
  // An append that was not applied has nothing to undo on the server, so the row can leave the
  // store without a cached deletion. This is worked out after the events, whose handlers may have
  // changed the state.
  const bool serverLacksIt = rows.StatusOf(item) == isAppended && GetUpdateResult(item) != urApplied;
  if (!rows.GathersChanges() || serverLacksIt) {
    if (GetRecord(item)) rows.Remove(item);  // unless a handler was quicker
    return true;
  }
  TRowState& state = rows.AddCacheItem(item);
  // The deletion is cached with the values from before the edit. If 5 was edited to 7 and then
  // deleted, the row holds 5 again, and a revert brings back 5, not 7.
  if (state.Rollback.Record) rows.Exchange(item, std::exchange(state.Rollback, {}));
  state.Status = isDeleted;
  state.UpdateResult = urNone;
  rows.Place(item);
  return true;
}

TItemStatus TMemData::GetUpdateStatus(TItem item) const {
  return Rows().StatusOf(item);
}

// With cached updates the status belongs to the cache, so the call then does nothing.
void TMemData::SetUpdateStatus(TItem item, TItemStatus status) {
  if (GetRecord(item) && !CachedUpdates()) Rows().States[item].Status = status;
}

TUpdateRecAction TMemData::GetUpdateResult(TItem item) const {
  const auto state = Rows().States.find(item);
  return state == Rows().States.end() ? urNone : state->second.UpdateResult;
}

// ---- Rows that are not loaded

TItem TMemData::AppendKeys(std::span<const TWireValue> values) {
  const TItem item = AppendRecord(values);
  Rows().SetLoaded(item, false);
  return item;
}

bool TMemData::IsLoaded(TItem item) const {
  return GetRecord(item) && Rows().IsLoaded(item);
}

// Stores what the source delivers, so no event is fired and no change is cached. The row is placed
// again because its full values may sort or filter differently from its keys.
void TMemData::LoadRecord(TItem item, TRecord record) {
  if (!GetRecord(item)) return;
  Rows().Exchange(item, {std::move(record)});
  Rows().SetLoaded(item, true);
  Rows().Place(item);
}

// The row keeps the place that its values gave it.
void TMemData::ReleaseRecord(TItem item) {
  if (!IsLoaded(item)) return;
  std::vector<TWireValue> values = GetRecord(item)->Values();
  // Only key values survive: with the first of three fields as the key, (7, a, b) becomes 7 and
  // two nulls.
  for (size_t field = 0; field < values.size() && field < Fields().size(); ++field)
    if (!Fields()[field].IsKey) values[field] = {};
  // The new record is built before Exchange lets go of the old one, from which the values were
  // read.
  Rows().Exchange(item, {TRecord(values)});
  Rows().SetLoaded(item, false);
}

void TMemData::SetCheckFetched(decltype(TRowSource::CheckFetched) handler) {
  Rows().Source.CheckFetched = std::move(handler);
}

void TMemData::CheckFetched(TItem item) {
  if (!IsLoaded(item)) Fire(Rows().Source.CheckFetched, *this, item);
}

// ---- Through a buffer

TRecordBuffer TMemData::AllocRecBuf() const {
  return TRecordBuffer(Rows().Layout);
}

TItem TMemData::RequireCurrent() const {
  if (!CurrentItem()) throw kelvorn::InvalidOperationException("There is no current record");
  return CurrentItem();
}

TStoredRow TMemData::ToStoredRow(const TRecordBuffer& buffer) const {
  CheckLayout(buffer);
  return buffer.ToStoredRow();
}

// Layouts are compared by identity. Opening makes a new one, so a buffer from before a reopening
// is refused even if the fields look the same.
void TMemData::CheckLayout(const TRecordBuffer& buffer) const {
  if (&buffer.Layout() != Rows().Layout.get())
    throw kelvorn::InvalidOperationException("The record buffer was made for other fields");
}

// False at either end, with the buffer left as it was.
bool TMemData::GetRecord(TRecordBuffer& buffer) {
  CheckLayout(buffer);
  // RecordNoOf gives 0 for a hidden row, from which this moves on to the next visible one. During
  // a search visibility is not kept up to date, so the position is left alone.
  if (CurrentItem() && !RecordNoOf(CurrentItem()) && !Rows().RecordSearch) GetNextRecord();
  if (CurrentItem()) Rows().Read(CurrentItem(), buffer);
  return CurrentItem() != 0;
}

void TMemData::InsertRecord(TRecordBuffer& buffer) {
  // Before the first row this steps onto it, so the new row goes in front. At the end the current
  // item stays 0, which appends.
  if (!CurrentItem() && !view_->IsAtEnd) GetNextRecord();
  SetToItem(Insert(ToStoredRow(buffer), CurrentItem()));
  // Blobs are committed last: if storing the row throws, their edits can still be cancelled.
  buffer.CommitBlobs();
}

void TMemData::AppendRecord(TRecordBuffer& buffer) {
  SetToEnd();
  InsertRecord(buffer);
}

void TMemData::AppendBlankRecord() {
  TRecordBuffer buffer = AllocRecBuf();
  AppendRecord(buffer);
}

void TMemData::EditRecord(TRecordBuffer& buffer) {
  CheckLayout(buffer);
  CheckFetched(RequireCurrent());
  // Asks for the current row anew, as the handler of CheckFetched may have moved the position.
  Rows().Read(RequireCurrent(), buffer);
}

void TMemData::PostRecord(TRecordBuffer& buffer) {
  Update(RequireCurrent(), ToStoredRow(buffer));
  buffer.CommitBlobs();
}

// Returns the blobs to their earlier contents, then reads the stored row again, or blanks the
// buffer when there is no row.
void TMemData::CancelRecord(TRecordBuffer& buffer) {
  buffer.CancelBlobs();
  CurrentItem() ? EditRecord(buffer) : buffer.InitRecord();
}

void TMemData::DeleteRecord() {
  const TItem item = RequireCurrent();
  DeleteRecord(item);
  // A cached deletion leaves the row in the store, so the position stays on it and GetRecord with
  // a buffer steps off it later.
  if (!GetRecord(item)) StepOntoRow();
}

// From the row before one that is gone.
void TMemData::StepOntoRow() {
  // When the last row went, the step forwards ends behind the rows, and the step back from there
  // finds the new last one.
  if (!GetNextRecord()) GetPriorRecord();
}

void TMemData::PutRecord(const TRecordBuffer& buffer) {
  Rows().Exchange(RequireCurrent(), ToStoredRow(buffer));
  Rows().Place(CurrentItem());
}

// Drops the cached change and takes the buffer as the row's unmodified values. The layout is
// checked first, so that a buffer for other fields does not cost the change.
void TMemData::RefreshRecord(const TRecordBuffer& buffer) {
  CheckLayout(buffer);
  Rows().RemoveCacheItem(RequireCurrent());
  PutRecord(buffer);
}

// Takes the row out of the store without caching a deletion, so the server is not asked to delete
// it.
void TMemData::RemoveRecord() {
  // Read before the removal, while the row still has a status.
  const bool hadChange = CachedUpdates() && GetUpdateStatus(RequireCurrent()) != isUnmodified;
  Rows().Remove(RequireCurrent());
  StepOntoRow();
  if (hadChange) Fire(Events().OnCacheChanged);
}

void TMemData::SetOnGetCachedBuffer(std::function<void(TRecordBuffer&)> handler) {
  Rows().OnGetCachedBuffer = std::move(handler);
}

// Covers first to last inclusively. A first of 0 starts at the first row; a last of 0 runs to the
// end.
void TMemData::UpdateCachedBuffer(TItem first, TItem last) {
  TRowStore& rows = Rows();
  if (!rows.OnGetCachedBuffer || rows.HasUnstoredCalculatedFields() || (first && !GetRecord(first))) return;
  std::vector<TItem> items;  // gathered first, as they may move
  for (TItem item = first ? first : rows.Order().Next(0); item; item = item == last ? 0 : rows.Order().Next(item))
    items.push_back(item);
  TRecordBuffer buffer = AllocRecBuf();
  for (const TItem item : items) {
    rows.Read(item, buffer);
    rows.OnGetCachedBuffer(buffer);
    rows.Exchange(item, buffer.ToStoredRow());
    rows.Place(item);
  }
}

}  // namespace rynx
