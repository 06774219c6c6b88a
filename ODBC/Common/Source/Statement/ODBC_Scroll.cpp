/*
 * Computes the first row of the next rowset from the present place, the orientation and the number
 * of the last row. Aim reduces prior, relative and absolute moves to Relative, which leaves steps
 * backwards to Back. StartOfRowset then turns whatever lies behind the last row into kAfterEnd.
 * RemoveRow keeps the place right when rows are deleted between two fetches.
 */
#include "Statement/ODBC_Scroll.h"

#include <algorithm>

#include "Handles/ODBC_Errors.h"

namespace odbc {
namespace {

// Further than any result reaches, and near enough to count without overflow.
constexpr int64_t kFar = INT64_MAX / 4;

// A rowset that would overlap the first row begins with it.
TRowsetStart Back(int64_t from, int64_t distance, int64_t size) {
  // With a size of 10, going back 3 from row 5 gives row 2, going back 10 gives row 1, clipped,
  // and going back 20 gives kBeforeStart.
  if (from > distance) return {from - distance};
  if (from == 1 || distance > size) return {kBeforeStart};
  return {1, true};
}

TRowsetStart Relative(const TRowsetPlace& from, int64_t offset, int64_t size, int64_t lastRow) {
  if (from.Start == kAfterEnd) return offset < 0 ? Back(lastRow + 1, -offset, size) : TRowsetStart{kAfterEnd};
  if (offset < 0) return from.Start == kBeforeStart ? TRowsetStart{kBeforeStart} : Back(from.Start, -offset, size);
  // If the first row was deleted, Start already names its successor, so a step forward is one
  // shorter: from 4, an offset of 1 stays at 4.
  return {from.Start + offset - (offset > 0 && from.IsStartGone)};
}

TRowsetStart Aim(const TRowsetPlace& from, const TScroll& scroll, int64_t lastRow) {
  // The limits let the offset be negated and added to a row without overflow.
  const int64_t offset = std::clamp<int64_t>(scroll.Offset, -kFar, kFar);
  const auto size = static_cast<int64_t>(std::min<SQLULEN>(scroll.RowsetSize, kFar));
  switch (scroll.Orientation) {
    case SQL_FETCH_NEXT:
      if (from.Start == kAfterEnd) return {kAfterEnd};
      return {from.Start == kBeforeStart ? 1 : from.Start + std::min(from.Size, kFar)};
    case SQL_FETCH_PRIOR:
      return Relative(from, -size, size, lastRow);
    case SQL_FETCH_RELATIVE:
      return Relative(from, offset, size, lastRow);
    case SQL_FETCH_ABSOLUTE:
      // Negative offsets count from behind the end, so -1 is the last row.
      return Relative({offset < 0 ? kAfterEnd : kBeforeStart}, offset, size, lastRow);
    case SQL_FETCH_FIRST:
      return {1};
    case SQL_FETCH_LAST:
      return {std::max<int64_t>(1, lastRow - size + 1)};
    case SQL_FETCH_BOOKMARK:
      return {std::max(kBeforeStart, scroll.BookmarkRow + offset)};
    default:
      throw EODBCError(ssHY106);
  }
}

}  // namespace

void TRowsetPlace::RemoveRow(int64_t row) {
  if (Start == kBeforeStart || Start == kAfterEnd) return;
  if (row < Start) {
    --Start;
  } else if (row - Start < Size) {
    // A deleted row makes the rowset smaller, so that SQL_FETCH_NEXT skips none of those that
    // moved up.
    IsStartGone |= row == Start;
    --Size;
  }
}

TRowsetStart StartOfRowset(const TRowsetPlace& from, const TScroll& scroll, int64_t lastRow) {
  const TRowsetStart start = Aim(from, scroll, lastRow);
  return start.Row > lastRow ? TRowsetStart{kAfterEnd} : start;
}

}  // namespace odbc
