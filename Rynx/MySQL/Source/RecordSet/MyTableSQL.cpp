#include "RecordSet/MyTableSQL.h"

#include "Base/Errors.h"
#include "Engine/MyDialect.h"
#include "SQL/QueryEditing.h"

namespace rynx {
namespace {

// There is no offset without a limit.
std::string LimitOf(const TTableSQLOptions& options, int64_t most) {
  return kelvorn::Format(" LIMIT %d, %d", options.Offset, options.Limit < 0 ? most : options.Limit);
}

// Once a handler is open, it goes by the name of its table without the database.
std::string GenerateHandlerSQL(std::string_view table, const TTableSQLOptions& options) {
  const std::string handler = "HANDLER " + QuoteName(SplitObjectName(table).Name);
  const std::string_view index = kelvorn::Trim(options.HandlerIndex);
  TSQLParser parser(index);
  const bool hasStart = parser.ToLexem({"=", "<", ">"});

  std::string text = handler + " READ";
  if (!index.empty()) text.append(" ") += index;
  if (!hasStart) text += " FIRST";
  if (!options.FilterSQL.empty()) text += " WHERE " + options.FilterSQL;
  text += LimitOf(options, INT32_MAX);
  if (!options.TakesSeveralStatements) return text;
  return "HANDLER " + NormalizeName(table, true) + " OPEN; " + text + "; " + handler + " CLOSE";
}

}  // namespace

std::string GenerateTableSQL(std::string_view table, std::string_view orderFields, const TTableSQLOptions& options) {
  if (options.UseHandler) return GenerateHandlerSQL(table, options);
  std::string text = "SELECT * FROM " + NormalizeName(table, true);
  if (!kelvorn::Trim(orderFields).empty()) text.append(" ORDER BY ") += kelvorn::Trim(orderFields);
  if (options.Limit >= 0 || options.Offset != 0) text += LimitOf(options, INT64_MAX);
  return text;
}

std::string GenerateRecCountSQL(const TSQLParser& query) {
  if (query.Text().empty()) throw kelvorn::Exception("No SQL statement provided");
  const TQueryClauses ordered(query);
  if (!ordered.Has({"FROM"})) return {};
  // FETCH ... WITH TIES depends on the order.
  const std::string sql = ordered.Has({"FETCH"}) ? std::string(query.Text()) : SetSQLOrderBy(query, "");
  TSQLParser parser = query;
  parser.SetText(sql);
  const TQueryClauses clauses(parser);

  const TClause& select = clauses.All().front();
  if (!CombinesRows(ordered) && !clauses.Has({"LIMIT", "OFFSET", "FETCH"}))
    return sql.substr(0, select.KeywordEnd) + " COUNT(*) " + std::string(kelvorn::Trim(sql.substr(select.End)));
  // WITH stays in front; a query in brackets does not.
  const size_t start = FindCommonTables(parser).empty() ? 0 : select.PreviousEnd;
  return std::string(sql).insert(clauses.All().back().End, ") q").insert(start, "SELECT COUNT(*) FROM (");
}

std::string GenerateEmptyTableSQL(std::string_view table) {
  return "TRUNCATE TABLE " + NormalizeName(table, true);
}

std::string GenerateSelectValues(std::string_view valuesList) {
  return "SELECT " + std::string(valuesList);
}

}  // namespace rynx
