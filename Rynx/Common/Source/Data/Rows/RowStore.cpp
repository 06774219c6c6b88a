#include "Data/Rows/RowStore.h"

#include <algorithm>
#include <new>

namespace rynx {

TItemStatus TRowStore::StatusOf(TItem item) const {
  const auto state = States.find(item);
  return state == States.end() ? isUnmodified : state->second.Status;
}

void TRowStore::SetLoaded(TItem item, bool isLoaded) {
  if (isLoaded == IsLoaded(item)) return;
  if (item > isKeyOnly_.size()) isKeyOnly_.resize(item);
  isKeyOnly_[item - 1] = !isLoaded;
}

TItem TRowStore::Add(TRecord record, TItem before) {
  if (records_.size() >= UINT32_MAX - 1) throw std::bad_alloc();
  records_.push_back(std::move(record));
  const auto row = static_cast<TRow>(records_.size());
  order_.Insert(row, sortColumns_.empty() ? static_cast<TRow>(before) : PlaceFor(row), true);
  return row;
}

TRecord TRowStore::Put(TItem item, TRecord record) {
  const auto row = static_cast<TRow>(item);
  std::swap(records_[row - 1], record);
  if (!sortColumns_.empty()) {
    order_.Remove(row);
    order_.Insert(row, PlaceFor(row), true);
  }
  return record;
}

void TRowStore::Remove(TItem item) {
  const auto row = static_cast<TRow>(item);
  for (TDataView* view : Views) {
    if (view->Current != item) continue;
    const size_t before = order_.NumberOf(row) - order_.IsVisible(row);
    view->Current = before ? order_.At(before) : 0;
    view->IsAtEnd = false;
  }
  order_.Remove(row);
  records_[row - 1] = {};
  States.erase(item);
}

TRowStore::TRow TRowStore::PlaceFor(TRow row) {
  return order_.FirstWhere([&](TRow other) { return IsBefore(row, other); });
}

bool TRowStore::IsBefore(TRow a, TRow b) const {
  for (const TSortColumn& column : sortColumns_) {
    const TDataType type = Layout->Fields[column.Field].DataType;
    const auto order = CompareValues(type, Layout->GetField(records_[a - 1], column.Field), type,
                                     Layout->GetField(records_[b - 1], column.Field), GetSortOptions(column));
    if (order != 0) return column.DescendingOrder ? order > 0 : order < 0;
  }
  return SavedOrderOf(a) < SavedOrderOf(b);
}

void TRowStore::Sort(std::vector<TSortColumn> columns) {
  if (columns.empty() && sortColumns_.empty()) return;
  std::vector<TRow> rows = order_.All();
  if (sortColumns_.empty()) {
    savedOrder_.assign(records_.size() + 1, 0);
    for (TRow place = 0; place < rows.size(); ++place) savedOrder_[rows[place]] = place;
  } else {
    std::sort(rows.begin(), rows.end(), [this](TRow a, TRow b) { return SavedOrderOf(a) < SavedOrderOf(b); });
  }
  // Each pass keeps the order of the one before among its equals.
  for (auto column = columns.rbegin(); column != columns.rend(); ++column) SortBy(*column, rows);
  order_.Arrange(rows);
  sortColumns_ = std::move(columns);
}

void TRowStore::SortBy(const TSortColumn& column, std::vector<TRow>& rows) const {
  struct TEntry {
    uint64_t Key;
    TWireValue Value;
    TRow Row;
  };
  const TDataType type = Layout->Fields[column.Field].DataType;
  const TCompareOptions options = GetSortOptions(column);
  std::vector<TEntry> entries;
  entries.reserve(rows.size());
  for (const TRow row : rows) {
    const TWireValue value = Layout->GetField(records_[row - 1], column.Field);
    entries.push_back({value.IsNull() ? 0 : SortKey(type, value.Text(), options), value, row});
  }
  std::stable_sort(entries.begin(), entries.end(), [&](const TEntry& a, const TEntry& b) {
    const auto order = a.Key != b.Key ? a.Key <=> b.Key : CompareValues(type, a.Value, type, b.Value, options);
    return column.DescendingOrder ? order > 0 : order < 0;
  });
  std::transform(entries.begin(), entries.end(), rows.begin(), [](const TEntry& entry) { return entry.Row; });
}

TDataView::TDataView(std::shared_ptr<TRowStore> rows) : Rows(std::move(rows)) {
  Rows->Views.push_back(this);
}

TDataView::~TDataView() {
  std::erase(Rows->Views, this);
}

}  // namespace rynx
