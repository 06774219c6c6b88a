// SQLGetTypeInfo, SQLTables, SQLColumns, SQLColumnPrivileges, SQLTablePrivileges, SQLPrimaryKeys, SQLForeignKeys,
// SQLSpecialColumns, SQLStatistics, SQLProcedures, SQLProcedureColumns
#include "Api/ODBC_Call.h"
#include "Catalog/ODBC_MetaData.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_Text.h"

using namespace odbc;

namespace {

// The names as the application passed them, not yet read. Procedures use Name for theirs.
struct TNamesIn {
  TTextIn Catalog, Schema, Name;
  // Stays empty for functions that have no column argument. A null column pointer is something
  // else: it gives a TTextIn whose IsNull is true.
  std::optional<TTextIn> Column = {};
};

// One call of a catalog function. Until Open the statement stays as it is.
class TCatalogCall {
 public:
  // Refuses the call before anything changes: first for a missing table, then for a cursor that is
  // still open. The second check relies on the order of the states, as everything from ssFetching
  // up counts as open.
  explicit TCatalogCall(TODBCStatement& statement, bool lacksTable = false)
      : statement_(statement),
        connection_(statement.Connection()),
        metaData_(connection_, statement.Command(), statement.MetadataId, connection_.Engine.Version()) {
    if (lacksTable) throw EODBCError(ssHY009);
    if (statement.State() >= ssFetching) throw EODBCError(ss24000);
  }

  // For SQLTables, whose lists are asked for with empty texts.
  TCatalogArguments ReadWithEmptyTexts(const TNamesIn& names) const {
    // A catalog is needed only with MetadataId and where the server has catalogs. The setting that
    // allows null strings has no say in this, unlike for the other names.
    const bool hasCatalogs = connection_.Capabilities.IsCatalogSupported;
    const bool isNameNeeded = statement_.MetadataId && !connection_.Settings().AllowNullStringsInMetadata;
    // The names are read from left to right, so with several bad ones the catalog's error is the
    // one reported. A function without a column argument ends up with the same nullopt as one
    // whose column is null and not needed.
    return {Read(names.Catalog, statement_.MetadataId && hasCatalogs, hasCatalogs),
            Read(names.Schema, isNameNeeded, metaData_.Supports(mkSchemas)), Read(names.Name, isNameNeeded, true),
            names.Column ? Read(*names.Column, isNameNeeded, true) : std::nullopt};
  }

  // Where an empty text is a name like others, it too names what the server does not have.
  void CheckEmptyTexts(const TCatalogArguments& arguments) const {
    // With this setting an empty text means the same as none, so it asks for nothing that the
    // server lacks.
    if (connection_.Settings().EmptyStringsAsNullInMetadata) return;
    // Read has already refused a name with characters in it, so what is caught here is an empty
    // catalog, and in the next line an empty schema.
    if (arguments.Catalog && !connection_.Capabilities.IsCatalogSupported) throw EODBCError(ssHYC00);
    if (arguments.Schema && !metaData_.Supports(mkSchemas)) throw EODBCError(ssHYC00);
  }

  // The usual way to read names. SQLTables calls the two steps separately, because it has to look
  // at empty texts before they may be refused.
  TCatalogArguments Read(const TNamesIn& names) const {
    TCatalogArguments arguments = ReadWithEmptyTexts(names);
    CheckEmptyTexts(arguments);
    return arguments;
  }

  // Runs one of the builders of TODBCMetaData, given as a pointer to member, and makes its result
  // the rows of the statement. The arguments are already read when this begins, so a bad name
  // cannot cost the statement its former SQL.
  template <class TBuilder, class... TArguments>
  void Open(TBuilder builder, const TArguments&... arguments) {
    // From here on the statement gives up what it had. If the builder throws, it is left inactive,
    // without SQL and without rows.
    statement_.SetSQL({});
    statement_.SetState(ssInactive);
    // The command gets the statement's time limit before the builder runs, so that the limit is in
    // place for whatever the builder asks of the server.
    statement_.Command().Begin(static_cast<int>(statement_.QueryTimeout));
    TCatalogResult result = (metaData_.*builder)(arguments...);
    statement_.OpenRows(std::move(result.Fields), std::move(result.Rows));
  }

 private:
  static std::optional<std::string> Read(const TTextIn& text, bool isNeeded, bool isSupported) {
    // Null and empty are kept apart: null gives nullopt, which is no condition, while an empty
    // text gives an empty name.
    if (text.IsNull() && !isNeeded) return std::nullopt;
    std::string name = text.Read();
    // For a server without schemas, "dbo" is refused here but "" is passed on, for CheckEmptyTexts
    // to judge.
    if (!name.empty() && !isSupported) throw EODBCError(ssHYC00);
    return name;
  }

