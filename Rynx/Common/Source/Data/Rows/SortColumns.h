// What rows are sorted by.
#pragma once

#include "Data/Compare.h"
#include "Data/FieldDesc.h"

namespace rynx {

enum class TSortType : uint8_t { stCaseSensitive, stCaseInsensitive, stBinary };
using enum TSortType;

struct TSortColumn {
  size_t Field = 0;
  bool DescendingOrder = false;
  TSortType SortType = stCaseSensitive;
};

constexpr TCompareOptions GetSortOptions(const TSortColumn& column) {
  if (column.SortType == stCaseSensitive) return {};
  return {column.SortType == stBinary ? coOrdinalCompare : coCaseInsensitive};
}

// Reads "NAME DESC; [Order Date] CIS, id": names of fields, in brackets or quotes where they need it; behind each of
// them DESC or ASC, and CS, CIS or BIN for the order of texts. Raises an error for anything else, and for objects.
std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text, const TFieldDescs& fields,
                                              TSortType defaultSortType = stCaseSensitive);

}  // namespace rynx
