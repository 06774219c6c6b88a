// Puts all rows, or one, in the order of the sort columns.
#include <algorithm>

#include "Data/Rows/RowStore.h"

namespace rynx {

// With no columns, the rows go back to the places they had before sorting. Order and columns are
// replaced last, so an error while values are read or compared leaves the old sorting in force.
void TRowStore::Sort(std::vector<TSortColumn> columns) {
  if (columns.empty() && sortColumns_.empty()) return;
  std::vector<TRow> rows = order_.All();
  if (sortColumns_.empty()) {
    // Rows standing as 3, 1, 2 get the places 0, 1, 2. Rows added later lie past the end of this
    // list and use their own number, which is higher than any place in it.
    savedOrder_.assign(records_.size() + 1, 0);
    for (TRow place = 0; place < rows.size(); ++place) savedOrder_[rows[place]] = place;
  } else {
    // Starts from the unsorted places, so that equals do not keep traces of the previous sorting.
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
  // Owns the values that are not stored. The entries point into these records, so they must last
  // until the sort is done.
  std::vector<TRecord> workedOut;
  for (const TRow row : rows) {
    TRecord room;
    const TWireValue value = SortValue(row, column.Field, room);
    if (room) workedOut.push_back(std::move(room));
    entries.push_back({value.IsNull() ? 0 : SortKey(type, value.Text(), options), value, row});
  }
  std::stable_sort(entries.begin(), entries.end(), [&](const TEntry& a, const TEntry& b) {
    // Equal keys do not prove equal values, so those are compared in full. NULL shares the key 0
    // with whatever else gets it.
    const auto order = a.Key != b.Key ? a.Key <=> b.Key : CompareValues(type, a.Value, type, b.Value, options);
    // Descending turns the test round rather than the result, so equals keep their order here too.
    return column.DescendingOrder ? order > 0 : order < 0;
  });
  std::transform(entries.begin(), entries.end(), rows.begin(), [](const TEntry& entry) { return entry.Row; });
}

void TRowStore::MoveToSortedPlace(TRow row) {
  TRow before = order_.Next(row);
  const TRow prior = order_.Prior(row);
  // Often the new values still fit between the neighbours, and nothing has to move.
  if ((!prior || IsBefore(prior, row)) && (!before || IsBefore(row, before))) return;
  const bool isVisible = order_.IsVisible(row);
  // The search needs the remaining rows to be sorted, so the misplaced one is taken out first.
  // Among 10, 20 and 30, a row with 25 goes before 30; if none is found, it goes to the end.
  order_.Remove(row);
  try {
    before = order_.FirstWhere([&](TRow other) { return IsBefore(row, other); });
  } catch (...) {
    // `before` still holds the old neighbour, so the row returns to its former place.
    order_.Insert(row, before, isVisible);
    throw;
  }
  order_.Insert(row, before, isVisible);
}

bool TRowStore::IsBefore(TRow a, TRow b) const {
  for (const TSortColumn& column : sortColumns_) {
    const TDataType type = Layout->Fields[column.Field].DataType;
    TRecord roomA, roomB;
    const auto order = CompareValues(type, SortValue(a, column.Field, roomA), type, SortValue(b, column.Field, roomB),
                                     GetSortOptions(column));
    if (order != 0) return column.DescendingOrder ? order > 0 : order < 0;
  }
  // Equals stand by their saved places, as they do after Sort, so both ways of sorting agree.
  return SavedOrderOf(a) < SavedOrderOf(b);
}

TWireValue TRowStore::SortValue(TRow row, size_t field, TRecord& room) const {
  if (Layout->Fields[field].IsStored()) return Layout->GetField(records_[row - 1], field);
  TRecordBuffer buffer(Layout);
  Read(row, buffer);
  const TWireValue value = buffer.GetFieldBuf(field);
  // The buffer ends with this method, so the value is copied into `room`, which the caller must
  // keep as long as the result.
  room = TRecord({&value, 1});
  return Layout->Trimmed(field, room[0]);
}

}  // namespace rynx
