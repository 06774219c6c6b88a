// TMemData: opening, closing, clones and sorting.
#include "Data/MemData.h"

#include <utility>

#include "Base/Errors.h"
#include "Data/Rows/RowStore.h"

namespace rynx {

TMemData::TMemData(TRowSource source) : view_(std::make_unique<TDataView>()) {
  Rows().Source = std::move(source);
  Rows().Clear();
}

// These data are open from the start, without a call to Open; HasMore lets the first Fetch ask the
// function.
TMemData::TMemData(TFieldDescs fields, TFetch fetch) : TMemData(TRowSource{.Fetch = std::move(fetch)}) {
  Rows().Layout->Fields = std::move(fields);
  Rows().HasMore = view_->Active = true;
}

TMemData::TMemData(TMemData&&) noexcept = default;
TMemData& TMemData::operator=(TMemData&&) noexcept = default;
TMemData::~TMemData() = default;

const TFieldDescs& TMemData::Fields() const {
  return Rows().Layout->Fields;
}

TDataOptions& TMemData::Options() {
  return Rows().Layout->Options;
}

TDataEvents& TMemData::Events() {
  return view_->Events;
}

TConstraints& TMemData::Constraints() {
  return Rows().Constraints;
}

TConstraints& TMemData::FieldConstraints() {
  return Rows().FieldConstraints;
}

bool TMemData::Prepared() const {
  return Rows().Prepared;
}

void TMemData::Prepare() {
  Fire(Rows().Source.Prepare);
  Rows().Prepared = true;
}

// Open data keep their fields here; Close clears them later, because Prepared is false by then.
void TMemData::UnPrepare() {
  if (!std::exchange(Rows().Prepared, false)) return;
  if (!Active()) ClearFields();
  Fire(Rows().Source.UnPrepare);
}

bool TMemData::Active() const {
  return view_->Active;
}

// The order matters: InitFields refuses active data, the filter needs the fields to compile, and
// sorting can fetch rows only once HasMore is set.
void TMemData::Open() {
  if (Active()) return;
  TRowStore& rows = Rows();
  rows.Clear();
  Fire(rows.Source.Open);
  try {
    InitFields();
    if (rows.Filters.Condition) rows.Filters.Condition->CreateExpression(Fields());
    rows.HasMore = view_->Active = true;
    SortItems();
  } catch (...) {
    view_->Active = true;  // the source is open, and must hear of it
    Close();
    throw;
  }
  for (TDataView* view : rows.Views)
    if (view->Source == view_.get()) view->IsTold = false;
}

// Clones are closed first, while the rows they share still exist. A clone itself only returns to
// its own rows and leaves the shared ones untouched. The source hears of the closing only if the
// data were active, which is why a failed Open sets Active before coming here.
void TMemData::Close() {
  view_->CloseClonedData();
  if (Cloned()) return view_->Bind(view_->OwnRows);
  TRowStore& rows = Rows();
  const bool wasActive = std::exchange(view_->Active, false);
  rows.Clear();
  if (rows.Filters.Condition) rows.Filters.Condition->FreeExpression();
  // Prepared data keep their fields for the next opening.
  if (!rows.Prepared) ClearFields();
  if (wasActive) Fire(rows.Source.Close);
}

void TMemData::Reopen() {
  Close();
  Open();
}

void TMemData::InitFields() {
  if (Active()) throw kelvorn::InvalidOperationException("The fields of open data cannot change");
  TRowStore& rows = Rows();
  TFieldDescs fields = rows.Source.InitFields ? rows.Source.InitFields() : Fields();
  if (rows.Source.InitFields) {
    Fire(Events().OnGetCachedFields, fields);
    std::vector<TFieldDesc*> pointers;
    for (TFieldDesc& field : fields) pointers.push_back(&field);
    // Runs after the event, so that names added by its handler are covered too.
    MakeNamesUnique(pointers);
  }
  // Calculated fields are numbered from 1 among themselves: of A, B, C, D with B and D calculated,
  // B gets 1 and D gets 2.
  int calculated = 0;
  for (TFieldDesc& field : fields)
    if (field.FieldDescKind == fdkCalculated) field.ActualFieldNo = ++calculated;
  SetFields(std::move(fields));
}

// Without InitFields the source could not supply the fields again, so they are kept.
void TMemData::ClearFields() {
  if (Rows().Source.InitFields && !Fields().empty()) SetFields({});
}

// Buffers keep the layout that they were made for.
void TMemData::SetFields(TFieldDescs fields) {
  Rows().Layout = std::make_shared<TRecordLayout>(TRecordLayout{std::move(fields), Options()});
  Fire(Events().OnFieldsChanged);
}

// The rows used so far are set aside in OwnRows, which marks this as a clone and gives Close
// something to return to. Closing first also ends any earlier binding.
void TMemData::BindData(TMemData& source) {
  if (&source == this) return;
  Close();
  std::shared_ptr<TRowStore> own = view_->Rows;
  view_->Bind(source.view_->Rows);
  view_->OwnRows = std::move(own);
  view_->Source = source.view_.get();
  view_->Active = true;
}

bool TMemData::Cloned() const {
  return view_->OwnRows != nullptr;
}

void TMemData::MoveData(TMemData& dest) {
  if (&dest == this) return;
  dest.Close();
  // Events live in the view, so swapping them before the views leaves each object with its own
  // handlers, while the rows go to dest. This object then starts over with empty rows.
  std::swap(Events(), dest.Events());
  std::swap(view_, dest.view_);
  view_->Bind(std::make_shared<TRowStore>());
}

// While no fields are known only the text is kept, and Open sorts by it through SortItems. Rows
// are fetched just when there are columns to sort by. The text is stored last, so one that cannot
// be parsed leaves the former in place.
void TMemData::SetIndexFieldNames(std::string_view text) {
  if (Active() || !Fields().empty()) {
    auto columns = ParseIndexFieldNames(text, Fields(), Options().DefaultSortType);
    if (!columns.empty()) FetchAll();
    Rows().Sort(std::move(columns));
  }
  Rows().IndexFieldNames = std::string(text);
}

const std::vector<TSortColumn>& TMemData::IndexFields() const {
  return Rows().SortColumns();
}

void TMemData::SortItems() {
  SetIndexFieldNames(Rows().IndexFieldNames);
}

}  // namespace rynx
