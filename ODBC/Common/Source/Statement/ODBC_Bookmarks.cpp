/*
 * Stores row bookmarks in application buffers, and loads them again, as plain TItem values. Both
 * directions share one test of C type and size, made before the data buffer is touched. For column
 * 0 the row's place comes from the bound record and the descriptor's bind offset.
 */
#include "Statement/ODBC_Bookmarks.h"

namespace odbc {

using kelvorn::Load;
using kelvorn::Store;
using rynx::TItem;

namespace {

constexpr SQLLEN kSize = sizeof(TItem);

// SQL_C_UBIGINT has a fixed size, so the byte count is ignored for it. Binary and default buffers
// need all 8 bytes: 4 are refused.
bool HoldsBookmark(SQLSMALLINT cType, SQLLEN bytes) {
  return cType == SQL_C_UBIGINT || ((cType == SQL_C_BINARY || cType == SQL_C_DEFAULT) && bytes >= kSize);
}

}  // namespace

TSQLState WriteBookmark(TItem item, SQLSMALLINT cType, SQLLEN capacity, void* data, void* length) {
  if (!HoldsBookmark(cType, capacity)) return ssHY003;
  Store<TItem>(data, item);
  if (length) Store<SQLLEN>(length, kSize);
  return ssSuccess;
}

TSQLState PutBookmarkColumn(TItem item, const TAppDescriptors& buffers, SQLULEN row) {
  const TAppDesc* record = buffers.Record(0);
  if (!record || !record->DataPtr) return ssSuccess;
  const TBoundBuffer buffer = buffers.Locate(*record, record->OctetLength());
  const SQLLEN offset = buffers.BindOffset();
  // Written before the length, so that 8 and not 0 remains when both pointers name one place.
  if (void* const indicator = buffer.IndicatorOf(row, offset)) Store<SQLLEN>(indicator, 0);
  return WriteBookmark(item, record->ConciseType(), record->OctetLength(), buffer.DataOf(row, offset),
                       buffer.LengthOf(row, offset));
}

TItem ReadBookmark(const TAppDescriptors& buffers, SQLULEN row) {
  const TAppDesc& record = *buffers.Record(0);
  const TBoundBuffer buffer = buffers.Locate(record, record.OctetLength());
  const SQLLEN offset = buffers.BindOffset();
  const void* const indicator = buffer.IndicatorOf(row, offset);
  // Tested before the length is read, which may share the place and would then hold SQL_NULL_DATA.
  if (indicator && Load<SQLLEN>(indicator) == SQL_NULL_DATA) return 0;
  const void* const length = buffer.LengthOf(row, offset);
  // The shorter of buffer and stated length counts: a 16-byte buffer with length 4 gives 4, and
  // HY003 for binary. Without a length pointer, 8 bytes are assumed.
  const SQLLEN bytes = std::min(record.OctetLength(), length ? Load<SQLLEN>(length) : kSize);
  if (!HoldsBookmark(record.ConciseType(), bytes)) throw EODBCError(ssHY003);
  return Load<TItem>(buffer.DataOf(row, offset));
}

}  // namespace odbc
