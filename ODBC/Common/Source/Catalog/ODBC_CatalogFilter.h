// The arguments of the catalog functions as conditions of a query.
#pragma once

#include "Schema/MyCatalogQuery.h"

namespace odbc {

// A search pattern: "%" stands for any text and "_" for one character. A backslash before one of these two, or before
// another backslash, takes the meaning from it; any other is a character of the name.
struct TPattern {
  explicit TPattern(std::string_view text);

  bool HasWildcards = false;
  std::string Name;  // without the escapes
  std::string Like;  // with "!" for them, which means the same in every mode of the server
};

// coEqual: for names of databases and tables. coAnyCase: equal but for the case of letters.
enum class TCompareOperator : uint8_t { coEqual, coLike, coAnyCase };
using enum TCompareOperator;

struct TFilter {
  std::string_view Name;  // of a column of the query
  std::string_view Value;
  TCompareOperator Operator = coEqual;
};

class TODBCCatalogQuery : public rynx::TMyCatalogQuery {
 public:
  // With SQL_ATTR_METADATA_ID all values are identifiers: none is a pattern, and case does not count.
  TODBCCatalogQuery(rynx::TMySQLCommand& command, bool metadataId)
      : TMyCatalogQuery(command), MetadataID(metadataId) {}

  // Adds nothing for the pattern "%". One without wildcards becomes an equation, by which the server finds a table
  // without looking at the others.
  void AddWhere(std::string& where, const TFilter& filter) const;
  std::string Where(std::initializer_list<TFilter> filters) const;
  // TABLE, 'VIEW' as 'TABLE','VIEW'.
  std::string ParseAndQuoteStr(std::string_view list) const;

  const bool MetadataID;
};

// The items of a list that may have them in apostrophes.
std::vector<std::string> ParseQuotedList(std::string_view list);

}  // namespace odbc
