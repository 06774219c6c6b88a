// Bookmarks in the application's buffers. The bookmark of a row is its TItem, in 8 bytes: there is nothing to look
// up.
#pragma once

#include "Data/MemData.h"
#include "Descriptors/ODBC_Descriptors.h"

namespace odbc {

// `length` may be null. HY003 for a buffer that takes no bookmark.
TSQLState WriteBookmark(rynx::TItem item, SQLSMALLINT cType, SQLLEN capacity, void* data, void* length);
// Into a row of column 0, where that is bound.
TSQLState PutBookmarkColumn(rynx::TItem item, const TAppDescriptors& buffers, SQLULEN row);
// From a row of column 0, which must be bound; 0 for NULL. Throws HY003.
rynx::TItem ReadBookmark(const TAppDescriptors& buffers, SQLULEN row);

}  // namespace odbc
