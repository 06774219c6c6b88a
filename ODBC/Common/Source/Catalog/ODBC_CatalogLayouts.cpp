/*
 * Holds the column lists of the catalog results and makes a finished result from rows that fit one
 * of them. LayoutOf picks the list by its kind. TCatalogResult first builds the row store from
 * that list and then derives the field descriptions from the store's own fields, so that both
 * agree in number and order. Values find their column by position, hence whoever fills the rows
 * must keep to the order given here.
 */
#include "Catalog/ODBC_CatalogLayouts.h"

namespace odbc {
namespace {

using namespace rynx;

// The default length suits names; columns with short fixed answers such as YES and NO pass their
// own.
constexpr TCatalogColumn Text(std::string_view name, uint32_t length = 128) {
  return {name, dtAStr, length};
}
constexpr TCatalogColumn Short(std::string_view name) {
  return {name, dtInt16};
}
constexpr TCatalogColumn Long(std::string_view name) {
  return {name, dtInt32};
}

// clang-format off
constexpr TCatalogColumn kTypeInfo[] = {
    Text("TYPE_NAME"), Short("DATA_TYPE"), Long("COLUMN_SIZE"), Text("LITERAL_PREFIX", 3), Text("LITERAL_SUFFIX", 3),
    Text("CREATE_PARAMS"), Short("NULLABLE"), Short("CASE_SENSITIVE"), Short("SEARCHABLE"),
    Short("UNSIGNED_ATTRIBUTE"), Short("FIXED_PREC_SCALE"), Short("AUTO_UNIQUE_VALUE"), Text("LOCAL_TYPE_NAME"),
    Short("MINIMUM_SCALE"), Short("MAXIMUM_SCALE"), Short("SQL_DATA_TYPE"), Short("SQL_DATETIME_SUB"),
    Long("NUM_PREC_RADIX"), Short("INTERVAL_PRECISION"),
};
// Serves two kinds, mkSchemas and mkTables.
constexpr TCatalogColumn kTables[] = {
    Text("TABLE_CAT"), Text("TABLE_SCHEM"), Text("TABLE_NAME"), Text("TABLE_TYPE"), Text("REMARKS"),
};
constexpr TCatalogColumn kTablePrivileges[] = {
    Text("TABLE_CAT"), Text("TABLE_SCHEM"), Text("TABLE_NAME"), Text("GRANTOR"), Text("GRANTEE"), Text("PRIVILEGE"),
    Text("IS_GRANTABLE", 3),
};
constexpr TCatalogColumn kColumnPrivileges[] = {
    Text("TABLE_CAT"), Text("TABLE_SCHEM"), Text("TABLE_NAME"), Text("COLUMN_NAME"), Text("GRANTOR"), Text("GRANTEE"),
    Text("PRIVILEGE"), Text("IS_GRANTABLE", 3),
};
// The columns from DATA_TYPE on are filled by their distance from it: SQL_DATA_TYPE is 9 places
// further, here at 4 + 9 = 13. Inserting or moving a column in that stretch means changing
// TTypeColumn as well.
constexpr TCatalogColumn kColumns[] = {
    Text("TABLE_CAT"), Text("TABLE_SCHEM"), Text("TABLE_NAME"), Text("COLUMN_NAME"), Short("DATA_TYPE"),
    Text("TYPE_NAME"), Long("COLUMN_SIZE"), Long("BUFFER_LENGTH"), Short("DECIMAL_DIGITS"), Short("NUM_PREC_RADIX"),
    Short("NULLABLE"), Text("REMARKS"), Text("COLUMN_DEF"), Short("SQL_DATA_TYPE"), Short("SQL_DATETIME_SUB"),
    Long("CHAR_OCTET_LENGTH"), Long("ORDINAL_POSITION"), Text("IS_NULLABLE", 3),
};
constexpr TCatalogColumn kPrimaryKeys[] = {
    Text("TABLE_CAT"), Text("TABLE_SCHEM"), Text("TABLE_NAME"), Text("COLUMN_NAME"), Short("KEY_SEQ"),
    Text("PK_NAME"),
};
constexpr TCatalogColumn kForeignKeys[] = {
    Text("PKTABLE_CAT"), Text("PKTABLE_SCHEM"), Text("PKTABLE_NAME"), Text("PKCOLUMN_NAME"), Text("FKTABLE_CAT"),
    Text("FKTABLE_SCHEM"), Text("FKTABLE_NAME"), Text("FKCOLUMN_NAME"), Short("KEY_SEQ"), Short("UPDATE_RULE"),
    Short("DELETE_RULE"), Text("FK_NAME"), Text("PK_NAME"), Short("DEFERRABILITY"),
};
// Ends three columns after COLUMN_SIZE, with none of the SQL_DATA_TYPE group. The conversion of
// the types recognises this by the length of the row.
constexpr TCatalogColumn kSpecialColumns[] = {
    Short("SCOPE"), Text("COLUMN_NAME"), Short("DATA_TYPE"), Text("TYPE_NAME"), Long("COLUMN_SIZE"),
    Long("BUFFER_LENGTH"), Short("DECIMAL_DIGITS"), Short("PSEUDO_COLUMN"),
};
constexpr TCatalogColumn kStatistics[] = {
    Text("TABLE_CAT"), Text("TABLE_SCHEM"), Text("TABLE_NAME"), Short("NON_UNIQUE"), Text("INDEX_QUALIFIER"),
    Text("INDEX_NAME"), Short("TYPE"), Short("ORDINAL_POSITION"), Text("COLUMN_NAME"), Text("ASC_OR_DESC", 1),
    Long("CARDINALITY"), Long("PAGES"), Text("FILTER_CONDITION"),
};
constexpr TCatalogColumn kProcedures[] = {
    Text("PROCEDURE_CAT"), Text("PROCEDURE_SCHEM"), Text("PROCEDURE_NAME"), Long("NUM_INPUT_PARAMS"),
    Long("NUM_OUTPUT_PARAMS"), Long("NUM_RESULT_SETS"), Text("REMARKS"), Short("PROCEDURE_TYPE"),
};
// DATA_TYPE is at 5 here, one further than in kColumns, but the distances from it to the other
// type columns are the same, so one conversion serves both.
constexpr TCatalogColumn kProcedureColumns[] = {
    Text("PROCEDURE_CAT"), Text("PROCEDURE_SCHEM"), Text("PROCEDURE_NAME"), Text("COLUMN_NAME"), Short("COLUMN_TYPE"),
    Short("DATA_TYPE"), Text("TYPE_NAME"), Long("COLUMN_SIZE"), Long("BUFFER_LENGTH"), Short("DECIMAL_DIGITS"),
    Short("NUM_PREC_RADIX"), Short("NULLABLE"), Text("REMARKS"), Text("COLUMN_DEF"), Short("SQL_DATA_TYPE"),
    Short("SQL_DATETIME_SUB"), Long("CHAR_OCTET_LENGTH"), Long("ORDINAL_POSITION"), Text("IS_NULLABLE", 3),
};
// clang-format on

// In the order of the kinds.
constexpr std::span<const TCatalogColumn> kLayouts[] = {
    kTables,      kTables,         kTablePrivileges, kColumnPrivileges, kColumns,          kPrimaryKeys,
    kForeignKeys, kSpecialColumns, kStatistics,      kProcedures,       kProcedureColumns, kTypeInfo};

TDBType DBTypeOf(const TFieldDesc& field) {
  // A text of length 1, such as ASC_OR_DESC, becomes CHAR, a longer one VARCHAR. Whatever is
  // neither text nor dtInt16 counts as an integer of 32 bits.
  if (field.DataType == dtAStr) return field.Length == 1 ? dbChar : dbVarchar;
  return field.DataType == dtInt16 ? dbSmallint : dbInteger;
}

}  // namespace

std::span<const TCatalogColumn> LayoutOf(TMetaDataKind kind) {
  // The kind is the index, without a check. A new kind needs its entry at the same place in
  // kLayouts.
  return kLayouts[static_cast<size_t>(kind)];
}

// Rows is declared before Fields and therefore complete when the body reads its fields.
TCatalogResult::TCatalogResult(TMetaDataKind kind, TCatalogRows rows)
    : Rows(ToMemData(LayoutOf(kind), std::move(rows))) {
  for (const TFieldDesc& plain : Rows.Fields()) {
    TMySQLFieldDesc& field = Fields.emplace_back();
    // Copies the base part only. What TMySQLFieldDesc adds is set below.
    static_cast<TFieldDesc&>(field) = plain;
    field.DBType = DBTypeOf(plain);
    // Needs both the DBType set just above and the Length copied with the base part.
    field.SubDataType = GetSubDataType(field.DBType, field.Length);
    field.ReadOnly = true;
  }
}

}  // namespace odbc
