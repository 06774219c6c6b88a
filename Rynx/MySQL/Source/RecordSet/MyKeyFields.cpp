/*
 * Finds out which table of a query's result takes the changes, which fields identify a row there
 * and which can be written. GetKeyAndDataFields detects the tables first, then settles the
 * updating table, since the identity field, the keys and the data fields are all looked up through
 * the field lists of those tables. Keys come from the settings if given there, otherwise from the
 * server's index list.
 */
#include "RecordSet/MyKeyFields.h"

#include "Columns/MyRowReader.h"

namespace rynx {
namespace {

using kelvorn::EqualsNoCase;

// A statement that names no table, like CALL, may be told which one its fields are from.
void InitUpdatingTableIdx(TKeyAndDataFields& result, const TMySQLFieldDescs& fields, std::string_view name) {
  std::vector<TMyTableInfo>& tables = result.Tables.Items;
  if (tables.empty() && !name.empty()) {
    const TObjectName table = SplitObjectName(name);
    tables.push_back({table.Name, "", table.Database});
    for (size_t i = 0; i < fields.size(); ++i) tables[0].Fields.push_back(i);
  }
  if (tables.empty()) return;
  // Without a name the first table is taken; a name that is not in the list leaves the index
  // unset, which raises the error below.
  result.UpdatingTable = name.empty() ? 0 : result.Tables.GetSQLObjectIndex(name);
  if (!result.UpdatingTable)
    throw kelvorn::Exception(kelvorn::Format("Wrong UpdatingTable value - table %s is unknown", NormalizeName(name)));
}

void DetectIdentityField(TKeyAndDataFields& result, const TMySQLFieldDescs& fields) {
  const std::vector<size_t>& own = result.GetUpdatingTableInfo()->Fields;
  const auto identity = std::ranges::find_if(own, [&](size_t i) { return fields[i].IsAutoIncrement; });
  if (identity == own.end()) return;
  result.Identity = *identity;
  // Column names are compared, not indexes, so selecting the identity column twice does not count
  // as a second key column. With a key of (a, id) and both selected, a makes this true.
  result.IdentityIsPartOfComplexPK = std::ranges::any_of(
      own, [&](size_t i) { return fields[i].IsPrimaryKey && fields[i].ActualName != fields[*identity].ActualName; });
}

// The flags of a column do not tell whether it is all of a key. The server lists the primary key first, and the
// columns of each key together; of a view it lists nothing.
std::vector<size_t> DetectKeyFieldDescs(TMySQLCommand& command, const TMyTableInfo& table,
                                        const TMySQLFieldDescs& fields) {
  // Zero-based places in a row of SHOW INDEX. The highest one is 9, so the loop below asks for
  // more than nine columns before it reads a row.
  enum { kNonUnique = 1, kKeyName = 2, kColumnName = 4, kNull = 9 };
  struct TIndex {
    std::string Name;
    std::vector<size_t> Fields = {};
    bool IsWholeKey = true;
  };
  if (table.Fields.empty()) return {};
  std::vector<TIndex> indexes;
  // Its own LIMIT takes precedence over sql_select_limit, so the first statement gives its row
  // even under a limit of 0. Both results come from one Execute and have to be read in this order.
  command.Execute("SELECT @@sql_select_limit LIMIT 1; SHOW INDEX FROM " + table.GetTableNameFull(),
                  /*quotesNames=*/true);
  // Counts down the rows that the limit lets through: with a limit of 3, the third index row
  // brings it to 0 and spoils the key it belongs to. If no limit could be read, the starting 0
  // wraps to a huge number at the first decrement, and no cut is assumed.
  auto rowsLeft =
      static_cast<uint64_t>(command.HasResult() && command.Fetch() ? ReadInteger(command.Row()[0].Text()) : 0);
  command.NextResult();
  while (command.HasResult() && command.Fields().size() > kNull && command.Fetch()) {
    const std::span<const TWireValue> row = command.Row();
    if (indexes.empty() || indexes.back().Name != row[kKeyName].Text())
      indexes.push_back({std::string(row[kKeyName].Text())});
    const auto field = std::ranges::find_if(table.Fields, [&](size_t i) {
      return EqualsNoCase(fields[i].ActualName, row[kColumnName].Text()) && !fields[i].IsEncrypted;
    });
    // One such column spoils the whole key: without it the others may match several rows, and a
    // unique index still admits many rows with NULL.
    if (field == table.Fields.end() || row[kNonUnique].Text() != "0" || row[kNull].Text() == "YES")
      indexes.back().IsWholeKey = false;
    else
      indexes.back().Fields.push_back(*field);
    // The limit may have cut off further columns of this key.
    if (--rowsLeft == 0) indexes.back().IsWholeKey = false;
  }
  command.Close();
  // The first whole key wins, so the primary key is preferred whenever all its columns are in the
  // result.
  const auto key = std::ranges::find_if(indexes, &TIndex::IsWholeKey);
  return key == indexes.end() ? std::vector<size_t>() : key->Fields;
}

// A row of a join is known by a key of each of its tables.
std::vector<size_t> DetectKeys(TMySQLCommand& command, std::span<const TMyTableInfo> tables,
                               const TMySQLFieldDescs& fields) {
  std::vector<size_t> keys;
  for (const TMyTableInfo& table : tables) {
    const std::vector<size_t> key = DetectKeyFieldDescs(command, table, fields);
    // One table without a key makes the answer empty, as the keys of the others could match
    // several rows of the join.
    if (key.empty()) return {};
    keys.insert(keys.end(), key.begin(), key.end());
  }
  return keys;
}

}  // namespace

TKeyAndDataFields GetKeyAndDataFields(TMySQLCommand& command, const TSQLParser& query, const TMySQLFieldDescs& fields,
                                      const TKeySettings& settings) {
  TKeyAndDataFields result;
  result.Tables = DetectTablesFromSQL(query, fields, settings.Database, settings.UseHandler);
  InitUpdatingTableIdx(result, fields, kelvorn::Trim(settings.UpdatingTable));
  result.Keys = FieldDescsByNames(fields, settings.KeyFields, true);
  // One encrypted field discards the whole given key, and detection further down then looks for
  // another.
  if (std::ranges::any_of(result.Keys, [&](size_t i) { return fields[i].IsEncrypted; })) result.Keys.clear();
  if (!result.UpdatingTable) return result;

  DetectIdentityField(result, fields);
  std::span<const TMyTableInfo> tables = result.Tables.Items;
  // A view of one element, the updating table, so that both the keys and the data fields below are
  // confined to it.
  if (!settings.ForceUseAllFields) tables = tables.subspan(*result.UpdatingTable, 1);
  if (result.Keys.empty()) result.Keys = DetectKeys(command, tables, fields);
  for (const TMyTableInfo& table : tables)
    for (const size_t i : table.Fields)
      if (fields[i].FieldDescKind == fdkData && fields[i].Updateable && !fields[i].ReadOnly) result.Data.push_back(i);
  return result;
}

std::vector<size_t> FieldDescsByNames(const TMySQLFieldDescs& fields, std::string_view names, bool raiseIfMissing) {
  std::vector<size_t> found;
  if (names.empty()) return found;
  const TFieldDescs plain(fields.begin(), fields.end());
  while (!names.empty()) {
    const std::string name = NormalizeName(ExtractNextItem(names), false, true);
    // Empty items, as in a;;b, are skipped. With raiseIfMissing the search is left out, and an
    // unknown name goes straight to FieldByName, which raises the error.
    if (!name.empty() && (raiseIfMissing || FindField(plain, name))) found.push_back(FieldByName(plain, name));
  }
  return found;
}

std::optional<size_t> DetectKeyGeneratorField(const TMySQLFieldDescs& fields, std::string_view keyFields) {
  const std::vector<size_t> found = FieldDescsByNames(fields, ExtractNextItem(keyFields), false);
  return found.empty() ? std::nullopt : std::optional(found[0]);
}

void SetFieldsReadOnly(TMySQLFieldDescs& fields, const TKeyAndDataFields& keys, bool readOnly) {
  for (size_t i = 0; i < fields.size(); ++i)
    fields[i].SetReadOnlyByTable(readOnly,
                                 keys.UpdatingTable && keys.Tables.TableOf(i) == keys.GetUpdatingTableInfo());
}

}  // namespace rynx
