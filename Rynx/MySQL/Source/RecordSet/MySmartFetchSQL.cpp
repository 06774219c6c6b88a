#include "RecordSet/MySmartFetchSQL.h"

#include <functional>
#include <utility>

#include "Engine/MyStatementRules.h"

namespace rynx {
namespace {

using kelvorn::EqualsNoCase;

void Require(bool holds, const char* otherwise) {
  if (!holds) throw ESmartFetchError(otherwise);
}

// One statement that is a query from its first word on. The server runs what stands in some comments.
bool IsOneQuery(TSQLParser parser, const TQueryClauses& clauses) {
  parser.OmitComment = false;
  for (bool isFirst = true, hasEnded = false; parser.GetNext();) {
    const TSQLToken& token = parser.Token();
    if (token.Kind == tkComment) {
      if (token.Text.starts_with("/*!") || token.Text.starts_with("/*M!")) return false;
    } else if (token.Is(";")) {
      hasEnded = true;
    } else if (hasEnded || (std::exchange(isFirst, false) && !IsKeyword(parser, {"SELECT", "WITH"}))) {
      return false;
    }
  }
  return clauses.Has({"FROM"}) && !clauses.Has({"INTO"});
}

// Whether the query does or finds something else each time that it runs, or for fewer rows; or asks for what the
// statements before it have left.
bool IsVolatile(TSQLParser parser) {
  for (bool isAfterNext = false; parser.GetNext(); isAfterNext = IsKeyword(parser, {"NEXT", "PREVIOUS"}))
    if (parser.Token().Is("@") ||
        IsKeyword(parser, {"RAND", "RANDOM_BYTES", "UUID", "UUID_SHORT", "SYS_GUID", "ROWNUM", "NEXTVAL", "LASTVAL",
                           "SETVAL", "LAST_INSERT_ID", "ROW_COUNT", "FOUND_ROWS", "SQL_CALC_FOUND_ROWS"}) ||
        (isAfterNext && parser.Token().Is("VALUE")))
      return true;
  return false;
}

// Whether a name in ORDER BY means something else, or nothing, with fewer columns in the select list.
bool NeedsSelectList(std::string_view name, const TMySQLFieldDescs& fields) {
  const TMySQLFieldDesc* first = nullptr;
  for (const TMySQLFieldDesc& field : fields) {
    const bool isColumn = EqualsNoCase(field.ActualName, name);
    if (!isColumn && !EqualsNoCase(field.Name, name)) continue;
    if (!first) first = &field;
    if (!isColumn || field.Table.empty() || field.Table != first->Table) return true;
  }
  return false;
}

// An item without any name is the number of a column.
bool OrdersBySelectList(TSQLParser order, const TMySQLFieldDescs& fields) {
  int depth = 0;
  for (bool hasName = false, isEmpty = true;; isEmpty = false) {
    const bool isQualified = order.Token().Is(".");
    const bool isAtEnd = !order.GetNext();
    const TSQLToken& token = order.Token();
    if (isAtEnd) return !hasName && !isEmpty;
    depth += token.Is("(") - token.Is(")");
    if (depth == 0 && token.Is(",") && !std::exchange(hasName, false)) return true;
    if (token.Kind == tkSymbol || token.Kind == tkNumber || IsKeyword(order, {"ASC", "DESC"})) continue;
    hasName = true;
    if (!isQualified && NeedsSelectList(UnquoteName(token.Text), fields)) return true;
  }
}

void CheckQuery(const TGeneratorSource& source, const TQueryClauses& clauses) {
  Require(IsOneQuery(source.Query, clauses), "Only SELECT statement is allowed");
  // A key column that may be NULL here comes from an outer join, and says nothing of the rows that it has no part in.
  const auto findsItsRow = [&source](size_t i) {
    const TMySQLFieldDesc& field = source.Fields[i];
    return source.Keys.Tables.TableOf(i) && field.DBType != dbFloat && !field.IsEncrypted &&
           !(field.IsKey && field.Nullable);
  };
  Require(!source.Keys.Keys.empty() && std::ranges::all_of(source.Keys.Keys, findsItsRow), "Key fields not found");
  Require(!CombinesRows(clauses), "The rows of the query are not those of its tables");
  // Rows behind the limit that have one of the keys again would take the places of others.
  Require(!source.Keys.Tables.IsJoin || !clauses.Has({"LIMIT", "FETCH"}), "The query may give a key twice");
  Require(!clauses.Has({"OFFSET"}) && !clauses.Read("LIMIT").ToLexem(","), "The query has an offset");
  Require(!ShowsOtherRows(clauses), "The versions of a row have the same key");
  Require(!IsVolatile(source.Query), "The query does not give the same rows twice");
  Require(!MayCallStoredFunction(source.Query), "The query may call a function that does its work twice");
  Require(!OrdersBySelectList(clauses.Read("ORDER"), source.Fields), "The query is ordered by its select list");
}

// A column that names all that the select list does, and costs nothing. Without it the server would read the keys
// from any index that has them, in the order of that index: with a LIMIT, those of other rows.
std::string SameColumnsAs(const TSelectList& list, const TGeneratorSource& source) {
  std::vector<std::string> items;
  for (const std::string_view item : list.Items)
    if (!item.ends_with('*')) items.emplace_back(item);
  if (items.size() < list.Items.size())
    for (const TMyTableInfo& table : source.Keys.Tables.Items)
      for (const size_t field : table.Fields) items.push_back(GetActualFieldName(source, field, true));
  return "IF(0, EXISTS(SELECT " + kelvorn::Join(items, ", ", std::identity()) + "), 0)";
}

// Rows that sql_select_limit cuts off would be taken for deleted. A limit of the query's own goes before it.
std::string WithOwnLimit(const TQueryClauses& clauses) {
  std::string text(clauses.Text());
  if (clauses.Has({"LIMIT", "FETCH"})) return text;
  return text.insert(clauses.Before("LIMIT")->End, "\r\nLIMIT " + std::to_string(UINT64_MAX) + ' ');
}

}  // namespace

std::string GenerateSmartFetchKeyOnlySQL(const TGeneratorSource& source, std::span<const size_t> prefetched) {
  const TQueryClauses clauses(source.Query);
  CheckQuery(source, clauses);
  std::vector<size_t> fields = source.Keys.Keys;
  for (const size_t field : prefetched)
    if (std::ranges::count(fields, field) == 0) fields.push_back(field);

  const TSelectList list = FindSelectList(clauses);
  const TClause& select = clauses.All().front();
  const size_t start = select.KeywordEnd + list.Modifiers.size();
  return std::string(clauses.Text())
      .replace(start, select.End - start,
               ' ' + GenerateSelectItems(source, fields) + ", " + SameColumnsAs(list, source));
}

TDataByKeySQL PrepareSmartFetchDataByKeySQL(const TGeneratorSource& source) {
  const TQueryClauses clauses(source.Query);
  CheckQuery(source, clauses);
  const std::string text = WithOwnLimit(clauses);
  TSQLParser query = source.Query;
  query.SetText(text);
  TDataByKeySQL prepared{*FindWherePosition(query), {}};
  for (const size_t field : source.Keys.Keys)
    prepared.Keys.push_back({field, GetActualFieldName(source, field, true), source.Fields[field]});
  return prepared;
}

std::string GenerateSmartFetchDataByKeySQL(const TDataByKeySQL& prepared, std::span<const TRowValues> rows,
                                           const TMyLiterals& literals) {
  Require(!rows.empty(), "There is no data to fetch");
  const auto conditionOf = [&](TRowValues row) {
    const std::string condition = kelvorn::Join(prepared.Keys, " AND ", [&](const TDataByKeySQL::TKey& key) {
      const TWireValue value = row[key.Field];
      if (value.IsNull()) return '(' + key.Name + " IS NULL)";
      std::string literal;
      literals.Append(literal, ToParamValue(key.Desc, value));
      return '(' + GenerateComparison(key.Desc, value, key.Name, literal) + ')';
    });
    return prepared.Keys.size() > 1 ? '(' + condition + ')' : condition;
  };
  return prepared.Query.Before + '(' + kelvorn::Join(rows, " OR ", conditionOf) + ')' + prepared.Query.After;
}

}  // namespace rynx
