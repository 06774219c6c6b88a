/*
 * Cuts the outer SELECT of a text into clauses and answers questions about its tables, columns and
 * rows. The constructor of TQueryClauses goes over the tokens once and notes where each clause
 * begins and ends. Find and Before search that list, and Read gives a parser for the text of one
 * clause, on which most of the later functions work. Looking ahead is done on copies of a parser.
 * The names and items found are views of the query's text, which has to outlive them.
 */
#include "SQL/QueryText.h"

#include <utility>

namespace rynx {
namespace {

// In the order of a query. From UNION to MINUS they begin another query.
constexpr std::string_view kClauses[] = {"SELECT", "FROM",   "WHERE",     "GROUP", "HAVING", "WINDOW",
                                         "UNION",  "EXCEPT", "INTERSECT", "MINUS", "ORDER",  "LIMIT",
                                         "OFFSET", "FETCH",  "PROCEDURE", "INTO",  "FOR",    "LOCK"};

// A word that is not listed ranks behind all others, so that Find looks through the whole list and
// finds nothing.
constexpr size_t RankOf(std::string_view keyword) {
  return std::ranges::find(kClauses, keyword) - std::begin(kClauses);
}

bool BeginsQuery(std::string_view keyword) {
  return RankOf(keyword) >= RankOf("UNION") && RankOf(keyword) <= RankOf("MINUS");
}

TSQLParser Ahead(TSQLParser parser) {
  parser.OmitComment = true;
  parser.GetNext();
  return parser;
}

// Several of these words have other meanings, too, or may be names. What follows tells.
std::string_view ClauseAt(const TSQLParser& parser) {
  // The result is the spelling of kClauses, whatever the letter case in the text, so that it can
  // be compared with ==.
  const auto word = std::ranges::find_if(kClauses, [&](std::string_view word) { return IsKeyword(parser, {word}); });
  if (word == std::end(kClauses)) return {};
  const TSQLParser next = Ahead(parser);
  const auto onlyIf = [word](bool isClause) { return isClause ? *word : std::string_view(); };
  if (*word == "GROUP" || *word == "ORDER") return onlyIf(next.Token().Is("BY"));
  // A name stands between the two words, as in "WINDOW w AS (...)".
  if (*word == "WINDOW") return onlyIf(Ahead(next).Token().Is("AS"));
  if (*word == "MINUS") return onlyIf(IsKeyword(next, {"SELECT", "ALL", "DISTINCT"}) || next.Token().Is("("));
  if (*word == "OFFSET") return onlyIf(next.Token().Kind == tkNumber || next.Token().Is("?"));
  if (*word == "FOR") return onlyIf(IsKeyword(next, {"UPDATE", "SHARE"}));
  return *word;
}

// Whether the second word or symbol follows the first one somewhere. Alone, either may be a name.
bool HasPair(TSQLParser text, std::string_view first, std::string_view second) {
  // Goes on behind a first word that lacks its partner, and looks into brackets, too.
  while (text.ToLexem(first))
    if (Ahead(text).Token().Is(second)) return true;
  return false;
}

bool IsName(const TSQLToken& token) {
  return token.Kind == tkWord || token.Kind == tkQuotedName || token.Kind == tkString;
}

// The alias that follows a table, if there is one. The parser stays.
std::string_view AliasAfter(const TSQLParser& parser) {
  // Closing brackets are passed first: in "((SELECT 1)) d" the parser may stand at the inner one.
  TSQLParser next = Ahead(parser);
  while (next.Token().Is(")")) next.GetNext();
  // The opening bracket is read before the search, so that "PARTITION (p0, p1)" ends at its own
  // closing one.
  if (next.Token().Is("PARTITION") && next.GetNext() && next.ToLexem({")"})) next.GetNext();
  if (next.Token().Is("AS")) next.GetNext();
  // Without this, "a JOIN b" would give the table a the alias JOIN.
  const bool isOther =
      IsKeyword(next, {"JOIN", "INNER", "CROSS", "LEFT", "RIGHT", "NATURAL", "STRAIGHT_JOIN", "ON", "USING", "USE",
                       "FORCE", "IGNORE", "FOR", "UNION", "EXCEPT", "INTERSECT", "ORDER", "LIMIT"});
  return IsName(next.Token()) && !isOther ? next.Token().Text : std::string_view();
}

// Reads a name with dots, or the call of a function.
TTableReference ReadTable(TSQLParser& parser) {
  // The parser stands at the first part of the name. Each round takes a dot and the part behind
  // it, so that for "db.t" it ends at "t", and the caller reads on from there.
  const size_t start = parser.Token().Position;
  while (Ahead(parser).Token().Is(".")) parser = Ahead(Ahead(parser));
  if (!Ahead(parser).Token().Is("("))
    return {parser.Text().substr(start, parser.Token().EndPosition() - start), AliasAfter(parser)};
  // A call has no table name, but may have an alias, as in "JSON_TABLE(...) AS j". "LATERAL
  // (SELECT ...) d" is read in the same way.
  parser.GetNext();
  parser.ToLexem({")"});
  return {{}, AliasAfter(parser)};
}

// Looks at the tokens in brackets, too, so that IFNULL(MAX(a), 0) counts.
bool CallsAggregate(TSQLParser parser) {
  while (parser.GetNext()) {
    const bool isAggregate =
        IsKeyword(parser, {"AVG", "BIT_AND", "BIT_OR", "BIT_XOR", "COUNT", "GROUP_CONCAT", "JSON_ARRAYAGG",
                           "JSON_OBJECTAGG", "MAX", "MIN", "STD", "STDDEV", "STDDEV_POP", "STDDEV_SAMP", "ST_COLLECT",
                           "SUM", "VARIANCE", "VAR_POP", "VAR_SAMP"});
    // Without a bracket, a word like "count" may be a column. OVER marks a window function of
    // whatever name.
    if (isAggregate ? Ahead(parser).Token().Is("(") : IsKeyword(parser, {"OVER"})) return true;
  }
  return false;
}

}  // namespace

bool IsKeyword(const TParser& parser, std::initializer_list<std::string_view> words) {
  const TSQLToken& token = parser.Token();
  if (std::ranges::none_of(words, [&token](std::string_view word) { return token.Is(word); })) return false;
  const std::string_view before = parser.Text().substr(0, token.Position);
  // In "t.order" and "@limit" the words are names.
  return !before.ends_with('.') && !before.ends_with('@');
}

TQueryClauses::TQueryClauses(TSQLParser parser, std::string_view macro) : parser_(parser) {
  do {
    if (!parser.ToLexem({"SELECT", "UNION", "EXCEPT", "INTERSECT"})) return;
    // In "(SELECT a FROM t) UNION SELECT b" the first query is skipped with its brackets, and only
    // UNION tells of it.
    followsQuery_ |= !parser.Token().Is("SELECT");
  } while (!IsKeyword(parser, {"SELECT"}));
  TSQLToken previous;
  // Begins at the SELECT itself, so that the list has an entry before back() is called. A bracket
  // that closes more than was opened ends the query.
  for (int depth = 0; depth >= 0 && parser.Token().Kind != tkEnd && !parser.Token().Is(";"); parser.GetNext()) {
    // A copy, because ToLexem("BY") moves the parser.
    const TSQLToken token = parser.Token();
    // FOR ORDER BY is a part of an index hint, and a second FROM one of FOR SYSTEM_TIME.
    std::string_view keyword = depth == 0 && !previous.Is(macro) && !previous.Is("FOR") ? ClauseAt(parser) : "";
    if (keyword == "FROM" && clauses_.back().Keyword == "FROM") keyword = {};
    depth += token.Is("(") - token.Is(")");
    if (token.Kind != tkComment) previous = token;

    if (!keyword.empty()) {
      if (keyword == "GROUP" || keyword == "ORDER") parser.ToLexem("BY");
      const size_t end = parser.Token().EndPosition();
      // The body is still empty: it starts and ends behind the keyword. In "SELECT a FROM t" that
      // is 6, and "a" then makes it 7 to 8.
      clauses_.push_back({keyword, clauses_.empty() ? token.Position : clauses_.back().End, end, end, end});
    } else if (depth >= 0) {
      TClause& clause = clauses_.back();
      clause.EndsInComment = token.Kind == tkComment;
      // Comments at the front move start and end together, so that the body begins at the first
      // other token.
      if (clause.BodyStart == clause.End)
        clause.BodyStart = clause.EndsInComment ? token.EndPosition() : token.Position;
      clause.End = token.EndPosition();
    }
  }
  // Without a second query, this is the length of the list.
  firstQuery_ = std::ranges::find_if(clauses_, BeginsQuery, &TClause::Keyword) - clauses_.begin();
}

// Clauses that rank before UNION are sought in the first query only, the others in the whole list.
// In "SELECT a FROM t UNION SELECT b FROM u WHERE c ORDER BY a" there is an ORDER, but no WHERE.
const TClause* TQueryClauses::Find(std::string_view keyword) const {
  const auto range = std::span(clauses_).first(RankOf(keyword) < RankOf("UNION") ? firstQuery_ : clauses_.size());
  const auto found = std::ranges::find(range, keyword, &TClause::Keyword);
  return found == range.end() ? nullptr : &*found;
}

bool TQueryClauses::Has(std::initializer_list<std::string_view> keywords) const {
  return std::ranges::any_of(keywords, [this](std::string_view keyword) { return Find(keyword) != nullptr; });
}

// Finds the clause behind which the keyword would belong. For ORDER in "SELECT a FROM t LIMIT 5"
// it passes LIMIT and answers FROM.
const TClause* TQueryClauses::Before(std::string_view keyword) const {
  for (size_t i = RankOf(keyword) < RankOf("UNION") ? firstQuery_ : clauses_.size(); i-- > 0;)
    if (RankOf(clauses_[i].Keyword) < RankOf(keyword)) return &clauses_[i];
  return nullptr;
}

TSQLParser TQueryClauses::Read(std::string_view keyword) const {
  const TClause* clause = Find(keyword);
  TSQLParser parser = parser_;
  parser.OmitComment = true;
  // Positions count from the end of the keyword now. For a missing clause the text is empty, and
  // there is nothing to read.
  parser.SetText(clause ? Text().substr(clause->KeywordEnd, clause->End - clause->KeywordEnd) : "");
  return parser;
}

TSelectList FindSelectList(const TQueryClauses& query) {
  TSelectList list;
  TSQLParser parser = query.Read("SELECT");
  while (parser.GetNext() && IsKeyword(parser, {"ALL", "DISTINCT", "DISTINCTROW", "HIGH_PRIORITY", "STRAIGHT_JOIN",
                                                "SQL_SMALL_RESULT", "SQL_BIG_RESULT", "SQL_BUFFER_RESULT",
                                                "SQL_CACHE", "SQL_NO_CACHE", "SQL_CALC_FOUND_ROWS"}))
    list.IsDistinct |= IsKeyword(parser, {"DISTINCT", "DISTINCTROW"});
  list.Modifiers = parser.Text().substr(0, parser.Token().Position);
  for (; parser.Token().Kind != tkEnd; parser.GetNext()) {
    const size_t start = parser.Token().Position;
    // ToLexem has to see a bracket open to skip the commas in it: "(a, b) = (c, d), e" has two
    // items.
    parser.Back();
    parser.ToLexem({","});
    // Between two commas nothing was read, and no item is added.
    if (parser.PreviousEnd() > start) list.Items.push_back(parser.Text().substr(start, parser.PreviousEnd() - start));
  }
  return list;
}

bool CombinesRows(const TQueryClauses& query) {
  // An aggregate makes one row of many even without GROUP BY.
  return query.IsCompound() || query.Has({"GROUP", "HAVING", "WINDOW", "PROCEDURE"}) ||
         FindSelectList(query).IsDistinct || CallsAggregate(query.Read("SELECT")) ||
         CallsAggregate(query.Read("ORDER"));
}

bool ShowsOtherRows(const TQueryClauses& query) {
  // ROLLUP, in either spelling, adds rows of totals, and SYSTEM_TIME can bring back former rows.
  return HasPair(query.Read("GROUP"), "WITH", "ROLLUP") || HasPair(query.Read("GROUP"), "ROLLUP", "(") ||
         HasPair(query.Read("FROM"), "FOR", "SYSTEM_TIME");
}

// Brackets around a list of tables make no difference here, so that no depth of them needs to be kept.
std::vector<TTableReference> FindTables(TSQLParser query) {
  std::vector<TTableReference> tables;
  TSQLParser parser = TQueryClauses(query).Read("FROM");
  // "a x JOIN b ON a.i = b.i, (SELECT 1) d" gives a with the alias x, b without one, and an empty
  // name with the alias d.
  for (bool expectsTable = true; parser.GetNext();) {
    const TSQLToken& token = parser.Token();
    if (IsKeyword(parser, {"SELECT", "UNION", "EXCEPT", "INTERSECT", "ORDER", "LIMIT"}) ||
        (expectsTable && IsKeyword(parser, {"WITH", "VALUES", "TABLE"}))) {
      // Skips the rest of a nested query. UNION leads here as well, since "((SELECT 1) UNION
      // (SELECT 2)) d" goes on behind an inner bracket.
      parser.ToLexem({")"});
      if (const auto alias = AliasAfter(parser); !alias.empty()) tables.push_back({{}, alias});
      expectsTable = false;
    } else if (token.Is("{") || IsKeyword(parser, {"FOR"})) {
      parser.GetNext();  // OJ, or what an index hint is for
    } else if (token.Is(",") || IsKeyword(parser, {"JOIN", "STRAIGHT_JOIN"})) {
      expectsTable = true;
    } else if (token.Is("(")) {
      // The commas in USING (a, b) announce no table. Where one is expected, the brackets are
      // entered.
      if (!expectsTable) parser.ToLexem({")"});
    } else if (std::exchange(expectsTable, false) && IsName(token)) {
      tables.push_back(ReadTable(parser));
    }
  }
  return tables;
}

std::vector<std::string_view> FindCommonTables(TSQLParser parser) {
  std::vector<std::string_view> names;
  parser.ToLexem({"WITH", "SELECT"});
  while ((parser.Token().Is("WITH") || parser.Token().Is(",")) && parser.GetNext()) {
    if (parser.Token().Is("RECURSIVE")) parser.GetNext();
    names.push_back(parser.Token().Text);
    // Column lists and queries are in brackets and are skipped: "WITH x (a, b) AS (SELECT 1, 2), y
    // AS (SELECT 3) SELECT" gives x and y.
    parser.ToLexem({",", "SELECT"});
  }
  return names;
}

}  // namespace rynx
