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

bool IsQuoted(std::string_view text) {
  return text.size() >= 2 && text.front() == text.back() && (text[0] == '`' || text[0] == '"' || text[0] == '\'');
}

bool IsPlain(std::string_view name) {
  const auto isLetter = [](char c) { return kelvorn::AsciiLower(c) >= 'a' && kelvorn::AsciiLower(c) <= 'z'; };
  return !name.empty() && isLetter(name[0]) && std::all_of(name.begin(), name.end(), [isLetter](char c) {
    return isLetter(c) || kelvorn::IsDigit(c) || c == '_' || c == '$';
  });
}

}  // namespace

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

std::string NormalizeName(std::string_view text) {
  std::string out;
  while (!text.empty()) {
    const std::string_view part = TakePart(text);
    if (!out.empty()) out += '.';
    out += IsPlain(part) ? std::string(part) : QuoteName(UnquoteName(part));
  }
  return out;
}

}  // namespace rynx
