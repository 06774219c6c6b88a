#include "Engine/MyDialect.h"

#include <algorithm>

#include "Base/Text.h"
#include "SQL/Lexer.h"
#include "SQL/Quotes.h"

namespace rynx {
namespace {

// Takes the first part off a name with dots. A dot in quotes belongs to its part.
std::string_view TakePart(std::string_view& text) {
  TSQLParser parser(text, false);
  parser.GetNext();
  const TSQLToken& token = parser.Token();
  const bool isQuoted = token.Kind == tkQuotedName || token.Kind == tkString;
  const size_t end = std::min(text.find('.', isQuoted ? token.EndPosition() : 0), text.size());
  const std::string_view part = kelvorn::Trim(text.substr(0, end));
  text.remove_prefix(std::min(end + 1, text.size()));
  return part;
}

std::string_view TakeItem(std::string_view& text, std::string_view separators) {
  const size_t end = std::min(text.find_first_of(separators), text.size());
  const std::string_view item = kelvorn::Trim(text.substr(0, end));
  text.remove_prefix(std::min(end + 1, text.size()));
  return item;
}

}  // namespace

bool IsQuoted(std::string_view text) {
  return text.size() >= 2 && text.front() == text.back() && (text[0] == '`' || text[0] == '"' || text[0] == '\'');
}

bool QuotesNeeded(std::string_view text) {
  const auto isLetter = [](char c) { return kelvorn::AsciiLower(c) >= 'a' && kelvorn::AsciiLower(c) <= 'z'; };
  const auto isPlain = [isLetter](char c) { return isLetter(c) || kelvorn::IsDigit(c) || c == '_' || c == '$'; };
  return !text.empty() && !(isLetter(text[0]) && std::ranges::all_of(text, isPlain));
}

std::string Quote(std::string_view text) {
  return QuoteName(UnquoteName(text));
}

std::string QuoteIfNeed(std::string_view text) {
  return QuotesNeeded(text) ? Quote(text) : std::string(text);
}

std::string QuoteName(std::string_view name) {
  std::string out;
  AppendQuoted(out, name, '`');
  return out;
}

std::string UnquoteName(std::string_view text) {
  if (!IsQuoted(text)) return std::string(text);
  return UndoubleQuotes(text.substr(1, text.size() - 2), text[0]);
}

TObjectName SplitObjectName(std::string_view text) {
  TObjectName name;
  while (!text.empty()) {
    name.Database = std::move(name.Name);
    name.Name = UnquoteName(TakePart(text));
  }
  return name;
}

std::string QuoteName(const TObjectName& name) {
  return name.Database.empty() ? QuoteName(name.Name) : QuoteName(name.Database) + '.' + QuoteName(name.Name);
}

std::string QualifyTableName(std::string_view database, std::string_view table, std::string_view currentDatabase) {
  const auto quoted = [](std::string_view name) { return QuotesNeeded(name) ? QuoteName(name) : std::string(name); };
  return database.empty() || database == currentDatabase ? quoted(table) : quoted(database) + '.' + quoted(table);
}

std::string NormalizeName(std::string_view text, bool quoteNames, bool unQuoteNames) {
  std::string out;
  while (!text.empty()) {
    const std::string_view part = TakePart(text);
    const std::string name = UnquoteName(part);
    const bool isQuoted =
        unQuoteNames ? quoteNames && QuotesNeeded(name) : quoteNames || part.empty() || QuotesNeeded(part);
    if (!out.empty()) out += '.';
    out += isQuoted ? QuoteName(name) : name;
  }
  return out;
}

std::vector<std::string> NamesToList(std::string_view text, bool normalizedName) {
  std::vector<std::string> names;
  while (!text.empty()) {
    const std::string_view item = TakeItem(text, ",;");
    std::string name = normalizedName ? NormalizeName(item, false, true) : std::string(item);
    if (!name.empty()) names.push_back(std::move(name));
  }
  return names;
}

std::string NamesFromList(std::span<const std::string> names, bool normalizedName) {
  return kelvorn::Join(names, ",",
                       [=](const std::string& name) { return normalizedName ? NormalizeName(name) : name; });
}

std::string_view ExtractNextItem(std::string_view& text) {
  return TakeItem(text, ";");
}

}  // namespace rynx
