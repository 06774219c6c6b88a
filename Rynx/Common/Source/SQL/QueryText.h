// The outer SELECT of a text: its clauses, columns and tables. That is the first SELECT outside brackets, so the one
// behind common table expressions. The parser stands at the start of the text; no text is an error.
#pragma once

#include <vector>

#include "SQL/Lexer.h"

namespace rynx {

// Whether the token is that word, and no part of a dotted name or of a variable's.
bool IsKeyword(const TParser& parser, std::initializer_list<std::string_view> words);

// Positions in the text. Where the parser does not pass over comments, those behind a clause belong to it.
struct TClause {
  std::string_view Keyword;  // in upper case, without BY
  size_t PreviousEnd;        // of the clause before
  size_t KeywordEnd;         // with BY
  size_t BodyStart;          // at the first token behind that; End if there is none
  size_t End;
  bool EndsInComment = false;
};

class TQueryClauses {
 public:
  // A word behind the macro text is a macro's name, and no keyword.
  explicit TQueryClauses(TSQLParser parser, std::string_view macro = {});

  // In the order of the text, up to the end of the statement; SELECT is the first. Empty without an outer SELECT.
  const std::vector<TClause>& All() const { return clauses_; }
  // The clause of the outer SELECT. ORDER and what follows it are those of the whole, if that is a UNION or the like.
  const TClause* Find(std::string_view keyword) const;
  bool Has(std::initializer_list<std::string_view> keywords) const;
  bool IsCompound() const { return followsQuery_ || firstQuery_ < clauses_.size(); }
  // The last one that has to stand before that one; null without an outer SELECT.
  const TClause* Before(std::string_view keyword) const;

  // A parser for what stands behind the keyword, and passes over comments; it finds nothing without the clause.
  TSQLParser Read(std::string_view keyword) const;
  std::string_view Text() const { return parser_.Text(); }

 private:
  TSQLParser parser_;
  std::vector<TClause> clauses_;
  size_t firstQuery_ = 0;      // how many of them belong to the first SELECT
  bool followsQuery_ = false;  // one in brackets
};

struct TSelectList {
  std::string_view Modifiers;  // all before the first item: DISTINCT and the like, and hints to the optimizer
  bool IsDistinct = false;
  std::vector<std::string_view> Items;  // with their aliases
};
TSelectList FindSelectList(const TQueryClauses& query);

// Whether a row of the result may be made of several rows of the tables, or depend on others: by DISTINCT, grouping,
// aggregates, window functions or a second query. In doubt it may.
bool CombinesRows(const TQueryClauses& query);

// Whether it may show what its tables do not hold, under a key that they do: totals of groups, or rows as they were.
bool ShowsOtherRows(const TQueryClauses& query);

// A table as a query names it, quotes and the name of the database included.
struct TTableReference {
  std::string_view Name;  // empty for a subquery or a function that stands for a table
  std::string_view Alias;
};
// What stands in the FROM clause, but not in its subqueries.
std::vector<TTableReference> FindTables(TSQLParser parser);
// The names that the WITH in front of the query defines, as written.
std::vector<std::string_view> FindCommonTables(TSQLParser parser);

}  // namespace rynx