  // The order of these members matters: metaData_ is built with connection_, so connection_ must
  // stay declared before it.
  TODBCStatement& statement_;
  TODBCConnection& connection_;
  TODBCMetaData metaData_;
};

SQLRETURN GetTypeInfo(SQLHSTMT handle, SQLSMALLINT type) {
  return Call<TODBCStatement>(
      handle, [&](TODBCStatement& statement) { TCatalogCall(statement).Open(&TODBCMetaData::SQLGetTypeInfo, type); });
}

// Does two jobs, as ODBC defines SQLTables: certain combinations of empty texts and "%" ask for a
// list of catalogs, schemas or table types, and everything else is a search for tables.
SQLRETURN Tables(SQLHSTMT handle, const TNamesIn& names, TTextIn typeList) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    TCatalogCall call(statement);
    // Not Read: on a server without schemas it could refuse the empty schema that comes with a
    // request for the list of catalogs.
    const TCatalogArguments arguments = call.ReadWithEmptyTexts(names);
    const std::optional<std::string> types = typeList.ReadOptional();
    // The table must be an empty text to ask for a list. A null table is nullopt, which does not
    // equal "", and leads to the ordinary search.
    if (const auto& [catalog, schema, table, column] = arguments; table == "") {
      // Perl turns any schema into a null pointer once it has learnt that there are none.
      const bool hasNoSchema = schema.value_or("").empty();
      // Catalog "%", with schema and table empty, lists the catalogs. On a server without catalogs
      // the "%" was already refused while reading.
      if (catalog == SQL_ALL_CATALOGS && hasNoSchema) return call.Open(&TODBCMetaData::SQLCatalogs);
      // Here the schema has to be "%" itself, and the catalog empty but not null.
      if (catalog == "" && schema == SQL_ALL_SCHEMAS) return call.Open(&TODBCMetaData::SQLSchemas);
      // With the three names empty, a type list of "%" asks for the table types. Any other type
      // list goes on to the search below.
      if (catalog == "" && hasNoSchema && types == SQL_ALL_TABLE_TYPES)
        return call.Open(&TODBCMetaData::SQLTableTypes);
    }
    // None of the lists was meant, so empty texts are now names and have to pass the check that
    // was put off.
    call.CheckEmptyTexts(arguments);
    call.Open(&TODBCMetaData::SQLTables, arguments, types);
  });
}

// The functions whose table or procedure may be left out.
template <class TBuilder>
SQLRETURN Search(SQLHSTMT handle, TBuilder builder, const TNamesIn& names) {
  // The call object comes first, so an open cursor is reported before any fault in the names.
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    TCatalogCall call(statement);
    call.Open(builder, call.Read(names));
  });
}

// For functions that cannot do without a table: a null name is refused with ssHY009 whatever
// MetadataId says, while an empty one gets through to the reading of names. The options follow the
// names in the builder's arguments; SQLStatistics passes one, the others none.
template <class TBuilder, class... TOptions>
SQLRETURN OfTable(SQLHSTMT handle, TBuilder builder, const TNamesIn& names, TOptions... options) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    TCatalogCall call(statement, names.Name.IsNull());
    call.Open(builder, call.Read(names), options...);
  });
}

// One of the two tables is enough. The call is refused only when both are null.
SQLRETURN ForeignKeys(SQLHSTMT handle, const TNamesIn& primary, const TNamesIn& foreign) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    TCatalogCall call(statement, primary.Name.IsNull() && foreign.Name.IsNull());
    // Read in a statement of its own because C++ leaves the order of function arguments open. This
    // way a fault in the primary names is always reported before one in the foreign names.
    const TCatalogArguments first = call.Read(primary);
    call.Open(&TODBCMetaData::SQLForeignKeys, first, call.Read(foreign));
  });
}

// The kind of columns is checked here, after the constructor, so a missing table or an open cursor
// is reported first. `nullable` is passed on as it came.
SQLRETURN SpecialColumns(SQLHSTMT handle, SQLUSMALLINT type, const TNamesIn& names, SQLUSMALLINT nullable) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    TCatalogCall call(statement, names.Name.IsNull());
    if (type != SQL_BEST_ROWID && type != SQL_ROWVER) throw EODBCError(ssHY097);
    call.Open(&TODBCMetaData::SQLSpecialColumns, type, call.Read(names), nullable);
  });
}

}  // namespace

