/*
 * Holds the records by item, an item being its index plus one, and lets several views stand on
 * them. A row comes in through Add or Exchange, and Place then sorts it and shows or hides it by
 * status and filters. The order, the states and the cache refer to rows by item, so Remove empties
 * a record's slot but keeps it. Views enter themselves in the store with Bind and take themselves
 * out with Leave.
 */
#include "Data/Rows/RowStore.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "Base/ScopedValue.h"

namespace rynx {

bool TRowFilters::Keep(const TRecordBuffer& row) const {
  // A condition whose result is unknown drops the row. A later test runs only on rows that passed
  // those before it.
  return (!Func || Func(row)) && (!MDFunc || MDFunc(row)) && (!Condition || Condition->Holds(row).value_or(false)) &&
         (!RangeFunc || RangeFunc(row));
}

void TRowStore::Clear() {
  static constinit std::atomic<uint64_t> iterations;
  RefreshIteration = ++iterations;
  for (TDataView* view : Views) view->Current = 0, view->IsAtEnd = false;
  HasMore = false;
  // The states go too, since their rollback and restore records belong to rows that no longer
  // exist. Records are dropped before the heap gives its memory back.
  States.clear();
  Cache.clear();
  records_.clear();
  Heap.Clear();
  objects_.clear();
  isKeyOnly_.clear();
  order_ = {};
  sortColumns_.clear();
  savedOrder_.clear();
}

TRowObjects TRowStore::ObjectsOf(TItem item) const {
  const auto objects = objects_.find(item);
  return objects == objects_.end() ? TRowObjects() : objects->second;
}

void TRowStore::Read(TItem item, TRecordBuffer& buffer) const {
  buffer.Load(records_[item - 1], ObjectsOf(item));
  if (OnGetCachedBuffer && HasUnstoredCalculatedFields()) OnGetCachedBuffer(buffer);
}

bool TRowStore::HasUnstoredCalculatedFields() const {
  return std::ranges::count(Layout->Fields, fdkCalculated, &TFieldDesc::FieldDescKind) > 0;
}

void TRowStore::SetLoaded(TItem item, bool isLoaded) {
  if (isLoaded == IsLoaded(item)) return;
  // Rows past the end count as loaded, so this is reached only to mark one as not loaded.
  if (item > isKeyOnly_.size()) isKeyOnly_.resize(item);
  isKeyOnly_[item - 1] = !isLoaded;
}

TItem TRowStore::Add(TStoredRow row, TItem before) {
  // Slots of removed rows still count, so an item is not used again before Clear.
  const TItem item = records_.size() + 1;
  if (item == UINT32_MAX) throw std::bad_alloc();
  records_.push_back(std::move(row.Record));
  if (!row.Objects.empty()) objects_[item] = std::move(row.Objects);
  order_.Insert(item, before, true);
  return item;
}

TStoredRow TRowStore::Exchange(TItem item, TStoredRow row) {
  std::swap(records_[item - 1], row.Record);
  // Looks first whether either side has objects, so that plain rows get no entry in the map.
  if (!row.Objects.empty() || objects_.contains(item)) std::swap(objects_[item], row.Objects);
  return row;
}

void TRowStore::Place(TItem item) {
  if (!sortColumns_.empty()) MoveToSortedPlace(item);
  // During Refilter the visibility is left alone, because that judges the row itself and flips it
  // at the end.
  if (!isRefiltering_ && (CachedUpdates || Filters.ReadValues())) order_.SetVisible(item, !OmitRecord(item));
}

void TRowStore::Remove(TItem item) {
  for (TDataView* view : Views) {
    if (view->Current != item) continue;
    // The visible rows before this one, counted while it is still in the order. A visible third
    // row gives 3 - 1 = 2, a hidden row behind two visible ones 2 - 0 = 2; 0 puts the view before
    // the first row.
    const size_t before = order_.NumberOf(item) - order_.IsVisible(item);
    view->Current = before ? order_.At(before) : 0;
    view->IsAtEnd = false;
  }
  order_.Remove(item);
  RemoveCacheItem(item);
  records_[item - 1] = {};
  objects_.erase(item);
}

TItemStatus TRowStore::StatusOf(TItem item) const {
  const auto state = States.find(item);
  return state == States.end() ? isUnmodified : state->second.Status;
}

TRowState& TRowStore::AddCacheItem(TItem item) {
  TRowState& state = States[item];
  // A row that changes again keeps its entry, so the cache stays in the order of first changes.
  // Counting starts at 1, which leaves 0 for no entry.
  if (!state.CacheEntry) state.CacheEntry = Cache.emplace_hint(Cache.end(), ++lastCacheEntry_, item)->first;
  return state;
}

void TRowStore::RemoveCacheItem(TItem item) {
  if (const auto state = States.extract(item)) Cache.erase(state.mapped().CacheEntry);
}

bool TRowStore::OmitRecord(TItem item) const {
  // The status is judged before any values are read, as filling a buffer may call the owner's
  // function.
  if (!Find(item) || (CachedUpdates && !Filters.ItemTypes.Has(StatusOf(item)))) return true;
  if (!Filters.ReadValues()) return false;
  TRecordBuffer buffer(Layout);
  Read(item, buffer);
  return !Filters.Keep(buffer);
}

void TRowStore::Refilter(const std::function<void(TItem)>& load) {
  std::vector<TRow> changing;
  {
    const kelvorn::TScopedValue refiltering(isRefiltering_, true);
    for (TRow row = 1; row <= records_.size(); ++row) {
      if (Filters.ReadValues() && Find(row) && !IsLoaded(row)) load(row);
      // Equal means wrong: omitted but visible, or kept but hidden. Such rows are gathered first
      // and flipped later, so an error from a load or a filter leaves the visibility as it was.
      if (Find(row) && OmitRecord(row) == order_.IsVisible(row)) changing.push_back(row);
    }
  }
  for (const TRow row : changing)
    if (Find(row)) order_.SetVisible(row, !order_.IsVisible(row));  // unless it vanished when others were loaded
}

TDataView::~TDataView() {
  if (!OwnRows) Rows->Source = {};  // clones that stay must not call on an owner that is going
  CloseClonedData();
  Leave();
}

void TDataView::Leave() {
  Rows->Views.erase(std::ranges::find(Rows->Views, this));
  for (TDataView* view : Rows->Views)
    if (view->Source == this) view->Source = nullptr;
}

void TDataView::Bind(std::shared_ptr<TRowStore> rows) {
  // Entered in the new list before leaving the old one, so that if this fails the view still
  // stands where it was.
  rows->Views.push_back(this);
  if (Rows) Leave();
  Rows = std::move(rows);
  // Whoever makes a clone must set OwnRows and Source after this call.
  OwnRows = nullptr;
  Current = 0;
  IsAtEnd = Active = IsTold = false;
  Source = nullptr;
}

// A handler may close or destroy any of them, so the next one is looked for anew.
void TDataView::CloseClonedData() {
  const auto isToBeTold = [this](const TDataView* view) { return view->Source == this && !view->IsTold; };
  for (;;) {
    const auto last = std::ranges::find_if(Rows->Views.rbegin(), Rows->Views.rend(), isToBeTold);
    if (last == Rows->Views.rend()) return;
    TDataView& clone = **last;
    // Marked before the handler runs, so the search ends even if the handler leaves the clone
    // open. The handler is copied because the clone may be destroyed during the call.
    clone.IsTold = true;
    if (const auto onClose = clone.Events.OnClose) {
      onClose();
    } else {
      // Its own clones are on the same rows, so they must be closed before it moves away from
      // them.
      clone.CloseClonedData();
      clone.Bind(clone.OwnRows);
    }
  }
}

}  // namespace rynx
