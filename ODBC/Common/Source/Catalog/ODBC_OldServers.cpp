// The catalog of servers that have no information_schema (before 5.0), or no parameters in it (before 5.3).
#include <algorithm>

#include "Base/Text.h"
#include "Catalog/ODBC_MetaData.h"

namespace odbc {
namespace {

using namespace rynx;

bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != text.npos;
}

// Before 4.1.2 the rows are shorter, and end with the comment.
enum TShowTableStatus { tsName, tsEngine, tsComment = 17 };

// SHOW takes only a plain literal, which has no safe way to write a backslash that is no escape. The tables and
// databases of these servers have none in their names, and no slash either.
std::string Like(const TMyCatalogQuery& query, std::string pattern) {
  // Only a backslash before _ or % is kept. So my\_t stays as it is, and a\b becomes a/b, which
  // matches no name. At the last character, pattern[i + 1] reads the terminating null of the
  // string, which is allowed, and a backslash at the end is replaced too.
  for (size_t i = 0; i < pattern.size(); ++i)
    if (pattern[i] == '\\' && pattern[i + 1] != '_' && pattern[i + 1] != '%') pattern[i] = '/';
  return " LIKE " + query.Literal(pattern);
}

TCatalogRows ShowTables(TMyCatalogQuery& query, std::string_view database, std::string_view pattern) {
  return query.Ask("SHOW TABLE STATUS" + FromDatabase(database) + Like(query, std::string(pattern)), kNoSuchObject);
}

}  // namespace

// Goes through the databases and asks each for its tables. A given catalog is a pattern for SHOW
// DATABASES; without one, only the current database is searched.
TCatalogRows TODBCMetaData::GetOldTables(const TNames& names, std::string_view types) {
  const std::vector<std::string> wanted = ParseQuotedList(types);
  const TCatalogRows databases = names.Catalog.empty() ? TCatalogRows{{CatalogOrDatabase(names)}}
                                                       : query_.Ask("SHOW DATABASES" + Like(query_, names.Catalog));
  TCatalogRows rows;
  for (const TCatalogRow& database : databases) {
    for (const TCatalogRow& table : ShowTables(query_, database.Text(0), names.Name)) {
      // A row without an engine is taken for a view. The type is decided before the filter, so
      // such a row appears only if VIEW was asked for.
      const std::string type = table.at(tsEngine) ? "TABLE" : "VIEW";
      if (std::ranges::find(wanted, type) == wanted.end()) continue;
      // The comment is cell 17, or the last cell of a shorter row: with 15 cells it is cell 14.
      rows.push_back({database[0], {}, table[tsName], type, table[std::min<size_t>(tsComment, table.size() - 1)]});
    }
  }
  SortRows(rows, {0, 2});
  return rows;
}

// Makes 18 cells for each column. Cell 4 holds the type as the server writes it, and cell 16 the
// position in the table.
TCatalogRows TODBCMetaData::GetOldColumns(const TNames& names) {
  // An empty text stands for no filter, which spares a second query for each table.
  const std::string like = names.Column == "%" ? "" : Like(query_, names.Column);
  TCatalogRows rows;
  for (const TCatalogRow& table : ShowTables(query_, names.Catalog, names.Name)) {
    const std::string sql = ShowColumnsSQL(names.Catalog, table.Text(tsName));
    // Only among all columns has each its position.
    const TCatalogRows all = query_.Ask(sql), wanted = like.empty() ? all : query_.Ask(sql + like);
    for (const TCatalogRow& column : wanted) {
      // These servers put the time in place of a NULL.
      const bool isNullable = IsNullable(column) && !Contains(column.Text(scType), "timestamp");
      // Finds the column by comparing whole rows, and counts from 1: the third row of all gives 3.
      // Should the table change between the two queries so that the row is not found, the result
      // is one more than the number of columns.
      const auto position = std::find(all.begin(), all.end(), column) - all.begin() + 1;
      rows.push_back({names.Catalog,
                      {},
                      table[tsName],
                      column[scField],
                      column[scType],
                      {},
                      {},
                      {},
                      {},
                      {},
                      isNullable ? "1" : "0",
                      "",
                      column.at(scDefault),
                      {},
                      {},
                      {},
                      std::to_string(position),
                      isNullable ? "YES" : "NO"});
    }
  }
  return rows;
}

