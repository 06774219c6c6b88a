// The statements of a cursor that keeps the keys of its rows, and reads the rest when it is needed.
#pragma once

#include "RecordSet/MySQLGenerator.h"
#include "SQL/QueryEditing.h"

namespace rynx {

// The query cannot be read by keys.
class ESmartFetchError : public kelvorn::Exception {
 public:
  using Exception::Exception;
};

// The source's query has its values written in, and its fields are described without running it.
//
// Gives the rows of the query in its order. Their first columns are the keys, then come the prefetched fields that
// are no keys; any others mean nothing. Throws ESmartFetchError where the text shows that reading by keys might give
// other rows, values or order than the query. Two things it cannot show, and they rule a keyset out as well: that the
// server refuses this statement, and that a key comes twice.
std::string GenerateSmartFetchKeyOnlySQL(const TGeneratorSource& source, std::span<const size_t> prefetched = {});

// Made once for a query; refers to nothing.
struct TDataByKeySQL {
  struct TKey {
    size_t Field;
    std::string Name;
    TMySQLFieldDesc Desc;
  };
  TSplitQuery Query;
  std::vector<TKey> Keys;
};
TDataByKeySQL PrepareSmartFetchDataByKeySQL(const TGeneratorSource& source);

// Gives those of these rows that the query still finds, with all its columns, in any order. The rows are as wide as
// the result; only their keys are looked at.
std::string GenerateSmartFetchDataByKeySQL(const TDataByKeySQL& prepared, std::span<const TRowValues> rows,
                                           const TMyLiterals& literals);

}  // namespace rynx
