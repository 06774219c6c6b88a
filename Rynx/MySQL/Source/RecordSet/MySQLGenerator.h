// The statements that write a row of a result back, or read it again. All names in them are quoted.
#pragma once

#include "RecordSet/MyKeyFields.h"

namespace rynx {

enum class _TStatementType : uint8_t {
  _stQuery,
  _stInsert,
  _stUpdate,
  _stDelete,
  _stLock,
  _stRefresh,
  _stCustom,
  _stRefreshQuick,         // the rows that have changed since the table's MaxTimestamp
  _stRefreshCheckDeleted,  // the keys of all rows that are still there
  _stBatchUpdate,
  _stRecCount,
};
using enum _TStatementType;

using TRowValues = std::span<const TWireValue>;
using TNewValues = std::span<const std::optional<TParamValue>>;  // nothing: not supplied

// A result, and the query that gave it. Statements that are made of the query need it with its values written in.
struct TGeneratorSource {
  const TMySQLFieldDescs& Fields;
  const TKeyAndDataFields& Keys;
  TSQLParser Query = TSQLParser("");
};

enum class TLockRecordTypeI : uint8_t { ilrImmediately, ilrDelayed };  // FOR UPDATE, LOCK IN SHARE MODE
using enum TLockRecordTypeI;

struct TGeneratorOptions {
  bool FullRefresh = false;      // a row is read again by the query itself, with all its columns
  bool CheckRowVersion = false;  // a row that another has changed meanwhile is not found
  TLockRecordTypeI LockRecordType = ilrImmediately;
  bool SubstituteParamName = true;  // "?" in place of :name
  int Index = -1;                   // of the row, in the names of the parameters, where rows share a statement
  bool DesignMode = false;          // a text for any row: no IS NULL, no aliases
};

struct TRyParamInfo {
  size_t Field;
  bool Old;  // the value that was read, not the one supplied
  std::string ParamName;
};

struct TGeneratedSQL {
  std::string Text;                  // empty: there is nothing to do
  std::vector<TRyParamInfo> Params;  // in the order of their markers
};

// Writes those of the data fields that are supplied. The row is found by its key, and where that does not do, by all
// data fields that can be compared. Which values are supplied, and which old ones are NULL or impossible dates,
// decides the text: the values themselves do not. Either row may be empty where the kind has no use for it. Nothing
// comes of a result without an updating table.
TGeneratedSQL GenerateSQL(_TStatementType kind, const TGeneratorSource& source, TRowValues old, TNewValues values,
                          const TGeneratorOptions& options = {});

// A value for each parameter. They point into the two rows.
std::vector<TParamValue> ParamValues(const TGeneratedSQL& generated, const TMySQLFieldDescs& fields, TRowValues old,
                                     TNewValues values);
// A FLOAT does not equal its own text, nor a value that is encrypted anew the stored one.
bool CanBeCompared(const TMySQLFieldDesc& field);
// Whether the key does to find a row for a change. Of a FLOAT in it only six digits are known, which the key of
// another row may have too.
bool IsFoundByKey(const TGeneratorSource& source);
// Whether the server rounds what is put into this FLOAT or DOUBLE.
bool HasFixedScale(const TMySQLFieldDesc& field);
// With zeros for month or day, or the 31st of February. MySQL may store such a date, but compares nothing with it.
bool IsImpossibleDate(const TMySQLFieldDesc& field, TWireValue value);
// The value that equals what the server has sent as text for this field. It points to that text.
TParamValue ToParamValue(const TMySQLFieldDesc& field, TWireValue value);
// The condition that the column has what the server has sent. `operand` stands for its ToParamValue.
std::string GenerateComparison(const TMySQLFieldDesc& field, TWireValue value, const std::string& column,
                               const std::string& operand);

// With its table in front if that is wanted and the query has several.
std::string GetActualFieldName(const TGeneratorSource& source, size_t field, bool useTablePrefix);
// Those fields for a select list, under the names that they have in the result.
std::string GenerateSelectItems(const TGeneratorSource& source, std::span<const size_t> fields);
// The index of the field that a column of _stRefresh stands for; -1 for other names.
int DecodeFieldIndex(std::string_view name);

}  // namespace rynx