// For SQL_BEST_ROWID gives the columns of the primary key, otherwise the timestamps that default
// to the current time. Cell 1 is the column's name and not a schema, so Build must not fill in
// virtual names for this kind.
TCatalogRows TODBCMetaData::GetOldSpecialColumns(const TNames& names, SQLUSMALLINT identifierType) {
  TCatalogRows rows;
  for (const TCatalogRow& column : query_.Ask(ShowColumnsSQL(names.Catalog, names.Name))) {
    // The default is put in upper case first, so that current_timestamp() is found as well. The
    // type is compared as it comes, in small letters.
    const bool isVersion = Contains(column.Text(scType), "timestamp") &&
                           Contains(kelvorn::ToUpper(column.Text(scDefault)), "CURRENT_TIMESTAMP");
    if (identifierType == SQL_BEST_ROWID ? Contains(column.Text(scKey), "PRI") : isVersion)
      rows.push_back({{}, column[scField], column[scType]});
  }
  return rows;
}

TCatalogRows TODBCMetaData::GetOldStatistics(const TNames& names) {
  TCatalogRows rows;
  for (const TCatalogRow& key : query_.AskIndexes(names.Catalog, names.Name)) {
    // The version is tested first, so the index type is not read for servers before 4.0.2. Their
    // indexes all count as SQL_INDEX_OTHER.
    const bool isHashed = version_.IsAtLeast(4, 0, 2) && Contains(key.Text(siIndexType), "HASH");
    // The same eleven cells in the same order as the SELECT in GetStatistics. A change to one
    // needs the same change in the other.
    rows.push_back({names.Catalog,
                    {},
                    key.at(siTable),
                    key.at(siNonUnique),
                    {},
                    key.at(siKeyName),
                    std::to_string(isHashed ? SQL_INDEX_HASHED : SQL_INDEX_OTHER),
                    key.at(siSeqInIndex),
                    key.at(siColumnName),
                    key.at(siCollation),
                    key.at(siCardinality)});
  }
  return rows;
}

TCatalogRows TODBCMetaData::GetOldTablePrivileges(const TNames& names) {
  TCatalogRows rows;
  // Each grant becomes one row for each privilege in its set. The database is compared in any
  // letter case, and the table name is a pattern.
  for (const TCatalogRow& grant :
       query_.Ask("SELECT Db, Table_name, Grantor, User, Table_priv FROM mysql.tables_priv" +
                  query_.Where({{"Db", names.Catalog, coAnyCase}, {"Table_name", names.Name, coLike}}))) {
    // One set holds the privileges, and the right to grant them.
    std::vector<std::string> privileges = kelvorn::SplitToList(kelvorn::ToUpper(grant.Text(4)), ',', true);
    // GRANT must be taken out before the loop, as it is reported as a mark on the others and not
    // as a privilege. From "Select,Insert,Grant" come SELECT and INSERT, both with YES. A set that
    // holds only Grant gives no row.
    const bool isGrantable = std::erase(privileges, "GRANT") > 0;
    for (const std::string& privilege : privileges)
      rows.push_back({grant[0], {}, grant[1], grant[2], grant[3], privilege, isGrantable ? "YES" : "NO"});
  }
  return rows;
}

// Serves the versions before 5.3, and has nothing to ask before 5.0. The counts of parameters and
// result sets stay NULL, since they are not known here.
TCatalogRows TODBCMetaData::GetOldProcedures(const TNames& names) {
  if (IsOldServer()) return {};
  return query_.Ask(
      "SELECT ROUTINE_SCHEMA, NULL, ROUTINE_NAME, NULL, NULL, NULL, ROUTINE_COMMENT, CASE ROUTINE_TYPE "
      "WHEN 'FUNCTION' THEN 2 WHEN 'PROCEDURE' THEN 1 ELSE 0 END FROM INFORMATION_SCHEMA.ROUTINES" +
      query_.Where({{"ROUTINE_SCHEMA", names.Catalog}, {"ROUTINE_NAME", names.Name, coLike}}) + " ORDER BY 1, 3, 8");
}

}  // namespace odbc
