// TMemData: applying, committing and undoing the changes that it has gathered.
//
// Handlers may change or remove any row, so the walks through the cache go by the numbers of its entries.
#include <algorithm>
#include <utility>

#include "Base/ScopedValue.h"
#include "Data/Rows/RowStore.h"

namespace rynx {
namespace {

// isUnmodified comes out as ukDelete as well, so ask this only about a row with a cached change.
TUpdateRecKind KindOf(TItemStatus status) {
  return status == isUpdated ? ukUpdate : status == isAppended ? ukInsert : ukDelete;
}

// An applied change stays in the cache until CommitUpdates, so its entry is passed over here.
// Failed, skipped and suspended ones still count as pending. An entry whose row has no state would
// make at() throw.
template <class TTest>
bool AnyIsPending(const TRowStore& rows, TTest test) {
  return std::ranges::any_of(rows.Cache, [&](const auto& entry) {
    const TRowState& state = rows.States.at(entry.second);
    return state.UpdateResult != urApplied && test(state.Status);
  });
}

// After an update is applied, Rollback takes the values now stored, so that a later revert goes
// back to what was applied. The row before that moves to Restore, but only the first time. Take A
// changed to B and applied: Rollback is B, Restore is A. Changed to C and applied again: Rollback
// is C and Restore still A, which RestoreUpdates can bring back.
void RecordResult(TRowStore& rows, uint64_t entry, TUpdateRecAction action) {
  const auto found = rows.Cache.find(entry);
  // A handler may have reverted the row meanwhile; then there is nothing left to record.
  if (found == rows.Cache.end()) return;
  TRowState& state = rows.States.at(found->second);
  state.UpdateResult = action;
  if (action != urApplied || state.Status != isUpdated) return;
  TStoredRow applied{TRecord(rows.Find(found->second)->Values()), rows.ObjectsOf(found->second)};
  TStoredRow before = std::exchange(state.Rollback, std::move(applied));
  if (!state.Restore.Record) state.Restore = std::move(before);
}

// The row as it was before a change that is cached; null when there is none.
const TStoredRow* FindOld(const TRowStore& rows, TItem item) {
  const auto state = rows.States.find(item);
  return state != rows.States.end() && state->second.Rollback.Record ? &state->second.Rollback : nullptr;
}

// Without a saved row the present values serve as the old ones.
void ReadOld(const TRowStore& rows, TItem item, TRecordBuffer& buffer) {
  const TStoredRow* const old = FindOld(rows, item);
  old ? buffer.Load(old->Record, old->Objects) : rows.Read(item, buffer);
}

}  // namespace

bool TMemData::CachedUpdates() const {
  return Rows().CachedUpdates;
}

// The changes are undone while their states still exist, because RevertItem looks them up with
// at(). Deleted rows are missing from the item types, which hides them although they stay stored
// until the commit.
void TMemData::SetCachedUpdates(bool cachedUpdates) {
  if (cachedUpdates == CachedUpdates()) return;
  CancelUpdates();
  Rows().States.clear();
  Rows().CachedUpdates = cachedUpdates;
  SetFilterItemTypes({isUnmodified, isUpdated, isAppended});
}

void TMemData::SetLocalUpdate(bool localUpdate) {
  Rows().LocalUpdate = localUpdate;
}

bool TMemData::InCacheProcessing() const {
  return Rows().InCacheProcessing;
}

bool TMemData::UpdatesPending() const {
  return AnyIsPending(Rows(), [](TItemStatus) { return true; });
}

bool TMemData::HasUpdatedOrDeletedRecords() const {
  return AnyIsPending(Rows(), [](TItemStatus status) { return status != isAppended; });
}

const TRecord* TMemData::GetOldRecord(TItem item) const {
  const TStoredRow* const old = FindOld(Rows(), item);
  return old ? &old->Record : GetRecord(item);
}

// GetRecord goes first because it checks the layout and may move on from a hidden row; only then
// is it settled whose old values to read.
bool TMemData::GetOldRecord(TRecordBuffer& buffer) {
  if (!GetRecord(buffer)) return false;
  ReadOld(Rows(), CurrentItem(), buffer);
  return true;
}

void TMemData::ApplyUpdates(TUpdateRecKinds kinds) {
  if (!CachedUpdates()) return;
  const TItem current = CurrentItem();
  const bool wasAtEnd = view_->IsAtEnd;
  ApplyEach(kinds);
  // ApplyRecord moves the position. SetToItem brings back a row; having been before the first or
  // after the last one is restored by hand. If the row has gone meanwhile, the position stays
  // where applying left it.
  if (!SetToItem(current) && !current) view_->Current = 0, view_->IsAtEnd = wasAtEnd;
  Fire(Events().OnCacheApplied);
}

// Walks the cache by entry number and lets one answer settle a whole group. Say entries 3 and 4
// answer urSuspended: if 5 answers urApplied, all three are recorded as applied; if it answers
// urRetry, the walk resumes at 3. Entries still suspended at the end remain pending.
void TMemData::ApplyEach(TUpdateRecKinds kinds) {
  const std::shared_ptr<TRowStore> rows = view_->Rows;  // a handler may close the data
  const kelvorn::TScopedValue processing(rows->InCacheProcessing, true);
  std::vector<uint64_t> group;  // the suspended entries, and the one at hand
  const auto closeGroup = [&](TUpdateRecAction action) {
    for (const uint64_t entry : std::exchange(group, {})) RecordResult(*rows, entry, action);
  };
  // The second test ends the walk when a handler has bound the view to other rows.
  for (auto at = rows->Cache.begin(); at != rows->Cache.end() && rows == view_->Rows;) {
    const auto [entry, item] = *at++;
    const TItemStatus status = rows->StatusOf(item);
    if (GetUpdateResult(item) == urApplied || !kinds.Has(KindOf(status))) continue;
    // Looks only at later entries, so an earlier one of the same kind that failed does not matter.
    const bool lastItem = std::none_of(at, rows->Cache.end(), [&](const auto& later) {
      return rows->StatusOf(later.second) == status && GetUpdateResult(later.second) != urApplied;
    });
    group.push_back(entry);
    TUpdateRecAction action;
    try {
      action = ApplyRecord(item, KindOf(status), lastItem);
    } catch (...) {
      // An error fails the suspended entries along with this one, leaves the position on the row
      // concerned and skips AfterApplyUpdates.
      closeGroup(urFail);
      SetToItem(item);
      throw;
    }
    // The handler may have erased entries, so the old iterator is given up and the place is found
    // anew by number. This has to come before closeGroup, which empties the group.
    at = rows->Cache.lower_bound(action == urRetry ? group.front() : entry + 1);
    action == urSuspended ? RecordResult(*rows, entry, action) : closeGroup(action);
  }
  Fire(Events().AfterApplyUpdates);
}

TUpdateRecAction TMemData::ApplyRecord(TItem item, TUpdateRecKind kind, bool lastItem) {
  SetToItem(item);
  // Without a handler the change fails and so stays pending.
  if (!Events().OnApplyRecord) return urFail;
  TRecordBuffer newValues = AllocRecBuf(), oldValues = AllocRecBuf();
  Rows().Read(item, newValues);
  ReadOld(Rows(), item, oldValues);
  const TUpdateRecAction action = Events().OnApplyRecord(kind, newValues, oldValues, lastItem);
  // The handler may have undone the change itself; then its values must not be stored over the
  // reverted row.
  if (action != urSkip && kind != ukDelete && Rows().StatusOf(item) != isUnmodified) {
    Rows().Exchange(item, ToStoredRow(newValues));
    // Values filled in by the handler can alter the row's place in the order.
    Rows().Place(item);
  }
  return action;
}

// Changes that still fail to apply keep their entries and can be tried again.
void TMemData::CommitUpdates() {
  if (UpdatesPending()) ApplyUpdates();
  TRowStore& rows = Rows();
  const kelvorn::TScopedValue processing(rows.InCacheProcessing, true);
  for (auto at = rows.Cache.begin(); at != rows.Cache.end();) {
    // Steps on before the entry is erased below.
    const TItem item = at++->second;
    if (GetUpdateResult(item) != urApplied) continue;
    if (rows.StatusOf(item) == isDeleted) {
      rows.Remove(item);
    } else {
      rows.RemoveCacheItem(item);
      rows.Place(item);
    }
  }
}

// Makes the applied changes pending again, with the oldest saved rows as their old values. A row
// that was appended, applied and then edited has status isUpdated here; it must become an insert
// again, without an old row. Had it been deleted instead, it simply goes.
void TMemData::RestoreUpdates() {
  TRowStore& rows = Rows();
  std::vector<TItem> unknown;  // to the server, and changed as if they were not
  for (const auto& [entry, item] : rows.Cache) {
    TRowState& state = rows.States.at(item);
    if (state.Restore.Record) state.Rollback = std::exchange(state.Restore, {});
    state.UpdateResult = urNone;
    if (state.IsNew && state.Status != isAppended) unknown.push_back(item);
  }
  // Done after the walk above, since Remove would alter the cache under it.
  for (const TItem item : unknown) {
    TRowState& state = rows.States.at(item);
    state.Rollback = {};
    std::exchange(state.Status, isAppended) == isDeleted ? rows.Remove(item) : rows.Place(item);
  }
}

// Begins anew at the first entry each time, as RevertItem erases it and its event may change
// others.
void TMemData::CancelUpdates() {
  if (!Rows().Cache.empty()) Fire(Events().OnCacheCanceled);
  while (!Rows().Cache.empty()) RevertItem(Rows().Cache.begin()->second);
}

void TMemData::RevertRecord() {
  const TItem item = CurrentItem();
  if (!CachedUpdates() || GetUpdateStatus(item) == isUnmodified) return;
  RevertItem(item);
  if (!GetRecord(item)) StepOntoRow();
}

// An appended row disappears; any other gets its saved values back and loses its entry. For a
// deleted row there is usually nothing to exchange, because DeleteRecord has already put the old
// values back.
void TMemData::RevertItem(TItem item) {
  TRowStore& rows = Rows();
  TRowState& state = rows.States.at(item);
  if (state.Status == isAppended) {
    rows.Remove(item);
  } else {
    if (state.Rollback.Record) rows.Exchange(item, std::move(state.Rollback));
    rows.RemoveCacheItem(item);
    rows.Place(item);
  }
  Fire(Events().OnCacheChanged);
}

}  // namespace rynx
