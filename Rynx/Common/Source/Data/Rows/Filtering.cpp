// TMemData: which rows are visible.
#include <utility>

#include "Data/Rows/RowStore.h"

namespace rynx {

// After the swap, value holds the former filter, which is put back if judging the rows throws.
template <class T>
void TMemData::ChangeFilter(T& filter, T value) {
  std::swap(filter, value);
  try {
    FilterUpdated();
  } catch (...) {
    filter = std::move(value);
    throw;
  }
}

void TMemData::TakeSettings(TMemData& from) {
  TRowStore &rows = Rows(), &others = from.Rows();
  Options() = from.Options();
  Events() = std::move(from.Events());
  rows.OnGetCachedBuffer = std::move(others.OnGetCachedBuffer);
  rows.Constraints = std::move(others.Constraints);
  rows.FieldConstraints = std::move(others.FieldConstraints);
  rows.CachedUpdates = others.CachedUpdates;
  rows.LocalUpdate = others.LocalUpdate;
  // Compiled for these fields before the filters change hands, because ChangeFilter judges rows at
  // once.
  if (others.Filters.Condition) others.Filters.Condition->CreateExpression(Fields());
  ChangeFilter(rows.Filters, std::move(others.Filters));
}

std::string_view TMemData::FilterText() const {
  const auto& condition = Rows().Filters.Condition;
  return condition ? condition->Text() : std::string_view();
}

// The expression is created before the filter is exchanged, so a text that cannot be compiled
// leaves the old filter in force. Closed data have no fields to compile against; Open does it
// then.
void TMemData::SetFilterText(std::string text) {
  if (Cloned()) return;
  auto condition = std::make_shared<TFilter>(std::move(text));
  if (Active()) condition->CreateExpression(Fields());
  ChangeFilter(Rows().Filters.Condition, std::move(condition));
}

void TMemData::SetFilterFunc(TFilterFunc filter) {
  ChangeFilter(Rows().Filters.Func, std::move(filter));
}

void TMemData::SetFilterMDFunc(TFilterFunc filter) {
  ChangeFilter(Rows().Filters.MDFunc, std::move(filter));
}

void TMemData::SetFilterRangeFunc(TFilterFunc filter) {
  ChangeFilter(Rows().Filters.RangeFunc, std::move(filter));
}

void TMemData::SetFilterItemTypes(TItemTypes types) {
  ChangeFilter(Rows().Filters.ItemTypes, types);
}

// Rows known only by their keys are loaded before being judged. During a search this does nothing,
// as Search tests each row it reaches.
void TMemData::FilterUpdated() {
  if (!Rows().RecordSearch) Rows().Refilter([this](TItem item) { CheckFetched(item); });
}

bool TMemData::CanOmitRecords() const {
  return Rows().CachedUpdates || Rows().Filters.ReadValues();
}

bool TMemData::OmitRecord(TItem item) const {
  return Rows().OmitRecord(item);
}

// Search walks only the rows that are there and does not fetch, so all must be fetched beforehand.
void TMemData::StartSearch() {
  FetchAll();
  Rows().RecordSearch = true;
}

void TMemData::EndSearch() {
  Rows().RecordSearch = false;
}

}  // namespace rynx