// Has no text among its arguments, so the wide and the narrow function do exactly the same.
SQLRETURN SQL_API SQLGetTypeInfoW(SQLHSTMT handle, SQLSMALLINT type) {
  return GetTypeInfo(handle, type);
}
SQLRETURN SQL_API SQLGetTypeInfo(SQLHSTMT handle, SQLSMALLINT type) {
  return GetTypeInfo(handle, type);
}

// The wide and narrow functions differ only in the pointers from which the TTextIn values are
// made. Behind Tables there is one path for both, and the same holds for the pairs below.
SQLRETURN SQL_API SQLTablesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength, SQLWCHAR* schema,
                             SQLSMALLINT schemaLength, SQLWCHAR* table, SQLSMALLINT tableLength, SQLWCHAR* types,
                             SQLSMALLINT typesLength) {
  return Tables(handle, {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}},
                {types, typesLength});
}
SQLRETURN SQL_API SQLTables(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                            SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength, SQLCHAR* types,
                            SQLSMALLINT typesLength) {
  return Tables(handle, {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}},
                {types, typesLength});
}

SQLRETURN SQL_API SQLColumnsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength, SQLWCHAR* schema,
                              SQLSMALLINT schemaLength, SQLWCHAR* table, SQLSMALLINT tableLength, SQLWCHAR* column,
                              SQLSMALLINT columnLength) {
  // The column is written out as a TTextIn because the member is an optional, which cannot be
  // filled from a bare pair of pointer and length. The table may be null here.
  return Search(
      handle, &TODBCMetaData::SQLColumns,
      {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}, TTextIn(column, columnLength)});
}
SQLRETURN SQL_API SQLColumns(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                             SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength, SQLCHAR* column,
                             SQLSMALLINT columnLength) {
  return Search(
      handle, &TODBCMetaData::SQLColumns,
      {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}, TTextIn(column, columnLength)});
}

SQLRETURN SQL_API SQLColumnPrivilegesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                       SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                                       SQLSMALLINT tableLength, SQLWCHAR* column, SQLSMALLINT columnLength) {
  // Unlike SQLColumns this goes through OfTable, so a null table is an error. The column may still
  // be left out.
  return OfTable(
      handle, &TODBCMetaData::SQLColumnPrivileges,
      {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}, TTextIn(column, columnLength)});
}
SQLRETURN SQL_API SQLColumnPrivileges(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                                      SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength,
                                      SQLCHAR* column, SQLSMALLINT columnLength) {
  return OfTable(
      handle, &TODBCMetaData::SQLColumnPrivileges,
      {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}, TTextIn(column, columnLength)});
}

SQLRETURN SQL_API SQLTablePrivilegesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength, SQLWCHAR* schema,
                                      SQLSMALLINT schemaLength, SQLWCHAR* table, SQLSMALLINT tableLength) {
  // The table may be null here, although SQLColumnPrivileges insists on one.
  return Search(handle, &TODBCMetaData::SQLTablePrivileges,
                {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}});
}
SQLRETURN SQL_API SQLTablePrivileges(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                                     SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength) {
  return Search(handle, &TODBCMetaData::SQLTablePrivileges,
                {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}});
}

SQLRETURN SQL_API SQLPrimaryKeysW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength, SQLWCHAR* schema,
                                  SQLSMALLINT schemaLength, SQLWCHAR* table, SQLSMALLINT tableLength) {
  // No options: the builder takes the names alone.
  return OfTable(handle, &TODBCMetaData::SQLPrimaryKeys,
                 {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}});
}
SQLRETURN SQL_API SQLPrimaryKeys(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                                 SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength) {
  return OfTable(handle, &TODBCMetaData::SQLPrimaryKeys,
                 {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}});
}

