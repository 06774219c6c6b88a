// TMemData: fetching, the position, and bookmarks.
#include "Base/ScopedValue.h"
#include "Data/Rows/RowStore.h"

namespace rynx {

// IsFetching keeps the source from re-entering this and tells Insert that the rows are no changes.
// If the source throws, HasMore stays true and fetching can be tried again.
bool TMemData::Fetch() {
  TRowStore& rows = Rows();
  if (!rows.HasMore || rows.IsFetching) return false;
  const kelvorn::TScopedValue fetching(rows.IsFetching, true);
  return rows.HasMore = rows.Source.Fetch && rows.Source.Fetch(*this);
}

void TMemData::FetchAll() {
  while (Fetch()) {
  }
}

size_t TMemData::RecordCount() const {
  return Rows().Order().Count();
}

// Before the first row the number is 0, after the last it is one more than the count: 6 for 5
// rows.
size_t TMemData::RecordNo() const {
  if (view_->Current) return Rows().Order().NumberOf(view_->Current);
  return view_->IsAtEnd ? RecordCount() + 1 : 0;
}

bool TMemData::Bof() const {
  return !view_->Current && (!view_->IsAtEnd || RecordCount() == 0);
}

// Data without rows are at their end only when nothing can be fetched any more.
bool TMemData::Eof() const {
  return !view_->Current && (view_->IsAtEnd || (RecordCount() == 0 && !(Rows().HasMore && Rows().Source.Fetch)));
}

// Loops because the count covers visible rows only, and a fetched batch may add too few of them.
TItem TMemData::FetchTo(size_t recordNo) {
  while (recordNo > RecordCount() && Fetch()) {
  }
  return ItemAt(recordNo);
}

bool TMemData::SetRecordNo(size_t recordNo) {
  view_->Current = FetchTo(recordNo);
  // Compared after fetching, when the count is up to date. Number 0 leads before the first row.
  view_->IsAtEnd = recordNo > RecordCount();
  return view_->Current != 0;
}

bool TMemData::GetNextRecord() {
  return Rows().RecordSearch ? Search(true) : SetRecordNo(RecordNo() + 1);
}

// A hidden row is taken to carry the number of the visible row before it, so the step back goes to
// that number itself. At 0 it stays put, since subtracting would wrap around.
bool TMemData::GetPriorRecord() {
  if (Rows().RecordSearch) return Search(false);
  const size_t recordNo = RecordNo();
  const bool isHidden = view_->Current && !Rows().Order().IsVisible(view_->Current);
  return SetRecordNo(isHidden || recordNo == 0 ? recordNo : recordNo - 1);
}

// Walks hidden rows too and applies the filter to each itself. From the opposite end it starts
// with item 0, which leads to the first or last row; at the end it is heading for, it gives up at
// once.
bool TMemData::Search(bool forwards) {
  TItem item = view_->Current;
  if (!item && view_->IsAtEnd == forwards) return false;
  const TRowOrder& order = Rows().Order();
  do {
    item = forwards ? order.Next(item) : order.Prior(item);
  } while (item && OmitRecord(item));
  view_->Current = item;
  view_->IsAtEnd = forwards;
  return item != 0;
}

TItem TMemData::CurrentItem() const {
  return view_->Current;
}

// Accepts hidden rows. IsAtEnd may stay as it is, because it matters only while there is no
// current row.
bool TMemData::SetToItem(TItem item) {
  if (!GetRecord(item)) return false;
  view_->Current = item;
  return true;
}

TItem TMemData::ItemAt(size_t recordNo) const {
  // For number 0 the subtraction wraps to the largest size_t, so one comparison rejects both 0 and
  // numbers that are too high.
  return recordNo - 1 < RecordCount() ? Rows().Order().At(recordNo) : 0;
}

size_t TMemData::RecordNoOf(TItem item) const {
  return GetRecord(item) && Rows().Order().IsVisible(item) ? Rows().Order().NumberOf(item) : 0;
}

TRecBookmark TMemData::GetBookmark() const {
  return {Rows().RefreshIteration, CurrentItem(), CurrentItem() ? std::optional(RecordNo()) : std::nullopt};
}

// The item counts only within the same iteration of the rows; otherwise the remembered number is
// used, fetching as far as needed.
void TMemData::SetToBookmark(const TRecBookmark& bookmark) {
  if (bookmark.RefreshIteration == Rows().RefreshIteration && SetToItem(bookmark.Item)) return;
  if (bookmark.Order) SetToItem(FetchTo(*bookmark.Order));
}

bool TMemData::BookmarkValid(const TRecBookmark& bookmark) const {
  const bool isOfTheseRows = bookmark.RefreshIteration == Rows().RefreshIteration;
  if (isOfTheseRows && RecordNoOf(bookmark.Item)) return true;
  // Within the same rows a number cannot stand in for a row that may have been filtered out, so
  // the bookmark is then invalid.
  return !(isOfTheseRows && CanOmitRecords()) && bookmark.Order && *bookmark.Order <= RecordCount();
}

std::strong_ordering TMemData::CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) const {
  // A missing bookmark sorts after a given one, and two missing ones are equal.
  if (!a || !b) return !a <=> !b;
  if (a->RefreshIteration == b->RefreshIteration) {
    if (a->Item == b->Item) return std::strong_ordering::equal;
    const size_t numberA = RecordNoOf(a->Item), numberB = RecordNoOf(b->Item);
    if (a->RefreshIteration == Rows().RefreshIteration && numberA && numberB) return numberA <=> numberB;
  }
  return a->Order <=> b->Order;
}

}  // namespace rynx
