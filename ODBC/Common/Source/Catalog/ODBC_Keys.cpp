// SQLPrimaryKeys, SQLForeignKeys and SQLStatistics.
#include <algorithm>
#include <array>
#include <map>

#include "Catalog/ODBC_MetaData.h"
#include "Handles/ODBC_Connection.h"

namespace odbc {
namespace {

using namespace rynx;

// Gives the ODBC code of a rule as decimal text, so "SET NULL" becomes "2". The match is exact,
// letter case included. All other text falls through to SQL_NO_ACTION, and so does the empty row
// that AddRules uses for a key whose constraint was not found.
std::string RuleOf(std::string_view rule) {
  constexpr std::pair<std::string_view, int> kRules[] = {{"CASCADE", SQL_CASCADE},
                                                         {"RESTRICT", SQL_RESTRICT},
                                                         {"SET NULL", SQL_SET_NULL},
                                                         {"SET DEFAULT", SQL_SET_DEFAULT}};
  for (const auto& [name, code] : kRules)
    if (name == rule) return std::to_string(code);
  return std::to_string(SQL_NO_ACTION);
}

// Zero-based places in a row of the result. They must keep step with the SELECT in GetForeignKeys,
// where TABLE_SCHEMA is cell 4 and CONSTRAINT_NAME cell 11. The last two places, 12 and 13, are
// not in that SELECT; AddRules appends them.
enum TForeignKeyColumn {
  fkCatalog = 4,
  fkTable = 6,
  fkUpdateRule = 9,
  fkDeleteRule,
  fkName,
  fkPrimaryName,
  fkDeferrability
};

// The constraints have a catalog, a table, a name, the two rules and the name of the key that they refer to. A user
// may see a key without its constraint.
void AddRules(TCatalogRows& keys, const TCatalogRows& constraints) {
  // Points into constraints rather than copying its rows, so constraints must stay alive and
  // unchanged until the loop over the keys is done. The three texts are compared by their bytes.
  std::map<std::array<std::string, 3>, const TCatalogRow*> byName;
  for (const TCatalogRow& row : constraints) byName[{row.Text(0), row.Text(1), row.Text(2)}] = &row;
  // Six empty cells, as many as the constraint query selects, so that the reads of cells 3 to 5
  // below stay in range. A key without a constraint thus gets a null for the name of the key it
  // refers to.
  const TCatalogRow unknown(6);
  for (TCatalogRow& key : keys) {
    // The query gives 12 cells. The row has to grow to 14 before the cells 12 and 13 are assigned,
    // as operator[] does not add any.
    key.resize(fkDeferrability + 1);
    const auto found = byName.find({key.Text(fkCatalog), key.Text(fkTable), key.Text(fkName)});
    const TCatalogRow& constraint = found == byName.end() ? unknown : *found->second;
    key[fkUpdateRule] = RuleOf(constraint.Text(3));
    key[fkDeleteRule] = RuleOf(constraint.Text(4));
    key[fkPrimaryName] = constraint.at(5);
    key[fkDeferrability] = std::to_string(SQL_NOT_DEFERRABLE);
  }
}

}  // namespace

TCatalogResult TODBCMetaData::SQLPrimaryKeys(const TCatalogArguments& arguments) {
  return Build(mkPrimaryKeys, arguments, [&](const TNames& names) { return GetPrimaryKeys(names); });
}

// SHOW also knows temporary tables, but a name only as it is written.
TCatalogRows TODBCMetaData::GetPrimaryKeys(const TNames& names) {
  // Here and below, the bytes of the names keep tables apart that the collation takes for equal.
  if (query_.MetadataID && !IsOldServer())
    return query_.Ask(
        "SELECT TABLE_SCHEMA, NULL, TABLE_NAME, COLUMN_NAME, SEQ_IN_INDEX, INDEX_NAME FROM "
        "INFORMATION_SCHEMA.STATISTICS" +
        query_.Where({{"TABLE_SCHEMA", names.Catalog}, {"TABLE_NAME", names.Name}, {"INDEX_NAME", "PRIMARY"}}) +
        " ORDER BY 1, 3, CAST(TABLE_NAME AS BINARY), 5");

  // These rows have the same six cells as the query above, in the same order, and follow the order
  // in which AskIndexes gives them.
  TCatalogRows rows;
  for (const TCatalogRow& key : query_.AskIndexes(names.Catalog, names.Name, kNoSuchObject))
    if (key.at(siKeyName) == "PRIMARY")
      rows.push_back({names.Catalog, {}, key.at(siTable), key.at(siColumnName), key.at(siSeqInIndex), "PRIMARY"});
  return rows;
}

// Does by itself what Build does for the other functions, because there are two sets of arguments
// to prepare and two pairs of catalog and schema to fill in.
TCatalogResult TODBCMetaData::SQLForeignKeys(const TCatalogArguments& primary, const TCatalogArguments& foreign) {
  const TODBCSettings& settings = connection_.Settings();
  // Prepare lets an empty table name pass for this function, as one of the two may be left out.
  // That both are empty can only be seen here. Null pointers are different: they do not compare
  // equal to "", and two of them ask for the foreign keys of all tables.
  const bool namesNone = primary.Name == "" && foreign.Name == "" && !settings.EmptyStringsAsNullInMetadata;
  const std::optional<TNames> primaryNames = Prepare(mkForeignKeys, primary),
                              foreignNames = Prepare(mkForeignKeys, foreign);
  if (!settings.ReturnForeignKeys || IsOldServer() || namesNone || !primaryNames || !foreignNames)
    return {mkForeignKeys, {}};

  TCatalogRows rows = GetForeignKeys(*primaryNames, *foreignNames);
  // Has to come after GetForeignKeys. AddRules finds the constraint by the server's own database
  // name in fkCatalog, and a virtual name in that cell would match none.
  FillVirtualNames(rows, 0, primary);
  FillVirtualNames(rows, fkCatalog, foreign);
  return {mkForeignKeys, std::move(rows)};
}

// Two queries: for a join the server would open all its tables.
TCatalogRows TODBCMetaData::GetForeignKeys(const TNames& primary, const TNames& foreign) {
  // Builds the same condition for both queries. The two information_schema tables name their
  // catalog columns differently, but share the names of the table columns. For a primary table
  // orders in shop, the first query asks for REFERENCED_TABLE_SCHEMA and the second for
  // UNIQUE_CONSTRAINT_SCHEMA to be shop.
  const auto where = [&](std::string_view primaryCatalog, std::string_view foreignCatalog) {
    std::string text;
    const auto add = [&](const TNames& names, std::string_view catalog, std::string_view table) {
      // A side without a table name sets no condition at all, so a catalog given alone does not
      // narrow the search.
      if (names.Name.empty()) return;
      // Prepare leaves the catalog empty for foreign keys when none was given, so the current
      // database has to be put in here.
      query_.AddWhere(text, {catalog, CatalogOrDatabase(names)});
      query_.AddWhere(text, {table, names.Name});
    };
    add(primary, primaryCatalog, "REFERENCED_TABLE_NAME");
    add(foreign, foreignCatalog, "TABLE_NAME");
    // KEY_COLUMN_USAGE also lists the columns of primary and unique keys. Those refer to no table
    // and have a NULL here.
    AddCondition(text, "REFERENCED_TABLE_NAME IS NOT NULL");
    return text;
  };
  // The NULLs keep the places of the schemas and of the two rules, which AddRules fills in.
  // Without a foreign table the rows are sorted by the referring table, otherwise by the table
  // referred to.
  TCatalogRows keys = query_.Ask(
      "SELECT REFERENCED_TABLE_SCHEMA, NULL, REFERENCED_TABLE_NAME, REFERENCED_COLUMN_NAME, TABLE_SCHEMA, NULL, "
      "TABLE_NAME, COLUMN_NAME, ORDINAL_POSITION, NULL, NULL, CONSTRAINT_NAME FROM "
      "INFORMATION_SCHEMA.KEY_COLUMN_USAGE" +
      where("REFERENCED_TABLE_SCHEMA", "TABLE_SCHEMA") +
      (foreign.Name.empty() ? " ORDER BY 5, 7, CAST(TABLE_NAME AS BINARY), 9, 12"
                            : " ORDER BY 1, 3, CAST(REFERENCED_TABLE_NAME AS BINARY), 9, 12"));
  // Besides sparing the second query, this guards front() below, which needs at least one row.
  if (keys.empty()) return keys;
  std::string rules = where("UNIQUE_CONSTRAINT_SCHEMA", "CONSTRAINT_SCHEMA");
  // Where no database is named, the server opens the tables of all.
  const std::string database = keys.front().Text(fkCatalog);
  // If only the primary table is named, the keys may come from several databases. When all are in
  // shop, the second query can be held to shop. When some are in crm, it must stay open, or the
  // keys there would lose their rules. With a foreign table named, the condition is already in the
  // text.
  const auto isThere = [&](const TCatalogRow& key) { return key.Text(fkCatalog) == database; };
  if (foreign.Name.empty() && std::ranges::all_of(keys, isThere))
    query_.AddWhere(rules, {"CONSTRAINT_SCHEMA", database});
  // Servers before 5.1 do not have this table.
  AddRules(keys, query_.Ask("SELECT CONSTRAINT_SCHEMA, TABLE_NAME, CONSTRAINT_NAME, UPDATE_RULE, DELETE_RULE, "
                            "UNIQUE_CONSTRAINT_NAME FROM INFORMATION_SCHEMA.REFERENTIAL_CONSTRAINTS" +
                                rules,
                            kNoSuchObject));
  return keys;
}

TCatalogResult TODBCMetaData::SQLStatistics(const TCatalogArguments& arguments, SQLUSMALLINT unique) {
  return Build(mkStatistics, arguments, [&](const TNames& names) {
    return IsOldServer() ? GetOldStatistics(names) : GetStatistics(names, unique);
  });
}

TCatalogRows TODBCMetaData::GetStatistics(const TNames& names, SQLUSMALLINT unique) {
  // The query writes these two values as plain numbers in its IF.
  static_assert(SQL_INDEX_HASHED == 2 && SQL_INDEX_OTHER == 3);
  std::string where = query_.Where({{"TABLE_SCHEMA", names.Catalog}, {"TABLE_NAME", names.Name}});
  if (unique == SQL_INDEX_UNIQUE) AddCondition(where, "NON_UNIQUE = 0");
  // Unique indexes come first, and among equals PRIMARY leads, because the comparison gives 0 for
  // it and 1 for the others. The cardinality is capped at the largest signed 32-bit number:
  // 3000000000 comes out as 2147483647, while a NULL stays NULL.
  return query_.Ask(
      "SELECT TABLE_SCHEMA, NULL, TABLE_NAME, NON_UNIQUE, NULL, INDEX_NAME, IF(INDEX_TYPE = 'HASH', 2, 3), "
      "SEQ_IN_INDEX, IFNULL(COLUMN_NAME, ''), IFNULL(COLLATION, 'D'), LEAST(CARDINALITY, 2147483647) "
      "FROM INFORMATION_SCHEMA.STATISTICS" +
      where + " ORDER BY 4, INDEX_NAME <> 'PRIMARY', 7, 6, 8");
}

}  // namespace odbc
