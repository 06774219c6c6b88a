/*
 * Turns a text with parameter markers into one that carries its values and can hand results back.
 * The constructor notes where the markers stand. SQL() then writes inputs as literals and outputs
 * as session variables, and appends a SELECT that reads these. The second IsOutput knows that
 * SELECT's result by its column count and first name.
 */
#include "Statement/ODBC_ProcedureCall.h"

namespace odbc {
namespace {

std::string VariableOf(size_t number) {
  return "@p" + std::to_string(number);
}

}  // namespace

TProcedureCall::TProcedureCall(rynx::TSQLParser parser) : sql_(parser.Text()) {
  // The step runs after the body, so isAfterSet tells whether the previous token was SET, and
  // isEnded_ ends up with the answer for the last token.
  for (bool isAfterSet = false; parser.GetNext(); isAfterSet = parser.Token().Is("SET")) {
    if (parser.Token().Is("?")) markers_.push_back({parser.Token().Position, isAfterSet});
    isEnded_ = parser.Token().Is(";");
  }
}

bool TProcedureCall::IsOutput(const TIPDesc& parameter, SQLUSMALLINT number) const {
  return markers_[number - 1u].IsReturnValue || parameter.ParameterType != SQL_PARAM_INPUT;
}

// With 5 for the second marker, SET ? = f(?) becomes SET @p1 = f(5), then a SELECT of @p1 and
// NULL, named @p1 and @p2.
std::string TProcedureCall::SQL(const TIPDescriptors& parameters, std::span<const rynx::TParamValue> values,
                                const rynx::TMyLiterals& literals) const {
  std::string preparation, call, columns;
  bool hasOutput = false;
  size_t start = 0;
  for (size_t number = 1; number <= values.size(); ++number) {
    const TMarker& marker = markers_[number - 1];
    const std::string variable = VariableOf(number);
    const bool isOutput = IsOutput(*parameters.Record(number), number);
    hasOutput |= isOutput;
    columns.append(number > 1 ? ", " : "").append(isOutput ? variable : "NULL").append(" AS `" + variable + '`');

    call.append(sql_, start, marker.Position - start);
    start = marker.Position + 1;
    if (!isOutput) {
      literals.AppendBefore(sql_.substr(start), call, values[number - 1]);
      continue;
    }
    call += variable + ' ';
    // The call itself assigns a return value, so only the other outputs need a SET that gives them
    // their value beforehand.
    if (marker.IsReturnValue) continue;
    preparation.append("SET ").append(variable).append(" = ");
    literals.Append(preparation, values[number - 1]);
    preparation += "; ";
  }
  call.append(sql_, start);
  if (!hasOutput) return call;
  // The line break ends a comment; the limit goes before sql_select_limit.
  return preparation + call + (isEnded_ ? "\n" : "\n;") + " SELECT " + columns + " LIMIT 1";
}

bool TProcedureCall::IsOutput(const rynx::TMySqlFieldInfos& fields) const {
  return fields.size() == markers_.size() && fields.front().Name == VariableOf(1);
}

}  // namespace odbc
