// Which table a change of a result's row goes to, and which of its fields find the row there.
#pragma once

#include "Engine/MyCommand.h"
#include "RecordSet/MyTablesInfo.h"

namespace rynx {

struct TKeySettings {
  std::string UpdatingTable = {};  // a name or an alias; empty for the table of the first column that has one
  std::string KeyFields = {};      // names with ";" between them, taken for a key without asking
  bool ForceUseAllFields = false;  // keys and data of all tables, to read a row of a join again
  std::string Database = {};       // that was current when the query ran, if that is known
  bool UseHandler = false;         // the query may be a HANDLER ... READ
};

// Fields are named by their indexes.
struct TKeyAndDataFields {
  TZnTablesInfo Tables;
  std::optional<size_t> UpdatingTable;  // in that list

  // A whole key: the primary one, or a unique one of NOT NULL columns. Empty when the result has none.
  std::vector<size_t> Keys;
  std::vector<size_t> Data;  // those that can be written, keys included; of one table in their order
  std::optional<size_t> Identity;
  bool IdentityIsPartOfComplexPK = false;

  // Null when there is none.
  const TMyTableInfo* GetUpdatingTableInfo() const { return UpdatingTable ? &Tables.Items[*UpdatingTable] : nullptr; }
};

// For the result that this query gave. Asks the server for the keys with the command, which gives up any result that
// it stands at. Raises an error for a setting that names what the result does not have.
TKeyAndDataFields GetKeyAndDataFields(TMySQLCommand& command, const TSQLParser& query, const TMySQLFieldDescs& fields,
                                      const TKeySettings& settings = {});

// The fields with these names, which have ";" between them.
std::vector<size_t> FieldDescsByNames(const TMySQLFieldDescs& fields, std::string_view names, bool raiseIfMissing);
// The field of the first of these names.
std::optional<size_t> DetectKeyGeneratorField(const TMySQLFieldDescs& fields, std::string_view keyFields);

// Either makes the fields of other tables than the updating one read-only, or all writable and those not required.
void SetFieldsReadOnly(TMySQLFieldDescs& fields, const TKeyAndDataFields& keys, bool readOnly);

}  // namespace rynx
