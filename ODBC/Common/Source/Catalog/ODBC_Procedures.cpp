// SQLProcedures and SQLProcedureColumns.
#include "Catalog/ODBC_ColumnTypes.h"
#include "Catalog/ODBC_MetaData.h"

namespace odbc {

// Both ways give eight cells with the same meaning, ending with the routine type.
TCatalogResult TODBCMetaData::SQLProcedures(const TCatalogArguments& arguments) {
  return Build(mkProcedures, arguments, [&](const TNames& names) {
    return version_.IsAtLeast(5, 3, 0) ? GetProcedures(names) : GetOldProcedures(names);
  });
}

// A function and a procedure may have the same name. The value of a function is its parameter 0, and counts as a
// result set; so does what a procedure without parameters is likely to give.
TCatalogRows TODBCMetaData::GetProcedures(const TNames& names) {
  // The query writes the routine types as the numbers 2 and 1.
  static_assert(SQL_PT_PROCEDURE == 1 && SQL_PT_FUNCTION == 2);
  // The inner and the outer query need the same filter on the names, but call the schema column
  // differently. Filtering inside as well keeps the parameters of other routines out of the
  // grouping.
  const auto where = [&](std::string_view catalog, std::string_view condition) {
    std::string text = query_.Where({{catalog, names.Catalog}, {"SPECIFIC_NAME", names.Name, coLike}});
    rynx::AddCondition(text, condition);
    return text;
  };
  // The inner query counts parameters by schema, name and routine type, and position 0, the value
  // of a function, is left out. INOUT counts on both sides: a procedure with one IN, one INOUT and
  // one OUT has 2 inputs and 2 outputs. A routine without parameters finds no partner in the LEFT
  // JOIN, so its counts become 0 and P.Inputs IS NULL gives 1 result set.
  return query_.Ask(
      "SELECT ROUTINE_SCHEMA, NULL, ROUTINE_NAME, IFNULL(P.Inputs, 0), IFNULL(P.Outputs, 0), "
      "ROUTINE_TYPE = 'FUNCTION' OR P.Inputs IS NULL, NULL, IF(ROUTINE_TYPE = 'FUNCTION', 2, 1) "
      "FROM INFORMATION_SCHEMA.ROUTINES LEFT JOIN (SELECT CAST(SPECIFIC_SCHEMA AS BINARY) S, SPECIFIC_NAME N, "
      "ROUTINE_TYPE T, "
      "SUM(PARAMETER_MODE IN ('IN', 'INOUT')) Inputs, SUM(PARAMETER_MODE IN ('OUT', 'INOUT')) Outputs "
      "FROM INFORMATION_SCHEMA.PARAMETERS" +
      where("SPECIFIC_SCHEMA", "ORDINAL_POSITION > 0") +
      " GROUP BY 1, 2, 3) P ON P.S = CAST(ROUTINE_SCHEMA AS BINARY) AND P.N = SPECIFIC_NAME AND P.T = ROUTINE_TYPE" +
      where("ROUTINE_SCHEMA", "ROUTINE_TYPE IN ('FUNCTION', 'PROCEDURE')") + " ORDER BY 1, 3, 8");
}

TCatalogResult TODBCMetaData::SQLProcedureColumns(const TCatalogArguments& arguments) {
  return Build(mkProcedureColumns, arguments,
               [&](const TNames& names) { return IsOldServer() ? TCatalogRows() : GetProcedureColumns(names); });
}

TCatalogRows TODBCMetaData::GetProcedureColumns(const TNames& names) {
  // These numbers stand in the CASE of the query. A parameter without a mode is the value of a
  // function and gets 5; a mode that is not listed gets 0.
  static_assert(SQL_PARAM_INPUT == 1 && SQL_PARAM_INPUT_OUTPUT == 2 && SQL_PARAM_OUTPUT == 4 &&
                SQL_RETURN_VALUE == 5);
  // Where a procedure and a function share a name, the descending type puts the procedure first,
  // so their parameters do not mix. The value of a function, at position 0, comes before its
  // parameters.
  TCatalogRows rows = query_.Ask(
      "SELECT SPECIFIC_SCHEMA, NULL, SPECIFIC_NAME, IFNULL(PARAMETER_NAME, ''), IF(PARAMETER_MODE IS NULL, 5, "
      "CASE PARAMETER_MODE WHEN 'IN' THEN 1 WHEN 'INOUT' THEN 2 WHEN 'OUT' THEN 4 ELSE 0 END), " +
      TypeColumnsSQL("DTD_IDENTIFIER", version_) +
      ", NULL, 1, NULL, NULL, NULL, NULL, NULL, ORDINAL_POSITION, 'YES' FROM INFORMATION_SCHEMA.PARAMETERS" +
      query_.Where({{"SPECIFIC_SCHEMA", names.Catalog},
                    {"SPECIFIC_NAME", names.Name, coLike},
                    {"PARAMETER_NAME", names.Column, coLike}}) +
      " ORDER BY 1, 3, ROUTINE_TYPE DESC, ORDINAL_POSITION");
  ConvertColumnRows(rows, mkProcedureColumns, connection_, version_.Major);
  return rows;
}

}  // namespace odbc
