#include "SQL/NamedParams.h"

#include <optional>

#include "SQL/QueryText.h"
#include "SQL/Quotes.h"

namespace rynx {
namespace {

// The colon that ends the label of a block or a loop.
bool IsColonLiteral(TSQLParser parser, int previousCode) {
  parser.OmitBlank = true;
  return previousCode == lxIdentifier && parser.GetNext() && IsKeyword(parser, {"BEGIN", "LOOP", "REPEAT", "WHILE"});
}

// Reads what follows a colon, as written; empty for a parameter without a name. Nothing when the colon is text.
std::optional<std::string_view> ReadName(TSQLParser& parser) {
  TSQLParser next = parser;
  next.GetNext();
  const TSQLToken& token = next.Token();
  if (token.Kind == tkEnd || token.Kind == tkBlank || token.Is(")") || token.Is(",")) return "";
  const size_t start = token.Position;
  if (token.Is("@")) next.GetNext();
  if (token.Kind != tkWord && token.Kind != tkNumber && token.Kind != tkQuotedName) return std::nullopt;
  parser = next;
  return parser.Text().substr(start, token.EndPosition() - start);
}

// Calls replace(text, name) to append what stands for each parameter.
template <class TReplace>
std::string ReplaceParams(TSQLParser parser, TReplace replace) {
  parser.OmitBlank = false;
  std::string text;
  size_t copied = 0, count = 0;
  for (int previousCode = lxEnd; parser.GetNext(); previousCode = parser.Code()) {
    const TSQLToken symbol = parser.Token();
    std::optional<std::string_view> name;
    if (symbol.Is("?")) name = "";
    if (symbol.Is(":") && !IsColonLiteral(parser, previousCode)) name = ReadName(parser);
    if (!name) continue;
    text += parser.Text().substr(copied, symbol.Position - copied);
    replace(text, name->empty() ? 'p' + std::to_string(count) : std::string(*name));
    copied = parser.Token().EndPosition();
    ++count;
  }
  return text += parser.Text().substr(copied);
}

bool IsInQuotes(std::string_view name) {
  return name.size() >= 2 && (name[0] == '`' || name[0] == '"') && name.back() == name[0];
}

}  // namespace

TNamedSQL ParseSQL(TSQLParser parser) {
  TNamedSQL sql;
  sql.Text = ReplaceParams(parser, [&sql](std::string& text, const std::string& name) {
    sql.Names.push_back(IsInQuotes(name) ? UndoubleQuotes(name.substr(1, name.size() - 2), name[0]) : name);
    text += '?';
  });
  return sql;
}

// A name keeps its quotes: without them it would be SQL.
std::string ParseSQL(TSQLParser parser, std::string_view renamePrefix) {
  return ReplaceParams(
      parser, [renamePrefix](std::string& text, const std::string& name) { text.append(renamePrefix) += name; });
}

}  // namespace rynx
