#include "Statement/ODBC_ProcedureCall.h"

#include "Engine/MyDialect.h"

namespace odbc {
namespace {

std::string VariableOf(size_t number) {
  return "@p" + std::to_string(number);
}

}  // namespace

std::optional<TProcedureCall> TProcedureCall::Parse(rynx::TSQLParser parser) {
  const auto next = [&parser](std::string_view expected) {
    parser.GetNext();
    return parser.Token().Is(expected);
  };
  TProcedureCall call;
  if (!next("{")) return std::nullopt;
  call.returnsValue_ = next("?");
  if (call.returnsValue_ && (!next("=") || !next("CALL"))) return std::nullopt;
  if (!parser.Token().Is("CALL")) return std::nullopt;

  const std::string_view text = parser.Text();
  size_t start = parser.Token().EndPosition();
  if (!parser.ToLexem({"(", "}", "?"}) || parser.Token().Is("?")) return std::nullopt;
  call.name_ = rynx::NormalizeName(text.substr(start, parser.Token().Position - start));
  start = parser.Token().Position;
  size_t end = start;
  while (!parser.Token().Is("}")) {
    if (parser.Token().Is("?")) call.markers_.push_back(parser.Token().Position - start);
    end = parser.Token().EndPosition();
    if (!parser.GetNext()) return std::nullopt;
  }
  while (parser.GetNext())
    if (!parser.Token().Is(";")) return std::nullopt;
  call.arguments_ = end > start ? text.substr(start, end - start) : "()";
  return call;
}

bool TProcedureCall::IsOutput(const TIPDesc& parameter, SQLUSMALLINT number) const {
  return (returnsValue_ && number == 1) || parameter.ParameterType != SQL_PARAM_INPUT;
}

std::string TProcedureCall::SQL(const TIPDescriptors& parameters, std::span<const rynx::TParamValue> values,
                                const rynx::TMyLiterals& literals) const {
  std::string preparation;
  std::string call = (returnsValue_ ? "SET @p1 = " : "CALL ") + name_;
  std::string query;
  bool hasOutput = false;
  size_t start = 0;
  for (size_t number = 1; number <= values.size(); ++number) {
    const std::string variable = VariableOf(number);
    const bool isOutput = IsOutput(*parameters.Record(number), number);
    hasOutput |= isOutput;
    query.append(number > 1 ? ", " : "; SELECT ").append(isOutput ? variable : "NULL");
    query.append(" AS `").append(variable).append("`");
    if (returnsValue_ && number == 1) continue;

    const size_t marker = markers_[number - 1u - returnsValue_];
    call.append(arguments_, start, marker - start);
    start = marker + 1;
    if (!isOutput) {
      literals.Append(call, values[number - 1u]);
      continue;
    }
    call += variable;
    preparation.append("SET ").append(variable).append(" = ");
    literals.Append(preparation, values[number - 1u]);
    preparation += "; ";
  }
  call.append(arguments_, start);
  return preparation + call + (hasOutput ? query + " LIMIT 1" : "");  // whatever sql_select_limit says
}

bool TProcedureCall::IsOutput(const rynx::TMySqlFieldInfos& fields) const {
  return fields.size() == markers_.size() + returnsValue_ && fields.front().Name == VariableOf(1);
}

}  // namespace odbc
