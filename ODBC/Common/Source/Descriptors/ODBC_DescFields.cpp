/*
 * Ties the number of a descriptor field to the member of TIRDesc that holds its answer. A table
 * row also says which kinds of reader may ask for the field and, for numbers, how many bytes are
 * written. FindDescField looks a number up, and its caller reads a TIRDesc through the member
 * pointer in the row.
 */
#include "Descriptors/ODBC_DescFields.h"

#include <algorithm>

namespace odbc {
namespace {

constexpr int kColumn = frColumn | frColAttribute;
constexpr int kNotBuffer = kColumn | frParameter;
constexpr int kAll = kNotBuffer | frBuffer;
// Unlike kAll this leaves out SQLColAttribute: 1 | 2 | 4 = 7, where kAll is 15.
constexpr int kAllRecords = frBuffer | frParameter | frColumn;

// A row with a size is a number, one without is a text. Fields may share a member, as label and
// name do, and SQL_DESC_LENGTH reads ColumnSize, not Length.
constexpr TDescField kFields[] = {
    {SQL_DESC_CONCISE_TYPE, kAll, 2, &TIRDesc::ConciseType},
    {SQL_DESC_DISPLAY_SIZE, kColumn, 8, &TIRDesc::DisplaySize},
    {SQL_DESC_LABEL, kColumn, &TIRDesc::Name},
    {SQL_DESC_NAME, kNotBuffer, &TIRDesc::Name},
    {SQL_DESC_TYPE, kAll, 2, &TIRDesc::Type},
    {SQL_DESC_LENGTH, kAll, 8, &TIRDesc::ColumnSize},
    {SQL_DESC_OCTET_LENGTH, kAll, 8, &TIRDesc::OctetLength},
    {SQL_DESC_PRECISION, kAll, 2, &TIRDesc::Precision},
    {SQL_DESC_SCALE, kAll, 2, &TIRDesc::Scale},
    {SQL_DESC_NULLABLE, kNotBuffer, 2, &TIRDesc::Nullable},
    {SQL_DESC_UNSIGNED, kNotBuffer, 2, &TIRDesc::Unsigned},
    {SQL_DESC_FIXED_PREC_SCALE, kNotBuffer, 2, &TIRDesc::FixedPrecScale},
    {SQL_DESC_UPDATABLE, kColumn, 2, &TIRDesc::Updatable},
    {SQL_DESC_AUTO_UNIQUE_VALUE, kColumn, 4, &TIRDesc::AutoUniqueValue},
    {SQL_DESC_CASE_SENSITIVE, kNotBuffer, 4, &TIRDesc::CaseSensitive},
    {SQL_DESC_SEARCHABLE, kColumn, 2, &TIRDesc::Searchable},
    {SQL_DESC_TYPE_NAME, kNotBuffer, &TIRDesc::TypeName},
    {SQL_DESC_LOCAL_TYPE_NAME, kNotBuffer, &TIRDesc::LocalTypeName},
    {SQL_DESC_TABLE_NAME, kColumn, &TIRDesc::TableName},
    {SQL_DESC_BASE_TABLE_NAME, kColumn, &TIRDesc::TableName},
    {SQL_DESC_BASE_COLUMN_NAME, kColumn, &TIRDesc::BaseColumnName},
    {SQL_DESC_SCHEMA_NAME, kColumn, &TIRDesc::SchemaName},
    {SQL_DESC_CATALOG_NAME, kColumn, &TIRDesc::CatalogName},
    {SQL_DESC_LITERAL_PREFIX, kColumn, &TIRDesc::LiteralPrefix},
    {SQL_DESC_LITERAL_SUFFIX, kColumn, &TIRDesc::LiteralSuffix},
    {SQL_DESC_NUM_PREC_RADIX, kAll, 4, &TIRDesc::NumPrecRadix},
    {SQL_DESC_UNNAMED, kNotBuffer, 2, &TIRDesc::Unnamed},
    {SQL_DESC_DATETIME_INTERVAL_CODE, kAllRecords, 2, &TIRDesc::DatetimeIntervalCode},
    {SQL_DESC_DATETIME_INTERVAL_PRECISION, kAllRecords, 4, &TIRDesc::DatetimeIntervalPrecision},
    {SQL_DESC_ROWVER, frParameter | frColumn, 2, &TIRDesc::Rowver},
    {SQL_DESC_PARAMETER_TYPE, frParameter, 2, &TIRDesc::ParameterType},
};

}  // namespace

const TDescField* FindDescField(SQLSMALLINT id) {
  // The first match counts, so a second row with the same id would not be found. The result points
  // into the static table and stays valid.
  const auto found = std::ranges::find(kFields, id, &TDescField::Id);
  return found == std::end(kFields) ? nullptr : found;
}

}  // namespace odbc
