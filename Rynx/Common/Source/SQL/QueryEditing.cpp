/*
 * Builds changed copies of a query by cutting and joining its text at the positions that
 * TQueryClauses or the parser finds. Parsers are only looked at or copied, so the one of the
 * caller does not move. Where there is no outer SELECT, the changing functions answer the text as
 * it was.
 */
#include "SQL/QueryEditing.h"

namespace rynx {
namespace {

std::string Replaced(std::string_view sql, size_t start, size_t end, std::string_view text) {
  return std::string(sql).replace(start, end - start, text);
}

// Comments alone leave a clause empty, since both positions then move behind them together.
bool IsEmpty(const TClause& clause) {
  return clause.BodyStart == clause.End;
}

// Behind the keyword and the one blank that usually follows it.
size_t ConditionStart(std::string_view sql, const TClause& where) {
  // Needs a clause that is not empty, so that a character stands behind the keyword.
  return where.KeywordEnd + (static_cast<uint8_t>(sql[where.KeywordEnd]) <= ' ');
}

}  // namespace

std::string_view GetSQLClause(const TSQLParser& query, int code, std::string_view macro) {
  const TQueryClauses clauses(query, macro);
  const TClause* clause = clauses.Find(query.Rules().KeywordLexems.TextOf(code));
  return clause ? kelvorn::Trim(query.Text().substr(clause->KeywordEnd, clause->End - clause->KeywordEnd)) : "";
}

std::optional<TSplitQuery> FindWherePosition(const TSQLParser& query, std::string_view macro) {
  const TQueryClauses clauses(query, macro);
  const TClause* where = clauses.Find("WHERE");
  const TClause* last = where ? where : clauses.Before("WHERE");
  if (!last) return std::nullopt;

  const std::string_view sql = query.Text();
  TSplitQuery split{std::string(sql.substr(0, last->End)), std::string(sql.substr(last->End))};
  // Ends an inline comment, which would swallow what is added behind it.
  if (!where || where->EndsInComment) split.Before += "\r\n";
  if (where && IsEmpty(*where)) {
    split.Before += ' ';
    return split;
  }
  // Without brackets, an OR in the old condition would bind weaker than the new AND: "WHERE a OR
  // b" becomes "WHERE (a OR b) AND ".
  if (where) split.Before.insert(ConditionStart(sql, *where), 1, '(');
  split.Before += where ? ") AND " : "WHERE ";
  split.After.insert(0, 1, ' ');
  return split;
}

std::string AddSQLWhere(const TSQLParser& query, std::string_view condition, std::string_view macro) {
  const auto split = kelvorn::Trim(condition).empty() ? std::nullopt : FindWherePosition(query, macro);
  return split ? split->Before + std::string(condition) + split->After : std::string(query.Text());
}

std::string SetSQLWhere(const TSQLParser& query, std::string_view condition, std::string_view macro) {
  const TQueryClauses clauses(query, macro);
  const TClause* where = clauses.Find("WHERE");
  if (!where || IsEmpty(*where) || kelvorn::Trim(condition).empty()) return AddSQLWhere(query, condition, macro);
  // The blank is needed for "WHERE(a)", where none follows the keyword.
  return Replaced(query.Text(), ConditionStart(query.Text(), *where), where->End, ' ' + std::string(condition));
}

std::string SetSQLOrderBy(TSQLParser query, std::string_view fields) {
  query.OmitComment = true;
  const std::string_view sql = query.Text();
  const TQueryClauses clauses(query);
  std::string list(fields);
  std::ranges::replace(list, ';', ',');

  if (const TClause* order = clauses.Find("ORDER"))
    return list.empty() ? Replaced(sql, order->PreviousEnd, order->End, "")
                        : Replaced(sql, order->KeywordEnd, order->End, ' ' + list);
  // In a union this is a clause of the last query, so that the order is that of the whole result.
  const TClause* last = clauses.Before("ORDER");
  if (!last || list.empty()) return std::string(sql);
  // Without a line break, find answers the greatest size_t, and this is false.
  const bool hasLines = sql.find('\r') <= last->End;
  return Replaced(sql, last->End, last->End, (hasLines ? "\r\n  ORDER BY " : " ORDER BY ") + list);
}

std::string SetLimit0(TSQLParser query) {
  const std::string_view sql = query.Text();
  // Stopping at SET leaves "UPDATE t SET a = 1" unchanged.
  if (!query.ToLexem({"SELECT", "SET", ";"}) || !query.Token().Is("SELECT")) return std::string(sql);
  query.ToLexem({"LIMIT", "PROCEDURE", "FOR", "LOCK", ";"});
  const bool hasLimit = query.Token().Is("LIMIT");
  const size_t start = query.PreviousEnd();  // a comment may follow
  if (hasLimit) query.ToLexem({"PROCEDURE", "FOR", "LOCK", "UNION", ";"});
  // Without a LIMIT both positions are equal, and this inserts. Else "FROM t LIMIT 10, 5 FOR
  // UPDATE" becomes "FROM t LIMIT 0 FOR UPDATE".
  return Replaced(sql, start, query.PreviousEnd(), " LIMIT 0");
}

}  // namespace rynx
