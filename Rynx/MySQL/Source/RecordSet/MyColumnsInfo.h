// What the text of a query tells about its columns, for results whose description does not say where they come from.
#pragma once

#include <functional>

#include "RecordSet/MyTablesInfo.h"

namespace rynx {

// An item of a select list. Names are held out of their quotes.
struct TZnColumnInfo {
  std::string Name = {};   // of a table's column, or "*"; empty for an expression
  std::string Table = {};  // what stands before that, with its dots
  std::string Expr = {};   // as written
  std::string Alias = {};
  std::optional<size_t> TableIndex = {};
  bool Used = false;  // a field has been found for it
};
using TZnColumnsInfo = std::vector<TZnColumnInfo>;

TZnColumnsInfo ParseColumnsInfo(const TSQLParser& query);

// Where a column of a view has passed a temporary table, the server reports its alias as its name. That may be the
// name of another column.
void RestoreActualNames(const TSQLParser& query, TMySQLFieldDescs& fields);

struct TExtFieldsOptions {
  bool ExtendedFieldsInfo = false;  // where the text does not name the table of a column, none is guessed
  bool DefaultValues = false;       // the request is made in any case
  // Asked then: may give columns their TableIndex.
  std::function<void(const TZnTablesInfo&, TZnColumnsInfo&)> RequestFieldsInfo = {};
};

// Gives the fields their tables, the names of their columns and the texts of their expressions.
void GetExtFieldsInfo(const TSQLParser& query, TZnTablesInfo& tables, TMySQLFieldDescs& fields,
                      const TExtFieldsOptions& options = {});

}  // namespace rynx
