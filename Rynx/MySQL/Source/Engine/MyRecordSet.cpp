#include "Engine/MyRecordSet.h"

#include <algorithm>

namespace rynx {

using kelvorn::Exception;

void TMySQLRecordSet::InitFields(const TMySqlFieldInfos& infos, const TFieldContext& context) {
  fields_ = DescribeFields(infos, context);
}

void TMySQLRecordSet::Open(std::string_view sql, const TFieldContext& context, TFetchMode mode) {
  Close();
  if (!command_.HasResult()) throw Exception("SQL statement doesn't return rows");
  InitFields(command_.Fields(), context);
  sql_ = sql;
  context_.emplace(context);
  mode_ = mode;
  isFetched_ = false;
  if (mode == fmUniDirectional) return;
  data_.emplace(TFieldDescs(fields_.begin(), fields_.end()), [this](TMemData& data) { return FetchBlock(data); });
  try {
    if (mode == fmFetchAll) FetchAll();
  } catch (...) {
    Close();
    throw;
  }
}

void TMySQLRecordSet::Open(TMySQLFieldDescs fields, TMemData rows) {
  Close();
  fields_ = std::move(fields);
  data_.emplace(std::move(rows));
  if (MaxRows)
    while (data_->RecordCount() > MaxRows) data_->DeleteRecord(data_->ItemAt(MaxRows + 1));
  data_->SetToBegin();
}

void TMySQLRecordSet::Reopen() {
  if (sql_.empty()) return;
  const std::string_view sql = sql_;
  const TFieldContext context = *context_;
  Close();
  command_.Execute(sql);
  Open(sql, context, mode_);
}

void TMySQLRecordSet::Close() {
  sql_ = {};
  data_.reset();
  rowsRead_ = 0;
  isFetched_ = true;
  valuesItem_ = 0;
  BeginRowset(0);
}

bool TMySQLRecordSet::FetchBlock(TMemData& data) {
  if (!isFetched_ && OnBeforeFetch && !OnBeforeFetch()) isFetched_ = true;
  if (isFetched_) return false;
  const size_t rows = std::max<size_t>(1, FetchRows);
  size_t obtained = 0;
  for (; obtained < rows && ReadRow(); ++obtained) data.AppendRecord(command_.Row());
  if (OnAfterFetch) OnAfterFetch();
  return obtained > 0;
}

void TMySQLRecordSet::SetIndexFieldNames(std::string_view names) {
  if (data_)
    data_->SetIndexFieldNames(names);
  else if (!names.empty())
    throw Exception("IndexFieldNames must be empty when UniDirectional is True");
}

TRowValues TMySQLRecordSet::GetRecord(TItem item) {
  if (data_) return ValuesOf(item, data_->GetRecord(item));
  if (item < firstKept_) return {};
  if (item - firstKept_ < kept_.size()) return ValuesOf(item, &kept_[item - firstKept_]);
  return item == rowsRead_ && !isFetched_ ? command_.Row() : TRowValues();
}

TRowValues TMySQLRecordSet::ValuesOf(TItem item, const TRecord* record) {
  if (!record || !*record) return {};
  if (item != valuesItem_) {
    values_.resize(fields_.size());
    for (size_t i = 0; i < values_.size(); ++i) values_[i] = (*record)[i];
    valuesItem_ = item;
  }
  return values_;
}

size_t TMySQLRecordSet::RecordNoOf(TItem item) {
  if (!data_) return GetRecord(item).empty() ? 0 : item;
  return data_->RecordNoOf(item);
}

}  // namespace rynx
