/*
 * Answers requests for metadata by kind. GetMetaData looks the kind up in one static table, which
 * ties its name to its columns, to the method that fetches its rows and to the restrictions it
 * lists; ToMemData then joins rows and columns by position alone. The fetching methods turn
 * restrictions into conditions on information_schema, or use SHOW statements, or return nothing,
 * where the server is older than version 5. They share one command through query_, so each reads
 * its answer to the end before the next question. A change to a column list has to be made in the
 * matching method as well.
 */
#include "Schema/MyMetaData.h"

#include <algorithm>
#include <set>

#include "Engine/MyDialect.h"
#include "Schema/MyRoutines.h"

namespace rynx {
namespace {

constexpr TCatalogColumn Text(std::string_view name, uint32_t length = 100) {
  return {name, dtAStr, length};
}
// Values have to fit 32 bits, which is why GetColumns cuts the character length in its query.
constexpr TCatalogColumn Number(std::string_view name) {
  return {name, dtInt32};
}

// clang-format off
constexpr TCatalogColumn kMetaDataKinds[] = {Text("METADATA_NAME", 50)};
constexpr TCatalogColumn kRestrictions[] = {Text("METADATA_NAME", 50), Text("RESTRICTION_NAME", 50)};
constexpr TCatalogColumn kDatabases[] = {Text("DATABASE_NAME")};
// The type stands last, so the shorter rows that old servers give can simply end before it.
constexpr TCatalogColumn kTables[] = {
    Text("TABLE_CATALOG"), Text("TABLE_SCHEMA"), Text("TABLE_NAME"), Text("TABLE_TYPE", 50)};
// Both branches of GetColumns write their values in this order.
constexpr TCatalogColumn kColumns[] = {
    Text("TABLE_CATALOG"), Text("TABLE_SCHEMA"), Text("TABLE_NAME"), Text("COLUMN_NAME"), Number("POSITION"),
    Text("DATA_TYPE", 50), Number("DATA_LENGTH"), Number("DATA_PRECISION"), Number("DATA_SCALE"), Number("NULLABLE"),
    {"DEFAULT_VALUE", dtMemo}};
constexpr TCatalogColumn kProcedures[] = {
    Text("PROCEDURE_CATALOG"), Text("PROCEDURE_SCHEMA"), Text("PROCEDURE_NAME"), Text("PROCEDURE_TYPE", 50)};
// Precision and scale stay NULL, because GetProcedureParameters ends its rows at the length or
// before it.
constexpr TCatalogColumn kProcedureParameters[] = {
    Text("PROCEDURE_CATALOG"), Text("PROCEDURE_SCHEMA"), Text("PROCEDURE_NAME"), Text("PARAMETER_NAME"),
    Number("POSITION"), Text("DIRECTION", 10), Text("DATA_TYPE", 50), Number("DATA_LENGTH"), Number("DATA_PRECISION"),
    Number("DATA_SCALE")};
constexpr TCatalogColumn kIndexes[] = {
    Text("TABLE_CATALOG"), Text("TABLE_SCHEMA"), Text("TABLE_NAME"), Text("INDEX_CATALOG"), Text("INDEX_SCHEMA"),
    Text("INDEX_NAME"), Number("UNIQUE")};
constexpr TCatalogColumn kIndexColumns[] = {
    Text("TABLE_CATALOG"), Text("TABLE_SCHEMA"), Text("TABLE_NAME"), Text("INDEX_CATALOG"), Text("INDEX_SCHEMA"),
    Text("INDEX_NAME"), Text("COLUMN_NAME"), Number("COLUMN_POSITION"), Text("SORT_ORDER", 4)};
constexpr TCatalogColumn kConstraints[] = {
    Text("TABLE_CATALOG"), Text("TABLE_SCHEMA"), Text("TABLE_NAME"), Text("CONSTRAINT_NAME"), Text("CONSTRAINT_TYPE"),
    Text("INDEX_CATALOG"), Text("INDEX_SCHEMA"), Text("INDEX_NAME")};
constexpr TCatalogColumn kConstraintColumns[] = {
    Text("TABLE_CATALOG"), Text("TABLE_SCHEMA"), Text("TABLE_NAME"), Text("CONSTRAINT_NAME"), Text("COLUMN_NAME"),
    Number("COLUMN_POSITION")};
// clang-format on

std::string_view ValueOf(const TRestrictions& restrictions, const char* name) {
  // A missing restriction and a blank one both read as empty. The result is a view into the map,
  // which therefore has to outlive it.
  const auto found = restrictions.find(name);
  return found == restrictions.end() ? "" : kelvorn::Trim(found->second);
}

// The check comes before the server is asked, so a missing name gives an error that tells which
// restriction to set.
std::string RequiredName(const TRestrictions& restrictions, const char* name) {
  const std::string_view value = ValueOf(restrictions, name);
  if (value.empty()) throw kelvorn::Exception(kelvorn::Format("%s restriction must be set", name));
  return UnquoteName(value);
}

bool IsLocal(const TRestrictions& restrictions) {
  return kelvorn::EqualsNoCase(ValueOf(restrictions, "SCOPE"), "LOCAL");
}

}  // namespace

// One row of the table of kinds. Restrictions is a list with commas that GetRestrictionsList
// splits. A kind that is not listed can still be asked for by name.
struct TMySQLMetaData::TKind {
  std::string_view Name;
  std::span<const TCatalogColumn> Columns;
  TCatalogRows (TMySQLMetaData::*GetRows)(const TRestrictions&);
  std::string_view Restrictions = {};
  bool IsListed = true;
};

// The array is static, so the span and the pointers from FindKind stay valid. Its order is the
// order in which GetMetaDataKindsList names the kinds.
std::span<const TMySQLMetaData::TKind> TMySQLMetaData::Kinds() {
  using M = TMySQLMetaData;
  static constexpr TKind kKinds[] = {
      {"Columns", kColumns, &M::GetColumns, "TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME"},
      {"ConstraintColumns", kConstraintColumns, &M::GetConstraintColumns,
       "TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, COLUMN_NAME"},
      {"Constraints", kConstraints, &M::GetConstraints,
       "TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, CONSTRAINT_TYPE"},
      {"Databases", kDatabases, &M::GetDatabases, {}, false},
      {"IndexColumns", kIndexColumns, &M::GetIndexColumns, "TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, INDEX_NAME"},
      {"Indexes", kIndexes, &M::GetIndexes, "TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, INDEX_NAME"},
      {"MetaDataKinds", kMetaDataKinds, &M::GetMetaDataKinds},
      {"ProcedureParameters", kProcedureParameters, &M::GetProcedureParameters,
       "PROCEDURE_CATALOG, PROCEDURE_SCHEMA, PROCEDURE_NAME, PARAMETER_NAME"},
      {"Procedures", kProcedures, &M::GetProcedures,
       "PROCEDURE_CATALOG, PROCEDURE_SCHEMA, PROCEDURE_NAME, PROCEDURE_TYPE"},
      {"Restrictions", kRestrictions, &M::GetRestrictions, "METADATA_NAME"},
      {"Tables", kTables, &M::GetTables, "TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, TABLE_TYPE"},
  };
  return kKinds;
}

// Null for an unknown name: GetMetaData makes an error of it, GetRestrictionsList an empty list.
const TMySQLMetaData::TKind* TMySQLMetaData::FindKind(std::string_view name) {
  for (const TKind& kind : Kinds())
    if (kelvorn::EqualsNoCase(kind.Name, kelvorn::Trim(name))) return &kind;
  return nullptr;
}

// A blank kind asks for the list of kinds, so a caller can start without knowing one.
TMemData TMySQLMetaData::GetMetaData(std::string_view kind, const TRestrictions& restrictions) {
  const TKind* const found = FindKind(kelvorn::Trim(kind).empty() ? "MetaDataKinds" : kind);
  if (!found) throw kelvorn::Exception("Unsupported metadata kind");
  return ToMemData(found->Columns, (this->*found->GetRows)(restrictions));
}

std::vector<std::string> TMySQLMetaData::GetMetaDataKindsList() {
  std::vector<std::string> names;
  for (const TKind& kind : Kinds())
    if (kind.IsListed) names.emplace_back(kind.Name);
  return names;
}

std::vector<std::string> TMySQLMetaData::GetRestrictionsList(std::string_view kind) {
  const TKind* const found = FindKind(kind);
  return kelvorn::SplitToList(found ? found->Restrictions : "", ',', true);
}

// Capitals come first, so that words that differ only in case fall together in the set:
// "view,table,VIEW" gives TABLE and VIEW.
std::vector<std::string> TMySQLMetaData::ParseCommaList(std::string_view text) {
  const std::vector<std::string> items = kelvorn::SplitToList(kelvorn::UpperCase(text), ',', true);
  // The result always has a first item, which AddWhereIn reads without a check.
  if (items.empty()) return {""};
  const std::set<std::string> sorted(items.begin(), items.end());
  return {sorted.begin(), sorted.end()};
}

// The quotes are taken off before the test for emptiness, but IS NULL is chosen by the value as
// given. With addEmpty, an empty value asks for NULL, while a pair of quotes with nothing between
// them asks for an empty text.
void TMySQLMetaData::AddWhere(std::string& where, std::string_view name, std::string_view value,
                              bool addEmpty) const {
  const std::string plain = UnquoteName(value);
  if (plain.empty() && !addEmpty) return;
  AddCondition(where, std::string(name) + (value.empty() ? " IS NULL" : " = " + query_.NameLiteral(plain)));
}

void TMySQLMetaData::AddWhere(std::string& where, const TRestrictions& restrictions,
                              std::initializer_list<const char*> names) const {
  // The same word is the key in the map and the column in the condition. PROCEDURE_NAME cannot go
  // this way, as its column is ROUTINE_NAME.
  for (const char* name : names) AddWhere(where, name, ValueOf(restrictions, name));
}

void TMySQLMetaData::AddWhereIn(std::string& where, std::string_view name,
                                const std::vector<std::string>& items) const {
  // The list must have at least one item. An empty first one is how ParseCommaList says that
  // nothing was asked for, and then no condition is added.
  if (items[0].empty()) return;
  const auto literal = [this](const std::string& item) { return query_.Literal(item); };
  AddCondition(where, std::string(name) + " IN (" + kelvorn::Join(items, ", ", literal) + ")");
}

// Here a missing schema means the current database, whereas AddWhere leaves the condition out and
// so takes in every schema.
std::string TMySQLMetaData::SchemaOf(const TRestrictions& restrictions, const char* name) {
  const std::string_view value = ValueOf(restrictions, name);
  return value.empty() ? connection_.Database() : UnquoteName(value);
}

TCatalogRows TMySQLMetaData::GetMetaDataKinds(const TRestrictions&) {
  TCatalogRows rows;
  for (const std::string& kind : GetMetaDataKindsList()) rows.push_back({kind});
  return rows;
}

TCatalogRows TMySQLMetaData::GetRestrictions(const TRestrictions& restrictions) {
  std::string_view filter = ValueOf(restrictions, "METADATA_NAME");
  // METAINFO_NAME is taken as a second key for the same filter, and counts only if METADATA_NAME
  // is empty.
  if (filter.empty()) filter = ValueOf(restrictions, "METAINFO_NAME");
  TCatalogRows rows;
  // With a filter the rows carry the kind in lower case, without one as the table of kinds spells
  // it. An unknown kind gives no rows.
  for (const std::string& kind : filter.empty() ? GetMetaDataKindsList() : std::vector{kelvorn::ToLower(filter)})
    for (const std::string& name : GetRestrictionsList(kind)) rows.push_back({kind, name});
  return rows;
}

TCatalogRows TMySQLMetaData::GetDatabases(const TRestrictions&) {
  return query_.AskDatabases();
}

TCatalogRows TMySQLMetaData::GetTables(const TRestrictions& restrictions) {
  if (IsOldServer()) {
    if (connection_.Database().empty()) return {};
    const std::string schema = SchemaOf(restrictions, "TABLE_SCHEMA");
    TCatalogRows rows = query_.Ask("SHOW TABLES" + FromDatabase(schema));
    // The new row is built completely before it replaces the old one, so it can still read the old
    // values. The other methods that rewrite rows in place rely on this too.
    for (TCatalogRow& row : rows) row = {{}, schema, row.at(0)};
    return rows;
  }
  // LOCAL takes the place of TABLE_SCHEMA: when it is given, a schema in the restrictions is not
  // looked at.
  std::string where = IsLocal(restrictions) ? " WHERE TABLE_SCHEMA = DATABASE()" : "";
  if (where.empty()) AddWhere(where, restrictions, {"TABLE_SCHEMA"});
  AddWhere(where, restrictions, {"TABLE_NAME"});
  std::vector<std::string> types = ParseCommaList(ValueOf(restrictions, "TABLE_TYPE"));
  // Callers may say TABLE for what information_schema calls BASE TABLE. ParseCommaList has already
  // made capitals of it, so "table" is found as well.
  std::ranges::replace(types, "TABLE", "BASE TABLE");
  AddWhereIn(where, "TABLE_TYPE", types);
  return query_.Ask("SELECT '', TABLE_SCHEMA, TABLE_NAME, TABLE_TYPE FROM information_schema.TABLES" + where +
                    " ORDER BY TABLE_SCHEMA, UPPER(TABLE_NAME)");
}

TCatalogRows TMySQLMetaData::GetColumns(const TRestrictions& restrictions) {
  if (IsOldServer()) {
    const std::string schema = SchemaOf(restrictions, "TABLE_SCHEMA"),
                      table = RequiredName(restrictions, "TABLE_NAME");
    TCatalogRows rows = query_.Ask(ShowColumnsSQL(schema, table));
    // SHOW COLUMNS sends no position, so the rows are counted from 1 in the order in which they
    // come.
    int position = 0;
    // The type goes in as the server writes it, with any length inside the text, and the columns
    // for length, precision and scale stay NULL.
    for (TCatalogRow& row : rows)
      row = {{},
             schema,
             table,
             row.at(scField),
             std::to_string(++position),
             row.at(scType),
             {},
             {},
             {},
             IsNullable(row) ? "1" : "0",
             row.at(scDefault)};
    return rows;
  }
  // This kind takes the scope in capitals only.
  std::string where = ValueOf(restrictions, "SCOPE") == "LOCAL" ? " WHERE TABLE_SCHEMA = DATABASE()" : "";
  if (where.empty()) AddWhere(where, restrictions, {"TABLE_SCHEMA"});
  AddWhere(where, restrictions, {"TABLE_NAME", "COLUMN_NAME"});
  // On 5.x from 5.6.4 a DATETIME(3) column reports 3 here. Other types have no DATETIME_PRECISION,
  // and IFNULL falls back to the numeric one.
  const std::string precision = Version().Major == 5 && Version().IsAtLeast(5, 6, 4)
                                    ? "IFNULL(DATETIME_PRECISION, NUMERIC_PRECISION)"
                                    : "NUMERIC_PRECISION";
  // A LONGTEXT has a maximum length of 4294967295, which LEAST brings down to 2147483647, the
  // greatest value of the 32-bit column. The NULL of a type without a length stays NULL.
  return query_.Ask(
      "SELECT '', TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME, ORDINAL_POSITION, DATA_TYPE, "
      "LEAST(CHARACTER_MAXIMUM_LENGTH, 2147483647), " +
      precision + ", NUMERIC_SCALE, IS_NULLABLE = 'YES', COLUMN_DEFAULT FROM information_schema.COLUMNS" + where +
      " ORDER BY TABLE_SCHEMA, TABLE_NAME, ORDINAL_POSITION");
}

TCatalogRows TMySQLMetaData::GetProcedures(const TRestrictions& restrictions) {
  if (IsOldServer()) return {};
  std::string where = IsLocal(restrictions) ? " WHERE ROUTINE_SCHEMA = DATABASE()" : "";
  const std::string schema = UnquoteName(ValueOf(restrictions, "PROCEDURE_SCHEMA"));
  // IsNamed respects the server's handling of letter case in database names, which a plain
  // comparison by AddWhere would not.
  if (where.empty() && !schema.empty()) AddCondition(where, query_.IsNamed("ROUTINE_SCHEMA", schema));
  AddWhere(where, "ROUTINE_NAME", ValueOf(restrictions, "PROCEDURE_NAME"));
  AddWhereIn(where, "ROUTINE_TYPE", ParseCommaList(ValueOf(restrictions, "PROCEDURE_TYPE")));
  return query_.Ask("SELECT '', ROUTINE_SCHEMA, ROUTINE_NAME, ROUTINE_TYPE FROM information_schema.ROUTINES" + where +
                    " ORDER BY ROUTINE_SCHEMA, ROUTINE_NAME");
}

TCatalogRows TMySQLMetaData::GetProcedureParameters(const TRestrictions& restrictions) {
  if (IsOldServer()) return {};
  const std::string schema = SchemaOf(restrictions, "PROCEDURE_SCHEMA"),
                    name = RequiredName(restrictions, "PROCEDURE_NAME");
  // The two names are quoted into one text because GetRoutineInfo splits it again; a dot inside a
  // name survives this way.
  const TRoutineInfo routine =
      GetRoutineInfo(command_, QuoteName(TObjectName{schema, name}), {Version(), connection_.IsEmbedded()});
  TCatalogRows rows;
  // ParseRoutineParams puts a function's result first. It gets position 0, so the declared
  // parameters count from 1 for both: f(a, b) gives Result 0, a 1, b 2.
  int position = routine.IsFunction ? 0 : 1;
  // Without options no data types are worked out, so a type that the driver does not know raises
  // no error here.
  for (const TParamInfo& info : ParseRoutineParams(routine, nullptr)) {
    // The result of a function is neither of the first two, and is reported as OUT.
    const char* const direction = info.Direction == pdInput         ? "IN"
                                  : info.Direction == pdInputOutput ? "IN/OUT"
                                                                    : "OUT";
    rows.push_back({{}, schema, name, info.Name, std::to_string(position++), direction, info.ParamType});
    // A negative size means that none was declared. The row then ends early, and its length
    // becomes NULL.
    if (info.Size >= 0) rows.back().push_back(std::to_string(info.Size));
  }
  return rows;
}

TCatalogRows TMySQLMetaData::GetIndexes(const TRestrictions& restrictions) {
  const std::string schema = SchemaOf(restrictions, "TABLE_SCHEMA");
  TCatalogRows rows = query_.AskIndexes(schema, RequiredName(restrictions, "TABLE_NAME"));
  // The server sends a row for each column of an index. Without the column names, the rows of one
  // index become equal.
  for (TCatalogRow& row : rows)
    row = {{}, schema, row.at(siTable), {}, schema, row.at(siKeyName), row.Number(siNonUnique) ? "0" : "1"};
  // Only neighbours are compared, which suffices because the rows of an index come together: an
  // index on (a, b) shrinks from two rows to one.
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  return rows;
}

TCatalogRows TMySQLMetaData::GetIndexColumns(const TRestrictions& restrictions) {
  const std::string schema = SchemaOf(restrictions, "TABLE_SCHEMA");
  TCatalogRows rows = query_.AskIndexes(schema, RequiredName(restrictions, "TABLE_NAME"));
  for (TCatalogRow& row : rows) {
    // A is written as ASC and D as DESC; anything else, NULL included, goes through as it is.
    std::optional<std::string> order = row.at(siCollation);
    if (order == "A" || order == "D") order = order == "A" ? "ASC" : "DESC";
    // The access without a check is covered by the call of at above, since the collation has the
    // highest place of those read here.
    row = {{}, schema, row[siTable], {}, schema, row[siKeyName], row[siColumnName], row[siSeqInIndex], order};
  }
  return rows;
}

TCatalogRows TMySQLMetaData::GetConstraints(const TRestrictions& restrictions) {
  if (IsOldServer()) return {};
  std::string where;
  // The current database is not assumed: without TABLE_SCHEMA the constraints of all schemas that
  // the user can see are listed.
  AddWhere(where, restrictions, {"TABLE_SCHEMA", "TABLE_NAME", "CONSTRAINT_NAME"});
  AddWhereIn(where, "CONSTRAINT_TYPE", ParseCommaList(ValueOf(restrictions, "CONSTRAINT_TYPE")));
  // The numbers in ORDER BY are places in this list, here schema, table and constraint, so a
  // column put in front would shift them. The index columns are always empty texts.
  return query_.Ask(
      "SELECT '', TABLE_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, CONSTRAINT_TYPE, '', '', '' "
      "FROM information_schema.TABLE_CONSTRAINTS" +
      where + " ORDER BY 2, 3, 4");
}

TCatalogRows TMySQLMetaData::GetConstraintColumns(const TRestrictions& restrictions) {
  if (IsOldServer()) return {};
  std::string where;
  AddWhere(where, restrictions, {"TABLE_SCHEMA", "TABLE_NAME", "CONSTRAINT_NAME", "COLUMN_NAME"});
  // Place 6 is the position in the key, which keeps the columns of a composite key in their
  // declared order.
  return query_.Ask(
      "SELECT '', TABLE_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, COLUMN_NAME, ORDINAL_POSITION "
      "FROM information_schema.KEY_COLUMN_USAGE" +
      where + " ORDER BY 2, 3, 4, 6");
}

}  // namespace rynx
