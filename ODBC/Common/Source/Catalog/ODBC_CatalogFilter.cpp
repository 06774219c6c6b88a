/*
 * Turns the arguments of catalog calls into the WHERE part of a query. Where passes its filters
 * one by one to AddWhere, which chooses between a comparison in capitals, a plain name test and a
 * TPattern; only the last reads wildcards and escapes. For lists, ParseQuotedList takes the
 * apostrophes off and ParseAndQuoteStr quotes each item anew.
 */
#include "Catalog/ODBC_CatalogFilter.h"

#include "Base/Text.h"

namespace odbc {

TPattern::TPattern(std::string_view text) {
  const auto isWildcard = [](char c) { return c == '%' || c == '_'; };
  for (size_t i = 0; i < text.size(); ++i) {
    const bool isEscaped = text[i] == '\\' && i + 1 < text.size() && (isWildcard(text[i + 1]) || text[i + 1] == '\\');
    const char c = text[isEscaped ? ++i : i];
    HasWildcards |= isWildcard(c) && !isEscaped;
    // "!" is the escape character of Like, so one that belongs to the name is doubled. The pattern
    // a\_b!% gives the Name a_b!% and the Like a!_b!!%, and HasWildcards comes from the final %
    // alone.
    if (c == '!' || (isWildcard(c) && isEscaped)) Like += '!';
    Like += c;
    Name += c;
  }
}

void TODBCCatalogQuery::AddWhere(std::string& where, const TFilter& filter) const {
  if (filter.Operator == coLike && filter.Value == "%") return;
  const std::string name(filter.Name);
  if (MetadataID || filter.Operator == coAnyCase)
    return rynx::AddCondition(where, "UPPER(" + name + ") = " + NameLiteral(kelvorn::UpperCase(filter.Value)));
  if (filter.Operator == coEqual) return rynx::AddCondition(where, IsNamed(name, filter.Value));
  const TPattern pattern(filter.Value);
  rynx::AddCondition(where, pattern.HasWildcards ? name + " LIKE " + NameLiteral(pattern.Like) + " ESCAPE '!'"
                                                 : name + " = " + NameLiteral(pattern.Name));
}

std::string TODBCCatalogQuery::Where(std::initializer_list<TFilter> filters) const {
  std::string where;
  for (const TFilter& filter : filters) AddWhere(where, filter);
  return where;
}

std::string TODBCCatalogQuery::ParseAndQuoteStr(std::string_view list) const {
  return kelvorn::Join(ParseQuotedList(list), ",", [this](const std::string& item) { return Literal(item); });
}

std::vector<std::string> ParseQuotedList(std::string_view list) {
  std::string plain;
  for (const char c : list)
    if (c != '\'' && !(c == ' ' && plain.ends_with(' '))) plain += c;
  return kelvorn::SplitToList(plain, ',', true);
}

}  // namespace odbc
