// What the server holds, for programs that use the engine without ODBC. Here a database is a schema, and the columns
// for catalogs are empty.
#pragma once

#include <map>

#include "Base/Text.h"
#include "Schema/MyCatalogQuery.h"

namespace rynx {

// TABLE_NAME=orders. The kind "Restrictions" lists those of each kind; names may be in quotes, types in a list with
// commas. SCOPE=LOCAL stands for the current database.
using TRestrictions = std::map<std::string, std::string, kelvorn::TLessNoCase>;

// Belongs to one thread.
class TMySQLMetaData {
 public:
  explicit TMySQLMetaData(TMySQLConnection& connection) : connection_(connection) {}
  // Asks as a server of that version would have to be asked.
  TMySQLMetaData(TMySQLConnection& connection, const TMySQLVersion& version)
      : connection_(connection), version_(version) {}

  // The kinds are those that the kind "MetaDataKinds" lists, and "Databases"; in any letter case. Throws for others,
  // and when a restriction is missing that the kind cannot do without.
  TMemData GetMetaData(std::string_view kind, const TRestrictions& restrictions = {});

  static std::vector<std::string> GetMetaDataKindsList();
  static std::vector<std::string> GetRestrictionsList(std::string_view kind);

  // In capitals, sorted, each once; one empty item for a text that has none.
  static std::vector<std::string> ParseCommaList(std::string_view text);
  // An empty value asks for nothing or, with addEmpty, for NULL.
  void AddWhere(std::string& where, std::string_view name, std::string_view value, bool addEmpty = false) const;

 private:
  struct TKind;
  static std::span<const TKind> Kinds();
  static const TKind* FindKind(std::string_view name);

  TCatalogRows GetMetaDataKinds(const TRestrictions&);
  TCatalogRows GetRestrictions(const TRestrictions& restrictions);
  TCatalogRows GetDatabases(const TRestrictions&);
  TCatalogRows GetTables(const TRestrictions& restrictions);
  TCatalogRows GetColumns(const TRestrictions& restrictions);
  TCatalogRows GetProcedures(const TRestrictions& restrictions);
  TCatalogRows GetProcedureParameters(const TRestrictions& restrictions);
  TCatalogRows GetIndexes(const TRestrictions& restrictions);
  TCatalogRows GetIndexColumns(const TRestrictions& restrictions);
  TCatalogRows GetConstraints(const TRestrictions& restrictions);
  TCatalogRows GetConstraintColumns(const TRestrictions& restrictions);

  // For restrictions that have the names of their columns.
  void AddWhere(std::string& where, const TRestrictions& restrictions,
                std::initializer_list<const char*> names) const;
  void AddWhereIn(std::string& where, std::string_view name, const std::vector<std::string>& items) const;
  // The one that the restriction names, else the current database.
  std::string SchemaOf(const TRestrictions& restrictions, const char* name);
  const TMySQLVersion& Version() const { return version_ ? *version_ : connection_.Version(); }
  bool IsOldServer() const { return connection_.SessionNumber() != 0 && Version().Major < 5; }

  TMySQLConnection& connection_;
  std::optional<TMySQLVersion> version_;
  TMySQLCommand command_{connection_};
  TMyCatalogQuery query_{command_};
};

using TZnMetaData = TMySQLMetaData;

}  // namespace rynx