SQLRETURN SQL_API SQLForeignKeysW(SQLHSTMT handle, SQLWCHAR* pkCatalog, SQLSMALLINT pkCatalogLength,
                                  SQLWCHAR* pkSchema, SQLSMALLINT pkSchemaLength, SQLWCHAR* pkTable,
                                  SQLSMALLINT pkTableLength, SQLWCHAR* fkCatalog, SQLSMALLINT fkCatalogLength,
                                  SQLWCHAR* fkSchema, SQLSMALLINT fkSchemaLength, SQLWCHAR* fkTable,
                                  SQLSMALLINT fkTableLength) {
  // The primary names go first and the foreign ones second. Both are of the same type, so the
  // compiler would not notice if they were exchanged.
  return ForeignKeys(handle, {{pkCatalog, pkCatalogLength}, {pkSchema, pkSchemaLength}, {pkTable, pkTableLength}},
                     {{fkCatalog, fkCatalogLength}, {fkSchema, fkSchemaLength}, {fkTable, fkTableLength}});
}
SQLRETURN SQL_API SQLForeignKeys(SQLHSTMT handle, SQLCHAR* pkCatalog, SQLSMALLINT pkCatalogLength, SQLCHAR* pkSchema,
                                 SQLSMALLINT pkSchemaLength, SQLCHAR* pkTable, SQLSMALLINT pkTableLength,
                                 SQLCHAR* fkCatalog, SQLSMALLINT fkCatalogLength, SQLCHAR* fkSchema,
                                 SQLSMALLINT fkSchemaLength, SQLCHAR* fkTable, SQLSMALLINT fkTableLength) {
  return ForeignKeys(handle, {{pkCatalog, pkCatalogLength}, {pkSchema, pkSchemaLength}, {pkTable, pkTableLength}},
                     {{fkCatalog, fkCatalogLength}, {fkSchema, fkSchemaLength}, {fkTable, fkTableLength}});
}

SQLRETURN SQL_API SQLSpecialColumnsW(SQLHSTMT handle, SQLUSMALLINT type, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                     SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                                     SQLSMALLINT tableLength, SQLUSMALLINT /*scope*/, SQLUSMALLINT nullable) {
  // The scope is accepted with any value and not passed on, so it has no influence on the result.
  return SpecialColumns(handle, type, {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}},
                        nullable);
}
SQLRETURN SQL_API SQLSpecialColumns(SQLHSTMT handle, SQLUSMALLINT type, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                    SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* table,
                                    SQLSMALLINT tableLength, SQLUSMALLINT /*scope*/, SQLUSMALLINT nullable) {
  return SpecialColumns(handle, type, {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}},
                        nullable);
}

SQLRETURN SQL_API SQLStatisticsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength, SQLWCHAR* schema,
                                 SQLSMALLINT schemaLength, SQLWCHAR* table, SQLSMALLINT tableLength,
                                 SQLUSMALLINT unique, SQLUSMALLINT /*reserved*/) {
  // `unique` becomes the single option of OfTable and reaches the builder after the names. The
  // last argument is not used.
  return OfTable(handle, &TODBCMetaData::SQLStatistics,
                 {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}}, unique);
}
SQLRETURN SQL_API SQLStatistics(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                                SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength,
                                SQLUSMALLINT unique, SQLUSMALLINT /*reserved*/) {
  return OfTable(handle, &TODBCMetaData::SQLStatistics,
                 {{catalog, catalogLength}, {schema, schemaLength}, {table, tableLength}}, unique);
}

SQLRETURN SQL_API SQLProceduresW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength, SQLWCHAR* schema,
                                 SQLSMALLINT schemaLength, SQLWCHAR* procedure, SQLSMALLINT procedureLength) {
  // The procedure takes the place of the table in TNamesIn, so the same rules decide whether it
  // may be null.
  return Search(handle, &TODBCMetaData::SQLProcedures,
                {{catalog, catalogLength}, {schema, schemaLength}, {procedure, procedureLength}});
}
SQLRETURN SQL_API SQLProcedures(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                                SQLSMALLINT schemaLength, SQLCHAR* procedure, SQLSMALLINT procedureLength) {
  return Search(handle, &TODBCMetaData::SQLProcedures,
                {{catalog, catalogLength}, {schema, schemaLength}, {procedure, procedureLength}});
}

SQLRETURN SQL_API SQLProcedureColumnsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                       SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* procedure,
                                       SQLSMALLINT procedureLength, SQLWCHAR* column, SQLSMALLINT columnLength) {
  // Procedure and column may both be left out; with MetadataId that depends on the setting for
  // null strings.
  return Search(handle, &TODBCMetaData::SQLProcedureColumns,
                {{catalog, catalogLength},
                 {schema, schemaLength},
                 {procedure, procedureLength},
                 TTextIn(column, columnLength)});
}
SQLRETURN SQL_API SQLProcedureColumns(SQLHSTMT handle, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                                      SQLSMALLINT schemaLength, SQLCHAR* procedure, SQLSMALLINT procedureLength,
                                      SQLCHAR* column, SQLSMALLINT columnLength) {
  return Search(handle, &TODBCMetaData::SQLProcedureColumns,
                {{catalog, catalogLength},
                 {schema, schemaLength},
                 {procedure, procedureLength},
                 TTextIn(column, columnLength)});
}
