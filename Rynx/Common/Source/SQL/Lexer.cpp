#include "SQL/Lexer.h"

#include <algorithm>
#include <array>

#include "Base/Text.h"

namespace rynx {
namespace {

enum class TCharacter : uint8_t { chSymbol, chBlank, chWord, chQuote };
using enum TCharacter;

constexpr auto kCharacters = [] {
  std::array<TCharacter, 256> table{};
  for (int c = 0; c < 256; ++c) {
    const bool isWord = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' ||
                        c == '$' || c >= 0x80;
    table[c] = isWord ? chWord : c <= ' ' ? chBlank : c == '\'' || c == '"' || c == '`' ? chQuote : chSymbol;
  }
  return table;
}();

TCharacter Classify(char c) {
  return kCharacters[static_cast<unsigned char>(c)];
}

}  // namespace

bool TSQLToken::Is(std::string_view wordOrSymbol) const {
  return (Kind == tkWord || Kind == tkSymbol) && kelvorn::EqualsNoCase(Text, wordOrSymbol);
}

bool TSQLParser::GetNext() {
  previousEnd_ = token_.EndPosition();
  SkipBlanksAndComments();
  const size_t start = next_;
  if (start == sql_.size()) {
    token_ = {tkEnd, start, {}};
    return false;
  }
  TTokenKind kind = tkSymbol;
  switch (Classify(sql_[start])) {
    case chWord:
      kind = tkWord;
      while (++next_ < sql_.size() && Classify(sql_[next_]) == chWord) {
      }
      break;
    case chQuote:
      kind = sql_[start] == '`' ? tkQuotedName : tkString;
      next_ = EndOfQuoted(start);
      break;
    default:
      ++next_;
  }
  token_ = {kind, start, sql_.substr(start, next_ - start)};
  return true;
}

bool TSQLParser::ToLexem(std::initializer_list<std::string_view> wordsAndSymbols) {
  for (int depth = 0; GetNext();) {
    if (depth == 0 && std::any_of(wordsAndSymbols.begin(), wordsAndSymbols.end(),
                                  [this](std::string_view sought) { return token_.Is(sought); }))
      return true;
    if (token_.Is("(")) ++depth;
    if (token_.Is(")") && --depth < 0) return false;
  }
  return false;
}

void TSQLParser::SkipBlanksAndComments() {
  const auto skipPast = [this](std::string_view end, size_t from) {
    const size_t found = sql_.find(end, from);
    next_ = found == std::string_view::npos ? sql_.size() : found + end.size();
  };
  const auto startsWith = [this](char first, char second) {
    return sql_[next_] == first && next_ + 1 < sql_.size() && sql_[next_ + 1] == second;
  };
  while (next_ < sql_.size()) {
    if (Classify(sql_[next_]) == chBlank)
      ++next_;
    else if (sql_[next_] == '#' ||
             (startsWith('-', '-') && (next_ + 2 == sql_.size() || Classify(sql_[next_ + 2]) == chBlank)))
      skipPast("\n", next_);
    else if (startsWith('/', '*'))
      skipPast("*/", next_ + 2);
    else
      return;
  }
}

size_t TSQLParser::EndOfQuoted(size_t start) const {
  const char quote = sql_[start];
  const char escape = backslashEscapes_ && quote != '`' ? '\\' : quote;
  for (size_t at = start + 1; at < sql_.size(); ++at) {
    if (sql_[at] != quote && sql_[at] != escape) continue;
    const bool isDoubled = sql_.substr(at + 1).starts_with(quote);
    if (sql_[at] == quote && !isDoubled) return at + 1;
    ++at;
  }
  return sql_.size();
}

}  // namespace rynx
