#include "Data/MemData.h"

#include "Base/ScopedValue.h"
#include "Data/Rows/RowStore.h"

namespace rynx {

TMemData::TMemData(TFieldDescs fields, TFetch fetch)
    : view_(std::make_unique<TDataView>(std::make_shared<TRowStore>())) {
  Rows().Layout->Fields = std::move(fields);
  Rows().Fetch = std::move(fetch);
}

TMemData::TMemData(TMemData&&) noexcept = default;
TMemData& TMemData::operator=(TMemData&&) noexcept = default;
TMemData::~TMemData() = default;

TRowStore& TMemData::Rows() const {
  return *view_->Rows;
}

const TFieldDescs& TMemData::Fields() const {
  return Rows().Layout->Fields;
}

TDataOptions& TMemData::Options() {
  return Rows().Layout->Options;
}

bool TMemData::Fetch() {
  TRowStore& rows = Rows();
  if (!rows.Fetch || rows.IsFetching) return false;
  const kelvorn::TScopedValue fetching(rows.IsFetching, true);
  if (!rows.Fetch(*this)) rows.Fetch = nullptr;
  return rows.Fetch != nullptr;
}

void TMemData::FetchAll() {
  while (Fetch()) {
  }
}

size_t TMemData::RecordCount() const {
  return Rows().Order().Count();
}

size_t TMemData::RecordNo() const {
  if (view_->Current) return Rows().Order().NumberOf(view_->Current);
  return view_->IsAtEnd ? RecordCount() + 1 : 0;
}

bool TMemData::SetRecordNo(size_t recordNo) {
  while (recordNo > RecordCount() && Fetch()) {
  }
  view_->Current = ItemAt(recordNo);
  view_->IsAtEnd = recordNo > RecordCount();
  return view_->Current != 0;
}

bool TMemData::GetNextRecord() {
  return SetRecordNo(RecordNo() + 1);
}

bool TMemData::GetPriorRecord() {
  const size_t recordNo = RecordNo();
  return recordNo > 0 && SetRecordNo(recordNo - 1);
}

TItem TMemData::CurrentItem() const {
  return view_->Current;
}

bool TMemData::SetToItem(TItem item) {
  if (!GetRecord(item)) return false;
  view_->Current = item;
  return true;
}

TItem TMemData::ItemAt(size_t recordNo) const {
  return recordNo - 1 < RecordCount() ? Rows().Order().At(recordNo) : 0;
}

size_t TMemData::RecordNoOf(TItem item) const {
  return GetRecord(item) && Rows().Order().IsVisible(item) ? Rows().Order().NumberOf(item) : 0;
}

const TRecord* TMemData::GetRecord(TItem item) const {
  return Rows().Find(item);
}

TWireValue TMemData::GetField(TItem item, size_t field) const {
  return Rows().Layout->GetField(*GetRecord(item), field);
}

TItem TMemData::AppendRecord(TRecord record) {
  FetchAll();
  return Rows().Add(std::move(record), 0);
}

TItem TMemData::AppendRecord(std::span<const TWireValue> values) {
  return AppendRecord(TRecord(values, Rows().Heap));
}

bool TMemData::UpdateRecord(TItem item, TRecord record) {
  if (!GetRecord(item)) return false;
  LoadRecord(item, std::move(record));
  return true;
}

bool TMemData::DeleteRecord(TItem item) {
  if (!GetRecord(item)) return false;
  Rows().Remove(item);
  return true;
}

TItemStatus TMemData::GetUpdateStatus(TItem item) const {
  return Rows().StatusOf(item);
}

void TMemData::SetUpdateStatus(TItem item, TItemStatus status) {
  if (GetRecord(item)) Rows().States[item].Status = status;
}

TItem TMemData::AppendKeys(std::span<const TWireValue> values) {
  const TItem item = AppendRecord(values);
  Rows().SetLoaded(item, false);
  return item;
}

bool TMemData::IsLoaded(TItem item) const {
  return GetRecord(item) && Rows().IsLoaded(item);
}

void TMemData::LoadRecord(TItem item, TRecord record) {
  if (!GetRecord(item)) return;
  Rows().Put(item, std::move(record));
  Rows().SetLoaded(item, true);
}

void TMemData::ReleaseRecord(TItem item) {
  if (!IsLoaded(item)) return;
  std::vector<TWireValue> values = GetRecord(item)->Values();
  for (size_t field = 0; field < values.size() && field < Fields().size(); ++field)
    if (!Fields()[field].IsKey) values[field] = {};
  Rows().Put(item, TRecord(values));
  Rows().SetLoaded(item, false);
}

void TMemData::SetIndexFieldNames(std::string_view text) {
  auto columns = ParseIndexFieldNames(text, Fields());
  FetchAll();
  Rows().Sort(std::move(columns));
}

const std::vector<TSortColumn>& TMemData::IndexFields() const {
  return Rows().SortColumns();
}

}  // namespace rynx
