/*
 * Keeps rows in memory with a sorted order and a current position, and loads more of them through
 * a callback when they are needed. A TItem is one more than the row's index in rows_ and does not
 * change, with 0 for none; order_ lists the items that are not deleted, sorted. position_ counts
 * from 1, with 0 before the first record and one more than their number behind the last. Insert
 * and Remove adjust it when records in front of it come or go.
 */
#include "Data/MemData.h"

#include <algorithm>
#include <optional>

#include "Base/Errors.h"
#include "SQL/Lexer.h"

namespace rynx {
namespace {

kelvorn::Exception FormatError() {
  return kelvorn::Exception("Invalid IndexFieldNames format!");
}

std::string_view ReadName(TSQLParser& parser) {
  const TSQLToken first = parser.Token();
  if (first.Is("[")) {
    if (!parser.ToLexem({"]"})) throw FormatError();
    return parser.Text().substr(first.EndPosition(), parser.Token().Position - first.EndPosition());
  }
  if (first.Kind == tkWord) return first.Text;
  if (first.Kind == tkSymbol || first.Text.size() < 3) throw FormatError();
  return first.Text.substr(1, first.Text.size() - 2);
}

template <class T>
void SetOnce(std::optional<T>& option, T value) {
  if (option) throw FormatError();
  option = value;
}

}  // namespace

std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text, const TFieldDescs& fields) {
  std::vector<TSortColumn> columns;
  TSQLParser parser(text);
  while (parser.GetNext()) {
    const size_t field = FieldByName(fields, ReadName(parser));
    std::optional<bool> descending;
    std::optional<TSortType> sortType;
    // The loop below needs this to be a reference to the parser's token, which GetNext replaces.
    // For "A DESC; B" it ends at the semicolon, and the outer loop goes on with B.
    const TSQLToken& token = parser.Token();
    while (parser.GetNext() && !token.Is(";") && !token.Is(",")) {
      if (token.Is("DESC") || token.Is("ASC"))
        SetOnce(descending, token.Is("DESC"));
      else if (token.Is("CS"))
        SetOnce(sortType, stCaseSensitive);
      else if (token.Is("CIS"))
        SetOnce(sortType, stCaseInsensitive);
      else if (token.Is("BIN"))
        SetOnce(sortType, stBinary);
      else
        throw FormatError();
    }
    columns.push_back({field, descending.value_or(false), sortType.value_or(stCaseSensitive)});
  }
  return columns;
}

bool TMemData::Fetch() {
  if (fetch_ && !fetch_(*this)) fetch_ = nullptr;
  return fetch_ != nullptr;
}

bool TMemData::SetRecordNo(size_t recordNo) {
  while (recordNo > order_.size() && Fetch()) {
  }
  position_ = std::min(recordNo, order_.size() + 1);
  return CurrentItem() != 0;
}

TItem TMemData::CurrentItem() const {
  return position_ > 0 && position_ <= order_.size() ? order_[position_ - 1] : 0;
}

bool TMemData::SetToItem(TItem item) {
  return GetRecord(item) && SetRecordNo(PlaceOf(item) + 1);
}

const TRecord* TMemData::GetRecord(TItem item) const {
  return item > 0 && item <= rows_.size() && rows_[item - 1] ? &rows_[item - 1] : nullptr;
}

TItem TMemData::AppendRecord(TRecord record) {
  rows_.push_back(std::move(record));
  const auto item = static_cast<TItem>(rows_.size());
  Insert(item);
  return item;
}

void TMemData::UpdateRecord(TItem item, TRecord record) {
  if (sortColumns_.empty()) {
    rows_[item - 1] = std::move(record);
    return;
  }
  const bool isCurrent = item == CurrentItem();
  // Must happen while the row still has its old values, since PlaceOf finds it by them. Taking out
  // the current record moves the position to the one before, hence the SetToItem at the end.
  Remove(item);
  rows_[item - 1] = std::move(record);
  Insert(item);
  if (isCurrent) SetToItem(item);
}

void TMemData::DeleteRecord(TItem item) {
  Remove(item);
  // The slot stays, so that other items keep their numbers.
  rows_[item - 1] = {};
}

void TMemData::Insert(TItem item) {
  const size_t place = PlaceOf(item);
  order_.insert(order_.begin() + static_cast<ptrdiff_t>(place), item);
  // place counts from 0 and position_ from 1, so this also holds for a record put right in front
  // of the current one.
  if (place < position_) ++position_;
}

void TMemData::Remove(TItem item) {
  const size_t place = PlaceOf(item);
  order_.erase(order_.begin() + static_cast<ptrdiff_t>(place));
  if (place < position_) --position_;
}

size_t TMemData::PlaceOf(TItem item) const {
  const auto found =
      std::lower_bound(order_.begin(), order_.end(), item, [this](TItem a, TItem b) { return IsBefore(a, b); });
  return static_cast<size_t>(found - order_.begin());
}

bool TMemData::IsBefore(TItem a, TItem b) const {
  for (const TSortColumn& column : sortColumns_) {
    const TDataType type = fields_[column.Field].DataType;
    const auto order =
        CompareValues(type, rows_[a - 1][column.Field], type, rows_[b - 1][column.Field], column.SortType);
    if (order != 0) return column.DescendingOrder ? order > 0 : order < 0;
  }
  // Equal rows stay in the order of their items, so each item has one place and the binary search
  // in PlaceOf finds exactly that.
  return a < b;
}

void TMemData::SetIndexFieldNames(std::string_view text) {
  // Parsed first, so that a bad format throws before anything has changed.
  auto columns = ParseIndexFieldNames(text, fields_);
  while (Fetch()) {
  }
  const TItem current = CurrentItem();
  sortColumns_ = std::move(columns);
  std::sort(order_.begin(), order_.end(), [this](TItem a, TItem b) { return IsBefore(a, b); });
  if (current) SetToItem(current);
}

}  // namespace rynx
